#include "machine/units/rolls/rolls.h"

#include "machine/commands/modes.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"

BuiltinRolls FittedRolls() {
  return static_cast<BuiltinRolls>(Parm("Options.BuiltinWinderUnwinder").GetInt());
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
