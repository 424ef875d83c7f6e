#pragma once

#include <boost/signals2/signal.hpp>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "corelib/log/message.h"
#include "corelib/singleton.h"
#include "corelib/threads/steady_executor.h"

/// A log for programs that have none of their own; it has nothing to do with the framework's TWFlogger.
namespace tw::log {

/// Queues messages, and hands them to its sinks on a thread of idle priority that looks every 100 ms. It
/// formats and writes nothing itself. Any thread may call, and so may a sink.
class Dispatcher {
 public:
  using Signal = boost::signals2::signal<void(std::shared_ptr<Message>)>;

  /// Throws when its thread does not start.
  Dispatcher();
  /// Delivers what is left, on the calling thread.
  ~Dispatcher() { finish(); }

  /// Never waits for a sink.
  void log(const std::string& text1, const std::string& text2, std::uint32_t level, const std::string& file,
           int line, const std::string& function);
  /// Delivers on the calling thread until the queue is empty; false when it was empty before. As the
  /// dispatcher's own thread may deliver at the same time, two messages may change places.
  bool flush();

  /// Sinks are called one at a time, in the order of connecting, and must not throw.
  boost::signals2::connection connect(const Signal::slot_type& sink);
  /// Whoever holds it keeps other threads from delivering, as while several sinks are changed.
  [[nodiscard]] std::recursive_mutex& mutex() { return sink_mutex_; }

  /// The filter for later messages: at first enabled, from level 2 up.
  [[nodiscard]] bool is_enabled() const;
  void set_enabled(bool enabled);
  [[nodiscard]] std::uint32_t min_level() const;
  void set_min_level(std::uint32_t level);

 protected:
  /// Ends the thread and delivers what is left.
  void finish() noexcept;

 private:
  class Worker final : public threads::ISteadyExecutor {
   public:
    explicit Worker(Dispatcher& owner) : ISteadyExecutor(period_ms), owner_(owner) {}

   private:
    static constexpr int period_ms = 100;
    bool execute() override { return owner_.flush(); }
    Dispatcher& owner_;
  };

  /// Null when there is none.
  std::shared_ptr<Message> take_oldest();

  mutable std::mutex queue_mutex_;  ///< for the filter too; nothing else is locked under it
  bool enabled_ = true;
  std::uint32_t min_level_ = 2;
  std::list<std::shared_ptr<Message>, memory::StdAllocator<std::shared_ptr<Message>>> queue_;

  std::recursive_mutex sink_mutex_;
  Signal sinks_;

  Worker worker_{*this};
};

/// The dispatcher of the process: there from tw::initialize(tw::with_log_manager) to tw::shutdown.
class LogManager : public Singleton<LogManager>::Dynamic, public Dispatcher {
 protected:
  LogManager() = default;
  /// The last sinks still find a whole manager.
  ~LogManager() override { finish(); }
};

}  // namespace tw::log
