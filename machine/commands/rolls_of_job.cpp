#include "machine/commands/rolls_of_job.h"

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

RollsOfJob::RollsOfJob() {
  // The motion unit of these models gets all settings that have changed, also those of the moving roll,
  // before the job moves the media.
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(true);
  CTRL_SetOutput(OutputCode::printingOn, 1);
  if (!ControlSimulation) {
    // A feed that has just ended may still be giving the rolls back.
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);
    isAskedFor_ = actions::Begin(CMD_UW_SETOPMODE, {rollsAutomatic});
  }
  follow_ = ControlSimulation || (isAskedFor_ && CTRL_WaitPending(CMD_UW_SETOPMODE, actions::usualSeconds));
}

RollsOfJob::~RollsOfJob() {
  constexpr int tries = 10, pollMs = 20, toManualSeconds = 3;
  CTRL_SetOutput(OutputCode::printingOn, 0);
  // Begin is rejected while an operator's feed changes the mode of the rolls. So it is tried again, because
  // nobody else gives the rolls back for the job.
  for (int i = 0; isAskedFor_ && i < tries; ++i) {
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);
    isAskedFor_ = !actions::Begin(CMD_UW_SETOPMODE, {rollsManual});
    if (isAskedFor_) {
      plat::sleep_ms(pollMs);
    } else {
      CTRL_WaitPending(CMD_UW_SETOPMODE, toManualSeconds);
    }
  }
}
