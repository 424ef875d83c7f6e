#pragma once

#include <concepts>
#include <functional>
#include <initializer_list>
#include <type_traits>
#include <utility>

#include "frameworklib/ui/window/command.h"
#include "pages/kit/control_id.h"

// The table by which a page, and the main panel, answers commands:
//
//   {ID_LOGIN, atOnce, LogIn},
//   {ID_INK1_FILL_UP, atOnce, [this](CommandCall call) { FillUp(call.which); }},
//   {ID_DEBUG_X_HOME, takesTime, HomeCarriage},
//   {ID_BEEP, held, [](CommandCall call) { Beep(call.pressed); }},
//
// An id may have several rows, which are asked in order until one has done it. So a command that asks first,
// and then works for long, is a row `atOnce` that answers `notMine` to go on, and a row `takesTime`.

struct CommandCall {
  int id;
  int which;     ///< its place in the row's range, from 0
  bool pressed;  ///< of a held row: what the button moves must move exactly when this is true
};

enum class CommandAnswer {
  done,
  notMine  ///< it goes on to the next row, the next page, the main panel
};

/// A function with or without a CommandCall as its argument. One that returns nothing has always done it.
class CommandHandler {
 public:
  template <class Function>
  requires std::invocable<Function, CommandCall> || std::invocable<Function> CommandHandler(
      Function function) {
    if constexpr (!std::invocable<Function, CommandCall>) {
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

struct CommandRow {
  ControlRange ids;
  TWFwork work;  ///< decides the thread of the handler; `held` is for UI_MOMENTARY controls
  CommandHandler handler;
};
using CommandTable = std::initializer_list<CommandRow>;

/// True when a row has done the command, or handed it to the command thread.
bool RunCommandTable(const TWFcommand& command, CommandTable table);
