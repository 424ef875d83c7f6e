#pragma once

#include <array>

#include "frameworklib/automation/control/flag.h"

/// What only the VX3 has.
struct Vx3Words {
  TWFflag directionsChecked;  ///< against the dancers, once in a run
};

/// What only the VX4 family has.
struct Vx4Words {
  /// Inputs. Not every set has all of them.
  struct Keys {
    TWFflag winderForward, winderReverse, unwinderForward, unwinderReverse;
    TWFflag mediaForward, pause, restoreHalt;
    TWFflag haltKey;  ///< clear while it is pressed
  };
  using Key = TWFflag Keys::*;

  /// On the machine or on a roll module.
  [[nodiscard]] bool IsPressed(Key key) const { return machineKeys.*key || moduleKeys.*key; }

  Keys machineKeys, moduleKeys, frontWinderKeys;
  std::array<TWFflag, 5> vacuumZones;  ///< outputs
};

/// What only the VXK family has, as far as no driver uses it.
struct VxkWords {
  /// The keypad's selectors.
  TWFflag unwinderReverse, unwinderForward, unwinderFeed;

  // These last for the whole run.
  TWFflag trapWatchArmed;
};
