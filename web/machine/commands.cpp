#include "web/machine/commands.h"

#include "frameworklib/core/app.h"
#include "machine/commands/modes.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"

TWFhttpResult TWFmachineCommand::Handle(const TWFhttpRequest& /*request*/) {
  CarryOut();
  EndHtml();
  return TWFhttpResult::done;
}

void TWF_HTTP_CMD_AbortJob::CarryOut() {
  if (TestPrintFlags == 0) CTRL_EnterLocalMode({.waitsForPass = true});
  AbortJob();
}

void TWF_HTTP_CMD_PauseJob::CarryOut() {
  constexpr int pauseAndPark = 32;  // the panel's command
  TWFapp::PostPanelUpdate(pauseAndPark, 0);
}

void TWF_HTTP_CMD_PowerOff::CarryOut() {
  if (PowerOffAllowed) PowerOffRequest = 1;
}
