#include "machine/units/cleaning/recipes.h"

#include <algorithm>

#include "model/inks.h"
#include "model/parameters.h"

namespace {

/// The place of each colour code in the order of purging. Channels without a colour (code 0) are not purged.
constexpr int purgeRank[inkColourCount] = {30, 1,  13, 4,  8,  10, 11, 6,  7,  2,  3, 5, 24,
                                           23, 22, 16, 20, 21, 18, 19, 14, 15, 17, 9, 12};

int Milliseconds(ParmHandle seconds, int divisor = 1) {
  return Parm(seconds).GetInt() / divisor * 1000;
}

CleaningRecipe AllSteps(CleaningKind kind) {
  using enum InkPressure;
  const bool noRefill = !Parm("InkSupply.Cleaning.Load2TankDuringPurge").IsOn();
  const int heads = std::max(1, Parm("HeadsLayout.NumberOfHeads").GetInt());
  constexpr bool perGroup = true;

  // A, B, pressure, disabled, purge
  const InkValves press = {false, false, positive, true, false};
  const InkValves pulse = {true, false, positive, true, true};
  const InkValves drip = {true, false, atmospheric, noRefill, true};
  const InkValves purge = {true, false, positive, noRefill, true};
  const InkValves flush = {true, true, positive, noRefill, true};

  switch (kind) {
    case cleaningSoft:
      return {{pulse, 1000, perGroup},  //
              {drip, Milliseconds("InkSupply.Cleaning.SoftCleaningTime")}};
    case cleaningNormal:
      return {{press, Milliseconds("InkSupply.Cleaning.PreOpDelay")},
              {purge, Milliseconds("InkSupply.Cleaning.CleaningTime"), perGroup}};
    case cleaningStrong:
      return {{press, Milliseconds("InkSupply.Cleaning.PreOpDelay")},
              {flush, Milliseconds("InkSupply.Cleaning.StrongPurgeTime1", heads)},
              {purge, Milliseconds("InkSupply.Cleaning.StrongPurgeTime2", heads), perGroup}};
  }
  return {};
}

}  // namespace

CleaningRecipe RecipeOf(CleaningKind kind) {
  CleaningRecipe recipe = AllSteps(kind);
  std::erase_if(recipe, [](const CleaningStep& step) { return step.durationMs == 0; });
  return recipe;
}

std::vector<InkSelection> PurgeGroups(InkSelection inks) {
  std::vector<InkSelection> groups;
  for (int rank = 0; rank < inkColourCount; ++rank) {
    InkSelection group;
    for (int ink = 0; ink < inkChannelLimit; ++ink) {
      group[ink] =
          inks[ink] && InkChannelInUse(ink) && purgeRank[KnownInkColour(InkChannelColour[ink])] == rank;
    }
    if (group.any()) groups.push_back(group);
  }
  return groups;
}
