#pragma once

#include <functional>
#include <string>
#include <thread>

namespace plat {

/// The classes go from the receiving side of a bus, above the automation cycle, down to work that may always
/// wait.
enum class Priority { time_critical, highest, normal, lowest, idle };

/// A named thread of a priority class. Nothing ends it by force: its body is told to stop by whatever it
/// waits for, and its owner joins it. It has a signal stack, so that a stack overflow can be reported.
class Thread {
 public:
  Thread() = default;
  /// Starts `body`. Where the right to real-time priority is missing the thread runs at normal priority.
  Thread(std::string name, Priority priority, std::function<void()> body);
  /// Joins.
  ~Thread();
  Thread(Thread&&) noexcept = default;
  Thread& operator=(Thread&& other) noexcept;

  [[nodiscard]] bool joinable() const { return thread_.joinable(); }
  void join();

  /// Starts a thread that nobody joins: it runs until its body ends or the program does.
  static void start_detached(std::string name, Priority priority, std::function<void()> body);

 private:
  std::thread thread_;
};

/// Gives the calling thread its name, priority class and signal stack, as Thread does for its own.
void adopt_current_thread(const std::string& name, Priority priority);

/// The first 15 characters of the calling thread's name, as debuggers show it too.
[[nodiscard]] std::string current_thread_name();

/// `report` is called once, on the first thread for which a real-time priority was asked and refused.
void on_priority_refused(std::function<void()> report);

}  // namespace plat
