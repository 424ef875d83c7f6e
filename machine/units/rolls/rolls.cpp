#include "machine/units/rolls/rolls.h"

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/automatic_rolls.h"
#include "machine/commands/modes.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"

BuiltinRolls FittedRolls() {
  return static_cast<BuiltinRolls>(Parm("Options.BuiltinWinderUnwinder").GetInt());
}

bool ROLL_AreInUse() {
  return MediaIsFed() || CurrentJob.isAtWork || AutomaticRolls::AnyExist();
}

void PLOTTER_ResetUnwinderTorque() {
  RollUnit& unwinder = ThePlotter->unwinder;
  // The operator sets the torque for the roll as it is now. 0 means that there is no start diameter. So the
  // unwinder's task takes its next estimate as the start diameter, and lets the torque shrink with the roll
  // from there.
  unwinder.startDiameter = 0;
  unwinder.torqueCorrectionCount = 0;
  unwinder.torqueCorrection = 1.0;
}

BeltPull ROLL_GetBeltPull(const PLOTTER& plotter) {
  const MachineAxis belt = plotter.YAxis.Axis();
  if (!belt || actions::IsSearchingDiameters()) return BeltPull::nowhere;
  const auto pull = [](bool isForward) { return isForward ? BeltPull::atUnwinder : BeltPull::atWinder; };
  // The belt is endless, so all its moves are relative. The target is the way, and its sign the direction.
  const TWFrequest move = belt.driver->CurrentRequest(belt.index, TWFmotion::move);
  if (move.on) return pull(move.target > 0);
  // The jog is read before its direction, because a request first stores the direction and then shows as a
  // jog.
  return belt.IsJogging() ? pull(belt->jogDirection == directionForward) : BeltPull::nowhere;
}

void ROLL_StopBelt(const PLOTTER& plotter) {
  const MachineAxis belt = plotter.YAxis.Axis();
  // Without its mandate the job begins no further advance.
  if (CurrentJob.isAtWork) TWFmandate::End(TWFarea::media);
  if (belt.IsJogging()) belt.Jog(false);
  // A move ends as if the belt had arrived. A job makes up for the rest when it goes on.
  if (belt) belt.driver->OfferConfig("CutMoveShort", {});
  if (CurrentJob.isAtWork && CTRL_IsRemoteMode()) CTRL_EnterLocalMode();
}

void ROLL_StopJobAtMediaEnd() {
  TWFlogger::Printf(AutomatLog(), "EnterLocalMode due to media end");
  SetMachineWarning(warningMediaEnd, true);
  CTRL_EnterLocalMode();
  AbortJob();
}

void ROLL_UpdateDirectionWarnings(const PLOTTER& plotter) {
  SetMachineWarning(warningUnwinderNotReady, Plotter.unwinder.rollDirection == 0);
  SetMachineWarning(warningWinderNotReady, plotter.WinderDrv.IsSet() && Plotter.winder.rollDirection == 0);
}
