#include "machine/commands/automatic_rolls.h"

#include "machine/commands/actions/actions.h"
#include "model/words/machine_state.h"

AutomaticRolls::AutomaticRolls() {
  ++objects_;
  // When the machine's control is only simulated, the rolls count as ready at once.
  mustGiveBack_ = !ControlSimulation && actions::AskForAutomaticRolls();
  follow_ = ControlSimulation || (mustGiveBack_ && CTRL_WaitPending(CMD_UW_SETOPMODE, actions::usualSeconds));
}

AutomaticRolls::~AutomaticRolls() {
  if (mustGiveBack_) CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
  --objects_;
}
