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
  // A production job first ends its pass or advance, and gives the machine back. A test print is aborted at
  // once.
  if (TestPrintFlags == 0) CTRL_EnterLocalMode({.waitsForPass = true});
  AbortJob();
}

void TWF_HTTP_CMD_PauseJob::CarryOut() {
  // The panel answers this key: it pauses the job and takes the heads home.
  TWFapp::PostPanelUpdate(keyMediaNearEnd, 0);
}

void TWF_HTTP_CMD_PowerOff::CarryOut() {
  if (PowerOffAllowed) PowerOffRequest = 1;
}
