#pragma once

#include <vector>

#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/ink/ink_valves.h"

/// One step of a cleaning: how the valves of the selected inks stand, and for how long.
struct CleaningStep {
  InkValves valves;
  int durationMs = 0;
  /// True when the step is carried out for one colour after the other, on machines whose colours share a
  /// head.
  bool perGroup = false;
};
using CleaningRecipe = std::vector<CleaningStep>;

/// Returns the steps of a cleaning, with the times that the parameters give. A step whose time is 0 is left
/// out.
[[nodiscard]] CleaningRecipe RecipeOf(CleaningKind kind);

/// Divides `inks` into groups of one colour each, and returns the groups in the order in which they are
/// purged. An ink that is not in use or has no colour is left out.
[[nodiscard]] std::vector<InkSelection> PurgeGroups(InkSelection inks);
