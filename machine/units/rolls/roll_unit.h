#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "machine/driver_slot.h"
#include "platform/threads/shared.h"

/// The words of one roll that the media runs over, such as the unwinder. Any thread may use them. More words
/// of the same roll, such as its learned direction, lie in `PlotterWords::Roll`.
struct RollUnit {
  static constexpr int coreDiameter = 74;  ///< the diameter of a bare core, in mm

  /// The mode that the roll is asked to be in, as a RollMode. In automatic mode the roll follows the belt.
  /// Commands set this word, and the rolls' tasks clear it when automatic mode has to end. When every roll
  /// has reached its mode, the rolls' task sets RollModeEvent.
  TWFflag EnableAutoMode;

  // Inputs.
  /// The position of the dancer, in mm or in %. On the VX4 family a low value means that the media is tight,
  /// on an external roll a high one.
  Scaler dancer;
  /// The diameter of the roll in mm, from a sensor or as an estimate. 0 means that it is not known yet.
  Scaler diameter;
  /// The dancer's switch on a VX3, whose dancers tell no position. It is on while the media is tight at the
  /// unwinder, or slack at the winder.
  TWFflag dancerSwitch;
  TWFflag lowerSensor;     ///< the loop of media at the VXK's own unwinder hangs down to its sensor
  TWFflag centerFault;     ///< a fault of an external unit's centering, which only the monitors show
  TWFflag feederNotReady;  ///< the external feeder at the winder is not ready
  TWFflag mediaFeed;       ///< the key of an external unit that feeds the media
  /// These two ask for a jog of the roll. Pages and the keys of an external unit set them.
  TWFflag jogForwardRequest, jogReverseRequest;
  /// These two tell in which direction the roll is to jog. On the VX3 and the VXK family they are the inputs
  /// of the roll's keys. On the VX4 family the rolls' task sets them, after a look at all keys and requests.
  TWFflag jogForward, jogReverse;
  /// Set on the VX3 when a key of the roll is pressed while the roll's inverter has a fault. The chore
  /// `choreResetRolls` then resets the inverter.
  TWFflag wakeRequest;

  plat::Shared<double> gearRatio;                  ///< revolutions of the motor for one of the roll
  plat::Shared<std::int32_t> countsPerRevolution;  ///< encoder counts for one revolution of the roll
  plat::Shared<std::int32_t> maxSpeed;             ///< the motor's highest speed, in rpm
  plat::Shared<std::int32_t> jogSpeed;             ///< the motor's speed in a jog of the feeder, in rpm
  plat::Shared<std::int32_t> maxDiameter;          ///< mm; a winder that is fuller than this raises a warning
  /// The feed-forward gain of the roll's controller, worked out from the estimated diameter. With this gain
  /// the roll gives or takes as much media as the belt moves.
  plat::Shared<double> feedForwardGain;

  // Only for the VXK family's own unwinder, which keeps the media tight by its torque.
  /// The diameter in mm at which the torque is the target that the operator has set. 0 means that it is not
  /// known yet.
  plat::Shared<std::int32_t> startDiameter;
  /// How often belt and roll have moved far enough for an estimate of the diameter, since the last
  /// PLOTTER_ResetUnwinderTorque. The diameter is estimated from the fourth time on.
  plat::Shared<std::int32_t> torqueCorrectionCount;
  /// The operator's target for the torque is multiplied by this factor, which shrinks with the diameter.
  plat::Shared<double> torqueCorrection = 1.0;
  TWFflag tensionMode;  ///< on when the unwinder pulls by its torque, off when it feeds a loop of media

  DriverSlot drive;  ///< the drive of an external roll; the other rolls have slots in PLOTTER
};

/// The words of two unwinders that stand at the same machine. The operator selects which of them is in use.
struct DualUnwinderWords {
  /// The numbers of the unwinders "Unwinder 1000" and "Unwinder 500".
  enum Index { roll1000 = 0, roll500 = 1 };

  Scaler diameter[2];    ///< the diameters of both rolls, in mm
  TWFflag selector = 1;  ///< input: on while `roll1000` is selected
};
