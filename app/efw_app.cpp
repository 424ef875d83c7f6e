#include "app/efw_app.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "heads/heads.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/startup.h"
#include "machine/commands/stops.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/codes/error_flags.h"
#include "model/machine_data.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/records/data_file.h"
#include "model/words/job_state.h"
#include "pages/frame/efw_panel.h"
#include "pages/frame/panel_events.h"
#include "platform/clock.h"
#include "platform/processes/program.h"
#include "platform/text.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"
#include "printing/job_control.h"

namespace {

constexpr const char* version = "7.84.11";

/// The lines of a backup: its files, and marks that begin a new section or column where the list is shown.
constexpr struct {
  const char* path;
  const char* title;
} backupLines[] = {
    {"[TITLE]", "Parameters"},
    {"Settings.par", "Settings"},
    {"Options.par", "Options"},
    {"Devices.par", "Devices"},
    {"Motion.par", "Motion"},
    {"InkSupply.par", "Ink supply"},
    {"InkSet.par", "Ink set"},
    {"HeadsLayout.par", "Heads layout"},
    {"HeadsAlignment.par", "Heads alignment"},
    {"Status.par", "Status"},
    {"NVram.par", "Machine memory"},
    {"TWF.par", "Framework"},
    {"[COLUMN]", ""},
    {"[TITLE]", "Machine data"},
    {"info.dat", "Machine identity"},
    {"counters2.dat", "Counters"},
    {"heads.dat", "Installed heads"},
    {"headtemp.dat", "Head temperatures"},
    {"envlog.dat", "Environment log"},
    {"printjobs6.dat", "Printed jobs"},
    {"events2.dat", "Event reasons"},
    {"events.log", "Event log"},
    {usersFile, "Users"},
    {"[COLUMN]", ""},
    {"[TITLE]", "Media Settings"},
};

/// The exit code of a program that had to be ended because it hung. ExitCode never returns this one.
constexpr int exitByForce = 4;

/// Returns the program's exit code for the RunResult with which the panel has ended. TWFapp::InitInstance
/// starts the program again after -1, and lets it end with a pause after 1.
int ExitCode(int panelResult) {
  switch (panelResult) {
    case TWFpanel::sessionEnded:
      return 2;
    case TWFpanel::modelChosen:
      return SimulatorMode ? -1 : 0;
    case TWFpanel::restartWanted:
    case TWFpanel::dataRestored:
      return plat::exit_code_for_restart;
    case TWFpanel::pauseWanted:
      return 1;
    default:
      return 0;
  }
}

/// Returns how the machine has to be stopped for this result of the panel.
StartupKind StopKind(int panelResult) {
  switch (panelResult) {
    case TWFpanel::restartWanted:
      return startupStopAsItStands;
    case TWFpanel::pauseWanted:
      return startupStopWithHeadsOff;
    default:
      return startupStop;
  }
}

/// Tells the dryer's own program to end, because an installer is about to replace its files. Waits until the
/// link to that program is lost, but for 5 s at most.
void EndDryerProgram() {
  constexpr int steps = 50, stepMs = 100;
  // The dryer's program follows this control.
  ThePanel->SignalWidget(ID_CALORX_EXIT, true);
  const TWFsocket* const link = ThePlotter->dryerProgram.link;
  for (int step = 0; step < steps && link && link->IsConnected(); ++step) UI_Sleep(stepMs);
}

/// Waits for a cleaning that has begun by itself, because it caps the heads at its end. Cleanings of the
/// panel and of a job are over when this is called.
void AwaitCleaning() {
  constexpr int pollMs = 100;
  while (ThePlotter->ink.cleaningRunning != 0) UI_Sleep(pollMs);
}

/// Returns true while the program must not be ended by force. That is while a board gets its firmware,
/// because a board that is cut off would have no firmware left. It is also while heads are about to be
/// capped, because they would dry over the media. But without the automation cycle nothing can cap the heads,
/// so they don't count then.
[[nodiscard]] bool MustBeWaitedFor(bool cycleGoesOn) {
  const bool capsHeads = CTRL_IsParking() || ThePlotter->ink.cleaningRunning != 0 ||
                         JobState == JobStateCode::aborting || LongSequence::WillCapHeads();
  return TheBus.firmwareUpdates != 0 || (capsHeads && cycleGoesOn);
}

/// Begins `work` on a thread of its own, because it may hang like the rest of the program. Returns an event
/// that is set when the work is done.
[[nodiscard]] std::shared_ptr<plat::Event> RunDetached(const char* name, void (*work)()) {
  const auto done = std::make_shared<plat::Event>();
  plat::Thread::start_detached(name, plat::Priority::normal, [work, done] {
    work();
    done->set();
  });
  return done;
}

/// Ends the program at once, because it hangs. Before that its last log lines are written, as they tell where
/// it hangs, and a legacy motion unit is stopped, which would go on alone. Neither may take longer than a
/// second.
[[noreturn]] void EndByForce() {
  constexpr int longestMs = 1000;
  TWFlogger::Printf(MainAppLog(), "The program does not end: it is ended by force");
  const auto flushed = RunDetached("Last log lines", [] { TWFlogger::Instance().Flush(); });
  const auto halted = RunDetached("Last halt", [] {
    constexpr int sendingMs = 20;  // for the message to the unit to leave
    if (CTRL_HaltLegacyUnit()) plat::sleep_ms(sendingMs);
  });
  (void)plat::wait_all({flushed.get(), halted.get()}, longestMs);
  plat::exit_now(exitByForce);
}

/// Ends the program by force when `ended` is not set in time, because whoever asks for the end does not wait
/// for a panel or a cycle that hangs. The program has 20 s. They begin anew as long as something runs that
/// must not be cut off, but only during the first 10 minutes.
void LimitEnd(plat::Event& ended) {
  constexpr int lookMs = 1000, longestMs = 20'000, longestCareMs = 600'000;
  std::uint32_t cycles = ThePlotter->statistics.cycles;
  int leftMs = longestMs;
  for (int ms = 0; !ended.wait(lookMs); ms += lookMs) {
    // A cycle that still runs has counted on since the last look.
    const std::uint32_t before = std::exchange(cycles, ThePlotter->statistics.cycles.load());
    const bool isCaredFor = ms < longestCareMs && MustBeWaitedFor(cycles != before);
    leftMs = isCaredFor ? longestMs : leftMs - lookMs;
    if (leftMs <= 0) EndByForce();
  }
}

}  // namespace

EfwApp::EfwApp(plat::Event& termination) : termination_(termination) {
  SetVersion("Print engine", version);
}

int EfwApp::Run() {
  CRASH_Install(true, CrashCallback);
  ReadMachineSwitches(commandLine);
  if (SimulatorMode) {
    // Whoever tries the program out need not log in first.
    login.set({.userName = "Simulator", .userLevel = levelAdministrator, .loginTime = plat::now().seconds});
  }
  ChooseModel();

  EfwPanel panel;
  panel.SetDesignSize(800, 600, 8, 10);  // pixels, and the columns and rows of cells for the controls
  panel.SetSkin(TWFparm::ReadFromFile("Settings.Skin").value_or(""));
  if (commandLine.Contains("-GUI=1024x768")) panel.SetWindowSize(1024, 768);

  plat::Event ended;
  // This thread sees to the end of the program when the system asks for it. The panel's own thread may hang.
  plat::Thread terminator("Terminator", plat::Priority::normal, [&] {
    // The wait returns 0 for `termination_`. Otherwise the program has ended by itself.
    if (plat::wait_any({&termination_, &ended}) != 0) return;
    panel.EndModal(TWFpanel::closed);
    // The panel's own thread may be waiting for a long function, and sees the end only when that is over. So
    // long functions are called off here, but not one that will cap the heads at its end.
    if (!LongSequence::WillCapHeads()) CTRL_CallOffLongFunctions();
    LimitEnd(ended);
  });
  const bool framed = SimulatorMode || commandLine.Contains("-window");
  const int result =
      framed ? panel.RunWindowed(fmt::format("{} {}", programName, version)) : panel.RunFullScreen();

  // The operator sees the start-up page while the machine is brought to rest.
  panel.ShowPage("StartupPage");
  panel.RedrawRegion({});
  ShutDown(result);
  ended.set();
  terminator.join();
  return ExitCode(result);
}

void EfwApp::BootThread() {
  TWFlogger::Printf(MainAppLog(), "Booting Version %s", version);
  if (ControlSimulation) TWFlogger::Printf(MainAppLog(), "forcing CTRL simulation mode!");
  if (HeadSimulation) TWFlogger::Printf(MainAppLog(), "entering HEAD simulation mode!");
  boot_.Run();
}

void EfwApp::ShutDown(int panelResult) {
  PRINT_StopJobControl();
  AwaitCleaning();
  // Heads that stand open are capped now if the system has asked for the end. They stay open if somebody has
  // closed the panel.
  if (termination_.is_set()) CTRL_CapHeadsAtEnd();
  boot_.CallOff();
  JoinBootThread();
  // After a restore nothing is saved here, so that the restored files stay as they are.
  if (panelResult != TWFpanel::dataRestored) {
    RecordPowerOff();
    SaveJobRecord();
    SaveCounters();
    SaveWaitingFiles();
    LoadInks(/*reset=*/false);  // marks the inks that are loaded now in the table of ink usage
  }
  HEAD_Shutdown();
  CTRL_Startup(StopKind(panelResult));
  if (panelResult == TWFpanel::pauseWanted) EndDryerProgram();
  ThePlotter->UnlinkDryerProgram();
  boot_.StopServers();
}

void EfwApp::SaveWaitingFiles() {
  SaveUnsavedAccounts();
  MEDIA_SaveUnsavedProfile();
  SaveFailedFiles();
}

void EfwApp::CrashCallback() {
  CTRL_HaltForGood();
  CTRL_EnterLocalMode();
  // In this state no job that moves the machine can start, and no cleaning begins by itself.
  SetMachineState(MachineStateCode::firstSetup);
}

void EfwApp::ChooseModel() {
  // A simulated machine's model stands in the settings, and that of a real machine in the command line.
  const std::string simulated = TWFparm::ReadFromFile("Settings.Simulator.Model").value_or("");
  ModelIndex = MachineModel::VXK;
  machineName.set("VXK");
  // The last row that fits counts, because the switch "-vx4x" also contains the switch "-vx4".
  for (const ModelRow& row : modelRows) {
    const bool isChosen = SimulatorMode ? std::to_string(static_cast<int>(row.model)) == simulated
                                        : commandLine.Contains(row.option);
    if (!isChosen) continue;
    ModelIndex = row.model;
    machineName.set(row.name);
  }
}

void EfwApp::CreateParameters() {
  catalogue_.emplace();
  Parm("Settings.LanguageString").SetChoices(std::make_shared<const std::vector<std::string>>(languageNames));
  // The machine's other programs follow its settings, and change none.
  for (TWFparm* const parameter : TWFparm::All()) {
    if (const std::string name = parameter->name(); !name.empty()) {
      TWFshare::ExportParm(name, *parameter, /*writable=*/false);
    }
  }
}

bool EfwApp::SetError(const TWFerrorEvent& event) {
  if (StopsMachine(event)) {
    CTRL_HandleError(&event);
    TWFlogger::Printf(MainAppLog(), "SetError: %s = %s", event.idText.c_str(), event.text.c_str());
    // This thread must not wait for the disk, so the panel's thread writes the event log.
    UI_Post(
        [id = event.idText, text = event.text] { LogEvent(eventError, id, TheApp->Translate(text).text); });
  } else if (event.flags & errorFiltered) {
    TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to filtered error %s", event.idText.c_str());
    CTRL_EnterLocalMode();
  }
  return true;
}

std::vector<TWFbackupEntry> EfwApp::BackupList() const {
  std::vector<TWFbackupEntry> list;
  for (const auto& [path, title] : backupLines) list.push_back({path, title});
  return list;
}

std::vector<std::string> EfwApp::OtherDataFiles() const {
  return {"debug.dat", "events.dat"};
}

void EfwApp::GetBackupName(std::string& name, std::string& extensions) const {
  name = machineName.get();
  if (name.empty()) name = programName;
  if (const std::string own = backupName.get(); !own.empty()) name += '-' + own;
  extensions = ".vxbk,.vxx";
}

TWFrestoreResult EfwApp::RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                       std::string& message) {
  if (!selection.empty() && JobRuns()) {
    message = "Printer is not idle!";
    return {};
  }
  TWFrestoreResult result = TWFapp::RestoreBackup(path, selection, message);
  // The page may need other controls with the restored parameters, so it is built anew.
  if (!result.replaced.empty() && TWFparm::IsLoaded() && ThePanel) ThePanel->ShowPage("");
  return result;
}

bool EfwApp::IsDamagedDataFile(std::string_view path, std::string_view content) const {
  return ::IsDamagedDataFile(path, content);
}

void EfwApp::ReloadDataFiles(const std::vector<std::string>& restored) {
  // The accounts are read again only if their file was restored. Otherwise the file may be older than the
  // list in use, which perhaps could not be saved.
  const auto isUsersFile = [](const std::string& path) { return plat::equal_ignoring_case(path, usersFile); };
  if (std::ranges::any_of(restored, isUsersFile)) LoadAccounts(nullptr, usersFile);
  // If the parameters are not loaded yet, the boot thread will load them from the restored files.
  if (!TWFparm::IsLoaded()) return;
  LoadParameters();
  LoadMachineData();
  ThePlotter->LoadDebugFlags();
}
