#include "pages/kit/command_table.h"

#include <algorithm>

bool RunCommandTable(const TWFcommand& command, CommandTable table) {
  return std::ranges::any_of(table, [&](const CommandRow& row) {
    if (!row.ids.Contains(command.id)) return false;
    // When `pressed` is true, the handler begins what is to end with the release, such as a motion. Only
    // handlers of the kind `held` are called again at the release. So for all other kinds `pressed` is false,
    // even when the button was just pressed.
    const bool isPressed = row.work == TWFwork::held && command.IsPress();
    const CommandCall call{command.id, command.id - row.ids.first, isPressed};
    return UI_CarryOut(command, row.work, [&] { return row.handler(call) == CommandAnswer::done; });
  });
}
