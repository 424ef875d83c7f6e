#include "frameworklib/core/app.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <utility>

#include "corelib/core.h"
#include "corelib/io/paths.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/exchange/link.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/core/write_filter.h"
#include "platform/clock.h"
#include "platform/processes/memory_lock.h"
#include "platform/processes/program.h"
#include "platform/screen.h"
#include "upgrade/upgradelib.h"

TWFapp* TheApp = nullptr;

namespace {

// Exit codes of Run on which InitInstance acts.
constexpr int exitRestart = -1;    // the program starts again
constexpr int exitAfterPause = 1;  // an update is to be installed; the process waits `pauseMs` and ends
constexpr int pauseMs = 5000;

/// The framework's own errors. In their texts "$m" stands for the text that comes with the raised error, and
/// '|' for a line break.
constexpr std::pair<int, std::string_view> frameworkErrors[] = {
    {errorMessage, "$m"},
    {errorObjectNotFound, "Shared Object Not Found!|$m"},
    {errorObjectTypeMismatch, "Shared Object Type Mismatch!|$m"},
    {errorObjectBadAccess, "Shared Object Bad Access!|$m"},
    {errorQueueOverrun, "$m|Queue Overrun!"},
    {errorConnectionLost, "$m|Connection Lost!"},
};

/// Starts the core library. Returns false when that fails, also when the library throws an exception.
bool StartCoreLibrary(int flags) {
  try {
    return tw::initialize(flags);
  } catch (const std::exception&) {
    return false;
  }
}

/// Returns the log's channel of the upgrade library, which the first call registers.
int UpgradeChannel() {
  return TWFlogger::RegisterChannel("UpgradeLib");
}

}  // namespace

void TWFCommandLineInfo::Parse(const std::vector<std::string>& arguments) {
  for (const std::string_view argument : arguments) {
    if (!line.empty()) line += ' ';
    line += argument;
    const bool isFlag = argument.starts_with('-') || argument.starts_with('/');
    ParseParam(argument.substr(isFlag ? 1 : 0), isFlag);
  }
}

void TWFCommandLineInfo::ParseParam(std::string_view param, bool isFlag) {
  const std::size_t equals = param.find('=');
  // Switches without a value are not entered: Contains finds them in `line`.
  if (isFlag && equals != param.npos) values[std::string(param.substr(0, equals))] = param.substr(equals + 1);
}

TWFapp::TWFapp() : programName(std::filesystem::path(plat::program_path()).filename().string()) {
  // Cuts off the extension, which begins at the first dot.
  programName.resize(std::min(programName.find('.'), programName.size()));
  TheApp = this;
}

TWFapp::~TWFapp() {
  TheApp = nullptr;
}

void TWFapp::InitInstance() {
  // On the panel computer the program's memory is locked. Otherwise the system could take parts of it away,
  // and the automation cycle would have to wait until they are back.
  if (WriteFilter_EmbeddedEdition() && !plat::lock_memory()) {
    TWFlogger::Printf(0, "no right to lock memory without limit");
  }
  const int exitCode = Live(plat::program_arguments());
  // The restart returns only when it has failed. The process then ends like after any other exit code.
  if (exitCode == exitRestart) plat::restart_self();
  // By this exit code the program asks whoever has started it to install an update.
  if (exitCode == exitAfterPause) plat::sleep_ms(pauseMs);
  WriteFilter_Deinit();
  tw::shutdown();
  SYS_Exit(exitCode);
}

int TWFapp::Live(const std::vector<std::string>& arguments) {
  commandLine.Parse(arguments);
  plat::on_priority_refused([] { TWFlogger::Printf(0, "no right to real-time priority"); });
  // The switch "-debug_memory" is passed on as the flag 1, which the core library accepts and ignores.
  if (!StartCoreLibrary(commandLine.Contains("-debug_memory"))) {
    TWFlogger::Printf(0, "core initialization failed!");
  }
  if (!WriteFilter_Init()) TWFlogger::Printf(0, "framework initialization failed!");

  dataFolder = commandLine.values["framework_path"];
  // The default leads to a source tree "src" beside the working folder. The panel computer does not need it,
  // because the framework's files lie in its working folder itself.
  if (dataFolder.empty()) dataFolder = "..\\src\\frameworklib\\data";
  SetVersion("TW Framework", "2.3.14");
  plat::switch_screen_saver_off();

  // The first process of the program holds this lock until Live returns. A later process with the switch
  // "-run_once" finds the lock taken, and ends.
  const plat::InstanceLock instance;
  if (commandLine.Contains("-run_once") && !instance.is_first()) SYS_Exit(0);

  noAutomation = commandLine.Contains("-no_auto");
  debugAutomation = commandLine.Contains("-debug_auto");
  plcSimulation = commandLine.Contains("-plc_simulation");
  engineReport = commandLine.Contains("-MP");
  vaveMode = ParseVaveMode();
  checkLocalization = commandLine.Contains("-check_localization");

  // On the panel computer the data files lie beside the program. So the program's folder becomes the working
  // folder, wherever the program was started from.
  if (WriteFilter_EmbeddedEdition()) {
    tw::io::set_current_path(std::filesystem::path(plat::program_path()).parent_path());
  }
  // A restore of a backup may have been interrupted. The rest of its files is put in place first, because the
  // next calls read them.
  FinishInterruptedRestore();
  LoadAccounts(adminsFile, usersFile);
  LoadLanguages();
  RegisterFrameworkErrors();
  // The drivers belong to a higher folder, which may be missing. So their errors are registered by a hook.
  if (const auto registerDriverErrors = Upward.registerDriverErrors.load()) registerDriverErrors();

  const int exitCode = Run();
  JoinBootThread();
  // With `checkBound` the parameters first take over what the program has written into their variables. The
  // log stops only after the files are saved, so that it can still tell of a failure.
  TWFparm::SaveAll(/*checkBound=*/true);
  SaveUnsavedAccounts();
  TWFlogger::Instance().Stop();
  return exitCode;
}

int TWFapp::ParseVaveMode() const {
  for (const int mode : {0, 1, 2}) {
    if (commandLine.Contains("-VAVE=" + std::to_string(mode))) return mode;
  }
  return 0;
}

void TWFapp::RegisterFrameworkErrors() {
  for (const auto& [code, text] : frameworkErrors) ERR_Register(code, text, errorContinueButton);
}

void TWFapp::TellAccountsFailure(const std::string& text) {
  RaiseNotice(errorMessage, text);
}

void TWFapp::InitParameters() {
  const auto add = [this](std::string_view name, double min, double defaultValue, double max,
                          TWFbound bound) {
    // An id of 0 means that the parameter is found only by its name.
    parameters.emplace_back(name, min, defaultValue, max, bound, /*id=*/0, "%.0lf");
  };
  add(httpAuthDisabledName, 0, 0, 1, &httpAuthDisabled);
  add("TWF.DisableXMLauthentication", 0, 1, 1, &xmlAuthDisabled);
  add("TWF.AdminsLogoutTimer", 1, 10, 100, &adminsLogoutTimer);
  // This parameter is bound to no variable: the gateways' code looks the parameter up by its name.
  add(powerDownTimeoutName, 1, 100, 200, TWFunbound<std::int32_t>);
  CreateParameters();
  // The boot thread may load the parameters, and for that all of them have to exist.
  bootThread_ = plat::Thread("BootThread", plat::Priority::normal, [this] { BootThread(); });
}

void TWFapp::JoinBootThread() {
  bootThread_.join();
}

void TWFapp::SetVersion(std::string_view component, std::string_view version) {
  std::string entry = fmt::format("{}: {}", component, version);
  const bool isFirst = versions_.with([&](std::vector<std::string>& versions) {
    const bool wasEmpty = versions.empty();
    // Only the beginning of an entry is compared with the component's name. So the component "PLC" would also
    // replace the entry "PLC SW: 2.0".
    const auto known =
        std::ranges::find_if(versions, [&](const std::string& e) { return e.starts_with(component); });
    if (known == versions.end()) {
      versions.push_back(std::move(entry));
    } else {
      known->swap(entry);
    }
    return wasEmpty;
  });
  if (isFirst) TWFlogger::Instance().SetVersion(version);
}

std::vector<std::string> TWFapp::Versions() const {
  return versions_.get();
}

int TWFapp::FindUpdatePackage(std::string_view name, std::string_view extension, std::string* path) const {
  std::vector<std::string> folders = {"C:/Updates"};
  // The panel computer gets its updates in "C:/Updates". plat::host_path replaces the drive letter by a
  // folder of the computer. Any other computer has its updates in the subfolder "Updates" of the framework's
  // data or of the working folder.
  if (!WriteFilter_EmbeddedEdition()) folders = {SYS_JoinPath(dataFolder, "Updates"), "Updates"};

  int best = 0;
  for (const std::string& folder : folders) {
    const std::string pattern = fmt::format("{}/{}-*.{}", folder, name, extension);
    for (const SYS_FileEntry& file : SYS_ListFiles(pattern)) {
      // A name without a number behind "NAME-" leaves the version at 0, so such a file is never chosen.
      const std::string_view rest = std::string_view(file.name).substr(name.size() + 1);
      int version = 0;
      std::from_chars(rest.data(), rest.data() + rest.size(), version);
      if (version <= best) continue;
      best = version;
      if (path) *path = folder + '/' + file.name;
    }
  }
  return best;
}

bool TWFapp::UpgradeInit(const tw_upgradelib_config* config) {
  // This call registers the log channel "UpgradeLib". So the channel exists even if the upgrade library never
  // writes a line.
  UpgradeChannel();
  return tw_upgradelib_init(config) == 0;
}

bool TWFapp::UpgradeCheck() {
  return tw_upgradelib_check() == 0;
}

bool TWFapp::UpgradeRun() {
  return tw_upgradelib_upgrade() == 0;
}

void TWFapp::UpgradeCleanup() {
  tw_upgradelib_cleanup();
}

void TWFapp::UpgradeLog(const char* text, int) {
  TWFlogger::Printf(UpgradeChannel(), "%s", text);
}

void TWFapp::PostPanelUpdate(int wParam, int lParam) {
  TWFpanelPosts::Post({TWFpanelPost::Kind::update, wParam, lParam, nullptr});
}

void TWFapp::PostPanelEvent(std::uint32_t tag, int wParam, int lParam) {
  if (tag == FourCC("BUTT")) TWFpanelPosts::Post({TWFpanelPost::Kind::button, wParam, lParam, nullptr});
  if (tag == FourCC("COMM")) TWFpanelPosts::Post({TWFpanelPost::Kind::popupCommand, wParam, lParam, nullptr});
}
