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
/// The last section is for the media profiles. TWFbackups adds them, because their names are not known here.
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

/// Returns the program's exit code for the RunResult with which the panel has ended. After -1
/// TWFapp::InitInstance starts the program again, and after 1 it waits 5 s before the process ends.
/// With exit_code_for_restart the process ends, and whoever has started it is asked to start it again.
int ExitCode(int panelResult) {
  switch (panelResult) {
    case TWFpanel::sessionEnded:
      return 2;  // tells that the panel's event loop has ended, although nobody has ended the panel
    case TWFpanel::modelChosen:
      // Only a simulated machine can start again as another model. A real machine's model stands in the
      // command line.
      return SimulatorMode ? -1 : 0;
    case TWFpanel::restartWanted:
    case TWFpanel::dataRestored:
      return plat::exit_code_for_restart;
    case TWFpanel::installWanted:
      return 1;  // asks whoever has started the program to install an update
    default:
      return 0;
  }
}

/// Returns how CTRL_Startup has to stop the machine when the panel has ended with this RunResult. A stop
/// first switches off what the operator may have left on, such as the vacuum and the dryer. This step is left
/// out after `restartWanted`, which comes from the button of errors such as a lost field bus. The units on a
/// lost bus cannot be switched off any more. After `installWanted` the power of the heads is switched off
/// too.
StartupKind StopKind(int panelResult) {
  switch (panelResult) {
    case TWFpanel::restartWanted:
      return startupStopAsItStands;
    case TWFpanel::installWanted:
      return startupStopWithHeadsOff;
    default:
      return startupStop;
  }
}

/// Tells the dryer's own program to end, because an installer may be about to replace its files. Waits until
/// the link to that program is lost, but for 5 s at most. Does not wait when there is no link.
void EndDryerProgram() {
  constexpr int steps = 50, stepMs = 100;
  // The dryer's program follows this control of the panel, and ends when the control is on.
  ThePanel->SignalWidget(ID_CALORX_EXIT, true);
  const TWFsocket* const link = ThePlotter->dryerProgram.link;
  for (int step = 0; step < steps && link && link->IsConnected(); ++step) UI_Sleep(stepMs);
}

/// Waits for the end of a cleaning that has begun by itself, because such a cleaning caps the heads at its
/// end. Cleanings that the panel or a job has started are already over when this function is called.
void AwaitCleaning() {
  constexpr int pollMs = 100;
  while (ThePlotter->ink.cleaningRunning != 0) UI_Sleep(pollMs);
}

/// Returns true while the program must not be ended by force, for one of two reasons. Either a board gets new
/// firmware, and would have none left if it was cut off. Or heads are about to be capped, and would otherwise
/// dry over the media. The second reason counts only with `cycleGoesOn`, because without the automation cycle
/// nothing can cap the heads.
[[nodiscard]] bool MustBeWaitedFor(bool cycleGoesOn) {
  const bool capsHeads = CTRL_IsParking() || ThePlotter->ink.cleaningRunning != 0 ||
                         JobState == JobStateCode::aborting || LongSequence::WillCapHeads();
  return TheBus.firmwareUpdates != 0 || (capsHeads && cycleGoesOn);
}

/// Begins `work` on a thread of its own, because `work` may hang like the rest of the program. Returns an
/// event that is set when the work is done.
[[nodiscard]] std::shared_ptr<plat::Event> RunDetached(const char* name, void (*work)()) {
  const auto done = std::make_shared<plat::Event>();
  plat::Thread::start_detached(name, plat::Priority::normal, [work, done] {
    work();
    done->set();
  });
  return done;
}

/// Ends the program by force, because it hangs. Before that, the last log lines are written, because they may
/// tell where the program hangs. A legacy motion unit is stopped as well, because it would go on with its
/// motion after the program's end. After a second the program ends in any case.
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

/// Ends the program by force when `ended` is not set in time, because a program whose panel or cycle hangs
/// may never end by itself. The program has 20 s. These 20 s begin anew as long as something runs that must
/// not be cut off (see MustBeWaitedFor), but only during the first 10 minutes.
void LimitEnd(plat::Event& ended) {
  constexpr int lookMs = 1000, longestMs = 20'000, longestGraceMs = 600'000;
  std::uint32_t cycles = ThePlotter->statistics.cycles;
  int leftMs = longestMs;
  for (int ms = 0; !ended.wait(lookMs); ms += lookMs) {
    // The automation cycle counts its turns. It still runs when the count has changed since the last look.
    const std::uint32_t before = std::exchange(cycles, ThePlotter->statistics.cycles.load());
    const bool cycleGoesOn = cycles != before;
    const bool hasGrace = ms < longestGraceMs && MustBeWaitedFor(cycleGoesOn);
    leftMs = hasGrace ? longestMs : leftMs - lookMs;
    if (leftMs <= 0) EndByForce();
  }
}

}  // namespace

EfwApp::EfwApp(plat::Event& termination) : termination_(termination) {
  SetVersion("Print engine", version);
}

int EfwApp::Run() {
  CRASH_Install(/*install=*/true, CrashCallback);
  ReadMachineSwitches(commandLine);
  if (SimulatorMode) {
    // Whoever tries the program out need not log in first.
    login.set({.userName = "Simulator", .userLevel = levelAdministrator, .loginTime = plat::now().seconds});
  }
  ChooseModel();

  EfwPanel panel;
  panel.SetDesignSize(800, 600, 8, 10);  // pixels, and the columns and rows of cells for the controls
  // The parameters are loaded only later, on the boot thread, so the skin is read straight from their file.
  panel.SetSkin(TWFparm::ReadFromFile("Settings.Skin").value_or(""));
  if (commandLine.Contains("-GUI=1024x768")) panel.SetWindowSize(1024, 768);

  plat::Event ended;
  // When the system asks the program to end, this thread ends the panel. It also sees to it that the program
  // ends in time, because the panel's own thread may hang.
  plat::Thread terminator("Terminator", plat::Priority::normal, [&] {
    // The wait returns 0 for `termination_`. Otherwise the program has ended by itself.
    if (plat::wait_any({&termination_, &ended}) != 0) return;
    panel.EndModal(TWFpanel::closed);
    // The panel's own thread may be waiting for a long function, and notices only afterwards that the panel
    // has to end. So long functions are called off here. But a function that will cap the heads at its end
    // is not called off, because all its further motions would then be refused. It looks by itself whether
    // the panel has to end, and then still caps the heads.
    if (!LongSequence::WillCapHeads()) CTRL_CallOffLongFunctions();
    LimitEnd(ended);
  });
  const bool framed = SimulatorMode || commandLine.Contains("-window");
  const int result =
      framed ? panel.RunWindowed(fmt::format("{} {}", programName, version)) : panel.RunFullScreen();

  // The operator sees the start-up page while the machine is brought to rest. The panel's event loop has
  // ended, so RedrawRegion has to bring the page onto the screen.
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
  AwaitCleaning();  // a cleaning that has begun by itself caps the heads at its end
  // Heads that stand open are capped only if the system has asked the program to end. The program may then
  // stay off for long, and the heads would dry. After any other end, for instance when somebody has closed
  // the panel, the heads stay open, and the service of the panel computer starts the program again.
  if (termination_.is_set()) CTRL_CapHeadsAtEnd();
  boot_.CallOff();
  JoinBootThread();
  // With `dataRestored` the panel has ended after a restore. Then nothing is saved here, so that the restored
  // files stay as they are.
  if (panelResult != TWFpanel::dataRestored) {
    RecordPowerOff();
    SaveJobRecord();
    SaveCounters();
    MEDIA_SaveChanges();  // the page of the media profiles may still be open
    SaveWaitingFiles();
    // Until the web server stops, browsers can still read which inks are loaded. That list can be out of
    // date, for example after a change of the number of colours. This call makes it anew, but saves nothing.
    LoadInks(/*savesUsage=*/false);
  }
  HEAD_Shutdown();
  CTRL_Startup(StopKind(panelResult));
  // After `installWanted` an installer may replace the files of the dryer's program, so that program ends
  // too.
  if (panelResult == TWFpanel::installWanted) EndDryerProgram();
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
  // In the state `firstSetup` no job that moves the machine can start, and no cleaning begins by itself.
  SetMachineState(MachineStateCode::firstSetup);
}

void EfwApp::ChooseModel() {
  // A simulated machine's model stands in the settings, and that of a real machine in the command line. The
  // settings are not loaded yet, so the model is read straight from their file.
  const std::string simulated = TWFparm::ReadFromFile("Settings.Simulator.Model").value_or("");
  ModelIndex = MachineModel::VXK;  // this model counts when none is named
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
  // The machine's other programs follow its settings, and change none. A parameter that only the code knows
  // has no name, so other programs cannot follow it.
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
  // After the restore the program reads all records, also those whose files the backup has not replaced. So
  // these files get the latest values first.
  SaveJobRecord();
  SaveCounters();
  SaveWaitingFiles();
  MEDIA_SaveChanges();
  TWFrestoreResult result = TWFapp::RestoreBackup(path, selection, message);
  // The page may need other controls with the restored parameters, so it is built anew. If the parameters are
  // not loaded yet, the boot thread will show a page once it has loaded them.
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
  if (std::ranges::any_of(restored, isUsersFile)) LoadAccounts(/*adminsPath=*/nullptr, usersFile);
  // If the parameters are not loaded yet, the boot thread will load them from the restored files.
  if (!TWFparm::IsLoaded()) return;
  // These functions take the lock of the data files again, which is allowed on the thread that holds it.
  LoadParameters(&restored);
  LoadMachineData();
  ThePlotter->LoadDebugFlags();  // the file "debug.dat", which says how much each driver logs
}
