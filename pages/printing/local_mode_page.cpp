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
#include "pages/printing/operating.h"

namespace {

// The layout.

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
    page.Add(ID_STATUS, "", UI_SHADOW | UI_LEFT_FIT | UI_FONT_BIG, {1, 1, 5, 0.75});
    return;
  }
  page.Add(ID_STATUS, "", UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE, {1, 1.25, 5, 1});
  page.Add(ID_METERS, "", UI_SHADOW | UI_RIGHT | UI_FONT_HUGE, {6, 1.25, 2, 1});
}

void DeclareMediaFields(PageBuilder& page) {
  const bool hasTorque = ModelIs({MachineModel::Corvina});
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
  if (Parm("Motion.Belt.MoveBackButtonOffset").IsOn()) {
    page.Add(ID_BELT_MOVE_BACK, Icon("Icon_BeltBack"),
             UI_BUTTON | UI_CENTER | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR, {7, 5.5, 1, 1});
  }
}

// The status line.

const char* ActivityOr(const char* otherwise) {
  if (ThePlotter->media.ended) return "<End of media>";
  if (RecirculationRunning) return "<Recirculation>...";
  if (ThePlotter->ink.cleaningRunning) return "<Cleaning>...";
  return SpittingRunning ? "<Spitting>..." : otherwise;
}

std::optional<std::string> JobText() {
  if (CTRL_HasLostBus()) return "<Machine not ready>";  // in maintenance
  switch (const JobStateCode state = JobState) {
    case JobStateCode::idle:
      return ActivityOr("<Ready>");
    case JobStateCode::awaitingRemoteMode:
    case JobStateCode::printing:
      return ActivityOr("<Ready to print...>");
    default:
      return JobStateText(state);
  }
}

/// Those that nobody else looks for.
void UpdateWarnings() {
  SetMachineWarning(warningHeadsNotReady, !HeadsAreReady());
  SetMachineWarning(warningWiperWaterEmpty, CTRL_GetStatus(StatusCode::waterTankLow) != 0);
  SetMachineWarning(warningWasteTankFull, CTRL_GetStatus(StatusCode::wasteTankFull) != 0);
}

// Commands.

void PowerOff() {
  // A job may have come while the question stood.
  if (EfwPanelApi::AskYesNo("<Really power off printer>?") && !JobRuns()) PowerOffRequest = 1;
}

/// The belt must not run backwards against the washer.
bool LowerWasher() {
  constexpr int longestMoveSeconds = 30, down = 0;
  if (!ModelIs(models::withWasher)) return true;
  CTRL_WaitForOthers(CMD_WASHER, longestMoveSeconds);
  return CTRL_Execute(CMD_WASHER | commandWait, down);
}

void MoveBeltBack() {
  constexpr int relative = 1;
  CTRL_Execute(CMD_MEDIA_FEED, feedingStopped);
  if (!LowerWasher()) return;
  if (CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsAutomatic)) {
    const int distance = YCounts(Parm("Motion.Belt.MoveBackButtonOffset").GetInt());
    CTRL_Execute(CMD_Y_POSITION | commandWait, -distance, relative, YJogSpeed());
  }
  CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
}

CommandAnswer LoadMedia() {
  MEDIA_LoadProfile(MEDIA_CurrentName());
  Redisplay();
  return OnToHeadGapMove();
}

CommandAnswer TakeTension() {
  TWFlogger::Printf(MainAppLog(), "Media tension changed to '%d'", CurrentMedia.tension.load());
  MEDIA_SaveProfile(MEDIA_CurrentName());
  return ThePlotter->winder.EnableAutoMode != rollsManual ? CommandAnswer::notMine : CommandAnswer::done;
}

void TakeUvPower() {
  TWFlogger::Printf(MainAppLog(), "UV lamps power changed to '%d'", CurrentMedia.uvLampPower.load());
  MEDIA_SaveProfile(MEDIA_CurrentName());
}

void TakeUnwinderTorque() {
  TWFlogger::Printf(MainAppLog(), "Unwinder torque changed in %.1f percent",
                    Plotter.unwinder.targetTorque.load());
  PLOTTER_ResetUnwinderTorque();
}

}  // namespace

void UI_PAGE_LocalModePage::Declare(PageBuilder& page) {
  DeclareTopRow(page, job_.Arm());
  DeclareStatusLine(page);
  DeclareMediaFields(page);
  DeclareSideButtons(page);
  page.Add(ID_PRINTSTART, "<Print start>", UI_EDIT | UI_RIGHT, {1.5, 3.5, 1, 1});
  page.Add(ID_PRINTWIDTH, "<Print width>", UI_EDIT | UI_RIGHT, {1.5, 5.25, 1, 1});
  EfwPanelApi::AddJogButtons(page, 3.5, 3.5, 1, true);
  page.Embed("StatusAndControls");
  Parm("HeadGap").SetPage("HeadGap_Keyboard");
}

void UI_PAGE_LocalModePage::Draw(TWFwndApi& window) {
  DrawOperatingPage(window);
}

void UI_PAGE_LocalModePage::OnEnter() {
  GetWidget(ID_LOCAL).SetState(1);
  warnings_.Reset();
}

void UI_PAGE_LocalModePage::OnLeave() {
  if (IsShown()) PowerOffAllowed = 0;
}

void UI_PAGE_LocalModePage::Refresh(bool timerTick) {
  Show(!GlueApplicationMode, {ID_MEDIA_FEED_REV, ID_UP});
  const bool isIdle = !JobRuns();
  if (IsShown()) {
    if (CTRL_IsRemoteMode()) return ThePanel->ShowPage("RemoteModePage");
    if (job_.Changed()) return Redisplay();
    PowerOffAllowed = isIdle;
    UpdateWarnings();
  }
  Enable(isIdle, {ID_MEDIANAME, ID_SETUP, ID_PARAMETERS, ID_PRINTSTART, ID_PRINTWIDTH});
  Enable(ThePlotter->MotionStarted && !ThePlotter->MotionBusy, {ID_EXIT_MAINTENANCE});
  Show(!isIdle, {ID_ABORTPRINT});
  ShowUnwinderTorque();
  ShowStatusLine(timerTick);
  Enable(WarningsAgainstPrinting() == 0, {ID_REMOTE});
}

void UI_PAGE_LocalModePage::ShowUnwinderTorque() {
  if (!HasControl(ID_UNWINDER_TORQUE) || !ThePlotter->UnwinderDrv.IsSet()) return;
  const std::optional<double> force = UnwinderForce();
  Show(force.has_value(), {ID_UNWINDER_TORQUE});
  if (!force) return;
  GetWidget(ID_UNWINDER_TORQUE)
      .ShowText(fmt::format("{:.0f} % ({:.1f})", Plotter.unwinder.targetTorque.load(), *force));
}

void UI_PAGE_LocalModePage::ShowStatusLine(bool timerTick) {
  warnings_.Follow(MachineWarnings | (FoldDetectedLatch ? warningFold : 0U), timerTick);

  TWFwidget& line = GetWidget(ID_STATUS);
  const int yellow = (warnings_.Shown() & IgnoredWarnings) != 0 ? 255 : 0;
  line.SetTextColor(yellow, yellow, 0);
  if (const auto text = warnings_.Shown() != 0 ? warnings_.Text() : JobText()) line.ShowText(*text);
}

void UI_PAGE_LocalModePage::AskToIgnoreWarning() const {
  // The line goes on to the next while the question stands.
  const std::uint32_t warning = warnings_.Shown();
  if (!HasMachineWarning(warning & IgnorableWarnings)) return;
  if (EfwPanelApi::AskYesNo("<Ignore this warning>?")) {
    IgnoredWarnings.fetch_or(warning);
  } else {
    IgnoredWarnings.fetch_and(~warning);
  }
}

bool UI_PAGE_LocalModePage::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_STANDBY, atOnce, [] { ThePanel->ShowPage("Standby"); }},
      {ID_POWEROFF, atOnce, PowerOff},
      {ID_BELT_MOVE_BACK, takesTime, MoveBeltBack},
      {ID_STATUS, atOnce, [this] { AskToIgnoreWarning(); }},
      {ID_MEDIANAME, atOnce, LoadMedia},
      {ID_MEDIANAME, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_HEAD_HEIGHT, atOnce, SaveHeadGap},
      {ID_HEAD_HEIGHT, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_MEDIA_TENSION, atOnce, TakeTension},
      {ID_MEDIA_TENSION, takesTime,
       [] { CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsRequestAutomatic); }},
      {ID_UV_LAMPS_POWER, atOnce, TakeUvPower},
      {ID_UNWINDER_TORQUE, atOnce, TakeUnwinderTorque},
  };
  return RunCommand(command, table);
}
