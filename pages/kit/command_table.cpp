#include "pages/kit/command_table.h"

#include <algorithm>

bool RunCommandTable(const TWFcommand& command, CommandTable table) {
  return std::ranges::any_of(table, [&](const CommandRow& row) {
    if (!row.ids.Contains(command.id)) return false;
    const CommandCall call{command.id, command.id - row.ids.first, command.IsPress()};
    return UI_CarryOut(command, row.work, [&] { return row.handler(call) == CommandAnswer::done; });
  });
}
