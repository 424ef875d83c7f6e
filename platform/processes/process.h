#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/wait.h"

/// Starts other programs as child processes. No shell is ever involved. Of this program's open files a child
/// gets none: it has only the standard streams that it is given, and a file for its exit code. Any thread may
/// call, unless an operation says otherwise.
namespace plat {

/// How a program that was started has ended, or why it could not be started.
struct RunResult {
  enum class Outcome {
    not_found,      ///< there is no such program
    not_permitted,  ///< the program could not be started for another reason, such as a missing right
    running,        ///< the program was started, and nobody has waited for its end
    exited,
    killed,     ///< a signal has ended the program
    timed_out,  ///< run() has ended the program, because its time was over
  };
  Outcome outcome = Outcome::not_found;
  /// The program's exit code, if it has `exited`. The system passes on only codes up to 255, but installers
  /// also have greater ones, such as 3010 for "restart required". A program can write such a code, as decimal
  /// text, to the descriptor whose number is in its environment variable ELKFW_EXIT_FD.
  std::int64_t exit_code = 0;

  [[nodiscard]] bool succeeded() const { return outcome == Outcome::exited && exit_code == 0; }
};

/// How a child is started, and what happens to its input and output.
struct RunOptions {
  std::string folder;  ///< the child's working folder; empty for the working folder of this program
  /// What the child reads from its standard input. Without a value the child reads nothing.
  std::optional<std::string> input;
  /// Called for each byte that the child writes to its standard output or standard error. Without this
  /// function the output is dropped. The calls come on the thread that is in run() or Child::wait(). While no
  /// thread is in one of these functions, nobody reads the output, and a child that writes much may have to
  /// wait.
  std::function<void(char)> output;
};

/// A program that was started as a child process. The program runs on when this object is destroyed. A thread
/// then waits for its end, because the system keeps what is left of a child until its parent has done so.
class Child : public Waitable {
 public:
  /// Starts the program `arguments[0]`, which is a path or a name on the search path. Returns null when it
  /// can't be started, and `why` then tells the reason.
  [[nodiscard]] static std::unique_ptr<Child> start(const std::vector<std::string>& arguments,
                                                    const RunOptions& options, RunResult::Outcome& why);
  ~Child() override;

  /// Waits for the child's end and returns how it has ended. Returns nothing when `ms` milliseconds have
  /// passed first. Only one thread at a time may call this.
  [[nodiscard]] std::optional<RunResult> wait(int ms = forever);
  /// Ends the child and the programs that it has started, except those that have begun a session or group of
  /// their own. Does nothing once wait() has told of the child's end. Any thread may call.
  void kill();
  /// Returns the system's number of the child process.
  [[nodiscard]] int id() const;

  [[nodiscard]] int wait_descriptor() const override;

 private:
  struct State;
  explicit Child(std::shared_ptr<State> state);
  std::shared_ptr<State> state_;
};

/// Starts a program and waits for its end. A program that runs longer than `ms` milliseconds is killed.
[[nodiscard]] RunResult run(const std::vector<std::string>& arguments, const RunOptions& options = {},
                            int ms = forever);
/// Starts a program and does not wait for its end. The program's output is dropped. Returns `running`, or why
/// the program could not be started.
RunResult run_detached(const std::vector<std::string>& arguments, const RunOptions& options = {});

/// Splits a command line into its arguments by the quoting rules of Windows. Blanks separate the arguments,
/// except between double quotes. A backslash is an ordinary character, unless a double quote follows: `\"`
/// stands for the quote itself.
[[nodiscard]] std::vector<std::string> split_command_line(std::string_view line);

/// Returns true when a program with this file name runs. Upper and lower case make no difference, and an
/// ending ".exe" does not matter.
[[nodiscard]] bool is_process_running(std::string_view executable);

}  // namespace plat
