#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <string_view>

#include "frameworklib/http/resource_table.h"
#include "model/parameters.h"
#include "platform/settings.h"
#include "web/web_pages.h"

namespace {

constexpr int levelOpen = levelNone;

/// What each path of the server asks for.
constexpr struct {
  const char* path;
  int level;
  bool changes = false;
} accessTable[] = {
    {"/menu.html", levelOpen},
    {"/info_set?Settings.PrinterName=x", levelAdministrator, true},
    {"/info_set?SerialNumber=x", levelTWAdministrator, true},
    {"/xml/info", levelOpen},
    {"/json/info", levelOpen},
    {"/xml/usage", levelOpen},
    {"/json/usage", levelOpen},
    {"/status", levelUser},
    {"/xml/inkconfig", levelOpen},
    {"/json/inkconfig", levelOpen},
    {"/inkusage", levelUser},
    {"/inkusage_setpn?InkSet.Color1.InkPartNumber=x", levelUser, true},
    {"/xml/inkusage", levelOpen},
    {"/json/inkusage", levelOpen},
    {"/heads", levelUser},
    {"/xml/heads", levelOpen},
    {"/json/heads", levelOpen},
    {"/power_off", levelAdministrator, true},
    {"/abort_job", levelAdministrator, true},
    {"/pause_job", levelAdministrator, true},
    {"/pjlist", levelUser},
    {"/PrintedJobs-All.csv", levelUser},
    {"/json/job", levelOpen},
    {"/eventlog", levelUser},
    {"/setup_eventlog_apply", levelAdministrator},
    {"/setup_eventlog_apply?CODE_0=1", levelAdministrator, true},
    {"/xml/status", levelOpen},
    {"/json/status", levelOpen},
    {"/xml/jobid-0", levelOpen},
    {"/json/jobid-0", levelOpen},
    {"/xml/joblist", levelOpen},
    {"/json/joblist", levelOpen},
    {"/xml/events", levelOpen},
    {"/json/events", levelOpen},
    {"/envlog.dat", levelOpen},
    {"/json/envlog", levelOpen},
    {"/xml/envlog", levelOpen},
    {"/wfedit", levelDeveloper},
    {"/wfedit?save=", levelDeveloper, true},
    {"/wfedit?commit=", levelDeveloper, true},
    {"/wfedit?upload=0", levelDeveloper, true},
    {"/wfedit?file=x.wf", levelDeveloper, true},
    {"/json/wf_list", levelOpen},
    {"/json/wf_load", levelOpen},
    {"/", levelOpen},
    {"/info.html", levelOpen},
    {"/xml/devices", levelOpen},
    {"/json/devices", levelOpen},
    {"/log.html", levelOpen},
    {"/log.html?auth=yes", levelTWAdministrator},
    {"/json/logs/debug", levelOpen},
    {"/Logs-x", levelOpen},
    {"/Meteor-x", levelOpen},
    {"/access", levelUser},
    {"/access_logout", levelUser, true},
    {"/access_remove_user?user=nobody", levelUser, true},
    {"/access_authenticate?level=0", levelUser, true},
    {"/access_authenticate?level=4", levelTWAdministrator, true},
    {"/access_create_user?user=x", levelUser, true},
    {"/access_create_user?user=y&level=3", levelAdministrator, true},
    {"/access_toggle_html_auth", levelAdministrator, true},
    {"/access_toggle_xml_auth", levelAdministrator, true},
    {"/parameters", levelOpen},
    {"/json/parms", levelOpen},
    {"/json/backupname", levelOpen},
    {"/Backup-x", levelOpen},
    {"/Backup-x?accounts=1", levelTWAdministrator},
    {"/set_parm?no.such=1", levelTWAdministrator, true},
    {"/restore_selection", levelTWAdministrator, true},
    {"/restore", levelTWAdministrator, true},
    {"/remote", levelDeveloper},
    {"/remote?mouse=up", levelDeveloper, true},
    {"/auto_monitor", levelTWAdministrator},
    {"/json/auto_monitor", levelOpen},
    {"/pid_monitor", levelDeveloper},
    {"/json/pid_monitor", levelOpen},
    {"/phase_monitor", levelTWAdministrator},
    {"/phase_monitor?toggle_log=0", levelTWAdministrator, true},
    {"/json/phase_monitor", levelOpen},
    {"/pdo_monitor?id=0", levelTWAdministrator},
    {"/pdo_monitor?id=0&log_level=0", levelTWAdministrator, true},
    {"/pdo_monitor?id=0&toggle=rx", levelTWAdministrator, true},
    {"/json/pdo_monitor?id=0", levelOpen},
    {"/errors", levelOpen},
    {"/sse", levelOpen},
};

/// The machine's parameters outlive the server, whose threads read them.
class AllPaths : public WebPages {
  const ParameterCatalogue catalogue_;
};

TEST_F(AllPaths, EveryPathAsksForItsLevel) {
  for (const auto& [path, level, changes] : accessTable) {
    for (int client = levelNone; client <= levelDeveloper; ++client) {
      const std::string reply = Get(path, client);
      EXPECT_EQ(StatusLine(reply) == "HTTP/1.1 401 Unauthorized", client < level) << path << " at " << client;
    }
  }
  std::set<std::string_view> answered;
  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      bool hasRow = false;
      for (const auto& row : accessTable) {
        if (!MatchResource(row.path, entry)) continue;
        hasRow = true;
        answered.insert(row.path);
      }
      EXPECT_TRUE(hasRow) << entry.text << " stands in no row";
    }
  }
  for (const auto& row : accessTable)
    EXPECT_TRUE(answered.contains(row.path)) << row.path << " has no resource";
  app.xmlAuthDisabled = 0;
  for (const char* path : {"/json/parms", "/xml/devices", "/sse"}) {
    EXPECT_EQ(StatusLine(Get(path)), "HTTP/1.1 401 Unauthorized") << path;
  }
}

TEST_F(AllPaths, AForeignPageMayLeadHereButChangesNothing) {
  const plat::SettingOverride list("web_origins", "http://office:81");
  const std::pair<std::string, bool> senders[] = {
      {"", false},
      {"Sec-Fetch-Site: none\r\n", false},
      {"Sec-Fetch-Site: same-origin\r\n", false},
      {"Referer: http://printer/parameters\r\n", false},
      {"Referer: http://office:81/a?b\r\nSec-Fetch-Site: cross-site\r\n", false},
      {"Origin: http://office:81\r\nSec-Fetch-Site: cross-site\r\n", false},
      {"Referer: http://evil/\r\n", true},
      {"referer: http://evil?http://printer/\r\n", true},
      {"Referer: http://printer.evil/\r\n", true},
      {"Sec-Fetch-Site: cross-site\r\n", true},
      {"Sec-Fetch-Site: same-site\r\n", true},
  };
  for (const auto& row : accessTable) {
    for (const auto& [fields, isForeign] : senders) {
      const std::string header = "Host: printer\r\n" + LoginOf(levelDeveloper) + fields;
      const std::string reply = Serve([&] { return Client(WebServerPort()).Get(row.path, header); });
      EXPECT_EQ(StatusLine(reply) == "HTTP/1.1 403 Forbidden", row.changes && isForeign)
          << row.path << ' ' << fields;
      EXPECT_NE(StatusLine(reply), "HTTP/1.1 401 Unauthorized") << "the browser would forget its login";
    }
  }
}

}  // namespace
