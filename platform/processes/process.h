#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/wait.h"

/// Child processes. No shell is ever involved, and a child inherits nothing but the standard streams it is
/// given. Any thread may call, unless an operation says otherwise.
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

}  // namespace plat
