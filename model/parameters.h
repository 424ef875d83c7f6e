#pragma once

#include <deque>

#include "frameworklib/core/parameters/parm.h"
#include "model/parameter_table.h"

// By these functions the code reaches a parameter of the catalogue. The compiler looks the name up, so a
// misspelt name does not compile. At run time only one pointer is read, so the automation cycle may use these
// functions too. Any thread.
//
//   Parm("Motion.Carriage.JogSpeed").GetInt()
//   Parm("HeadGap").GetDouble()                           the same as Parm(182)
//   Parm("InkSupply.Color%d.TargetMeniscus", colour)      colour, column, row and trim count from 0
//   Parm("HeadsLayout.Color%dRow%d.Port", column, row)
//   ParmId("HeadGap")                                     a constant: the id of the control that shows it
//   constexpr ParmHandle option = "Options.EnableDryer";  for tables and arguments
//
// Some parameters are bound to a word that the machine's code writes as well. Read such a word itself and not
// its parameter, because the parameter takes over a new value of the word only later.
//
// TWFparm::FindByName and GetById are for names and ids that come from outside the program.

/// Makes all parameters of the catalogue, as they are for this machine's model (ModelIndex), and owns them.
/// Only one such object may exist at a time. It has to be made before the first TWFparm::Load, and to outlive
/// the threads that use parameters.
class ParameterCatalogue {
 public:
  ParameterCatalogue();
  ~ParameterCatalogue();

 private:
  std::deque<TWFparm> parameters_;
};

namespace catalogue {

/// The most columns and rows of heads that a machine can have, and the number of voltage trims of each head.
inline constexpr int headColumns = 8, headRows = 8, headTrims = 4;

/// All ids of parameters are below this number.
inline constexpr int idEnd = 2048;
/// The size of the table `slots`. A parameter's slot has the number of its id. From idEnd on there is one
/// more slot for each row of the catalogue, which is used only if the row's parameter has no id.
inline constexpr int slotCount = idEnd + std::size(numberRows) + std::size(choiceRows) + std::size(textRows);
/// The parameters by their slots. All are null while there is no ParameterCatalogue.
extern TWFparm* slots[slotCount];

/// Returns TWFparm::Null, for a caller who has asked for a parameter that does not exist: there is no
/// ParameterCatalogue, or an index is out of range. That is a fault in the code, so a debug build stops here.
/// Any other build logs the first such fault. `firstSlot` is the slot of the parameter, or of the first
/// one in a run of equal parameters.
[[gnu::cold]] TWFparm& Missing(int firstSlot);

// These functions exist only for the compiler's messages. When a handle is wrong, the compiler refuses the
// call of one of them, and so names what is wrong.
void NoSuchParameterInTheCatalogue();
void WrongNumberOfIndexesForThisParameter();
void ThisParameterHasNoId();

/// Where the parameters of one row of the catalogue are.
struct Place {
  int slot = 0;   ///< the slot of the row's first parameter
  int count = 0;  ///< how many parameters the row has, in consecutive slots
  const char* name = "";
};

/// Returns the place of the row with this name. When `name` is null, returns the place of the row to which
/// the id belongs. Does not compile when there is no such row.
consteval Place Find(const char* name, int id) {
  Place place;
  int spareSlot = idEnd;  // the slot of the present row if its parameter has no id
  const auto search = [&](const auto& rows) {
    for (const auto& row : rows) {
      // With the builtin the compiler is many times faster than with std::string_view.
      if (name ? __builtin_strcmp(row.name, name) == 0 : id >= row.ids.first && id <= row.ids.last) {
        place = {row.ids.first != 0 ? row.ids.first : spareSlot, row.ids.last - row.ids.first + 1, row.name};
        return true;
      }
      ++spareSlot;
    }
    return false;
  };
  // The id 0 stands for a parameter without an id, so it finds none.
  const bool canBeFound = name || id != 0;
  if (!canBeFound || !(search(numberRows) || search(choiceRows) || search(textRows))) {
    NoSuchParameterInTheCatalogue();
  }
  return place;
}

/// Returns how many indexes a parameter's name asks for: one for each "%d".
constexpr int IndexesOf(const char* name) {
  int count = 0;
  for (; *name != 0; ++name) count += *name == '%';
  return count;
}

/// A parameter that the compiler has found in the catalogue, or a run of equal parameters. `Indexes` tells
/// how many numbers choose one parameter of the run, such as 2 for a head's column and row. It is 0 for a
/// single parameter.
template <int Indexes>
class Handle {
 public:
  consteval Handle(const char* name) : Handle(Find(name, 0)) {}
  /// Finds a parameter by its id. A handle without indexes takes any id, also that of a single parameter in a
  /// run. A handle to a run takes only the first id of the run.
  consteval Handle(int id) : slot_(id), count_(1) {
    const Place place = Find(nullptr, id);
    if (Indexes == 0) return;
    if (id != place.slot) NoSuchParameterInTheCatalogue();
    *this = Handle(place);
  }

  /// Returns the parameter at this place in the run. The first parameter has the place 0.
  [[nodiscard]] TWFparm& At(int offset) const {
    TWFparm* const parm = offset >= 0 && offset < count_ ? slots[slot_ + offset] : nullptr;
    return parm ? *parm : Missing(slot_);
  }
  /// Returns the id of the parameter, or of the first one in a run. Returns 0 when there is no id.
  [[nodiscard]] constexpr int id() const { return slot_ < idEnd ? slot_ : 0; }

 private:
  consteval explicit Handle(Place place) : slot_(place.slot), count_(place.count) {
    if (IndexesOf(place.name) != Indexes) WrongNumberOfIndexesForThisParameter();
  }

  int slot_, count_;
};

/// Two indexes choose one parameter of a run. Returns the parameter's place in the run. For each value of
/// `outer` the run has `size` parameters, of which `inner` chooses one. An index that is out of range gives a
/// place outside the run, which Handle::At refuses.
constexpr int Offset(int outer, int inner, int size) {
  return inner >= 0 && inner < size ? outer * size + inner : -1;
}

}  // namespace catalogue

using ParmHandle = catalogue::Handle<0>;        ///< a single parameter
using ColourParmHandle = catalogue::Handle<1>;  ///< a parameter for each colour, or for each speed class
using HeadParmHandle = catalogue::Handle<2>;    ///< a parameter for each head
using TrimParmHandle = catalogue::Handle<3>;    ///< a parameter for each voltage trim of each head

[[nodiscard]] inline TWFparm& Parm(ParmHandle handle) {
  return handle.At(0);
}
[[nodiscard]] inline TWFparm& Parm(ColourParmHandle handle, int colour) {
  return handle.At(colour);
}
[[nodiscard]] inline TWFparm& Parm(HeadParmHandle handle, int column, int row) {
  return handle.At(catalogue::Offset(row, column, catalogue::headColumns));
}
[[nodiscard]] inline TWFparm& Parm(TrimParmHandle handle, int column, int row, int trim) {
  const int head = catalogue::Offset(row, column, catalogue::headColumns);
  return handle.At(catalogue::Offset(head, trim, catalogue::headTrims));
}

/// Returns the id of a parameter, or the first id of a run. The control that shows the parameter has the same
/// id. Does not compile for a parameter without an id.
[[nodiscard]] consteval int ParmId(const char* name) {
  const int slot = catalogue::Find(name, 0).slot;
  if (slot >= catalogue::idEnd) catalogue::ThisParameterHasNoId();
  return slot;
}
