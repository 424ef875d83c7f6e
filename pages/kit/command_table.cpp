#include "pages/kit/command_table.h"

#include <algorithm>

bool RunCommandTable(const TWFcommand& command, CommandTable table) {
  return std::ranges::any_of(table, [&](const CommandRow& row) {
    if (!row.ids.Contains(command.id)) return false;
    // Only held rows get the release, so no other is told of the press: what it began would go on for ever.
    const bool isPressed = row.work == TWFwork::held && command.IsPress();
    const CommandCall call{command.id, command.id - row.ids.first, isPressed};
    return UI_CarryOut(command, row.work, [&] { return row.handler(call) == CommandAnswer::done; });
  });
}
