#pragma once

#include <array>

#include "frameworklib/automation/control/flag.h"

/// What only the VXK family has, as far as no driver uses it.
struct VxkWords {
  /// The keypad's selectors.
  TWFflag unwinderReverse, unwinderForward, unwinderFeed;

  // These last for the whole run.
  TWFflag trapWatchArmed;
};
