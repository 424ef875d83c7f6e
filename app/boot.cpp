#include "app/boot.h"

#include <fmt/format.h>

#include <cstdio>

#include "app/updates.h"
#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm_files.h"
#include "frameworklib/http/server.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/display.h"
#include "heads/heads.h"
#include "machine/commands/startup.h"
#include "model/codes/machine_errors.h"
#include "model/machine_data.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/data_file.h"
#include "model/records/printed_jobs.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "platform/network/socket.h"
#include "platform/settings.h"
#include "printing/job_control.h"
#include "printing/network.h"
#include "printing/print_modes.h"

namespace {

/// This program's number among the machine's programs that exchange variables.
constexpr int exchangeNode = 1;
constexpr int savePeriodMs = 60'000;

/// Registers the errors of data files, and the error of a safety controller whose software is too old.
/// Machine control registers its own errors.
void RegisterOtherErrors() {
  ERR_RegisterDataErrors();
  ERR_Register(errorSafetyControllerVersion, "<Fatal error!>|<SafetyPLC need to be updated!>",
               errorContinueButton);
}

/// Gives the shared variables the names by which the machine's other programs follow them. `false` means that
/// these programs cannot change the variable.
void NameSharedVariables() {
  MediaFeeding.Init("MediaFeeding", false);
  MediaFeedingSpeed.Init("MediaFeedingSpeed", false);
  AverageProductionSpeed.Init("AverageProductionSpeed", false);
  PrintingON.Init("PrintingON", false);
  MediaIsMoving.Init("MediaIsMoving", false);
  MediaFeedForward.Init("MediaFeedForward", false);
}

/// Starts the web server, and tells on the terminal when that has failed. Without a display the panel can
/// only be seen in a browser, so its address is told as well.
void StartNetwork() {
  if (!NETW_Start()) {
    // No server runs that could tell its port, so the port is looked up in the settings of this computer.
    const int port = plat::host_port(webPort);
    const std::string failure =
        fmt::format("No web pages: cannot open port {}: {}", port, plat::listen_obstacle(port));
    fmt::print(stderr, "{}\n", failure);
    TWFlogger::Printf(0, "%s", failure.c_str());
  } else if (TWFdisplay::IsInMemory()) {
    fmt::print("No display: the panel is at http://localhost:{}/remote\n", WebServerPort());
    std::fflush(stdout);
  }
}

}  // namespace

void Boot::Run() {
  CTRL_Startup(startupPrepare);  // registers the machine's errors, and shows that the program starts
  RegisterOtherErrors();
  LoadParameters();
  ThePanel->ShowPage("StartupPage");
  LoadMachineData();
  NameSharedVariables();
  PRINT_StartJobControl();
  StartNetwork();  // from here on browsers can watch the start of the machine
  // When UpdateDryerProgram returns true, an installer has to replace the dryer's program. The installer is
  // started after the end of this program, so the panel ends here. `installWanted` gives this program the
  // exit code 1, by which whoever has started it knows of the installer.
  if (UpdateDryerProgram()) return ThePanel->EndModal(TWFpanelApi::installWanted);
  if (calledOff_.is_set()) return;

  StartMachine();
  exchange_.StartServer(exchangeNode);  // from now on other programs can follow the shared variables
  // At the program's end EfwApp::ShutDown saves once more, except after the panel's result `dataRestored`.
  while (!calledOff_.wait(savePeriodMs)) {
    SaveCounters();
    SaveJobRecord();
    TheApp->SaveWaitingFiles();  // tries again to write the files that could not be written before
  }
}

/// Starts the heads, if they are to have power, and then the machine.
void Boot::StartMachine() {
  if (Parm("Status.BoardsPower").IsOn()) HEAD_Control(headsStart);
  if (!CTRL_Startup(startupStart)) SetMachineState(MachineStateCode::error);
}

void Boot::CallOff() {
  calledOff_.set();
  // Without this request, a start of the machine whose gateways don't answer would go on looking for them.
  TheBus.stopRequest.set();
}

void Boot::StopServers() {
  NETW_Stop();
  exchange_.Close();
}

void LoadParameters(const std::vector<std::string>* restored) {
  const auto files = LockDataFiles();
  // The choices of the head rows depend on the layout of the heads, and the files may hold another layout
  // than the present one. TWFparm::Load refuses a value that is not among its parameter's choices. So the
  // choices of the present layout are removed first, and the stored choice is then loaded without this check.
  PRINT_ForgetRowChoices();
  restored ? PARM_Reload(*restored) : TWFparm::Load();
  PRINT_InitPrintModes();
  TheApp->SetLanguage(Parm("Settings.LanguageString").GetInt());
}
