#include "machine/commands/rolls_of_job.h"

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

RollsOfJob::RollsOfJob() {
  // The motion unit "Motion3" gets all changed settings before the job moves the media. The settings of the
  // moving roll are among them.
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(/*updateUnit=*/true);
  CTRL_SetOutput(OutputCode::printingOn, 1);  // tells the units and other programs that the machine prints
  // When the machine's control is only simulated, the rolls count as ready at once.
  if (!ControlSimulation) {
    // A feed that has just ended may still be giving the rolls back.
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);
    // `Begin` tells whether the request was accepted. From then on the destructor has to give the rolls back,
    // even if they never get ready.
    mustGiveBack_ = actions::Begin(CMD_UW_SETOPMODE, {rollsAutomatic});
  }
  follow_ = ControlSimulation || (mustGiveBack_ && CTRL_WaitPending(CMD_UW_SETOPMODE, actions::usualSeconds));
}

RollsOfJob::~RollsOfJob() {
  // `toManualSeconds` is as long as CTRL_Execute waits for the same command.
  constexpr int tries = 10, pollMs = 20, toManualSeconds = 3;
  // This tells the units and other programs that the machine no longer prints. The rolls' tasks look at this
  // output, too: while it is on, they take each move of the belt for a step of the job.
  CTRL_SetOutput(OutputCode::printingOn, 0);
  // The command is rejected while an operator's feed changes the mode of the rolls. It is then given again,
  // because nobody else gives the rolls back for the job.
  for (int i = 0; mustGiveBack_ && i < tries; ++i) {
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);
    mustGiveBack_ = !actions::Begin(CMD_UW_SETOPMODE, {rollsManual});
    if (mustGiveBack_) {
      plat::sleep_ms(pollMs);
    } else {
      CTRL_WaitPending(CMD_UW_SETOPMODE, toManualSeconds);
    }
  }
}
