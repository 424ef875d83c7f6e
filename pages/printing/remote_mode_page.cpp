#include "pages/printing/remote_mode_page.h"

#include <fmt/format.h>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/modes.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/printing/operating.h"

namespace {

std::string MediaLine() {
  const double gap = Parm("HeadGap").GetDouble() + Parm("Motion.CarriageHeight.OffsetMM").GetDouble();
  std::string line = fmt::format("<Media>: {} - <Head gap>: {:.1f} ", MEDIA_CurrentName(), gap);
  if (const std::string code = Parm("Status.CurrentMediaCode").GetText(); !code.empty()) {
    line += "- <Media code>: " + code;
  }
  if (!ModelIs({MachineModel::Corvina})) return line;
  line += ' ';
  if (const auto force = UnwinderForce()) {
    line += fmt::format("UForce:{:.0f} % ({:.1f})", Plotter.unwinder.targetTorque.load(), *force);
  }
  return line;
}

void PauseIfBlocked() {
  if (WarningsAgainstPrinting() == 0) return;
  const TWFmandate::Scope scope{TWFmandate()};  // the page decides, whoever has it refreshed
  CTRL_EnterLocalMode({.waitsForPass = true});
  if (HasMachineWarning(warningInkEmpty)) {
    TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to InkEnd");
    EfwPanelApi::GiveCommand(ID_HOME);
  }
  EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE);
}

}  // namespace

void UI_PAGE_RemoteModePage::DeclareJobFields(PageBuilder& page) {
  page.Add(ID_STATUS, "", statusLine, {1, 1.25, 5, 1});
  page.Add(ID_MEDIAINFO, "", detailLine, {1, 2.5, 5, 0.5});
  page.Add(ID_JOBNAME, "", detailLine, {1, 3, 6, 0.5});
  page.Add(ID_PRINTMODE, "", detailLine, {1, 3.5, 6, 0.5});
  AddFigures(page, 1.25);
}

void UI_PAGE_RemoteModePage::OnEnter() {
  jobState_.Arm();
  ShowPaused(false);
}

void UI_PAGE_RemoteModePage::OnLeave() {
  if (IsShown()) PowerOffAllowed = false;
}

void UI_PAGE_RemoteModePage::Refresh(bool timerTick) {
  if (timerTick) isBlinkDark_ = !isBlinkDark_;
  if (IsShown()) {
    PowerOffAllowed = !JobRuns();
    if (!CTRL_IsRemoteMode()) return EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE);
    if (jobState_.Changed()) return Redisplay();
  }
  ShowActivity();
  GetWidget(ID_MEDIAINFO).ShowText(MediaLine());
  if (IsShown()) PauseIfBlocked();
}

void UI_PAGE_RemoteModePage::ShowActivity() {
  const JobStateCode state = JobState;
  const bool cleans = ThePlotter->ink.cleaningRunning != 0, spits = SpittingRunning != 0;
  if (state == JobStateCode::idle && spits) {
    GetWidget(ID_STATUS).ShowText("<Spitting>");
  } else if (state == JobStateCode::printing && (cleans || spits)) {
    GetWidget(ID_STATUS).ShowText(isBlinkDark_ ? "" : cleans ? "<Cleaning>..." : "<Spitting>...");
  } else {
    ShowJobState(state);
  }
}
