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
/// cover, so it has the kind `coverNone`.
enum CoverKind : std::uint8_t { coverNone = 0, coverOfCarriage = 1, coverOfMedia = 2 };

/// One of the emergency buttons or covers that the safety controller watches.
struct SafetyInput {
  /// The number of this input at the controller, from 1. A record with 0 is not used, and ends its list.
  plat::Shared<std::uint8_t> input;
  plat::Shared<CoverKind> kind;
  TWFflag closed;    ///< 0 while the cover is open or the emergency button is pressed
  FixedText text;    ///< tells the operator which cover is open
  DelayTimer delay;  ///< `closed` with a delay; has no effect, because nothing in the program reads it
};

/// An external unit, such as a dryer, whose state the safety controller reports.
struct SafetyDevice {
  /// The units' places in `SafetyWords::devices`.
  enum Index { dryer = 2, unwinder = 4, winder = 5 };
  /// The bits of `status`. `reports` is set while the unit is connected.
  enum StatusBit : std::uint8_t { emergency = 0x01, ready = 0x20, alarm = 0x40, reports = 0x80 };

  TWFflag status;  ///< what the controller reports of the unit, bit by bit
  /// The texts for the lowest three bits of `status`: an emergency of the unit, and its two emergency
  /// buttons.
  std::array<FixedText, 3> texts;
  FixedText failureText;  ///< for the bit `alarm`
  DelayTimer delay;       ///< the bit `alarm` with a delay; only the cycle may use it
};

/// The words of the safety controller. Families without such a controller set `lineStatus` and `operational`
/// to 1 once and for all, as if a controller worked.
struct SafetyWords {
  // Inputs.
  TWFflag globalEmergency;  ///< set during an emergency; the program reads `Plotter.emergencyHalt` instead
  TWFflag restartEnabled;   ///< set while the emergency can be ended
  TWFflag lineStatus;       ///< set while the safety bus to the external units works
  TWFflag teachRequired;    ///< set when the controller has to learn which units are on the safety bus
  TWFflag operational;      ///< set while the controller is at work
  TWFflag pauseRequest;     ///< set while somebody asks the print to pause
  TWFflag foldSwitch;       ///< a switch on the carriage that finds a fold
  /// The feedback of the contactors that switch these four units. The program uses only `headsEdm`, which is
  /// set while the heads have power.
  TWFflag airBladeEdm, exhausterEdm, vacuumEdm, headsEdm;
  std::array<SafetyInput, 8> emergencies;
  std::array<SafetyInput, 16> covers;
  std::array<SafetyDevice, 8> devices;
  // Outputs. `serviceMode` tells the controller that a service engineer of the maker is logged in. Nothing in
  // the program sets `vacuumBelt` and `machineIsWide`.
  TWFflag serviceMode, vacuumBelt;
  TWFvar<unsigned char> machineIsWide;

  /// 1 switches `serviceMode` off for half a second, and becomes 0 again afterwards. Nothing in the program
  /// sets this word.
  TWFflag servicePulse;
  TWFflag deviceAlarm;  ///< set while one of the first six external units reports an alarm
  /// What the panel shows while a cover of the carriage or of the media is open.
  FixedText carriageCoverText = "<Covers open!>", mediaCoverText = "<Pressure roll cover open!>";
};
