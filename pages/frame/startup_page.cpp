#include "pages/frame/startup_page.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/service.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/usb_stick.h"
#include "platform/files/files.h"
#include "printing/test_prints.h"

namespace {

constexpr int safetyLineCount = 24;  ///< lines for what the safety controller reports
/// The style of a control that only a service technician can use.
constexpr std::uint32_t byService = UI_LEVEL(levelTWAdministrator);
/// The style of a control that only a service technician can use, and only by a press of three seconds.
constexpr std::uint32_t heldByService = byService | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;
constexpr std::uint32_t plainButton = UI_ALTERNATE_SKIN | UI_BUTTON | UI_CENTER;

// The status line

struct Colour {
  int red, green, blue;
};
constexpr Colour white = {255, 255, 255}, yellow = {255, 255, 0}, red = {255, 64, 64};

/// What the status line shows.
struct Status {
  Colour colour;
  std::string text;
};

void SetColour(TWFwidget& widget, Colour colour) {
  widget.SetTextColor(colour.red, colour.green, colour.blue);
}

/// Returns the first external unit, such as the dryer or the winder, that has this bit set in its status.
/// Returns null when there is none.
const SafetyDevice* FirstDeviceWith(SafetyDevice::StatusBit bit) {
  const auto& devices = ThePlotter->safety.devices;
  const auto found = std::ranges::find_if(devices, [=](const auto& one) { return (one.status & bit) != 0; });
  return found == devices.end() ? nullptr : &*found;
}

/// Returns the text for an emergency that comes from an external unit, such as the dryer. The unit has texts
/// for the lowest bits of its status. When several of these bits are set, the text of the highest counts,
/// because it tells most.
const char* EmergencyTextOf(const SafetyDevice& device) {
  const char* text = nullptr;
  for (std::size_t bit = 0; bit < device.texts.size(); ++bit) {
    if ((device.status >> bit & 1) != 0 && device.texts[bit]) text = device.texts[bit];
  }
  return text && *text != '\0' ? text : "<Emergency from external unit>";
}

/// Returns why there is an emergency, or that the emergency can be ended now. Without a safety controller the
/// program can't tell more than that there is an emergency.
Status EmergencyStatus() {
  if (ThePlotter->SafetyPlcDrv.IsSet()) {
    if (ThePlotter->safety.restartEnabled) return {white, "<Ready to restart>"};
    if (!ThePlotter->safety.lineStatus) return {red, "<Safety bus connection failure>"};
    if (const SafetyDevice* device = FirstDeviceWith(SafetyDevice::emergency))
      return {red, EmergencyTextOf(*device)};
  }
  return {red, "<Emergency button engaged!>"};
}

/// Returns the text that tells what keeps the machine from moving, or null when nothing does. While the
/// machine starts or is homed, the halt key, covers and folds are left out, because the status line then
/// shows the progress.
const char* Hindrance() {
  if (!ThePlotter->MotionBusy) {
    if (MachineState == MachineStateCode::halt) return "<Halt status engaged>";
    if (Plotter.carriageHalt) return "<Covers open!>";
    if (Plotter.media.halt) return "<Pressure roll cover open!>";
    if (CTRL_GetStatus(StatusCode::foldDetected)) return "<Fold detected!>";
  }
  // External units, such as the dryer, report a failure through the safety controller. So the failure counts
  // only while this controller is at work (`operational`).
  const SafetyDevice* const device = FirstDeviceWith(SafetyDevice::alarm);
  return device && ThePlotter->safety.operational ? device->failureText.load() : nullptr;
}

/// Returns what the status line has to show now: the first of the obstacles below that the machine has, or
/// else the progress of the start.
Status CurrentStatus() {
  // A bus error comes first. It has ended the automation cycle, so the inputs only show what the last cycle
  // has read.
  if (CTRL_HasLostBus()) return {red, "<Machine not ready>"};
  if (CTRL_GetStatus(StatusCode::emergency)) return EmergencyStatus();
  if (const char* hindrance = Hindrance()) return {yellow, hindrance};
  const std::string progress = ThePlotter->MotionStatusText.get();
  return {white, progress.empty() ? HeadsStatusText.get() : progress};
}

// The safety controller

/// Returns the safety controller, to be asked for information. Returns null on a machine without one, and as
/// long as the controller does not answer.
AxisView OperationalSafetyController() {
  return ThePlotter->safety.operational ? ThePlotter->SafetyPlcDrv.View() : AxisView();
}

/// Declares what helps a service technician when the safety controller misses units on its bus: a button by
/// which the controller learns the units that are there now, or a piece of advice.
void DeclareSafetyBusHelp(PageBuilder& page) {
  const SafetyWords& safety = ThePlotter->safety;
  if (!ModelIs(models::vxkFamily) || !safety.operational) return;
  if (safety.teachRequired) {
    page.Add(ID_FLEXILINE_TEACH, "Update safety bus configuration",
             plainButton | UI_FONT_MEDIUM | heldByService, {0.5, 8, 4, 0.75});
  } else if (!safety.lineStatus) {
    page.Add(ID_TEXT30, "One or more previously configured units are not available anymore.",
             UI_LEFT | byService, {0.5, 8.25, 5, 0.3});
    page.Add(ID_TEXT31, "Please check if the linked units are switched on and the cable is plugged in.",
             UI_LEFT | byService, {0.5, 8.55, 5, 0.3});
  }
}

// The button "Load parameters", which only a simulated machine has

/// Lets the operator choose a backup from the working folder or a USB drive, and returns its path. Returns
/// nothing when he has chosen none.
std::optional<std::string> AskForBackup() {
  constexpr const char* pattern = "*.vxbk";
  std::vector<std::string> paths;
  for (const plat::FileEntry& file : plat::list_files(pattern)) paths.push_back(file.name);
  if (const auto stick = UsbStick::Find()) {
    for (const std::string& name : stick->List({pattern})) paths.push_back(stick->Path(name));
  }
  if (paths.empty()) {
    EfwPanelApi::ShowMessage(fmt::format("No VXx Backups ({}) in\n{}", pattern, plat::working_folder()));
    return std::nullopt;
  }
  std::ranges::sort(paths);
  const auto chosen = EfwPanelApi::AskChoice("Load parms", paths);
  return chosen ? std::optional(paths[*chosen]) : std::nullopt;
}

/// Restores a backup, and then ends the panel so that the program starts anew. The simulated model stays as
/// it was chosen, because a real machine does not use that parameter, so its value in the backup means
/// nothing.
void LoadBackup() {
  const auto path = AskForBackup();
  if (!path) return;
  const int model = Parm("Settings.Simulator.Model").GetInt();
  std::string message;
  const TWFrestoreResult result = TheApp->RestoreBackup(*path, {}, message);
  Parm("Settings.Simulator.Model").SetInt(model);
  // `modelChosen` makes a simulated machine start again, as another model or with other parameters.
  if (EfwPanelApi::AcceptRestore(result, message)) ThePanel->EndModal(TWFpanelApi::modelChosen);
}

}  // namespace

void UI_PAGE_StartupPage::Declare(PageBuilder& page) {
  const SafetyWords& safety = ThePlotter->safety;
  // The controls below depend on these words. The watches note their present values, so that FollowMachine
  // sees when they change.
  state_.Arm();
  halts_.Set({&Plotter.emergencyHalt, &Plotter.carriageHalt, &Plotter.media.halt});
  safetyBus_.Set({&safety.lineStatus, &safety.operational});
  teach_.Set({&safety.teachRequired});
  offersInitialize_ = MayInitialize();

  // With ShowsAllWidgets the layout editor asks for all controls, also for those that are not needed now.
  if (offersInitialize_ || ThePanel->ShowsAllWidgets())
    page.Add(ID_INITIALIZE, Icon("Initialize"), UI_LABEL, {1, 5});
  page.Add(ID_ENTER_MAINTENANCE, Icon("Maintenance"), UI_LEVEL(levelPowerUser), {6, 1});
  DeclareStopSign(page);
  page.Add(ID_INIT_STATUS, "", UI_FONT_BOOT, {0.5, 9, 5, 0.55});
  if (SimulatorMode) {
    page.Add(ID_MODEL, "Select model", plainButton, {6.6, 0, 1.4, 0.45});
    page.Add(ID_PARAMETERS_RESTORE, "Load parameters", plainButton, {6.6, 0.5, 1.4, 0.45});
  } else {
    DeclareSafetyBusHelp(page);
  }
  for (int line = 0; line < safetyLineCount; ++line) {
    page.Add(ID_TEXT1[line], "", UI_LABEL, {3.2, 0.3 * line, 2.8, 0.3});
  }
}

void UI_PAGE_StartupPage::DeclareStopSign(PageBuilder& page) const {
  const SafetyWords& safety = ThePlotter->safety;
  // The sign is also a button: after a long press by a service technician, the safety controller learns which
  // units are on its bus.
  const auto add = [&](const char* icon) { page.Add(ID_EMERGENCY, Icon(icon), heldByService, {0.5, 3.65}); };
  if (MachineState == MachineStateCode::halt && !CTRL_GetStatus(StatusCode::emergency)) return add("Halt");
  // While the safety controller is not at work, only the status line tells of an emergency or an open cover.
  // A machine without such a controller counts as one whose controller is at work.
  if (!safety.operational) return;
  if (!safety.lineStatus && !safety.teachRequired) return add("SafetyBusBroken");
  const bool isHalted = !halts_.IsClear();  // by an emergency or an open cover
  if (isHalted || ThePanel->ShowsAllWidgets()) add("Emergency");
}

bool UI_PAGE_StartupPage::MayInitialize() const {
  return MachineState == MachineStateCode::initializationRequired && ThePlotter->MotionStarted &&
         CTRL_MayHome() && halts_.IsClear() &&
         // A legacy unit takes two seconds to get over an emergency, and refuses to home meanwhile.
         !CTRL_GetStatus(StatusCode::legacyErrorReset) && !safetyVersionIsUnknown_;
}

void UI_PAGE_StartupPage::Draw(TWFwndApi& window) {
  window.SetBackground(EfwPanelApi::BootBackground());
  window.RestoreBackground(0, 0, 0, 0);
}

void UI_PAGE_StartupPage::OnEnter() {
  // These are the lines of the safety controller, and the advice for a service technician.
  for (int line = 0; line < ID_TEXT1.count; ++line) SetColour(GetWidget(ID_TEXT1[line]), yellow);
  // An emergency ends a test print.
  if (Plotter.emergencyHalt) PRINT_TestDraw(endTestDraw);
}

void UI_PAGE_StartupPage::OnLeave() {
  // While the panel shows this page, a browser may switch the machine off. That ends here. OnLeave is also
  // called after the page was only built out of sight for a browser. Nothing ends then.
  if (IsShown()) PowerOffAllowed = 0;
}

void UI_PAGE_StartupPage::Refresh(bool timerTick) {
  // A browser can have the page refreshed out of sight. Then the panel must not change to another page.
  if (IsShown() && !FollowMachine()) return;
  const Status status = CurrentStatus();
  SetColour(GetWidget(ID_INIT_STATUS), status.colour);
  GetWidget(ID_INIT_STATUS).ShowText(status.text);
  ShowSafetyLines();
  if (!IsShown()) return;
  // The map blinks while the heads start, as it is drawn at every second tick only.
  EfwPanelApi::DrawHeadsMap(HeadsInitState != HeadsStateCode::initializing ||
                            ThePanel->RefreshTicks() % 2 != 0);
  // The check of the safety controller's version waits for a timer tick. A refresh also comes while the page
  // is built, when nobody would see the text that the check shows.
  if (timerTick) CheckSafetyVersion();
}

bool UI_PAGE_StartupPage::FollowMachine() {
  constexpr int pmuTestDelay = 5;  // refreshes
  // While this page is shown, a browser may switch the machine off.
  PowerOffAllowed = 1;
  if (PmuTestMode && MachineState == MachineStateCode::initializationRequired) {
    // The program was started to test the ink's pressure unit, which needs no homing. The operator sees this
    // page for about two seconds. Then the page for the test opens by itself, but only once in a run.
    if (++pmuTestRefreshes_ == pmuTestDelay) ThePanel->ShowPage("InkSupplyParms3");
  } else if (MachineState == MachineStateCode::ready ||
             (MachineState == MachineStateCode::maintenance && !Plotter.emergencyHalt)) {
    EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE);
  } else if (LayoutIsStale()) {
    Redisplay();
  } else {
    return true;
  }
  return false;
}

bool UI_PAGE_StartupPage::LayoutIsStale() {
  // MayInitialize is asked as well, because machine control is still busy for a moment after it has set its
  // state. During that moment the machine can't be homed.
  return state_.Changed() || halts_.Changed() || safetyBus_.Changed() || teach_.Changed() ||
         MayInitialize() != offersInitialize_;
}

/// The version decides which covers machine control watches. Machine control looks the version up when it
/// starts, so a new version needs a restart. With an unknown version the machine can't be homed.
void UI_PAGE_StartupPage::CheckSafetyVersion() {
  constexpr int oldestKnown = 1, newestKnown = 2;
  constexpr int readingTimeMs = 2000;  // for the operator to read the text below
  const AxisView controller = OperationalSafetyController();
  if (safetyVersionIsRead_ || !controller || !ThePlotter->MotionStarted || ThePlotter->MotionBusy) return;
  safetyVersionIsRead_ = true;

  TWFanswer answer;
  controller.GetInfo("Version", answer);
  const int version = static_cast<int>(answer.Integer(0).value_or(0));
  TWFlogger::Printf(MainAppLog(), "SafePLC version: %d", version);
  if (version < oldestKnown || version > newestKnown) {
    safetyVersionIsUnknown_ = true;
    TheApp->RaiseErrorText(errorSafetyControllerVersion, "");
    return;
  }
  TWFparm& known = Parm("Options.SafetyPLCvers");
  if (version == known.GetInt()) return;
  TWFlogger::Printf(MainAppLog(), "SafePLC version changed. Old=%d New=%d", known.GetInt(), version);
  known.SetInt(version);
  SetColour(GetWidget(ID_INIT_STATUS), white);
  GetWidget(ID_INIT_STATUS).ShowText(fmt::format("New SafetyPLC version:{}. Restarting...", version));
  UI_Sleep(readingTimeMs);
  CTRL_Startup(startupRestart);
}

void UI_PAGE_StartupPage::ShowSafetyLines() {
  TWFanswer answer;  // stays empty when there is no controller at work, and then all lines are empty too
  OperationalSafetyController().GetInfo("Status", answer);
  for (int line = 0; line < safetyLineCount; ++line) {
    // The first value only tells whether all is well, so the lines begin with the second.
    const std::size_t place = line + 1;
    GetWidget(ID_TEXT1[line]).ShowText(place < answer.size() ? answer.Text(place).value_or("") : "");
  }
}

void UI_PAGE_StartupPage::Initialize() {
  // The machine may have changed since the page was drawn, so the page is first displayed anew if needed.
  // Another program that is connected to this one can press the button at any time. So it is asked once more
  // whether the machine can be homed.
  if (LayoutIsStale()) Redisplay();
  if (!MayInitialize()) return;
  SetMachineState(MachineStateCode::initializing);
  // The homing can need the time of the last power-off, which is loaded with the counters. If the program's
  // start has loaded them already, this call does nothing.
  LoadCounters();
  Redisplay();
  // The homing thread sets the machine's state at its end, and this page then gives way to the main page.
  CTRL_StartHomingThread();
}

bool UI_PAGE_StartupPage::OnCommand(const TWFcommand& command) {
  // Commands are offered to pages out of sight too. This page must not answer them then, because other pages
  // have controls with some of these ids.
  if (!IsShown()) return OnOtherCommand(command);
  const CommandTable table = {
      {ID_INITIALIZE, atOnce, [this] { Initialize(); }},
      // The stop sign and the button for the safety bus do the same: the safety controller learns its units.
      {FromTo(ID_EMERGENCY, ID_FLEXILINE_TEACH), atOnce, CTRL_TeachSafetyBus},
      // The program starts anew as the model that is chosen in the button's list.
      {ID_MODEL, atOnce, [] { ThePanel->EndModal(TWFpanelApi::modelChosen); }},
      {ID_PARAMETERS_RESTORE, atOnce, LoadBackup},
  };
  return RunCommand(command, table);
}
