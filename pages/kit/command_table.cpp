#include "pages/kit/command_table.h"

#include <algorithm>

bool RunCommandTable(const TWFcommand& command, CommandTable table) {
  return std::ranges::any_of(table, [&](const CommandRow& row) {
    if (!row.ids.Contains(command.id)) return false;
    // Only a row of the kind `held` is told of the press, because only such a row is called again at the
    // release. What another row began at the press would not end with the release.
    const bool isPressed = row.work == TWFwork::held && command.IsPress();
    const CommandCall call{command.id, command.id - row.ids.first, isPressed};
    return UI_CarryOut(command, row.work, [&] { return row.handler(call) == CommandAnswer::done; });
  });
}
