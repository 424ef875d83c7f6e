#include "machine/commands/rolls_of_job.h"

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

RollsOfJob::RollsOfJob() {
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(true);
  CTRL_SetOutput(OutputCode::printingOn, 1);
  if (!ControlSimulation) {
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);  // a feed may be giving the rolls back
    isAskedFor_ = actions::Begin(CMD_UW_SETOPMODE, {rollsAutomatic});
  }
  follow_ = ControlSimulation || (isAskedFor_ && CTRL_WaitPending(CMD_UW_SETOPMODE, actions::usualSeconds));
}

RollsOfJob::~RollsOfJob() {
  constexpr int tries = 10, pollMs = 20, toManualSeconds = 3;
  CTRL_SetOutput(OutputCode::printingOn, 0);
  // While an operator's feed changes the mode, Begin is rejected; and nobody would give the rolls back later.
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
