#pragma once

class PLOTTER;

// The rolls that the program runs by their dancers. Their words are the RollUnits of the machine.

/// What a machine of the VX4 family is fitted with.
enum class BuiltinRolls {
  standard = 0,
  bigRoll = 1,  ///< unwinder and winder, with a feeder before the winder
  dualUnwinder = 2,
};
/// The rolls that "Options.BuiltinWinderUnwinder" names. Any thread.
[[nodiscard]] BuiltinRolls FittedRolls();

/// The values of "Motion.Unwinder.Type" and "Motion.Winder.Type".
enum RollType : int { standardRollType = 0, wideRollType = 1 };
/// The values of `Plotter.winder.selector`.
enum WinderSelector : int { selectWinder = 1, selectFrontWinder = 2 };

/// Has the unwinder estimate its diameter anew. Any thread.
void PLOTTER_ResetUnwinderTorque();

// For the tasks of the VX3 and of the VX4 family.
/// Aborts the job that is being printed, as its media has ended.
void ROLL_StopJobAtMediaEnd();
/// Warns of each roll whose direction is not learned.
void ROLL_UpdateDirectionWarnings(const PLOTTER& plotter);
