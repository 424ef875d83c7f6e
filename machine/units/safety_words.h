#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "platform/threads/shared.h"

/// A word that holds a text. The text has to exist until the program ends, as a literal does. Null stands for
/// no text.
using FixedText = plat::Shared<const char*>;

/// What an open cover halts: the carriage, or the media with its belt and rolls. An emergency button is no
/// cover.
enum CoverKind : std::uint8_t { coverNone = 0, coverOfCarriage = 1, coverOfMedia = 2 };

/// One of the emergency buttons or covers that the safety controller watches.
struct SafetyInput {
  /// The number of this input at the controller, from 1. A record with 0 is not used, and ends its list.
  plat::Shared<std::uint8_t> input;
  plat::Shared<CoverKind> kind;
  TWFflag closed;    ///< input: 0 while the cover is open
  FixedText text;    ///< tells the operator which cover is open
  DelayTimer delay;  ///< `closed` with a delay; only the cycle may use it
};

/// An external unit, such as a dryer, whose state the safety controller reports.
struct SafetyDevice {
  /// The units' places in `SafetyWords::devices`.
  enum Index { dryer = 2, unwinder = 4, winder = 5 };
  /// The bits of `status`. `reports` is set while the unit is connected.
  enum StatusBit : std::uint8_t { emergency = 0x01, ready = 0x20, alarm = 0x40, reports = 0x80 };

  TWFflag status;  ///< input
  /// The texts for the lowest three bits of `status`: an emergency of the unit, and its two emergency
  /// buttons.
  std::array<FixedText, 3> texts;
  FixedText failureText;  ///< for the bit `alarm`
  DelayTimer delay;       ///< the bit `alarm` with a delay; only the cycle may use it
};

/// The words of the safety controller. Families without such a controller set `lineStatus` and `operational`
/// once and for all.
struct SafetyWords {
  // Inputs.
  TWFflag globalEmergency;
  TWFflag restartEnabled;  ///< the emergency can be ended now
  TWFflag lineStatus;      ///< the safety bus to the external units works
  TWFflag teachRequired;   ///< the controller has to learn which units are on the safety bus
  TWFflag operational;     ///< the controller is at work
  TWFflag pauseRequest;    ///< somebody asks the print to pause
  TWFflag foldSwitch;      ///< a switch on the carriage that finds a fold
  /// The feedback of the contactors that switch these four units. `headsEdm` is set while the heads have
  /// power.
  TWFflag airBladeEdm, exhausterEdm, vacuumEdm, headsEdm;
  std::array<SafetyInput, 8> emergencies;
  std::array<SafetyInput, 16> covers;
  std::array<SafetyDevice, 8> devices;
  // Outputs. `serviceMode` tells the controller that a service engineer of the maker is logged in. Nothing in
  // the program sets the other two.
  TWFflag serviceMode, vacuumBelt;
  TWFvar<unsigned char> machineIsWide;

  TWFflag servicePulse;  ///< asks to leave the service mode for half a second, and is cleared afterwards
  TWFflag deviceAlarm;   ///< one of the first six external units reports an alarm
  /// What the panel shows while a cover of the carriage or of the media is open.
  FixedText carriageCoverText = "<Covers open!>", mediaCoverText = "<Pressure roll cover open!>";
};
