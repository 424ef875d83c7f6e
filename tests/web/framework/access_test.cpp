#include <gtest/gtest.h>

#include <algorithm>

#include "frameworklib/http/resource_table.h"
#include "web/web_pages.h"

namespace {

constexpr int levelOpen = levelNone;

/// What each path of the server asks for.
constexpr struct {
  const char* path;
  int level;
} accessTable[] = {
    {"/", levelOpen},
    {"/info.html", levelOpen},
    {"/xml/devices", levelOpen},
    {"/json/devices", levelOpen},
    {"/parameters", levelOpen},
    {"/json/parms", levelOpen},
    {"/json/backupname", levelOpen},
    {"/Backup-x", levelOpen},
    {"/set_parm?no.such=1", levelTWAdministrator},
    {"/restore_selection", levelTWAdministrator},
    {"/restore", levelTWAdministrator},
    {"/remote", levelDeveloper},
    {"/remote?mouse=up", levelDeveloper},
    {"/errors", levelOpen},
    {"/sse", levelOpen},
};

TEST_F(WebPages, EveryPathAsksForItsLevel) {
  for (const auto& [path, level] : accessTable) {
    for (int client = levelNone; client <= levelDeveloper; ++client) {
      const std::string reply = Get(path, client);
      EXPECT_EQ(StatusLine(reply) == "HTTP/1.1 401 Unauthorized", client < level) << path << " at " << client;
    }
  }
  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      EXPECT_TRUE(std::ranges::any_of(accessTable, [&](const auto& row) { return entry.Matches(row.path); }))
          << entry.text << " stands in no row";
    }
  }
  app.xmlAuthDisabled = 0;
  for (const char* path : {"/json/parms", "/xml/devices", "/sse"}) {
    EXPECT_EQ(StatusLine(Get(path)), "HTTP/1.1 401 Unauthorized") << path;
  }
}

}  // namespace
