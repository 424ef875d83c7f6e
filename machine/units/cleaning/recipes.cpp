#include "machine/units/cleaning/recipes.h"

#include <algorithm>

#include "model/inks.h"
#include "model/parameters.h"

namespace {

/// The place of each colour in the order of purging, by the colour's code. The code 0 stands for a channel
/// without a colour. Its place 30 lies behind the last place that PurgeGroups looks for, so such a channel is
/// left out.
constexpr int purgeRank[inkColourCount] = {30, 1,  13, 4,  8,  10, 11, 6,  7,  2,  3, 5, 24,
                                           23, 22, 16, 20, 21, 18, 19, 14, 15, 17, 9, 12};

/// Returns the milliseconds of a time that a parameter gives in seconds. `divisor` divides the seconds, and
/// the rest of a second is dropped.
int Milliseconds(ParmHandle seconds, int divisor = 1) {
  return Parm(seconds).GetInt() / divisor * 1000;
}

/// Returns all steps of a cleaning, also those that take no time.
CleaningRecipe AllSteps(CleaningKind kind) {
  using enum InkPressure;
  // Without this option no step of a recipe refills the tanks. With it three of the steps that are defined
  // below do: `drip`, `purge` and `flush`.
  const bool noRefill = !Parm("InkSupply.Cleaning.Load2TankDuringPurge").IsOn();
  // A machine can have two sets of heads, which each print all colours. The parameters give the two purge
  // times of a strong cleaning for one set, and with two sets these times are halved. No other time depends
  // on the number of sets.
  const int headSets = std::max(1, Parm("HeadsLayout.NumberOfHeads").GetInt());
  // With this flag a step is carried out for one colour after the other, on machines whose colours share a
  // head.
  constexpr bool perGroup = true;

  // In these steps `a` opens the inlets of the heads, `b` opens their outlets, `disabled` stops the refill of
  // the tanks, and `purge` runs the pumps that suck the ink out of the capping.

  // The tanks come under pressure, while the heads are still closed.
  const InkValves press = {.pressure = positive, .disabled = true};
  // A short push of ink through the heads.
  const InkValves pulse = {.a = true, .pressure = positive, .disabled = true, .purge = true};
  // Ink runs out of the heads without pressure.
  const InkValves drip = {.a = true, .pressure = atmospheric, .disabled = noRefill, .purge = true};
  // Ink is pressed through the nozzles.
  const InkValves purge = {.a = true, .pressure = positive, .disabled = noRefill, .purge = true};
  // Ink is pressed through the heads, and also out of their outlets.
  const InkValves flush = {.a = true, .b = true, .pressure = positive, .disabled = noRefill, .purge = true};

  switch (kind) {
    case cleaningSoft:
      return {{pulse, 1000, perGroup},  // for 1000 ms
              {drip, Milliseconds("InkSupply.Cleaning.SoftCleaningTime")}};
    case cleaningNormal:
      return {{press, Milliseconds("InkSupply.Cleaning.PreOpDelay")},
              {purge, Milliseconds("InkSupply.Cleaning.CleaningTime"), perGroup}};
    case cleaningStrong:
      return {{press, Milliseconds("InkSupply.Cleaning.PreOpDelay")},
              {flush, Milliseconds("InkSupply.Cleaning.StrongPurgeTime1", headSets)},
              {purge, Milliseconds("InkSupply.Cleaning.StrongPurgeTime2", headSets), perGroup}};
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
