#include "pages/kit/control_ids.h"

#include <array>
#include <utility>

namespace {

/// Returns a table of what the lines of control_ids.h define, by the number of the line.
template <int... lines>
consteval std::array<ControlLine, sizeof...(lines)> Collect(std::integer_sequence<int, lines...>) {
  return {controlLine<lines>...};
}
constexpr auto allLines = Collect(std::make_integer_sequence<int, controlLineCount>());

/// Tells for each id which line of control_ids.h gives it to a control.
struct IdOwners {
  std::array<int, catalogue::idEnd> line{};  ///< by id; 0 when no control has the id
  // These two are 0 unless two controls have the same id. Then they are the lines of both.
  int duplicateLine = 0, originalLine = 0;
};

consteval IdOwners FindOwners() {
  IdOwners owners;
  for (int number = 0; number < controlLineCount; ++number) {
    const ControlLine& line = allLines[number];
    // A line that makes its id of another control's name ("ID_…") only gives that control a second name.
    if (line.source.empty() || line.source.starts_with("ID_")) continue;
    for (int id = line.ids.first; id <= line.ids.last; ++id) {
      if (owners.line[id] != 0) owners.duplicateLine = number, owners.originalLine = owners.line[id];
      owners.line[id] = number;
    }
  }
  return owners;
}
constexpr IdOwners owners = FindOwners();

/// Returns a line whose control has the id of a parameter, although the line does not name the parameter by
/// ParmId. Returns 0 when there is no such line.
consteval int LineThatTakesAParameter() {
  int line = 0;
  // Looks for the parameters in `rows`, which are rows of the parameter catalogue.
  const auto search = [&](const auto& rows) {
    for (const auto& row : rows) {
      if (row.ids.first == 0) continue;  // a parameter without an id is shown by no control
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

/// Returns a line whose control has the id of a machine's key, although the line does not name the key.
/// Returns 0 when there is no such line.
consteval int LineThatTakesAKey() {
  for (const int key : machineKeys) {
    const int owner = owners.line[key];
    if (owner != 0 && !allLines[owner].source.starts_with("key")) return owner;
  }
  return 0;
}

/// Returns the highest id that a control has.
consteval int LastId() {
  int last = catalogue::idEnd - 1;
  while (owners.line[last] == 0) --last;
  return last;
}

// When one of these checks fails, the compiler prints the two numbers that differ. In the first four checks
// the number that is not 0 is the line of control_ids.h that is wrong.
static_assert(owners.duplicateLine == 0, "this line has the id of another control");
static_assert(owners.originalLine == 0, "that one is in this line");
static_assert(LineThatTakesAParameter() == 0,
              "this line has the id of a parameter, but is not made of ParmId");
static_assert(LineThatTakesAKey() == 0, "this line has the id of a machine's key, but is not made of it");
static_assert(firstFreeControl == LastId() + 1, "firstFreeControl has to move on");

}  // namespace
