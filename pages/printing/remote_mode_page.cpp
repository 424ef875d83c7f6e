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

/// Returns the line that tells of the media: the profile's name, the head gap in mm, and the media code if
/// the operator has typed one. On the model Corvina the unwinder's torque follows, in %: first what the
/// operator has set, and then in brackets what is asked of the unwinder now.
std::string MediaLine() {
  // The field of the head gap shows the gap with this offset added, so this line does the same.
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

/// When a warning forbids printing, ends remote mode, and waits until the job has ended its pass or advance,
/// but at most for a minute. Then returns to the main page. If an ink is empty, the heads also go home to the
/// capping.
void PauseIfBlocked() {
  if (WarningsAgainstPrinting() == 0) return;
  // To take the heads home needs a mandate. The page takes a new one here, because it decides on this by
  // itself: a refresh may come without any mandate, or with one that a stop has ended.
  const TWFmandate::Scope scope{TWFmandate()};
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
  jobState_.Arm();  // notes the job's state, so that Refresh notices when it changes
  ShowPaused(false);
}

void UI_PAGE_RemoteModePage::OnLeave() {
  // A browser may switch the machine off only while the panel shows a page that allows it. OnLeave is also
  // called for a page that was built out of sight, which must not change what the shown page allows.
  if (IsShown()) PowerOffAllowed = false;
}

void UI_PAGE_RemoteModePage::Refresh(bool timerTick) {
  if (timerTick) isBlinkDark_ = !isBlinkDark_;
  // A page that is only kept up to date for browsers shows no other page, and changes nothing in the machine.
  if (IsShown()) {
    PowerOffAllowed = !JobRuns();
    if (!CTRL_IsRemoteMode()) return EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE);
    // The unit strip decides only when the page is displayed which of its buttons have to be held. That
    // depends on the job, so the page is displayed anew when the job's state changes.
    if (jobState_.Changed()) return Redisplay();
  }
  ShowActivity();
  GetWidget(ID_MEDIAINFO).ShowText(MediaLine());
  // PauseIfBlocked comes last, because it may wait for a minute, and then leaves this page.
  if (IsShown()) PauseIfBlocked();
}

void UI_PAGE_RemoteModePage::ShowActivity() {
  const JobStateCode state = JobState;
  const bool cleans = ThePlotter->ink.cleaningRunning != 0, spits = SpittingRunning != 0;
  if (state == JobStateCode::idle && spits) {
    GetWidget(ID_STATUS).ShowText("<Spitting>");
  } else if (state == JobStateCode::printing && (cleans || spits)) {
    // While the job waits for a cleaning or a spitting, the text blinks.
    GetWidget(ID_STATUS).ShowText(isBlinkDark_ ? "" : cleans ? "<Cleaning>..." : "<Spitting>...");
  } else {
    ShowJobState(state);
  }
}
