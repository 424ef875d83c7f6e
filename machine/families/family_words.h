#pragma once

#include <array>

#include "frameworklib/automation/control/flag.h"

/// What only the VXK family has, as far as no driver uses it.
struct VxkWords {
  /// Inputs, one for each carriage: set while there is no ink in the trap.
  std::array<TWFflag, 2> vacuumTrap, degasserTrap;
  /// The keypad's selectors.
  TWFflag unwinderReverse, unwinderForward, unwinderFeed;

  // These last for the whole run.
  TWFflag trapWatchArmed;
};
