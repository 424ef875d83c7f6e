#include "app/efw_app.h"

#include <memory>

#include "app/parameters.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/core/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/upward.h"

namespace {

constexpr const char* version = "7.84.11";

constexpr int idLanguage = 232;
constexpr const char* languageParameter = "Settings.LanguageString";

/// This program's number among those of the machine that exchange variables.
constexpr int exchangeNode = 1;

/// Raised errors with this flag bring the machine into local mode and are no more than that.
constexpr unsigned errorFiltered = 0x40;

/// What a backup holds besides the media profiles, which follow the last line.
struct BackupLine {
  const char* path;
  const char* title;
};
constexpr BackupLine backupLines[] = {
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
    {"debug.dat", "Debug levels"},
    {"[COLUMN]", ""},
    {"[TITLE]", "Media Settings"},
};

/// What the panel would show, in the operator's language.
void LogPost(int channel, const TWFpanelPost& post) {
  if (!post.error) return;
  TWFlogger::Printf(channel, "%s", TheApp->Translate(post.error->text).text.c_str());
}

}  // namespace

EfwApp::EfwApp(plat::Event& termination) : termination_(termination) {
  SetVersion("Print engine", version);
}

int EfwApp::Run() {
  CRASH_Install(true, nullptr);
  channel_ = TWFlogger::RegisterChannel("MainApp");
  TWFlogger& logger = TWFlogger::Instance();
  logger.CleanLog();
  logger.CreateErrorLogThread();
  if (!commandLine.Contains("-no_logs")) logger.OpenLogFile(false);
  InitParameters();

  plat::Event posted;
  TWFpanelPosts::Attach([&posted] { posted.set(); });
  while (plat::wait_any({&termination_, &posted}) != 0) {
    while (const auto post = TWFpanelPosts::Take()) LogPost(channel_, *post);
  }
  TWFpanelPosts::Attach(nullptr);

  JoinBootThread();
  exchange_.Close();
  return 0;
}

void EfwApp::BootThread() {
  TWFlogger::Printf(channel_, "Booting Version %s", version);
  LoadParameters();
  exchange_.StartServer(exchangeNode);
}

void EfwApp::CreateParameters() {
  CreateParameterCatalogue(parameters);
  TWFparm::GetById(idLanguage).SetChoices(std::make_shared<const std::vector<std::string>>(languageNames));
}

void EfwApp::LoadParameters() {
  TWFparm::Load();
  SetLanguage(TWFparm::GetById(idLanguage).GetInt());
}

bool EfwApp::SetError(const TWFerrorEvent& event) {
  if (event.flags & errorFiltered) {
    TWFlogger::Printf(channel_, "EnterLocalMode due to filtered error %s", event.idText.c_str());
  } else {
    TWFlogger::Printf(channel_, "SetError: %s = %s", event.idText.c_str(), event.text.c_str());
  }
  return true;
}

std::string EfwApp::BackupParameters() {
  TWFparm::SaveAll(true);  // the backup is made of the files
  std::vector<TWFbackupEntry> list;
  for (const auto& [path, title] : backupLines) list.push_back({path, title});
  for (const SYS_FileEntry& profile : SYS_ListFiles("Media/*")) {
    list.push_back({"Media/" + profile.name, profile.name});
  }
  std::string name;
  std::string extensions;
  GetBackupName(name, extensions);
  return CreateBackup(name, list);
}

void EfwApp::GetBackupName(std::string& name, std::string& extensions) const {
  name = machineName.get();
  if (name.empty()) name = programName;
  if (const std::string own = backupName.get(); !own.empty()) name += '-' + own;
  extensions = ".vxbk,.vxx";
}

bool EfwApp::RestoreBackup(std::string_view path, const TWFbackupSelection& selection, std::string& message) {
  message.clear();
  const auto backup = ReadBackupFile(path, message);
  if (!backup) return false;
  // A change that waits to be saved would otherwise replace a restored file.
  TWFparm::SaveAll(true);
  const bool restored = ExtractBackupFiles(*backup, selection);
  // Before the first loading there are no names; it will read the restored files.
  if (TWFparm::FindByName(languageParameter).IsValid()) LoadParameters();
  return restored;
}
