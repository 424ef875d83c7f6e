#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "machine/driver_slot.h"
#include "platform/threads/shared.h"

/// One roll of the media's way. Its parameters, such as the direction, lie in `PlotterWords::Roll`.
struct RollUnit {
  static constexpr int coreDiameter = 74;  ///< mm

  TWFflag EnableAutoMode;  ///< a RollMode; whoever has carried a change out sets RollModeEvent

  // Inputs.
  Scaler dancer;
  Scaler diameter;  ///< mm; measured, or estimated (0: not yet)
  TWFflag dancerSwitch, lowerSensor, centerFault, feederNotReady, mediaFeed;
  /// Asked for by a page, or by the keys of an external unit.
  TWFflag jogForwardRequest, jogReverseRequest;
  /// What the roll is to do: all of its keys and requests together.
  TWFflag jogForward, jogReverse;
  TWFflag wakeRequest;  ///< the roll's key has found its inverter with a fault, which choreResetRolls resets

  plat::Shared<double> gearRatio;  ///< revolutions of the motor for one of the roll
  plat::Shared<std::int32_t> countsPerRevolution;
  plat::Shared<std::int32_t> maxSpeed;     ///< rpm
  plat::Shared<std::int32_t> jogSpeed;     ///< rpm, of a roll that only the diagnostics page jogs
  plat::Shared<std::int32_t> maxDiameter;  ///< mm
  plat::Shared<double> feedForwardGain;

  // Of an unwinder that pulls by its torque.
  plat::Shared<std::int32_t> startDiameter;  ///< mm, 0: not known
  plat::Shared<std::int32_t> torqueCorrectionCount;
  plat::Shared<double> torqueCorrection = 1.0;
  TWFflag tensionMode;

  DriverSlot drive;  ///< of an external unit
};

/// Two unwinders, of which the operator selects one.
struct DualUnwinderWords {
  enum Index { roll1000 = 0, roll500 = 1 };

  Scaler diameter[2];    ///< mm
  TWFflag selector = 1;  ///< input: set for `roll1000`
};
