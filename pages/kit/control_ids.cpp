#include "pages/kit/control_ids.h"

#include <array>
#include <utility>

namespace {

template <int... lines>
consteval std::array<ControlLine, sizeof...(lines)> Collect(std::integer_sequence<int, lines...>) {
  return {controlLine<lines>...};
}
constexpr auto allLines = Collect(std::make_integer_sequence<int, controlLineCount>());

/// The lines that give controls their ids; 0 is none.
struct Owners {
  std::array<int, catalogue::idEnd> line{};  ///< by id
  int second = 0;                            ///< a line whose id another control has already
  int first = 0;                             ///< the line of that control
};

consteval Owners FindOwners() {
  Owners owners;
  for (int number = 0; number < controlLineCount; ++number) {
    const ControlLine& line = allLines[number];
    // A second name for a control is made of the first one.
    if (line.source.empty() || line.source.starts_with("ID_")) continue;
    for (int id = line.ids.first; id <= line.ids.last; ++id) {
      if (owners.line[id] != 0) owners.second = number, owners.first = owners.line[id];
      owners.line[id] = number;
    }
  }
  return owners;
}
constexpr Owners owners = FindOwners();

// The line of a control that has the id of something else, without being made of its name; 0 for none.

consteval int LineThatTakesAParameter() {
  int line = 0;
  const auto search = [&](const auto& rows) {
    for (const auto& row : rows) {
      if (row.ids.first == 0) continue;
      for (int id = row.ids.first; id <= row.ids.last; ++id) {
        const int owner = owners.line[id];
        if (owner != 0 && !allLines[owner].source.starts_with("ParmId")) line = owner;
      }
    }
  };
  search(catalogue::numberRows);
  search(catalogue::choiceRows);
  search(catalogue::textRows);
  return line;
}

consteval int LineThatTakesAKey() {
  for (const int key : machineKeys) {
    const int owner = owners.line[key];
    if (owner != 0 && !allLines[owner].source.starts_with("key")) return owner;
  }
  return 0;
}

consteval int LastId() {
  int last = catalogue::idEnd - 1;
  while (owners.line[last] == 0) --last;
  return last;
}

// The compiler says which lines of the header it means.
static_assert(owners.second == 0, "this line has the id of another control");
static_assert(owners.first == 0, "that one is in this line");
static_assert(LineThatTakesAParameter() == 0,
              "this line has the id of a parameter, but is not made of ParmId");
static_assert(LineThatTakesAKey() == 0, "this line has the id of a machine's key, but is not made of it");
static_assert(firstFreeControl == LastId() + 1, "firstFreeControl has to move on");

}  // namespace
