#pragma once

#include <cstdint>

class PLOTTER;
struct RollUnit;

// The unwinder and the winder that may stand beside a machine of the VXK family.

/// The values of "Options.ExternalUnwinderType" and "Options.ExternalWinderType".
enum ExternalRollType : int {
  externalRollNone = 0,
  externalRollWatched = 1,  ///< by the safety controller alone
  externalRollDriven = 2,   ///< by this program
  externalRollLinked = 3,   ///< through its PLC
};

// Add the unit's drivers and tasks, if the machine has it. To be called after the family's own drivers.
void EXTUNWINDER_Setup(PLOTTER& plotter);
void EXTWINDER_Setup(PLOTTER& plotter);

enum class ExtRollStep { prepare = 1, zeroSpeed = 2, stop = 3, searchSetPoint = 4, update = 5 };
// Job control's steps for a driven roll; any other ignores them. Only the search waits.
void EXTUNWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);
void EXTWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step);

/// The speed of a roll's motor in rpm, and its acceleration in rpm per second.
struct ExtRollSpeed {
  std::int32_t rpm = 0, acceleration = 0;
};
/// The motor's speed for media at `mediaSpeed` mm/s, by the roll's measured diameter; 0 without a diameter.
[[nodiscard]] ExtRollSpeed EXTROLL_SpeedToRpm(int mediaSpeed, const RollUnit& roll);
