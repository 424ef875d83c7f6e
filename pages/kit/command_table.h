#pragma once

#include <concepts>
#include <functional>
#include <initializer_list>
#include <type_traits>
#include <utility>

#include "frameworklib/ui/window/command.h"
#include "pages/kit/control_id.h"

// A page answers its commands by a table, and so does the main panel:
//
//   {ID_LOGIN, atOnce, LogIn},
//   {ID_INK1_FILL_UP, atOnce, [this](CommandCall call) { FillUp(call.which); }},
//   {ID_DEBUG_X_HOME, takesTime, HomeCarriage},
//   {ID_BEEP, held, [](CommandCall call) { Beep(call.pressed); }},
//
// Each row names the ids that it answers, how its handler works (TWFwork), and the handler itself. Several
// rows may answer the same id. They are tried in order until one has answered the command. So a command that
// first asks the operator, and then works for long, has two rows. The first is `atOnce`, and answers
// `goesOn` when the work is to begin. The second is `takesTime`, and does the work.

/// The command as the handler of a row gets it.
struct CommandCall {
  int id;
  int which;  ///< the place of `id` in the row's range, counted from 0
  /// True when the button of a row `held` was pressed, and false when it was released. So the handler begins
  /// a motion when this is true, and ends the motion when this is false. In rows of another kind this is
  /// always false.
  bool pressed;
};

/// How a handler has answered a command.
enum class CommandAnswer {
  done,
  /// The command goes on to the table's next row with its id. After the last row it goes on to the next page,
  /// and then to the main panel.
  goesOn
};

/// The function that answers the commands of a row. It may take a CommandCall or nothing. If it returns
/// nothing, the command counts as `done`.
class CommandHandler {
 public:
  template <class Function>
  requires std::invocable<Function, CommandCall> || std::invocable<Function> CommandHandler(
      Function function) {
    if constexpr (!std::invocable<Function, CommandCall>) {
      // The function takes no CommandCall. So it is wrapped in a function that takes one and ignores it, and
      // the assignment calls this constructor again for the wrapper.
      *this = [function](CommandCall) { return function(); };
    } else if constexpr (std::is_void_v<std::invoke_result_t<Function, CommandCall>>) {
      function_ = [function](CommandCall call) {
        function(call);
        return CommandAnswer::done;
      };
    } else {
      function_ = std::move(function);
    }
  }

  [[nodiscard]] CommandAnswer operator()(CommandCall call) const { return function_(call); }

 private:
  std::function<CommandAnswer(CommandCall)> function_;
};

/// A row of a command table: which commands it answers, and how.
struct CommandRow {
  ControlRange ids;
  TWFwork work;  ///< decides the thread of the handler; `held` is for buttons that act while they are held
  CommandHandler handler;
};
using CommandTable = std::initializer_list<CommandRow>;

/// Offers the command to the rows of the table. Returns true when a row has answered the command, or has
/// handed it to the command thread.
bool RunCommandTable(const TWFcommand& command, CommandTable table);
