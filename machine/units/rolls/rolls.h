#pragma once

class PLOTTER;

// The functions here concern the rolls that the media runs over. The words of each roll lie in a RollUnit of
// the machine.

/// The kinds of unwinder and winder with which a machine of the VX4 family can be fitted.
enum class BuiltinRolls {
  standard = 0,
  bigRoll = 1,       ///< unwinder and winder for big rolls, with a feeder before the winder
  dualUnwinder = 2,  ///< two unwinders, of which the operator selects one
};
/// Returns the kind of rolls that the parameter "Options.BuiltinWinderUnwinder" names. Any thread.
[[nodiscard]] BuiltinRolls FittedRolls();

/// The values of "Motion.Unwinder.Type" and "Motion.Winder.Type". The dancer of a wide roll is measured in
/// %.
enum RollType : int { standardRollType = 0, wideRollType = 1 };
/// The values of `Plotter.winder.selector`.
enum WinderSelector : int { selectWinder = 1, selectFrontWinder = 2 };

/// Returns true while a feed, a job or a move of the media needs the rolls in automatic mode. The keys of a
/// roll that is in this mode then don't move the roll. During a feed the keys of an external roll change the
/// belt's speed instead. So these keys are read as if the machine was halted (see HeldKey): a key that is
/// still held when the roll is given back has to be released first.
[[nodiscard]] bool ROLL_AreInUse();

/// Makes the VXK family's own unwinder forget the diameter on which its torque is based. To be called when
/// the operator has set another target for the torque. Any thread.
void PLOTTER_ResetUnwinderTorque();

/// Says at which of the two rolls the belt pulls.
enum class BeltPull { nowhere, atUnwinder, atWinder };
/// Returns where the belt pulls, or is about to pull, whoever has set the belt in motion. A belt that runs
/// forward pulls at the unwinder, and one that runs back pulls at the winder. The search for the rolls'
/// diameters is left alone: it moves the belt only a little way to and fro, and a shorter way would give
/// wrong diameters. Cycle thread.
[[nodiscard]] BeltPull ROLL_GetBeltPull(const PLOTTER& plotter);
/// Stops the belt, because it would tear the web. A job that has the belt pauses, and gives the rolls back.
/// So the operator can turn them with their keys, and then let the job go on. To be called in each cycle in
/// which the belt has to stop. Cycle thread.
void ROLL_StopBelt(const PLOTTER& plotter);

// These functions are for the rolls' tasks of the VX3 and the VX4 family.
/// Aborts the job because the media has ended, enters local mode and warns of the media's end.
void ROLL_StopJobAtMediaEnd();
/// Warns that the unwinder or the winder is not ready, while the direction of that roll is not known. A
/// machine without a winder gets no warning for it.
void ROLL_UpdateDirectionWarnings(const PLOTTER& plotter);
