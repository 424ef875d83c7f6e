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

constexpr int safetyLineCount = 24;
constexpr std::uint32_t byService = UI_LEVEL(levelTWAdministrator);
constexpr std::uint32_t heldByService = byService | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;
constexpr std::uint32_t plainButton = UI_ALTERNATE_SKIN | UI_BUTTON | UI_CENTER;

// The status line.

struct Colour {
  int red, green, blue;
};
constexpr Colour white = {255, 255, 255}, yellow = {255, 255, 0}, red = {255, 64, 64};

struct Status {
  Colour colour;
  std::string text;
};

void SetColour(TWFwidget& widget, Colour colour) {
  widget.SetTextColor(colour.red, colour.green, colour.blue);
}

const SafetyDevice* FirstDeviceWith(SafetyDevice::StatusBit bit) {
  const auto& devices = ThePlotter->safety.devices;
  const auto found = std::ranges::find_if(devices, [=](const auto& one) { return (one.status & bit) != 0; });
  return found == devices.end() ? nullptr : &*found;
}

/// A device has a text for each bit of its status. Of the bits that are set the highest tells most.
const char* EmergencyTextOf(const SafetyDevice& device) {
  const char* text = nullptr;
  for (std::size_t bit = 0; bit < device.texts.size(); ++bit) {
    if ((device.status >> bit & 1) != 0 && device.texts[bit]) text = device.texts[bit];
  }
  return text && *text != '\0' ? text : "<Emergency from external unit>";
}

Status EmergencyStatus() {
  if (ThePlotter->SafetyPlcDrv.IsSet()) {
    if (ThePlotter->safety.restartEnabled) return {white, "<Ready to restart>"};
    if (!ThePlotter->safety.lineStatus) return {red, "<Safety bus connection failure>"};
    if (const SafetyDevice* device = FirstDeviceWith(SafetyDevice::emergency))
      return {red, EmergencyTextOf(*device)};
  }
  return {red, "<Emergency button engaged!>"};
}

/// What keeps the machine from moving; null for nothing.
const char* Hindrance() {
  if (!ThePlotter->MotionBusy) {
    if (MachineState == MachineStateCode::halt) return "<Halt status engaged>";
    if (Plotter.carriageHalt) return "<Covers open!>";
    if (Plotter.media.halt) return "<Pressure roll cover open!>";
    if (CTRL_GetStatus(StatusCode::foldDetected)) return "<Fold detected!>";
  }
  const SafetyDevice* const device = FirstDeviceWith(SafetyDevice::alarm);
  return device && ThePlotter->safety.operational ? device->failureText.load() : nullptr;
}

Status CurrentStatus() {
  // First: the inputs are those of the last cycle.
  if (CTRL_HasLostBus()) return {red, "<Machine not ready>"};
  if (CTRL_GetStatus(StatusCode::emergency)) return EmergencyStatus();
  if (const char* hindrance = Hindrance()) return {yellow, hindrance};
  const std::string progress = ThePlotter->MotionStatusText.get();
  return {white, progress.empty() ? HeadsStatusText.get() : progress};
}

// The safety controller.

/// Null on a machine without one, and until it answers.
AxisView OperationalSafetyController() {
  return ThePlotter->safety.operational ? ThePlotter->SafetyPlcDrv.View() : AxisView();
}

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

// For the simulator.

/// Among those of the working folder and of a USB drive.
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

/// The backup may be that of a real machine, which knows no simulated model.
void LoadBackup() {
  const auto path = AskForBackup();
  if (!path) return;
  const int model = Parm("Settings.Simulator.Model").GetInt();
  std::string message;
  const TWFrestoreResult result = TheApp->RestoreBackup(*path, {}, message);
  Parm("Settings.Simulator.Model").SetInt(model);
  if (EfwPanelApi::AcceptRestore(result, message)) ThePanel->EndModal(TWFpanelApi::modelChosen);
}

}  // namespace

void UI_PAGE_StartupPage::Declare(PageBuilder& page) {
  const SafetyWords& safety = ThePlotter->safety;
  state_.Arm();
  halts_.Set({&Plotter.emergencyHalt, &Plotter.carriageHalt, &Plotter.media.halt});
  safetyBus_.Set({&safety.lineStatus, &safety.operational});
  teach_.Set({&safety.teachRequired});
  offersInitialize_ = MayInitialize();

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
  const auto add = [&](const char* icon) { page.Add(ID_EMERGENCY, Icon(icon), heldByService, {0.5, 3.65}); };
  if (MachineState == MachineStateCode::halt && !CTRL_GetStatus(StatusCode::emergency)) return add("Halt");
  if (!safety.operational) return;
  if (!safety.lineStatus && !safety.teachRequired) return add("SafetyBusBroken");
  if (!halts_.IsClear() || ThePanel->ShowsAllWidgets()) add("Emergency");
}

/// A legacy unit takes two seconds to get over an emergency, and refuses to home meanwhile.
bool UI_PAGE_StartupPage::MayInitialize() const {
  return MachineState == MachineStateCode::initializationRequired && ThePlotter->MotionStarted &&
         CTRL_MayHome() && halts_.IsClear() && !CTRL_GetStatus(StatusCode::legacyErrorReset) &&
         !safetyVersionIsUnknown_;
}

void UI_PAGE_StartupPage::Draw(TWFwndApi& window) {
  window.SetBackground(EfwPanelApi::BootBackground());
  window.RestoreBackground(0, 0, 0, 0);
}

void UI_PAGE_StartupPage::OnEnter() {
  for (int line = 0; line < ID_TEXT1.count; ++line) SetColour(GetWidget(ID_TEXT1[line]), yellow);
  if (Plotter.emergencyHalt) PRINT_TestDraw(endTestDraw);
}

void UI_PAGE_StartupPage::OnLeave() {
  if (IsShown()) PowerOffAllowed = 0;
}

void UI_PAGE_StartupPage::Refresh(bool timerTick) {
  if (IsShown() && !FollowMachine()) return;
  const Status status = CurrentStatus();
  SetColour(GetWidget(ID_INIT_STATUS), status.colour);
  GetWidget(ID_INIT_STATUS).ShowText(status.text);
  ShowSafetyLines();
  if (!IsShown()) return;
  // It blinks while the heads start.
  EfwPanelApi::DrawHeadsMap(HeadsInitState != HeadsStateCode::initializing ||
                            ThePanel->RefreshTicks() % 2 != 0);
  // Not while the page is built: nobody would see what it tells.
  if (timerTick) CheckSafetyVersion();
}

bool UI_PAGE_StartupPage::FollowMachine() {
  constexpr int pmuTestDelay = 5;
  PowerOffAllowed = 1;
  if (PmuTestMode && MachineState == MachineStateCode::initializationRequired) {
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
  // Machine control is still busy for a moment after it has set its state.
  return state_.Changed() || halts_.Changed() || safetyBus_.Changed() || teach_.Changed() ||
         MayInitialize() != offersInitialize_;
}

/// The version decides which covers machine control watches, from its next start.
void UI_PAGE_StartupPage::CheckSafetyVersion() {
  constexpr int oldestKnown = 1, newestKnown = 2, readingTimeMs = 2000;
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
  TWFanswer answer;
  OperationalSafetyController().GetInfo("Status", answer);
  for (int line = 0; line < safetyLineCount; ++line) {
    // The first value only tells whether all is well.
    const std::size_t place = line + 1;
    GetWidget(ID_TEXT1[line]).ShowText(place < answer.size() ? answer.Text(place).value_or("") : "");
  }
}

void UI_PAGE_StartupPage::Initialize() {
  // The machine may have changed since the button was drawn, and a peer can press it at any time.
  if (LayoutIsStale()) Redisplay();
  if (!MayInitialize()) return;
  SetMachineState(MachineStateCode::initializing);
  LoadCounters();
  Redisplay();
  CTRL_StartHomingThread();
}

bool UI_PAGE_StartupPage::OnCommand(const TWFcommand& command) {
  // Other pages have some of these ids too.
  if (!IsShown()) return OnOtherCommand(command);
  const CommandTable table = {
      {ID_INITIALIZE, atOnce, [this] { Initialize(); }},
      {FromTo(ID_EMERGENCY, ID_FLEXILINE_TEACH), atOnce, CTRL_TeachSafetyBus},
      {ID_MODEL, atOnce, [] { ThePanel->EndModal(TWFpanelApi::modelChosen); }},
      {ID_PARAMETERS_RESTORE, atOnce, LoadBackup},
  };
  return RunCommand(command, table);
}
