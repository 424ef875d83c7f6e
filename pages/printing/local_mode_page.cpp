#include "pages/printing/local_mode_page.h"

#include <fmt/format.h>

#include "frameworklib/core/log/logger.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/rolls.h"
#include "model/app_log.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/printing/operating.h"

namespace {

// The layout.

/// Declares the buttons "pause" and "play", or in maintenance the button that ends it. Also declares the
/// button in the right corner, which aborts a job. While there is no job, that button switches the machine
/// off. Where the program can't do that, Refresh hides the button until a job begins.
void DeclareTopRow(PageBuilder& page, JobStateCode job) {
  if (MachineState == MachineStateCode::maintenance) {
    page.Add(ID_EXIT_MAINTENANCE, "<Exit maintenance>", UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM, {0, 0, 2, 1});
  } else {
    page.Add(ID_LOCAL, Icon("Icon_Pause"), UI_BUTTON | lampYellow, {0, 0, 1, 1});
    page.Add(ID_REMOTE, Icon("Icon_Play"), UI_BUTTON | lampGreen, {1, 0, 1, 1});
  }
  if (Parm("Devices.Enable.PowerControl").IsOn() && job == JobStateCode::idle) {
    page.Add(ID_POWEROFF, Icon("Icon_Poweroff"), UI_BUTTON, {7, 0, 1, 1});
  } else {
    page.Add(ID_ABORTPRINT, Icon("Icon_Abort"), UI_BUTTON, {7, 0, 1, 1});
  }
}

void DeclareStatusLine(PageBuilder& page) {
  if (DryerPanelShown) {
    // The dryer program's own panel leaves room only for a smaller line, and none for the printed metres.
    page.Add(ID_STATUS, "", UI_SHADOW | UI_LEFT_FIT | UI_FONT_BIG, {1, 1, 5, 0.75});
    return;
  }
  page.Add(ID_STATUS, "", UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE, {1, 1.25, 5, 1});
  page.Add(ID_METERS, "", UI_SHADOW | UI_RIGHT | UI_FONT_HUGE, {6, 1.25, 2, 1});
}

/// Declares the row of fields for the media. Which fields it has depends on the machine.
void DeclareMediaFields(PageBuilder& page) {
  const bool hasTorque = ModelIs({MachineModel::Corvina});
  // `x` is where the next field begins, in cells. The row with the unwinder's torque is longer, so it begins
  // further left.
  double x = hasTorque ? 0.5 : 1;
  const auto add = [&](ControlId id, const char* caption, std::uint32_t alignment, double width) {
    page.Add(id, caption, UI_EDIT | alignment, {x, 2.25, width, 0.75});
    x += width;
  };
  add(ID_MEDIANAME, "<Media>", UI_LEFT, UvMachine || ShowsMediaTension() ? 2.75 : 3.5);
  if (UvMachine) {
    add(ID_UV_LAMPS_POWER, "<UV Lamps>", UI_LEFT, 0.75);
  } else if (ShowsMediaTension()) {
    add(ID_MEDIA_TENSION, "<Tensioning>", UI_LEFT, 0.75);
  }
  add(ID_HEAD_HEIGHT, "<Head gap>", UI_RIGHT, 1);
  add(ID_MEDIACODE, "<Media code>", UI_LEFT, 1.5);
  if (hasTorque) add(ID_UNWINDER_TORQUE, "<Unwind. force(RD)>", UI_RIGHT, 1.5);
}

void DeclareSideButtons(PageBuilder& page) {
  page.Add(ID_INFO, Icon("Icon_Info"), UI_BUTTON, {0, 3.5, 1, 1});
  page.Add(ID_SETUP, Icon("Icon_Settings"), UI_BUTTON, {0, 4.5, 1, 1});
  page.Add(ID_PARAMETERS, Icon("Icon_Maint"), UI_BUTTON, {0, 5.5, 1, 1});
  page.Add(ID_ENTER_MENU_MEDIA, Icon("Icon_Media"), UI_BUTTON, {7, 3.5, 1, 1});
  page.Add(ID_CLEANING, Icon("Icon_Cleaning"), UI_BUTTON | UI_CENTER, {7, 4.5, 1, 1});
  // This parameter is the distance by which the button moves the belt back. With 0 there is no such button.
  if (Parm("Motion.Belt.MoveBackButtonOffset").IsOn()) {
    // The last two styles make the operator hold the button for 3 s.
    page.Add(ID_BELT_MOVE_BACK, Icon("Icon_BeltBack"),
             UI_BUTTON | UI_CENTER | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR, {7, 5.5, 1, 1});
  }
}

// The status line.

/// Returns the text for what the machine is doing besides printing, such as a cleaning, or for media that has
/// ended. Returns the text `otherwise` when there is nothing of that kind to tell.
const char* ActivityOr(const char* otherwise) {
  if (ThePlotter->media.ended) return "<End of media>";
  if (RecirculationRunning) return "<Recirculation>...";
  if (ThePlotter->ink.cleaningRunning) return "<Cleaning>...";
  return SpittingRunning ? "<Spitting>..." : otherwise;
}

/// Returns what the status line shows while no warning stands, or nothing when the line is to keep its text.
std::optional<std::string> JobText() {
  // After a bus error the machine is not ready until a restart. The start-up page tells of that as well, but
  // in maintenance the operator can still be on this page.
  if (CTRL_HasLostBus()) return "<Machine not ready>";
  switch (const JobStateCode state = JobState) {
    case JobStateCode::idle:
      return ActivityOr("<Ready>");
    // In local mode a job in one of these two states is paused. It goes on when the operator presses "play".
    case JobStateCode::awaitingRemoteMode:
    case JobStateCode::printing:
      return ActivityOr("<Ready to print...>");
    default:
      return JobStateText(state);
  }
}

/// Sets or clears those warnings that machine control does not keep up to date by itself.
void UpdateWarnings() {
  SetMachineWarning(warningHeadsNotReady, !HeadsAreReady());
  SetMachineWarning(warningWiperWaterEmpty, CTRL_GetStatus(StatusCode::waterTankLow) != 0);
  SetMachineWarning(warningWasteTankFull, CTRL_GetStatus(StatusCode::wasteTankFull) != 0);
}

// Commands.

void PowerOff() {
  // A job may have begun while the question was open.
  if (EfwPanelApi::AskYesNo("<Really power off printer>?") && !JobRuns()) PowerOffRequest = 1;
}

/// Moves the belt back by the distance that the settings have for this button.
void MoveBeltBack() {
  MoveMedia(-YCounts(Parm("Motion.Belt.MoveBackButtonOffset").GetInt()));
}

/// Answers an edit of the media's tension: logs the tension, and saves it in the media profile.
CommandAnswer TakeTension() {
  TWFlogger::Printf(MainAppLog(), "Media tension changed to '%d'", CurrentMedia.tension.load());
  MEDIA_SaveChanges();
  // Rolls in automatic mode have to adapt to the new tension, which takes time. With `goesOn` the command
  // goes on to its second row in the page's command table, which makes the rolls do that. All rolls are asked
  // for this mode together, so the winder stands for them here.
  const bool areRollsAutomatic = ThePlotter->winder.EnableAutoMode != rollsManual;
  return areRollsAutomatic ? CommandAnswer::goesOn : CommandAnswer::done;
}

void TakeUvPower() {
  TWFlogger::Printf(MainAppLog(), "UV lamps power changed to '%d'", CurrentMedia.uvLampPower.load());
  MEDIA_SaveChanges();
}

void TakeUnwinderTorque() {
  TWFlogger::Printf(MainAppLog(), "Unwinder torque changed in %.1f percent",
                    Plotter.unwinder.targetTorque.load());
  // The program lowers the torque as the roll gets smaller. The new torque counts for the roll's present
  // diameter, and is lowered from there.
  PLOTTER_ResetUnwinderTorque();
}

}  // namespace

void UI_PAGE_LocalModePage::Declare(PageBuilder& page) {
  // Arm returns the job's state and also notes it. So Refresh can display the page anew when the state
  // changes.
  DeclareTopRow(page, job_.Arm());
  DeclareStatusLine(page);
  DeclareMediaFields(page);
  DeclareSideButtons(page);
  page.Add(ID_PRINTSTART, "<Print start>", UI_EDIT | UI_RIGHT, {1.5, 3.5, 1, 1});
  page.Add(ID_PRINTWIDTH, "<Print width>", UI_EDIT | UI_RIGHT, {1.5, 5.25, 1, 1});
  EfwPanelApi::AddJogButtons(page, /*x=*/3.5, /*y=*/3.5, /*cell=*/1, /*withFeed=*/true);
  page.Embed("StatusAndControls");
  // While the operator types a head gap, the keyboard also shows the buttons of the page "HeadGap_Keyboard".
  Parm("HeadGap").SetPage("HeadGap_Keyboard");
}

void UI_PAGE_LocalModePage::Draw(TWFwndApi& window) {
  DrawOperatingPage(window);
}

void UI_PAGE_LocalModePage::OnEnter() {
  GetWidget(ID_LOCAL).SetState(1);  // lights the button "pause", because the machine is in local mode
  warnings_.Reset();
}

void UI_PAGE_LocalModePage::OnLeave() {
  // A browser may switch the machine off only while the panel shows a page that allows it. OnLeave is also
  // called for a page that was built out of sight, which must not change what the shown page allows.
  if (IsShown()) PowerOffAllowed = 0;
}

void UI_PAGE_LocalModePage::Refresh(bool timerTick) {
  // While the belt is coated with glue, the page offers no way to feed the media backwards.
  Show(!GlueApplicationMode, {ID_MEDIA_FEED_REV, ID_UP});
  const bool isIdle = !JobRuns();
  // A page that is only kept up to date for browsers shows no other page, and changes nothing in the machine.
  if (IsShown()) {
    if (CTRL_IsRemoteMode()) return ThePanel->ShowPage("RemoteModePage");
    if (job_.Changed()) return Redisplay();
    PowerOffAllowed = isIdle;  // tells whether a browser may switch the machine off
    UpdateWarnings();
  }
  Enable(isIdle, {ID_MEDIANAME, ID_SETUP, ID_PARAMETERS, ID_PRINTSTART, ID_PRINTWIDTH});
  // Maintenance ends with a restart of the machine. The button for that is disabled while the machine starts,
  // stops or homes, and after a start that has failed.
  Enable(ThePlotter->MotionStarted && !ThePlotter->MotionBusy, {ID_EXIT_MAINTENANCE});
  Show(!isIdle, {ID_ABORTPRINT});
  ShowUnwinderTorque();
  ShowStatusLine(timerTick);
  Enable(WarningsAgainstPrinting() == 0, {ID_REMOTE});
}

void UI_PAGE_LocalModePage::ShowUnwinderTorque() {
  // Without the unwinder's driver the field stays as it is.
  if (!HasControl(ID_UNWINDER_TORQUE) || !ThePlotter->UnwinderDrv.IsSet()) return;
  const std::optional<double> force = UnwinderForce();
  Show(force.has_value(), {ID_UNWINDER_TORQUE});
  if (!force) return;
  GetWidget(ID_UNWINDER_TORQUE)
      .ShowText(fmt::format("{:.0f} % ({:.1f})", Plotter.unwinder.targetTorque.load(), *force));
}

void UI_PAGE_LocalModePage::ShowStatusLine(bool timerTick) {
  // A fold that has paused a job is shown until the job goes on, even if the sensors no longer see it.
  warnings_.Follow(MachineWarnings | (FoldDetectedLatch ? warningFold : 0U), timerTick);

  TWFwidget& line = GetWidget(ID_STATUS);
  // A warning that the operator has chosen to ignore is written in yellow, and everything else in black.
  const int yellow = (warnings_.Shown() & IgnoredWarnings) != 0 ? 255 : 0;
  line.SetTextColor(yellow, yellow, 0);
  if (const auto text = warnings_.Shown() != 0 ? warnings_.Text() : JobText()) line.ShowText(*text);
}

void UI_PAGE_LocalModePage::AskToIgnoreWarning() const {
  // The line goes on to the next warning while the question is open. So the warning is noted before.
  const std::uint32_t warning = warnings_.Shown();
  if (!HasMachineWarning(warning & IgnorableWarnings)) return;
  if (EfwPanelApi::AskYesNo("<Ignore this warning>?")) {
    IgnoredWarnings.fetch_or(warning);
  } else {
    IgnoredWarnings.fetch_and(~warning);
  }
}

bool UI_PAGE_LocalModePage::OnCommand(const TWFcommand& command) {
  // Where an id has two rows, the second one runs only when the handler of the first has answered `goesOn`.
  const CommandTable table = {
      // Covers the panel with a picture until somebody touches it. At present this page has no button for it.
      {ID_STANDBY, atOnce, [] { ThePanel->ShowPage("Standby"); }},
      {ID_POWEROFF, atOnce, PowerOff},
      {ID_BELT_MOVE_BACK, takesTime, MoveBeltBack},
      {ID_STATUS, atOnce, [this] { AskToIgnoreWarning(); }},
      {ID_MEDIANAME, atOnce, ShowMedia},
      {ID_MEDIANAME, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_HEAD_HEIGHT, atOnce, SaveHeadGap},
      {ID_HEAD_HEIGHT, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_MEDIA_TENSION, atOnce, TakeTension},
      // `rollsRequestAutomatic` makes the rolls search the set points of their dancers anew, for the new
      // tension. It does not count as a request for automatic mode, so it need not be taken back.
      {ID_MEDIA_TENSION, takesTime,
       [] { CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsRequestAutomatic); }},
      {ID_UV_LAMPS_POWER, atOnce, TakeUvPower},
      {ID_UNWINDER_TORQUE, atOnce, TakeUnwinderTorque},
  };
  return RunCommand(command, table);
}
