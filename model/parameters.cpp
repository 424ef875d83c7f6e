#include "model/parameters.h"

#include <algorithm>
#include <cassert>
#include <memory>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm_hooks.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/job_state.h"

using namespace catalogue;

TWFparm* catalogue::slots[slotCount];

namespace {

/// Returns true when each row has the number of ids that fits the number of "%d" in its name, and all ids are
/// below idEnd.
constexpr bool HasSoundIds(const auto& rows) {
  return std::ranges::all_of(rows, [](const auto& row) {
    // How many parameters a row has, by the number of "%d" in its name. Without "%d" the row has a single
    // parameter. One "%d" stands for the colours, two stand for the heads, and three for the voltage trims of
    // the heads. Only a row with one "%d" may have fewer parameters, such as the row with a parameter for
    // each of the four speed classes.
    constexpr int longestRun[] = {1, inkChannelLimit, headColumns * headRows,
                                  headColumns * headRows * headTrims};
    const int count = row.ids.last - row.ids.first + 1;
    const int indexes = IndexesOf(row.name);
    const bool fitsName = indexes == 1 ? count > 1 && count <= longestRun[1] : count == longestRun[indexes];
    return fitsName && row.ids.last < idEnd;
  });
}
static_assert(HasSoundIds(numberRows) && HasSoundIds(choiceRows) && HasSoundIds(textRows));

/// Returns the name by which files, browsers and peers know one parameter of a run, such as
/// "HeadsLayout.Color2Row1.Port". `indexInRun` counts from 0, but the numbers in the name count from 1.
/// Returns an empty text for a name without a point, because only the code knows such a parameter.
std::string NameOf(std::string name, int indexInRun) {
  if (name.find('.') == name.npos) return "";
  // The first number is the colour or the head's column, the second is the head's row. A run for heads begins
  // with all columns of the first row. No name with a point has a third number.
  for (const int number : {indexInRun % headColumns + 1, indexInRun / headColumns + 1}) {
    const std::size_t place = name.find("%d");
    if (place != name.npos) name.replace(place, 2, std::to_string(number));
  }
  return name;
}

/// Returns the word of one parameter in a run. `first` is the word of the run's first parameter, and the
/// others follow it in an array. A null pointer stays null, because it only names the parameter's type.
TWFbound WordOf(const TWFbound& first, int indexInRun) {
  return std::visit([&](auto* word) -> TWFbound { return word ? word + indexInRun : word; }, first);
}

/// Returns how many rows of heads the carriage of this model has room for.
int MaxHeadRows() {
  switch (ModelIndex) {
    using enum MachineModel;
    case Corvina:
      return 8;
    case VXKevo:
    case VXK_20:
      return 4;
    case VXK:
    case VXK2:
      return 3;
    case ZE7:
      return 2;
    default:
      return 1;
  }
}

/// Returns a copy of `row` for one parameter of the row's run. The copy has this parameter's own word, and
/// the default and the limits that the parameter has on this machine's model.
NumberRow Fitted(NumberRow row, int indexInRun) {
  switch (row.ids.first) {
    case ParmId("HeadsLayout.Color%dRow%d.Port"):
      // Each row of heads has a controller of its own, and each column has a port there. The value is 10 *
      // controller + port, and both count from 1.
      row.defaultValue = 10 * (indexInRun / headColumns + 1) + indexInRun % headColumns + 1;
      break;
    case ParmId("HeadsLayout.NumberOfColors"):
      if (ModelIndex == MachineModel::VX3evo) row.defaultValue = row.max = 4;
      break;
    case ParmId("MaxHeadRows"):
      // This parameter is never stored or edited, so its default is its value.
      row.defaultValue = MaxHeadRows();
      break;
  }
  row.word = WordOf(row.word, indexInRun);
  return row;
}

/// Returns the choices that `list` names, with a '|' between two of them. Returns null for an empty list.
TWFchoices Choices(std::string_view list) {
  if (list.empty()) return nullptr;
  std::vector<std::string> choices;
  for (const auto& choice : std::views::split(list, '|')) choices.emplace_back(choice.begin(), choice.end());
  return std::make_shared<const std::vector<std::string>>(std::move(choices));
}

/// Carries a parameter's new value into the machine. Nearly all parameters need no such call, because the
/// machine reads their values when it needs them.
void FollowChange(const TWFparm& parameter) {
  if (&parameter == &Parm("Status.CurrentMediaName")) MEDIA_FollowName();
  if (&parameter == &Parm("Motion.CarriageHeight.OffsetMM")) MEDIA_ApplyHeadGapOffset();
}

/// Returns why a browser must not set the parameter to this text now, or an empty text. The panel does not
/// offer such a change at that time either.
std::string WhyNotNow(const TWFparm& parameter, std::string_view text) {
  const bool isMedia = &parameter == &Parm("Status.CurrentMediaName");
  // The controllers of the heads and the belt's advances would no longer fit each other.
  const bool isRows = &parameter == &Parm("Settings.ActiveHeadsRows");
  if ((isMedia || isRows) && JobRuns()) return "It cannot be changed during a job.";
  return isMedia ? MEDIA_WhyNotCurrent(text) : "";
}

}  // namespace

ParameterCatalogue::ParameterCatalogue() {
  // A parameter with an id has the slot of this number. For a parameter without an id, each row has one more
  // slot from idEnd on. catalogue::Find counts these slots in the same way, so the order of the tables
  // matters.
  int spareSlot = idEnd;
  // Makes the parameters of all rows in a table, and notes them in `slots`. `init` gives a parameter its
  // name, id, type and values. Its last argument is the parameter's index in its run.
  const auto forEach = [&](const auto& rows, const auto& init) {
    for (const auto& row : rows) {
      for (int i = 0; i <= row.ids.last - row.ids.first; ++i) {
        const int id = row.ids.first + i;
        TWFparm& parm = parameters_.emplace_back();
        init(parm, row, NameOf(row.name, i), id, i);
        slots[id != 0 ? id : spareSlot] = &parm;
      }
      ++spareSlot;
    }
  };
  forEach(numberRows, [](TWFparm& parm, const NumberRow& common, const std::string& name, int id, int i) {
    const NumberRow row = Fitted(common, i);
    parm.Init(name, row.min, row.defaultValue, row.max, row.word, id, row.format);
    // What the program has measured counts after a restart too, even if it is beyond the limits.
    if (row.origin == measured) parm.AllowAnyStoredValue();
  });
  forEach(choiceRows, [](TWFparm& parm, const ChoiceRow& row, const std::string& name, int id, int i) {
    const TWFchoices choices = Choices(row.choices);
    parm.Init(name, 0, row.defaultChoice, choices->size() - 1, WordOf(row.word, i), id, "", choices);
  });
  forEach(textRows, [](TWFparm& parm, const TextRow& row, const std::string& name, int id, int i) {
    parm.InitText(name, row.defaultText, row.word ? row.word + i : nullptr, id, row.format, row.excluded,
                  Choices(row.choices));
  });
  ParmHooks.onChange = FollowChange;
  ParmHooks.whyNotNow = WhyNotNow;
}

ParameterCatalogue::~ParameterCatalogue() {
  ParmHooks.onChange = nullptr;
  ParmHooks.whyNotNow = nullptr;
  std::ranges::fill(slots, nullptr);
}

TWFparm& catalogue::Missing(int firstSlot) {
  assert(!"A parameter was used without a ParameterCatalogue, or beyond the end of its run");
  static plat::Shared<bool> told;
  if (!told.exchange(true))
    TWFlogger::Printf(0, "No such parameter at or after %d of the catalogue", firstSlot);
  return TWFparm::Null;
}
