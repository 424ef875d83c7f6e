#include "app/start_list.h"

#include <string_view>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/http/event_stream.h"
#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "pages/diagnostics/advanced_tests.h"
#include "pages/diagnostics/advanced_z_diag.h"
#include "pages/diagnostics/diagnostics.h"
#include "pages/diagnostics/heads_diagnostics.h"
#include "pages/diagnostics/logs_page.h"
#include "pages/frame/menu_pages.h"
#include "pages/frame/standby_page.h"
#include "pages/frame/startup_page.h"
#include "pages/info/climate_history.h"
#include "pages/info/firmware_info.h"
#include "pages/info/record_lists.h"
#include "pages/ink/cleaning_page.h"
#include "pages/ink/ink_set.h"
#include "pages/ink/ink_supply.h"
#include "pages/ink/pmu_calibration.h"
#include "pages/mechanics/mechanical_parameters.h"
#include "pages/mechanics/position_keypads.h"
#include "pages/mechanics/speed_calibration.h"
#include "pages/mechanics/unwinder_test_page.h"
#include "pages/printing/feed_comp_and_washer.h"
#include "pages/printing/head_gap_keypad.h"
#include "pages/printing/local_mode_page.h"
#include "pages/printing/media_and_alignments.h"
#include "pages/printing/remote_mode_page.h"
#include "pages/printing/status_pane.h"
#include "pages/printing/test_print_page.h"
#include "pages/printing/washer_options.h"
#include "pages/settings/general_settings.h"
#include "pages/settings/heads_alignment.h"
#include "pages/settings/heads_layout.h"
#include "pages/settings/heads_voltages.h"
#include "pages/settings/passwords.h"
#include "pages/settings/system_settings.h"
#include "web/framework/access_control.h"
#include "web/framework/backups.h"
#include "web/framework/framework_pages.h"
#include "web/framework/logs.h"
#include "web/framework/monitor_pages.h"
#include "web/framework/parameters.h"
#include "web/framework/remote_display.h"
#include "web/machine/commands.h"
#include "web/machine/environment.h"
#include "web/machine/event_log.h"
#include "web/machine/heads.h"
#include "web/machine/inks.h"
#include "web/machine/job_list.h"
#include "web/machine/jobs.h"
#include "web/machine/machine_stream.h"
#include "web/machine/menu.h"
#include "web/machine/printer_info.h"
#include "web/machine/waveforms.h"

namespace {

/// Makes the only object of a resource, and registers it for the paths of `patterns`. These have ";" between
/// them. A pattern that ends in "*" stands for all paths that begin so, and the query counts as part of the
/// path. Only accounts of `level` and above are let in. Data under "/xml/" and "/json/" can need a login even
/// with levelNone. The server asks all resources of table 0 before those of table 1.
template <class Resource>
void Add(std::string_view patterns, int level, int table) {
  static Resource resource;
  resource.Register(patterns, level, table);
}

/// Tells the panel whether browsers follow the event stream. While they do, the panel also keeps those pages
/// up to date that it does not show. Called when the first browser begins to follow, and when the last one
/// has gone.
void TellPanelOfSubscribers() {
  UI_Post([] {
    static bool wasEverFollowed = false;
    if (!ThePanel) return;
    ThePanel->hasWebClient = SSE_HasSubscribers();
    // Browsers can read the controls of a hidden page only when the panel has built that page. So the panel
    // builds its hidden pages when the first browser comes. After that the panel refreshes them by itself
    // whenever browsers follow. While the page of remote mode is shown, hidden pages are neither built nor
    // refreshed, so that this work does not disturb the print. If the first browser comes at such a time, the
    // call below builds nothing. The pages are then built when a later command that takes long ends while
    // another page is shown. The id -1 means that no single control has to be drawn again.
    if (ThePanel->hasWebClient && !std::exchange(wasEverFollowed, true))
      ThePanel->RefreshAllPages(/*widgetId=*/-1);
  });
}

}  // namespace

StartList::StartList(plat::Event& termination) : application(termination), pages(CreatePages()) {
  // The core calls this function when it registers its own errors.
  Upward.registerDriverErrors = TWFauto_RegisterDriverErrors;
  CreateMonitors();
  CreateWebResources();
}

std::vector<std::unique_ptr<TWFpage>> CreatePages() {
  std::vector<std::unique_ptr<TWFpage>> pages;
  pages.push_back(std::make_unique<UI_PAGE_Diagnostics>());
  pages.push_back(std::make_unique<UI_PAGE_AdvancedZdiag>());
  pages.push_back(std::make_unique<UI_PAGE_HeadsDiagnostics>());
  pages.push_back(std::make_unique<UI_PAGE_AdvancedTests>());
  pages.push_back(std::make_unique<UI_PAGE_LogsPage>());
  pages.push_back(std::make_unique<UI_PAGE_HeadsLayout2>());
  pages.push_back(std::make_unique<UI_PAGE_HeadsVoltages>());
  pages.push_back(std::make_unique<UI_PAGE_HeadsAlignment2>());
  pages.push_back(std::make_unique<UI_PAGE_Info_Firmware>());
  pages.push_back(std::make_unique<UI_PAGE_Info_EnvHistory>());
  pages.push_back(std::make_unique<UI_PAGE_Info_PrintedJobs>());
  pages.push_back(std::make_unique<UI_PAGE_Info_Installed_Heads>());
  pages.push_back(std::make_unique<UI_PAGE_PMU_calibration_page>());
  pages.push_back(std::make_unique<UI_PAGE_InkSupplyParms3>());
  pages.push_back(std::make_unique<UI_PAGE_Cleaning>());
  pages.push_back(std::make_unique<UI_PAGE_StartupPage>());
  pages.push_back(std::make_unique<UI_PAGE_WasherOptions>());
  pages.push_back(std::make_unique<UI_PAGE_StatusAndControls>());
  pages.push_back(std::make_unique<UI_PAGE_FeedCompAndWasher>());
  pages.push_back(std::make_unique<UI_PAGE_HeadGap_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_Standby>());
  pages.push_back(std::make_unique<UI_PAGE_LocalModePage>());
  pages.push_back(std::make_unique<UI_PAGE_RemoteModePage>());
  pages.push_back(std::make_unique<UI_PAGE_TestPrintPage>());
  pages.push_back(std::make_unique<UI_PAGE_UnWinderTestPage>());
  pages.push_back(std::make_unique<UI_PAGE_X_Encoder_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_Z_Encoder_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_S_Encoder_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_Wiper_Encoder_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_FoldSensor_Abort_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_FoldSensor_Pause_Keyboard>());
  pages.push_back(std::make_unique<UI_PAGE_MechanicalParametersTree>());
  pages.push_back(std::make_unique<UI_PAGE_SpeedCalibration>());
  pages.push_back(std::make_unique<UI_PAGE_MediaAndAlignments>());
  pages.push_back(std::make_unique<UI_PAGE_GeneralSettings>());
  pages.push_back(std::make_unique<UI_PAGE_InkSet>());
  pages.push_back(std::make_unique<UI_PAGE_SystemSettings>());
  pages.push_back(std::make_unique<UI_PAGE_Passwords2>());
  pages.push_back(std::make_unique<UI_PAGE_MenuSettings>());
  pages.push_back(std::make_unique<UI_PAGE_MenuParms>());
  pages.push_back(std::make_unique<UI_PAGE_MenuInfo>());
  return pages;
}

void CreateMonitors() {
  static TWFmonitors monitors;
}

void CreateWebResources() {
  Add<TWF_HTTP_HTML_MainMenu>("/menu.html", levelNone, 0);
  Add<TWF_HTTP_HTML_Printer_Info>("/info*", levelNone, 0);
  Add<TWF_HTTP_XJ_Printer_Info>("/xml/info;/json/info", levelNone, 0);
  Add<TWF_HTTP_XJ_Printer_Usage>("/xml/usage;/json/usage", levelNone, 0);
  Add<TWF_HTTP_HTML_Printer_Status>("/status", levelUser, 0);
  Add<TWF_HTTP_CMD_PowerOff>("/power_off", levelAdministrator, 0);
  Add<TWF_HTTP_CMD_AbortJob>("/abort_job", levelAdministrator, 0);
  Add<TWF_HTTP_CMD_PauseJob>("/pause_job", levelAdministrator, 0);
  Add<TWF_HTTP_XJ_InkConfig>("/xml/inkconfig;/json/inkconfig", levelNone, 0);
  Add<TWF_HTTP_HTML_InkUsage>("/inkusage*", levelUser, 0);
  Add<TWF_HTTP_HTML_Heads>("/heads*", levelUser, 0);
  Add<TWF_HTTP_XJ_Heads>("/xml/heads;/json/heads", levelNone, 0);
  Add<TWF_HTTP_HTML_PrintJob_List>("/pjlist*;/PrintedJobs*", levelUser, 0);
  Add<TWF_HTTP_JSON_PrintJob_Details>("/json/job", levelNone, 0);
  Add<TWF_HTTP_HTML_EventLog>("/eventlog*", levelUser, 0);
  Add<TWF_HTTP_HTML_EventLog_Settings>("/setup_eventlog*", levelAdministrator, 0);
  Add<TWF_HTTP_BINARY_Environment_Data>("/envlog.dat", levelNone, 1);
  Add<TWF_HTTP_XJ_Environment_Info>("/json/envlog*;/xml/envlog*", levelNone, 1);
  Add<TWF_HTTP_HTML_Waveform_Editor>("/wfedit*", levelDeveloper, 0);
  Add<TWF_HTTP_JSON_Waveform_List>("/json/wf_list*", levelNone, 0);
  Add<TWF_HTTP_JSON_Waveform_Load>("/json/wf_load*", levelNone, 0);
  Add<TWF_HTTP_XJ_Status>("/xml/status;/json/status", levelNone, 0);
  Add<TWF_HTTP_XJ_JobDetails>("/xml/jobid*;/json/jobid*", levelNone, 0);
  Add<TWF_HTTP_XJ_InkUsage>("/xml/inkusage;/json/inkusage", levelNone, 0);
  Add<TWF_HTTP_XJ_JobList>("/xml/joblist*;/json/joblist*", levelNone, 0);
  Add<TWF_HTTP_XJ_EventsLog>("/xml/events*;/json/events*", levelNone, 0);

  Add<TWF_HTTP_HTML_Root>("/", levelNone, 1);
  // This resource only gets requests with a query. TWF_HTTP_HTML_Printer_Info answers all others.
  Add<TWF_HTTP_HTML_MachineInfo>("/info.html", levelNone, 1);
  Add<TWF_HTTP_XJ_DevicesVersions>("/xml/devices;/json/devices", levelNone, 0);
  Add<TWF_HTTP_HTML_Log_Activity>("/log.html*", levelNone, 1);
  Add<TWF_HTTP_JSON_Log_Debug>("/json/logs/debug*", levelNone, 1);
  Add<TWF_HTTP_BINARY_Log_Download>("/Logs-*", levelNone, 1);
  Add<TWF_HTTP_BINARY_Meteor_report>("/Meteor-*", levelNone, 1);
  Add<TWF_HTTP_HTML_Parameters>("/parameters", levelNone, 1);
  Add<TWF_HTTP_JSON_Parameters_List>("/json/parms", levelNone, 1);
  Add<TWF_HTTP_JSON_Parameters_BackupInfo>("/json/backupname", levelNone, 1);
  Add<TWF_HTTP_BINARY_Parameters_Backup>("/Backup-*", levelNone, 1);
  Add<TWF_HTTP_CMD_Parameters_Set>("/set_parm?*", levelTWAdministrator, 1);
  Add<TWF_HTTP_HTML_Parameters_RestoreSelection>("/restore_selection", levelTWAdministrator, 1);
  Add<TWF_HTTP_HTML_Parameters_Restore>("/restore", levelTWAdministrator, 1);
  Add<TWF_HTTP_HTML_AccessControl>("/access*", levelUser, 1);
  Add<TWF_HTTP_HTML_RemoteDisplay>("/remote*", levelDeveloper, 0);
  Add<TWF_HTTP_HTML_AUTOmonitor>("/auto_monitor", levelTWAdministrator, 1);
  Add<TWF_HTTP_JSON_AUTOmonitorData>("/json/auto_monitor", levelNone, 1);
  Add<TWF_HTTP_HTML_PIDmonitor>("/pid_monitor", levelDeveloper, 1);
  Add<TWF_HTTP_JSON_PIDmonitorData>("/json/pid_monitor", levelNone, 1);
  Add<TWF_HTTP_HTML_PHASEmonitor>("/phase_monitor*", levelTWAdministrator, 1);
  Add<TWF_HTTP_JSON_PHASEmonitorData>("/json/phase_monitor", levelNone, 1);
  Add<TWF_HTTP_HTML_PDOmonitor>("/pdo_monitor?*", levelTWAdministrator, 1);
  Add<TWF_HTTP_JSON_PDOmonitorData>("/json/pdo_monitor?*", levelNone, 1);
  Add<TWF_HTTP_DUMP_RegisteredErrorsList>("/errors", levelNone, 1);
  Add<TWF_HTTP_JSON_MachineStream>("/sse", levelNone, 1);

  SSE_OnSubscribers = TellPanelOfSubscribers;
}
