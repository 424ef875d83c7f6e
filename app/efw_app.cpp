#include "app/efw_app.h"

#include <fmt/format.h>

#include <cstdio>
#include <memory>

#include "frameworklib/core/crash.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/http/server.h"
#include "frameworklib/ui/window/display.h"
#include "model/machine_model.h"
#include "model/machine_state.h"
#include "pages/frame/efw_panel.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "platform/thread.h"

namespace {

constexpr const char* version = "7.84.11";

constexpr const char* firstPage = "GeneralSettings";

constexpr int webPort = 80;
/// This program's number among those of the machine that exchange variables.
constexpr int exchangeNode = 1;

/// Raised errors with this flag bring the machine into local mode and are no more than that.
constexpr unsigned errorFiltered = 0x40;

constexpr const char* usersFile = "users.dat";

/// The files of a backup, and the marks between them.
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

/// 3 asks whoever started the program to start it again. TWFapp::InitInstance acts on -1 and 1.
int ExitCode(int panelResult) {
  switch (panelResult) {
    case TWFpanel::sessionEnded:
      return 2;
    case TWFpanel::modelChosen:
      return SimulatorMode ? -1 : 0;
    case TWFpanel::restartWanted:
    case TWFpanel::dataRestored:
      return 3;
    case TWFpanel::pauseWanted:
      return 1;
    default:
      return 0;
  }
}

}  // namespace

EfwApp::EfwApp(plat::Event& termination) : termination_(termination) {
  SetVersion("Print engine", version);
}

int EfwApp::Run() {
  CRASH_Install(true, nullptr);
  channel_ = TWFlogger::RegisterChannel("MainApp");
  SimulatorMode = commandLine.Contains("-simulator");
  if (SimulatorMode) {
    // Whoever tries the program out need not log in first.
    login.set({.userName = "Simulator", .userLevel = levelAdministrator, .loginTime = plat::now().seconds});
  }
  ChooseModel();

  EfwPanel panel;
  panel.SetDesignSize(800, 600, 8, 10);
  panel.SetSkin(TWFparm::ReadFromFile("Settings.Skin").value_or(""));
  if (commandLine.Contains("-GUI=1024x768")) panel.SetWindowSize(1024, 768);

  plat::Event ended;
  plat::Thread terminator("Terminator", plat::Priority::normal, [&] {
    if (plat::wait_any({&termination_, &ended}) == 0) panel.EndModal(TWFpanel::closed);
  });
  const bool framed = SimulatorMode || commandLine.Contains("-window");
  const int result =
      framed ? panel.RunWindowed(fmt::format("{} {}", programName, version)) : panel.RunFullScreen();
  ended.set();
  terminator.join();

  JoinBootThread();
  StopWebServer();
  exchange_.Close();
  return ExitCode(result);
}

void EfwApp::BootThread() {
  TWFlogger::Printf(channel_, "Booting Version %s", version);
  LoadParameters();
  ThePanel->ShowPage(firstPage);
  StartServers();
}

void EfwApp::ChooseModel() {
  const std::string simulated = TWFparm::ReadFromFile("Settings.Simulator.Model").value_or("");
  ModelIndex = MachineModel::VXK;
  machineName.set("VXK");
  for (const ModelRow& row : modelRows) {
    const bool isChosen = SimulatorMode ? std::to_string(static_cast<int>(row.model)) == simulated
                                        : commandLine.Contains(row.option);
    if (!isChosen) continue;
    ModelIndex = row.model;
    machineName.set(row.name);
  }
}

void EfwApp::StartServers() {
  if (!StartWebServer("/", webPort)) {
    fmt::print(stderr, "No web pages: port {} is not free\n", plat::host_port(webPort));
  } else if (TWFdisplay::IsInMemory()) {
    fmt::print("No display: the panel is at http://localhost:{}/remote\n", WebServerPort());
    std::fflush(stdout);
  }
  exchange_.StartServer(exchangeNode);
}

void EfwApp::CreateParameters() {
  catalogue_.emplace();
  Parm("Settings.LanguageString").SetChoices(std::make_shared<const std::vector<std::string>>(languageNames));
  // The machine's other programs follow its settings, and change none.
  for (TWFparm* const parameter : TWFparm::All()) {
    if (const std::string name = parameter->name(); !name.empty()) {
      TWFshare::ExportParm(name, *parameter, false);
    }
  }
}

void EfwApp::LoadParameters() {
  const auto files = LockDataFiles();
  TWFparm::Load();
  SetLanguage(Parm("Settings.LanguageString").GetInt());
}

bool EfwApp::SetError(const TWFerrorEvent& event) {
  if (event.flags & errorFiltered) {
    TWFlogger::Printf(channel_, "EnterLocalMode due to filtered error %s", event.idText.c_str());
  } else {
    TWFlogger::Printf(channel_, "SetError: %s = %s", event.idText.c_str(), event.text.c_str());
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
  TWFrestoreResult result = TWFapp::RestoreBackup(path, selection, message);
  if (!result.replaced.empty() && TWFparm::IsLoaded() && ThePanel) ThePanel->ShowPage("");
  return result;
}

void EfwApp::ReloadDataFiles() {
  LoadAccounts(nullptr, usersFile);
  // Else the first loading is still to come, and will read the restored files.
  if (TWFparm::IsLoaded()) LoadParameters();
}
