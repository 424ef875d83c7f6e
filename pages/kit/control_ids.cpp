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
  /// The number of the line that gives the id to a control, by id. Lines count from 1, so 0 means that no
  /// control has the id.
  std::array<int, catalogue::idEnd> line{};
  // These two are 0 unless two controls have the same id. Then they are the lines of both.
  int duplicateLine = 0, originalLine = 0;
};

/// Finds out which line gives each id to a control, and whether two lines give the same id to different
/// controls.
consteval IdOwners FindOwners() {
  IdOwners owners;
  for (int number = 0; number < controlLineCount; ++number) {
    const ControlLine& line = allLines[number];
    // A line of control_ids.h without CONTROL or CONTROL_RUN has an empty entry in the table.
    const bool definesControl = !line.source.empty();
    // Some lines take their id from another line, such as CONTROL(ID_TEXT2, ID_TEXT1[1]). These two names are
    // meant to have the same id.
    const bool repeatsAnId = line.source.starts_with("ID_");
    if (!definesControl || repeatsAnId) continue;
    for (int id = line.ids.first; id <= line.ids.last; ++id) {
      // Lines count from 1, so 0 means that no line before this one has given the id to a control.
      if (owners.line[id] != 0) owners.duplicateLine = number, owners.originalLine = owners.line[id];
      owners.line[id] = number;
    }
  }
  return owners;
}
constexpr IdOwners owners = FindOwners();

/// Looks in control_ids.h for a line that gives a control the id of a parameter by mistake, which means that
/// the line does not take the id from ParmId. Returns the number of such a line, or 0 when there is none.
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

/// Looks in control_ids.h for a line that gives a control the id of a machine's key by mistake, which means
/// that the line does not take the id from the key. Returns the number of such a line, or 0 when there is
/// none.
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
// the number that is not 0 is the line of control_ids.h that the check's text speaks of.
static_assert(owners.duplicateLine == 0, "this line has the id of another control");
static_assert(owners.originalLine == 0, "that one is in this line");
static_assert(LineThatTakesAParameter() == 0,
              "this line has the id of a parameter, but is not made of ParmId");
static_assert(LineThatTakesAKey() == 0, "this line has the id of a machine's key, but is not made of it");
static_assert(firstFreeControl == LastId() + 1, "firstFreeControl has to move on");

}  // namespace
