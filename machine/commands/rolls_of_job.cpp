#include "machine/commands/rolls_of_job.h"

#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "model/machine_model.h"

RollsOfJob::RollsOfJob() {
  // The motion unit "Motion3" gets all changed settings before the job moves the media. The settings of the
  // moving roll are among them.
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(/*updateUnit=*/true);
  CTRL_SetOutput(OutputCode::printingOn, 1);  // tells the units and other programs that the machine prints
  rolls_.emplace();
}

RollsOfJob::~RollsOfJob() {
  // This tells the units and other programs that the machine no longer prints. The rolls' tasks look at this
  // output, too: while it is on, they take each move of the belt for a step of the job. The rolls are given
  // back only afterwards, when `rolls_` dies.
  CTRL_SetOutput(OutputCode::printingOn, 0);
}
