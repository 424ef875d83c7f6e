#pragma once

#include <vector>

#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/ink/ink_valves.h"

/// What the valves of the selected inks do for a while.
struct CleaningStep {
  InkValves valves;
  int durationMs = 0;
  bool perGroup = false;  ///< where colours share a head, they are purged one after the other
};
using CleaningRecipe = std::vector<CleaningStep>;

/// The steps of a cleaning, with the times of the parameters. A step whose time is 0 is left out.
[[nodiscard]] CleaningRecipe RecipeOf(CleaningKind kind);

/// The given inks that are in use, in groups of one colour, in the order in which they are purged.
[[nodiscard]] std::vector<InkSelection> PurgeGroups(InkSelection inks);
