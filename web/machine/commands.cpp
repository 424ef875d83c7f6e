#include "web/machine/commands.h"

#include "frameworklib/core/app.h"
#include "machine/commands/modes.h"
#include "model/codes/machine_keys.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"

TWFhttpResult TWFmachineCommand::Handle(const TWFhttpRequest& /*request*/) {
  CarryOut();
  EndHtml();
  return TWFhttpResult::done;
}

void TWF_HTTP_CMD_AbortJob::CarryOut() {
  // TestPrintFlags is 1 during a job that the program itself has made, such as a test print. Such a job is
  // aborted at once. A job that another computer has sent first gets the time to end its pass or advance, a
  // minute at most. When there is no job, the machine only enters local mode.
  if (TestPrintFlags == 0) CTRL_EnterLocalMode({.waitsForPass = true});
  AbortJob();
}

void TWF_HTTP_CMD_PauseJob::CarryOut() {
  // The panel answers this command by pausing the job and taking the heads home to the capping. Machine
  // control gives the same command when the media nears its end while a job prints.
  TWFapp::PostPanelUpdate(keyPauseAndPark, 0);
}

void TWF_HTTP_CMD_PowerOff::CarryOut() {
  if (PowerOffAllowed) PowerOffRequest = 1;
}
