#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/threads/wait.h"

/// The program's own process. Any thread may call, unless an operation says otherwise.
namespace plat {

/// Returns the path of the running program's own file.
[[nodiscard]] const std::string& program_path();
/// Returns the arguments that main has received, without the program's name.
[[nodiscard]] std::vector<std::string> program_arguments();

/// A process that ends with this exit code asks whoever has started it to start the program again.
inline constexpr int exit_code_for_restart = 3;

/// Starts the program anew in this process, with the same arguments. The new program inherits no open file
/// but the standard streams, and has to take the InstanceLock again. Returns only when the new program could
/// not be started.
///
/// With the host setting `supervised` somebody else starts the program again, so this call only ends the
/// process with exit_code_for_restart.
void restart_self();
/// Starts the program anew in this process, with other arguments. It serves a program that has failed and
/// goes on as its own crash screen. Unlike restart_self(), this call keeps the InstanceLock and ignores the
/// setting `supervised`. Returns only when it has failed.
///
/// `arguments` begin with the program's name and end with null. They are a plain array, so that the caller
/// needs no memory from a heap that the failure may have damaged.
void become(const char* const arguments[]);
/// Waits in the background for the end of the child processes that were started before the program restarted
/// itself. They are still children of this process, and the system keeps what is left of a child until its
/// parent has waited for its end. To be called in main before it starts any child or thread.
void adopt_children();
/// Ends the process at once. No exit functions and no destructors run.
[[noreturn]] void exit_now(int code);

/// A lock by which a process finds out whether the same program file already runs in another process. The
/// first process gets the lock, and holds it until this object or the process ends.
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

/// Returns an event that is set when somebody asks the program to end, by SIGTERM or SIGINT, or by SIGHUP
/// because its terminal has closed. From this call on, these signals only set the event and no longer end the
/// process. A program that was started to ignore SIGHUP, as nohup does it, goes on ignoring it.
///
/// To be called in main before other threads start. Otherwise such a signal could still end the process while
/// these threads are at work.
[[nodiscard]] Event& termination_request();

}  // namespace plat
