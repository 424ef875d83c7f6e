#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "platform/threads/shared.h"

/// A text that lives as long as the program; null for none.
using FixedText = plat::Shared<const char*>;

enum CoverKind : std::uint8_t { coverNone = 0, coverOfCarriage = 1, coverOfMedia = 2 };

/// An emergency button or a cover at the safety controller.
struct SafetyInput {
  plat::Shared<std::uint8_t> input;  ///< the button's or cover's number at the controller; 0 ends the list
  plat::Shared<CoverKind> kind;
  TWFflag closed;  ///< input
  FixedText text;
  DelayTimer delay;  ///< the cycle's
};

/// An external unit, as the safety controller reports it.
struct SafetyDevice {
  enum Index { dryer = 2, unwinder = 4, winder = 5 };
  enum StatusBit : std::uint8_t { emergency = 0x01, ready = 0x20, alarm = 0x40, reports = 0x80 };

  TWFflag status;                  ///< input
  std::array<FixedText, 3> texts;  ///< of its emergency, and of its two buttons
  FixedText failureText;
  DelayTimer delay;  ///< the cycle's
};

/// The words of the safety controller. A family without this controller sets `lineStatus` and `operational`.
struct SafetyWords {
  // Inputs.
  TWFflag globalEmergency, restartEnabled, lineStatus, teachRequired, operational, pauseRequest;
  TWFflag foldSwitch;                                      ///< on the carriage
  TWFflag airBladeEdm, exhausterEdm, vacuumEdm, headsEdm;  ///< the contactors' feedback
  std::array<SafetyInput, 8> emergencies;
  std::array<SafetyInput, 16> covers;
  std::array<SafetyDevice, 8> devices;
  // Outputs.
  TWFflag serviceMode, vacuumBelt;
  TWFvar<unsigned char> machineIsWide;

  TWFflag servicePulse;  ///< asks for half a second without service mode; clears itself
  TWFflag deviceAlarm;
  // What the panel shows of open covers.
  FixedText carriageCoverText = "<Covers open!>", mediaCoverText = "<Pressure roll cover open!>";
};
