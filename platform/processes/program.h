#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/threads/wait.h"

/// The program's own process. Any thread may call, unless an operation says otherwise.
namespace plat {

/// The running program's own file, with its folder.
[[nodiscard]] std::string program_path();
/// The arguments that main received, without the program's name.
[[nodiscard]] std::vector<std::string> program_arguments();

/// Asks whoever started the program to start it again.
inline constexpr int exit_code_for_restart = 3;

/// Replaces this process by a new one of the same program with the same arguments. Single-instance locks are
/// released and no descriptor is inherited. Returns only when that failed. With the host setting `supervised`
/// somebody else starts the new one, and this one only ends with exit_code_for_restart.
void restart_self();
/// Like restart_self(), for a program that has failed: the new process has the given arguments and keeps the
/// single-instance lock, and the setting `supervised` does not count. `arguments` begin with the program's
/// name and end with null. Takes no memory.
void become(const char* const arguments[]);
/// Reaps the children that ran on when the program restarted itself, as they are still its own. To be called
/// in main before it starts any child or thread.
void adopt_children();
/// Ends the process at once; no exit functions run.
[[noreturn]] void exit_now(int code);

/// Held by the first process of a program file, until that process ends.
class InstanceLock {
 public:
  InstanceLock();
  ~InstanceLock();
  InstanceLock(const InstanceLock&) = delete;
  InstanceLock& operator=(const InstanceLock&) = delete;

  /// False when another process of the same program holds the lock.
  [[nodiscard]] bool is_first() const { return first_; }

 private:
  Descriptor descriptor_;
  bool first_ = false;
};

/// A request to end the program from outside: SIGTERM, SIGINT, or SIGHUP when its terminal has gone. Once
/// this was called, such a signal sets the event instead of ending the process. A SIGHUP that was ignored
/// before, as by nohup, stays ignored. To be called in main before other threads start.
[[nodiscard]] Event& termination_request();

}  // namespace plat
