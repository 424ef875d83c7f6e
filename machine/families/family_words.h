#pragma once

#include <array>

#include "frameworklib/automation/control/flag.h"

/// What only the VX3 has.
struct Vx3Words {
  TWFflag directionsChecked;  ///< the rolls' directions were checked against their dancers in this run
};

/// What only the VX4 family has.
struct Vx4Words {
  /// Inputs of one set of keys. Not every set has all of them.
  struct Keys {
    TWFflag winderForward, winderReverse, unwinderForward, unwinderReverse;
    TWFflag mediaForward, pause, restoreHalt;
    TWFflag haltKey;  ///< clear while it is pressed
  };
  using Key = TWFflag Keys::*;

  /// True when the key is pressed on the machine or on a roll module.
  [[nodiscard]] bool IsPressed(Key key) const { return machineKeys.*key || moduleKeys.*key; }

  Keys machineKeys, moduleKeys, frontWinderKeys;
  std::array<TWFflag, 5> vacuumZones;  ///< outputs
};

/// What only the VXK family has. Words that drivers use as well lie in `PlotterWords`.
struct VxkWords {
  /// The keypad's selectors.
  TWFflag unwinderReverse, unwinderForward, unwinderFeed;

  TWFflag trapWatchArmed;  ///< all ink traps of the carriages have been dry in this run
};
