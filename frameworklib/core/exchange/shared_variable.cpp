#include "frameworklib/core/exchange/shared_variable.h"

#include <algorithm>
#include <vector>

namespace {

/// Returns the variables that are offered to other programs. The table is never destroyed, because peers look
/// names up until the process ends.
plat::Guarded<std::vector<TWFshvar*>>& SharedTable() {
  static auto& table = *new plat::Guarded<std::vector<TWFshvar*>>;
  return table;
}

}  // namespace

void TWFshvar::Register() {
  SharedTable().with([this](auto& table) { table.push_back(this); });
}

TWFshvar* TWFshvar::Find(std::string_view name) {
  return SharedTable().with([name](const auto& table) -> TWFshvar* {
    const auto found = std::ranges::find(table, name, &TWFshvar::name);
    return found == table.end() ? nullptr : *found;
  });
}
