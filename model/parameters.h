#pragma once

#include <deque>

#include "frameworklib/core/parameters/parm.h"
#include "model/parameter_table.h"

// How code reaches a parameter of the catalogue. The compiler looks the name up, so a slip does not compile,
// and at run time one pointer is read: fit for the automation cycle. Any thread.
//
//   Parm("Motion.Carriage.JogSpeed").GetInt()
//   Parm("HeadGap").GetDouble()                           the same as Parm(182)
//   Parm("InkSupply.Color%d.TargetMeniscus", colour)      colour, column, row and trim count from 0
//   Parm("HeadsLayout.Color%dRow%d.Port", column, row)
//   ParmId("HeadGap")                                     a constant: the id of the control that shows it
//   constexpr ParmHandle option = "Options.EnableDryer";  for tables and arguments
//
// Where a row is bound to a word that the machine writes too, read the word: the parameter follows it late.
// TWFparm::FindByName and GetById are for names and ids that come from outside.

/// Makes the catalogue's parameters, for the model in ModelIndex, and owns them. There is one at a time; it
/// is made before the first TWFparm::Load and outlives the threads that use parameters.
class ParameterCatalogue {
 public:
  ParameterCatalogue();
  ~ParameterCatalogue();

 private:
  std::deque<TWFparm> parameters_;
};

namespace catalogue {

inline constexpr int headColumns = 8, headRows = 8, headTrims = 4;

/// A parameter's slot is its id. Those without one follow, in the order of their rows.
inline constexpr int idEnd = 2048;
inline constexpr int slotCount = idEnd + std::size(numberRows) + std::size(choiceRows) + std::size(textRows);
/// All null while there is no ParameterCatalogue.
extern TWFparm* slots[slotCount];

/// For a use without a catalogue or beyond the end of a run, which is a fault of the caller: stops a debug
/// build; else logs it, the first time, and gives TWFparm::Null.
[[gnu::cold]] TWFparm& Missing(int firstSlot);

// Never defined. The compiler names one of these when it refuses a handle.
void NoSuchParameterInTheCatalogue();
void WrongNumberOfIndexesForThisParameter();
void ThisParameterHasNoId();

/// Where a row's parameters are.
struct Place {
  int slot = 0;  ///< of the first
  int count = 0;
  const char* name = "";
};

/// The row of that name or, without a name, the row that holds that id.
consteval Place Find(const char* name, int id) {
  Place place;
  int spareSlot = idEnd;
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
  if (!(name || id != 0) || !(search(numberRows) || search(choiceRows) || search(textRows))) {
    NoSuchParameterInTheCatalogue();
  }
  return place;
}

constexpr int IndexesOf(const char* name) {
  int count = 0;
  for (; *name != 0; ++name) count += *name == '%';
  return count;
}

/// A parameter, or with `Indexes` a run of them, that the compiler has found in the catalogue.
template <int Indexes>
class Handle {
 public:
  consteval Handle(const char* name) : Handle(Find(name, 0)) {}
  /// A handle to a run takes the run's first id. One without indexes takes any id, for that one parameter.
  consteval Handle(int id) : slot_(id), count_(1) {
    const Place place = Find(nullptr, id);
    if (Indexes == 0) return;
    if (id != place.slot) NoSuchParameterInTheCatalogue();
    *this = Handle(place);
  }

  /// The parameter at that place in the run.
  [[nodiscard]] TWFparm& At(int offset) const {
    TWFparm* const parm = offset >= 0 && offset < count_ ? slots[slot_ + offset] : nullptr;
    return parm ? *parm : Missing(slot_);
  }
  /// The id of the first parameter; 0 when it has none.
  [[nodiscard]] constexpr int id() const { return slot_ < idEnd ? slot_ : 0; }

 private:
  consteval explicit Handle(Place place) : slot_(place.slot), count_(place.count) {
    if (IndexesOf(place.name) != Indexes) WrongNumberOfIndexesForThisParameter();
  }

  int slot_, count_;
};

/// The place of part `inner` of element `outer` in a run whose elements have `size` parts each. Negative when
/// there is no such part.
constexpr int Offset(int outer, int inner, int size) {
  return inner >= 0 && inner < size ? outer * size + inner : -1;
}

}  // namespace catalogue

using ParmHandle = catalogue::Handle<0>;
using ColourParmHandle = catalogue::Handle<1>;  ///< one for each colour, or for each speed class
using HeadParmHandle = catalogue::Handle<2>;
using TrimParmHandle = catalogue::Handle<3>;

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

/// The id of a parameter, or the first of a run, which is also that of the control that shows it.
[[nodiscard]] consteval int ParmId(const char* name) {
  const int slot = catalogue::Find(name, 0).slot;
  if (slot >= catalogue::idEnd) catalogue::ThisParameterHasNoId();
  return slot;
}
