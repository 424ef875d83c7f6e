#pragma once

#include <functional>
#include <string>
#include <thread>

namespace plat {

/// How urgent the work of a thread is. The first two classes run in real time: before all threads of the
/// other classes.
enum class Priority {
  time_critical,  ///< receives data from a bus
  highest,        ///< runs the automation cycle
  normal,
  lowest,  ///< does work that may be late, such as writing the log
  idle     ///< gives way to nearly all other work of the computer
};

/// A thread with a name and a priority class. It can't be ended by force. So its owner has to let `body` know
/// that it shall end, for instance by an Event for which `body` waits, and then joins the thread. Each thread
/// also has a second stack for signals, so that the overflow of its first stack can be reported.
class Thread {
 public:
  Thread() = default;
  /// Starts a thread that runs `body`. Without the right to run in real time, a thread of the first two
  /// classes runs like a normal one.
  Thread(std::string name, Priority priority, std::function<void()> body);
  /// Waits until the body has ended.
  ~Thread();
  Thread(Thread&&) noexcept = default;
  /// Waits until the body of this thread has ended, and then takes over the other one.
  Thread& operator=(Thread&& other) noexcept;

  [[nodiscard]] bool joinable() const { return thread_.joinable(); }
  /// Waits until the body has ended. Does nothing when there is no thread.
  void join();

  /// Starts a thread that nobody joins: it runs until its body ends or the program does.
  static void start_detached(std::string name, Priority priority, std::function<void()> body);

 private:
  std::thread thread_;
};

/// Gives the calling thread a name, a priority class and a stack for signals. To be called by a thread
/// that was not started as a Thread, such as main's.
void adopt_current_thread(const std::string& name, Priority priority);

/// Returns the first 15 bytes of the calling thread's name. The system keeps no more of it.
[[nodiscard]] std::string current_thread_name();

/// Sets the function that is called when a thread begins and may not run in real time as it should. `report`
/// is called only for the first thread to which this happens after this call, and on that thread.
void on_priority_refused(std::function<void()> report);

}  // namespace plat
