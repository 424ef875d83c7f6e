#pragma once

#include <array>

#include "frameworklib/automation/control/flag.h"
#include "platform/threads/shared.h"

/// The words that only the VX3 uses.
struct Vx3Words {
  /// Set once the program has looked at the rolls' dancers after its start. A roll whose dancer hung slack
  /// has then lost its learned direction, because its media may have been changed while the machine was off.
  TWFflag directionsChecked;
};

/// The words that only the VX4 family uses.
struct Vx4Words {
  /// The inputs of one set of keys. Not every set has all of these keys. After the halt key has halted the
  /// machine, the key `restoreHalt` ends the halt.
  struct Keys {
    TWFflag winderForward, winderReverse, unwinderForward, unwinderReverse;
    TWFflag mediaForward, pause, restoreHalt;
    TWFflag haltKey;  ///< 0 while the halt key is pressed
  };
  /// Names one key of a set, as in `IsPressed(&Keys::pause)`.
  using Key = TWFflag Keys::*;

  /// True when the key is pressed on the machine or on a roll module.
  [[nodiscard]] bool IsPressed(Key key) const { return machineKeys.*key || moduleKeys.*key; }

  /// The keys on the machine itself, those on the roll modules, and those of the front winder.
  Keys machineKeys, moduleKeys, frontWinderKeys;
  /// Outputs to the valves of the vacuum plate, one for each zone. A narrow machine has only the first three.
  std::array<TWFflag, 5> vacuumZones;
};

/// The words that only the VXK family uses. Words that its drivers use as well lie in `PlotterWords`.
struct VxkWords {
  /// The keypad's selectors for the unwinder. The first two give the direction in which the roll runs. The
  /// third is set when the roll is to feed the media, and clear when the roll is only to hold the media back.
  TWFflag unwinderReverse, unwinderForward, unwinderFeed;
  /// The selected direction, once the unwinder has shown that it feeds the media in this direction: 1
  /// forward, -1 reverse, 0 none. This word outlasts a restart of the machine, so the test is not repeated.
  /// After a feed back, for example, much media hangs between unwinder and belt, and the test would fail
  /// although the direction is right.
  plat::Shared<int> unwinderFeedDirection = 0;

  /// Set once all vacuum traps of the carriages, in which no ink should gather, have been dry in this run of
  /// the program. Before that, ink in a trap is not reported.
  TWFflag trapWatchArmed;
};
