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
#include "model/machine_model.h"

using namespace catalogue;

TWFparm* catalogue::slots[slotCount];

namespace {

/// Whether each row has as many ids as the "%d" of its name ask for, all of them below idEnd.
constexpr bool HasSoundIds(const auto& rows) {
  return std::ranges::all_of(rows, [](const auto& row) {
    constexpr int longestRun[] = {1, inkChannelLimit, headColumns * headRows,
                                  headColumns * headRows * headTrims};
    const int count = row.ids.last - row.ids.first + 1;
    const int indexes = IndexesOf(row.name);
    const bool fitsName = indexes == 1 ? count > 1 && count <= longestRun[1] : count == longestRun[indexes];
    return fitsName && row.ids.last < idEnd;
  });
}
static_assert(HasSoundIds(numberRows) && HasSoundIds(choiceRows) && HasSoundIds(textRows));

/// The name that is known outside the code; empty for a parameter that is not stored.
std::string NameOf(std::string name, int indexInRun) {
  if (name.find('.') == name.npos) return "";
  for (const int number : {indexInRun % headColumns + 1, indexInRun / headColumns + 1}) {
    const std::size_t place = name.find("%d");
    if (place != name.npos) name.replace(place, 2, std::to_string(number));
  }
  return name;
}

TWFbound WordOf(const TWFbound& first, int indexInRun) {
  return std::visit([&](auto* word) -> TWFbound { return word ? word + indexInRun : word; }, first);
}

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

/// A row as it holds for one parameter of its run, on this model.
NumberRow Fitted(NumberRow row, int indexInRun) {
  switch (row.ids.first) {
    case ParmId("HeadsLayout.Color%dRow%d.Port"):
      // Each row of heads has a controller of its own, whose ports are the columns.
      row.defaultValue = 10 * (indexInRun / headColumns + 1) + indexInRun % headColumns + 1;
      break;
    case ParmId("HeadsLayout.NumberOfColors"):
      if (ModelIndex == MachineModel::VX3evo) row.defaultValue = row.max = 4;
      break;
    case ParmId("MaxHeadRows"):
      row.defaultValue = MaxHeadRows();
      break;
  }
  row.word = WordOf(row.word, indexInRun);
  return row;
}

TWFchoices Choices(std::string_view list) {
  if (list.empty()) return nullptr;
  std::vector<std::string> choices;
  for (const auto& choice : std::views::split(list, '|')) choices.emplace_back(choice.begin(), choice.end());
  return std::make_shared<const std::vector<std::string>>(std::move(choices));
}

}  // namespace

ParameterCatalogue::ParameterCatalogue() {
  int spareSlot = idEnd;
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
}

ParameterCatalogue::~ParameterCatalogue() {
  std::ranges::fill(slots, nullptr);
}

TWFparm& catalogue::Missing(int firstSlot) {
  assert(!"A parameter was used without a ParameterCatalogue, or beyond the end of its run");
  static plat::Shared<bool> told;
  if (!told.exchange(true))
    TWFlogger::Printf(0, "No such parameter at or after %d of the catalogue", firstSlot);
  return TWFparm::Null;
}
