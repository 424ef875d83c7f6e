#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/wait.h"

/// Child processes and the program's own process. No shell is ever involved, and a child inherits nothing
/// but the standard streams it is given. Any thread may call, unless an operation says otherwise.
namespace plat {

struct RunResult {
  enum class Outcome {
    not_found,      ///< there is no such program
    not_permitted,  ///< it may not be run
    running,        ///< nobody waited for it
    exited,
    killed,     ///< ended by a signal
    timed_out,  ///< ended by us when its time was over
  };
  Outcome outcome = Outcome::not_found;
  /// With `exited`. Above 255 when the child wrote its code to the descriptor named in ELKFW_EXIT_FD.
  std::int64_t exit_code = 0;

  [[nodiscard]] bool succeeded() const { return outcome == Outcome::exited && exit_code == 0; }
};

struct RunOptions {
  std::string folder;                ///< working folder of the child; empty: ours
  std::optional<std::string> input;  ///< given to its standard input, which is then closed; else it is empty
  /// Called for each byte of its standard output and error while it runs, on the thread that is in run() or
  /// Child::wait(); else they are dropped. A child may stand still until somebody waits there.
  std::function<void(char)> output;
};

/// A running child. A child whose object is destroyed runs on and is still reaped.
class Child : public Waitable {
 public:
  /// Starts a program, found as a path or on the search path. None with `why` set when it cannot start.
  [[nodiscard]] static std::unique_ptr<Child> start(const std::vector<std::string>& arguments,
                                                    const RunOptions& options, RunResult::Outcome& why);
  ~Child() override;

  /// Waits for its end; none after `ms` milliseconds. One thread at a time.
  [[nodiscard]] std::optional<RunResult> wait(int ms = forever);
  /// Ends it and everything that it started, unless its end was already waited for. Any thread may call.
  void kill();
  [[nodiscard]] int id() const;

  [[nodiscard]] int wait_descriptor() const override;

 private:
  struct State;
  explicit Child(std::shared_ptr<State> state);
  std::shared_ptr<State> state_;
};

/// Runs a program to its end; past `ms` milliseconds it is ended.
[[nodiscard]] RunResult run(const std::vector<std::string>& arguments, const RunOptions& options = {},
                            int ms = forever);
/// Starts a program that goes on by itself.
RunResult run_detached(const std::vector<std::string>& arguments, const RunOptions& options = {});

/// Parts a command line by the quoting rules of Windows: blanks separate, double quotes hold
/// together, backslashes escape only a following quote.
[[nodiscard]] std::vector<std::string> split_command_line(std::string_view line);

/// Whether a process of that executable name runs; case and a trailing ".exe" are ignored.
[[nodiscard]] bool is_process_running(std::string_view executable);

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
/// Children that ran on when the program restarted itself are still its own: reaps them when they end. To be
/// called in main before it starts any child or thread.
void adopt_children();
/// Ends the process at once; no exit functions run.
[[noreturn]] void exit_now(int code);

/// Held by the first process of a program file, until that process ends.
class InstanceLock {
 public:
  InstanceLock();
  /// False when another process of the same program holds the lock.
  [[nodiscard]] bool is_first() const { return first_; }

 private:
  Descriptor descriptor_;
  bool first_ = false;
};

/// Restart or switch off the computer. Refused (false) unless the setting `panel_computer` is on.
[[nodiscard]] bool restart_computer();
[[nodiscard]] bool power_off_computer();
/// Sets its clock, in seconds since 1970-01-01 UTC. As the two above it does so only on the panel computer.
[[nodiscard]] RunResult set_computer_clock(std::int64_t seconds);

/// A request to end the program from outside (SIGTERM, SIGINT). Once called, such a signal sets the event
/// instead of ending the process. To be called in main before other threads start.
[[nodiscard]] Event& termination_request();

}  // namespace plat
