#pragma once

#include <cstdint>

class PLOTTER;
struct RollUnit;

// These functions are for the unwinder and the winder that can stand beside a machine of the VXK family.

/// The values of "Options.ExternalUnwinderType" and "Options.ExternalWinderType".
enum ExternalRollType : int {
  externalRollNone = 0,
  externalRollWatched = 1,  ///< runs by itself; the program only watches the unit by the safety controller
  externalRollDriven = 2,   ///< the program runs the roll's drive
  externalRollLinked = 3,   ///< runs by itself, and the program tells its PLC how the media moves
};

// These two add the drivers and the tasks of the unwinder or the winder, if the machine has one. To be called
// after the family's own drivers are added.
void EXTUNWINDER_Setup(PLOTTER& plotter);
void EXTWINDER_Setup(PLOTTER& plotter);

/// What job control can ask of a driven roll.
enum class ExtRollStep {
  prepare = 1,         ///< prepare the controller for a job
  zeroSpeed = 2,       ///< forget the speed of the last feed
  stop = 3,            ///< end the jog of the roll's drive
  searchSetPoint = 4,  ///< search the dancer's set-point, and wait until the search is over
  update = 5,          ///< compute the speed for the next feed, and turn the roll at this speed
};
// These two carry out a step for the unwinder or the winder. They do nothing when the program does not drive
// the roll. Only `searchSetPoint` waits.
void EXTUNWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);
void EXTWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);

/// The speed of a roll's motor in rpm, and its acceleration in rpm per second.
struct ExtRollSpeed {
  std::int32_t rpm = 0, acceleration = 0;
};
/// Returns the speed at which the roll's motor moves the media at `mediaSpeed` mm/s, and the acceleration
/// that goes with it. Both depend on the roll's measured diameter. The speed is 0 without a diameter.
[[nodiscard]] ExtRollSpeed EXTROLL_SpeedToRpm(int mediaSpeed, const RollUnit& roll);
