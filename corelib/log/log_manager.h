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

/// A log for programs that have none of their own. ELKfw does not start it, because it has the framework's
/// TWFlogger.
namespace tw::log {

/// Keeps messages in a queue and passes them on to sinks. A sink is a function that the program connects, and
/// that formats a message or stores it. A thread of idle priority calls the sinks; it looks for new messages
/// every 100 ms. Any thread may call the dispatcher, also from within a sink.
class Dispatcher {
 public:
  using Signal = boost::signals2::signal<void(std::shared_ptr<Message>)>;

  /// Starts the thread that calls the sinks. Throws when that thread does not start.
  Dispatcher();
  /// Ends the thread that calls the sinks. Then passes the remaining messages on to the sinks on the calling
  /// thread.
  ~Dispatcher() { finish(); }

  /// Adds a message to the queue, unless is_enabled() is false or the level is below min_level(). Never waits
  /// for a sink. The program decides what the two texts of a message mean.
  void log(const std::string& text1, const std::string& text2, std::uint32_t level, const std::string& file,
           int line, const std::string& function);
  /// Passes messages on to the sinks on the calling thread until the queue is empty. Returns false when the
  /// queue was empty before. The dispatcher's own thread can pass messages on at the same time, so a newer
  /// message may reach the sinks before an older one.
  bool flush();

  /// Adds a sink. Sinks must not throw. They are called one at a time, in the order in which they were
  /// connected. The result serves to disconnect the sink again.
  boost::signals2::connection connect(const Signal::slot_type& sink);
  /// Returns the lock that is held while a message is passed on to the sinks. While a thread holds this lock,
  /// no other thread can pass a message on, so several sinks can be changed in one step.
  [[nodiscard]] std::recursive_mutex& mutex() { return sink_mutex_; }

  /// These functions get and set the filter for new messages. While the log is not enabled, log() drops every
  /// message. Otherwise it drops only messages whose level is below `min_level`. At first the log is enabled,
  /// and the least level is 2.
  [[nodiscard]] bool is_enabled() const;
  void set_enabled(bool enabled);
  [[nodiscard]] std::uint32_t min_level() const;
  void set_min_level(std::uint32_t level);

 protected:
  /// Ends the thread that calls the sinks, and passes the remaining messages on to them. A second call does
  /// no harm: for a LogManager, both its own destructor and that of its base Dispatcher call this function.
  void finish() noexcept;

 private:
  /// The thread that passes the messages on.
  class Worker final : public threads::ISteadyExecutor {
   public:
    explicit Worker(Dispatcher& owner) : ISteadyExecutor(period_ms), owner_(owner) {}

   private:
    static constexpr int period_ms = 100;  ///< pause after the queue was found empty
    bool execute() override { return owner_.flush(); }
    Dispatcher& owner_;
  };

  /// Takes the oldest message out of the queue and returns it, or null when the queue is empty.
  std::shared_ptr<Message> take_oldest();

  mutable std::mutex queue_mutex_;  ///< guards the filter and the queue; held for moments only
  bool enabled_ = true;
  std::uint32_t min_level_ = 2;
  std::list<std::shared_ptr<Message>, memory::StdAllocator<std::shared_ptr<Message>>> queue_;

  std::recursive_mutex sink_mutex_;  ///< guards `sinks_`, and is held while they are called
  Signal sinks_;

  /// The constructor starts this thread when all members exist, and finish() ends it before they are
  /// destroyed.
  Worker worker_{*this};
};

/// The one dispatcher of the process. It exists from tw::initialize(tw::with_log_manager) to tw::shutdown.
class LogManager : public Singleton<LogManager>::Dynamic, public Dispatcher {
 protected:
  LogManager() = default;
  /// Passes the remaining messages on to the sinks before any part of the manager is destroyed, because a
  /// sink may use the manager.
  ~LogManager() override { finish(); }
};

}  // namespace tw::log
