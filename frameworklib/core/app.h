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

/// The arguments that the program was started with: as one text, and as a table of the switches that have a
/// value.
struct TWFCommandLineInfo {
  /// Adds all arguments of main to `line`, and those of the form "-name=value" or "/name=value" also to
  /// `values`. `arguments` do not include the program's name.
  void Parse(const std::vector<std::string>& arguments);
  /// Enters an argument "name=value" into `values` if it is a switch. `isFlag` is true for a switch, which
  /// began with '-' or '/'. `param` no longer has that character.
  void ParseParam(std::string_view param, bool isFlag);
  /// Returns true when the text stands anywhere in the command line, also as a part of a longer argument.
  [[nodiscard]] bool Contains(std::string_view text) const { return line.find(text) != std::string::npos; }

  /// All arguments, parted by blanks.
  std::string line;
  /// The values of the switches "-name=value", by their names.
  std::unordered_map<std::string, std::string> values;
};

/// The operator who is logged in at the panel. When `userLevel` is levelNone, nobody is logged in.
struct TWFlogin {
  std::string userName;
  int userLevel = levelNone;
  bool webLogin = false;       ///< true when the web server's access page has logged him in
  std::int64_t loginTime = 0;  ///< seconds since 1970-01-01 UTC
};

/// The base of the program's application object, of which there is exactly one. It starts the program up,
/// runs it and ends it. It also holds what all parts of the program share, such as accounts, languages,
/// errors and the command line.
class TWFapp : public TWFaccounts, public TWFlanguages, public TWFerrors, public TWFbackups {
 public:
  TWFapp();
  ~TWFapp() override;

  /// Runs the whole program on the main thread: start-up, Run and clean-up. Then it ends the process with the
  /// exit code of Run. Two exit codes do more. With -1 the program starts again. With 1 the process waits 5 s
  /// before it ends. This code asks whoever has started the program to install an update.
  [[noreturn]] void InitInstance();
  /// Runs the program from start-up to clean-up without ending the process, and returns the exit code of Run.
  /// With the switch "-run_once", however, the process ends at once when the same program already runs.
  [[nodiscard]] int Live(const std::vector<std::string>& arguments);

  /// Does the program's work between start-up and clean-up, and returns the exit code. InitInstance tells
  /// what the exit codes do.
  virtual int Run() { return 0; }
  /// Does the work of the boot thread, which InitParameters starts. The application can load its data and
  /// start the machine there, while the main thread already serves the panel. The function has to return when
  /// Run ends, because the program's end waits for it.
  virtual void BootThread() {}
  /// Creates the parameters of the application. The framework has already created its own.
  virtual void CreateParameters() {}
  /// Returns the report of the print engine, a program that can run beside this one. The web server offers
  /// the report for download. The result is empty when there is no report.
  [[nodiscard]] virtual std::string GetEngineReport() { return {}; }

  /// Creates the parameters of the framework and of the application, then starts the boot thread. The
  /// program's panel calls this once, when it opens.
  void InitParameters();

  /// Returns the number of the switch "-VAVE=0", "-VAVE=1" or "-VAVE=2", or 0 without such a switch. The
  /// program only passes the number on to the soft PLC.
  [[nodiscard]] int ParseVaveMode() const;
  /// Registers the texts of the framework's own errors, which have the codes 900 to 905.
  static void RegisterFrameworkErrors();

  /// Notes the version of a component, such as the firmware of a device, in the version table. The new entry
  /// replaces the first one that begins with the component's name. The very first version that is noted also
  /// goes to the log, which names it as the program's version.
  void SetVersion(std::string_view component, std::string_view version);
  /// Returns the version table as lines "component: version".
  [[nodiscard]] std::vector<std::string> Versions() const;

  /// Finds the newest update of a component. Its file is named "NAME-VERSION….EXTENSION" and lies in one of
  /// the folders for updates. Returns the highest version, or 0 when there is no such file. `path` receives
  /// the path of the file with that version, and may be null.
  int FindUpdatePackage(std::string_view name, std::string_view extension, std::string* path) const;

  // These functions call the upgrade library (upgrade/upgradelib.h), which installs new versions of the
  // software that runs beside this program. Only one thread at a time may call them. The first three return
  // true when the library reports success.
  [[nodiscard]] static bool UpgradeInit(const tw_upgradelib_config* config);
  [[nodiscard]] static bool UpgradeCheck();
  [[nodiscard]] static bool UpgradeRun();
  static void UpgradeCleanup();
  /// Writes the text into the log, on the channel "UpgradeLib". The upgrade library can take this function as
  /// its log callback. `level` is ignored, so texts of every level are written.
  static void UpgradeLog(const char* text, int level = 0);

  /// Gives the main panel the command `wParam` with the argument `lParam`, without waiting for it. Any thread
  /// may call. Two values of `wParam` are no commands: with TWFpanelPost::askForRestart the panel asks the
  /// operator to switch the machine off and on, and with TWFpanelPost::refreshControl it shows the new value
  /// of the control `lParam` and carries out the control's command.
  static void PostPanelUpdate(int wParam, int lParam);
  /// Posts an input from outside to the main panel. With the tag 'BUTT' this presses the control `wParam` if
  /// `lParam` is above 0, and otherwise releases it. With 'COMM' the topmost popup gets the command `wParam`
  /// with the argument `lParam`. Other tags are ignored. Any thread may call.
  static void PostPanelEvent(std::uint32_t tag, int wParam, int lParam);

  // These members are set at start-up and only read afterwards.
  TWFCommandLineInfo commandLine;
  std::string programName;       ///< name of the program's file, without folder and extension
  std::string dataFolder;        ///< folder of the framework's own files, such as skins and web pages
  bool noAutomation = false;     ///< "-no_auto": there are neither buses nor an automation cycle
  bool debugAutomation = false;  ///< "-debug_auto": drivers and cycle run without buses
  bool plcSimulation = false;    ///< "-plc_simulation": only passed on to the soft PLC
  bool engineReport = false;     ///< "-MP": the web page of the logs offers the print engine's report
  int vaveMode = 0;              ///< the result of ParseVaveMode, for the soft PLC

  plat::Guarded<std::string> machineName;  ///< name of the machine's model; empty until it is known
  plat::Guarded<TWFlogin> login;           ///< the operator at the panel

  /// Name of the parameter that `httpAuthDisabled` is bound to.
  static constexpr const char* httpAuthDisabledName = "TWF.DisableHTTPAuthentication";
  /// Name of the parameter that holds the time-out of the gateways' power-down mode. The program sends the
  /// number to the gateways as it is, and does not know its unit.
  static constexpr const char* powerDownTimeoutName = "TWF.IOB204.PowerDownTimeout";
  // These three variables are bound to parameters of the framework.
  plat::Shared<std::uint8_t> httpAuthDisabled = 0;   ///< 1: every web request has at least levelUser
  plat::Shared<std::uint8_t> xmlAuthDisabled = 0;    ///< 0: "/xml/", "/json/" and "/sse" need levelUser
  plat::Shared<std::int16_t> adminsLogoutTimer = 0;  ///< stored, but not used by the program

  /// Tries again to write the accounts, if their files could not be written before. An application with more
  /// data files overrides this function.
  void SaveWaitingFiles() override { SaveUnsavedAccounts(); }

 protected:
  /// Waits until the boot thread has ended. Run calls this before it takes down what that thread uses.
  void JoinBootThread();

  /// The framework's own parameters.
  std::deque<TWFparm> parameters;

 private:
  /// Shows the text to the operator as an error that does not stop the machine.
  void TellAccountsFailure(const std::string& text) override;

  /// The version table: lines "component: version", in the order in which the components were first noted.
  plat::Guarded<std::vector<std::string>> versions_;
  plat::Thread bootThread_;
};

/// The application object. Its constructor sets this pointer, and its destructor resets it to null.
extern TWFapp* TheApp;

/// Returns a tag of four letters as a number. The first letter is in the highest byte.
constexpr std::uint32_t FourCC(const char (&tag)[5]) {
  return static_cast<std::uint32_t>(tag[0]) << 24 | static_cast<std::uint32_t>(tag[1]) << 16 |
         static_cast<std::uint32_t>(tag[2]) << 8 | static_cast<std::uint32_t>(tag[3]);
}
