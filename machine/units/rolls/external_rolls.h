#pragma once

#include <cstdint>

class PLOTTER;
struct RollUnit;

// These functions are for the unwinder and the winder that can stand beside a machine of the VXK family.

/// The values of "Options.ExternalUnwinderType" and "Options.ExternalWinderType".
enum ExternalRollType : int {
  externalRollNone = 0,
  /// The unit runs by itself. The safety controller tells the program whether the unit is ready or has an
  /// alarm.
  externalRollWatched = 1,
  externalRollDriven = 2,  ///< the program runs the roll's drive
  externalRollLinked = 3,  ///< runs by itself, and the program tells its PLC how the media moves
};

/// Adds the drivers and the tasks of the external unwinder, if the machine has one. To be called after the
/// family's own drivers are added, because the unwinder's keys are bound to the keypad, and its task
/// uses the drives of belt and carriage.
void EXTUNWINDER_Setup(PLOTTER& plotter);
/// Adds the drivers and the tasks of the external winder, if the machine has one. To be called after the
/// family's own drivers are added, because the winder's keys are bound to the keypad, and its task uses
/// the drives of belt and carriage.
void EXTWINDER_Setup(PLOTTER& plotter);

/// What job control can ask of a driven roll.
enum class ExtRollStep {
  prepare = 1,         ///< prepare the controller that computes the roll's speed in a job
  zeroSpeed = 2,       ///< clear the speed of the last feed, so that the roll's task no longer uses it
  stop = 3,            ///< end the jog of the roll's drive
  searchSetPoint = 4,  ///< search the dancer's set-point, and wait until the search is over
  update = 5,          ///< compute the speed for the next feed, and turn the roll at this speed
};
/// Carries out a step of the external unwinder's speed control in a job. Does nothing when the program does
/// not drive the unwinder. Only the step `searchSetPoint` waits.
void EXTUNWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);
/// Carries out a step of the external winder's speed control in a job. Does nothing when the program does not
/// drive the winder. Only the step `searchSetPoint` waits.
void EXTWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);

/// The speed of a roll's motor in rpm, and its acceleration in rpm per second.
struct ExtRollSpeed {
  std::int32_t rpm = 0, acceleration = 0;
};
/// Returns the speed at which the roll's motor moves the media at `mediaSpeed` mm/s, and the acceleration
/// that goes with it. Both depend on the roll's measured diameter. The speed is 0 without a diameter.
[[nodiscard]] ExtRollSpeed EXTROLL_SpeedToRpm(int mediaSpeed, const RollUnit& roll);
