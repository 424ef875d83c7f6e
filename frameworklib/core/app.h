#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/archives/backup.h"
#include "frameworklib/core/errors.h"
#include "frameworklib/core/languages.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

struct tw_upgradelib_config;

/// The program's command line.
struct TWFCommandLineInfo {
  /// Takes the arguments of main, without the program's name.
  void Parse(const std::vector<std::string>& arguments);
  /// One argument. `isFlag`: it began with '-' or '/', which is gone.
  void ParseParam(std::string_view param, bool isFlag);
  /// Switches are looked for as plain text in the whole command line.
  [[nodiscard]] bool Contains(std::string_view text) const { return line.find(text) != std::string::npos; }

  std::string line;
  /// The values of the switches "-name=value", by their names.
  std::unordered_map<std::string, std::string> values;
};

/// Who is logged in.
struct TWFlogin {
  std::string userName;
  int userLevel = levelNone;
  bool webLogin = false;  ///< granted by the web server's access page
  std::int64_t loginTime = 0;
};

/// The framework's application object, the base of the program's own. It holds what every part of the program
/// needs of "the application", starts the program up and ends it. There is exactly one.
class TWFapp : public TWFaccounts, public TWFlanguages, public TWFerrors, public TWFbackups {
 public:
  TWFapp();
  ~TWFapp() override;

  /// The whole life of the program on the main thread: start-up, Run, clean-up, and the end of the process
  /// with the exit code of Run (-1 starts the program again, 1 pauses 5 s before the end).
  [[noreturn]] void InitInstance();
  /// The program's life from start-up to clean-up, without the end of the process. Returns the exit code.
  [[nodiscard]] int Live(const std::vector<std::string>& arguments);

  /// The main run; returns the exit code.
  virtual int Run() { return 0; }
  /// Body of the boot thread, which InitParameters starts. It must end when Run does: the program waits for
  /// it.
  virtual void BootThread() {}
  /// Creates the application's parameters, in `parameters`.
  virtual void CreateParameters() {}
  /// The print-engine report; empty when there is none.
  [[nodiscard]] virtual std::string GetEngineReport() { return {}; }

  /// Creates the framework's own parameters and the application's, then starts the boot thread. Called once.
  void InitParameters();

  /// 0, 1 or 2, as the switch "-VAVE=" says.
  [[nodiscard]] int ParseVaveMode() const;
  /// The texts of the errors 900 to 905.
  static void RegisterFrameworkErrors();

  /// Enters a component's version into the version table, in place of the first entry that begins with the
  /// component's name. The first version ever entered is the program's own.
  void SetVersion(std::string_view component, std::string_view version);
  /// The version table, as lines "component: version".
  [[nodiscard]] std::vector<std::string> Versions() const;

  /// The highest version among the update packages "NAME-VERSION….EXTENSION"; 0 when there is none. `path`
  /// may be null.
  int FindUpdatePackage(std::string_view name, std::string_view extension, std::string* path) const;

  /// The upgrade library (upgrade/upgradelib.h), for one thread at a time. True where it answers 0.
  [[nodiscard]] static bool UpgradeInit(const tw_upgradelib_config* config);
  [[nodiscard]] static bool UpgradeCheck();
  [[nodiscard]] static bool UpgradeRun();
  static void UpgradeCleanup();
  /// Writes on the log's channel "UpgradeLib", whatever the level. Fits the library's log callback.
  static void UpgradeLog(const char* text, int level = 0);

  /// Any thread; see TWFpanelPost.
  static void PostPanelUpdate(int wParam, int lParam);
  /// Tags 'BUTT' (a remote button) and 'COMM' (a command for the topmost popup).
  static void PostPanelEvent(std::uint32_t tag, int wParam, int lParam);

  // Set at start-up and only read afterwards.
  TWFCommandLineInfo commandLine;
  std::string programName;  ///< of the program's file, without folder and extension
  std::string dataFolder;   ///< the framework's own files
  bool noAutomation = false;
  bool debugAutomation = false;
  bool plcSimulation = false;
  bool engineReport = false;
  int vaveMode = 0;

  plat::Guarded<std::string> machineName;  ///< of the machine's model, once that is known
  plat::Guarded<TWFlogin> login;
  /// The name of the parameter that `httpAuthDisabled` is bound to.
  static constexpr const char* httpAuthDisabledName = "TWF.DisableHTTPAuthentication";
  /// The name of the parameter that tells a gateway when to power down.
  static constexpr const char* powerDownTimeoutName = "TWF.IOB204.PowerDownTimeout";
  // Bound to the framework's parameters.
  plat::Shared<std::uint8_t> httpAuthDisabled = 0;
  plat::Shared<std::uint8_t> xmlAuthDisabled = 0;
  plat::Shared<std::int16_t> adminsLogoutTimer = 0;

  void SaveWaitingFiles() override { SaveUnsavedAccounts(); }

 protected:
  /// Returns when the boot thread has ended. Run calls it before it takes down what that thread uses.
  void JoinBootThread();

  std::deque<TWFparm> parameters;

 private:
  void TellAccountsFailure(const std::string& text) override;

  plat::Guarded<std::vector<std::string>> versions_;
  plat::Thread bootThread_;
};

/// The application object. Set by its constructor, before anything else of the program exists.
extern TWFapp* TheApp;

/// A tag of four letters as a number, the first letter highest.
constexpr std::uint32_t FourCC(const char (&tag)[5]) {
  return static_cast<std::uint32_t>(tag[0]) << 24 | static_cast<std::uint32_t>(tag[1]) << 16 |
         static_cast<std::uint32_t>(tag[2]) << 8 | static_cast<std::uint32_t>(tag[3]);
}
