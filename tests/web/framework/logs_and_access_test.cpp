#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/core/log/logger.h"
#include "support/host/full_disk.h"
#include "support/host/system_commands.h"
#include "web/web_pages.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* unauthorised = "HTTP/1.1 401 Unauthorized";

TEST_F(WebPages, TheFeedOfTheLogGivesTheLatestLinesFromAnIndexOn) {
  for (int line = 0; line < 5000; ++line) TWFlogger::Printf(0, "<line> %d", line);
  for (const char* index : {"0", "-9000"}) {
    const QJsonArray lines =
        Json(BodyOf(Get(std::string("/json/logs/debug?index=") + index)))["log"].toArray();
    ASSERT_EQ(lines.size(), 2048);
    EXPECT_EQ(lines[0]["mod"].toString(), "TWF");
    EXPECT_TRUE(lines[0]["msg"].toString().startsWith(" line 29"));
  }
  const auto count = TWFlogger::Instance().LineCount();
  const QJsonObject none = Json(BodyOf(Get("/json/logs/debug?index=" + std::to_string(count))));
  EXPECT_EQ(none["log"].toArray().size(), none["count"].toInteger() - count);
  EXPECT_THAT(BodyOf(Get("/json/logs/debug?index=99999")), testing::EndsWith("</head>\r\n</html>\r\n"));
}

TEST_F(WebPages, TheIndexesLeadToTheLinesOfAStoredLog) {
  const std::string error = "01/02/23 10:00:01.000    TWF:  SetError: <Jam> & \"more\"\r\n";
  folder.write("Logs/a&b.log", "torn\r\n01/02/23 10:00:00.000 A.Loop:  late\r\n" + error + error);
  folder.write("Logs/errors.index", "a&b.log;1;" + error + "a&b.log;2\r\n");
  folder.write("Logs/history.index", "e.log;0;0;x\r\na&b.log;2100;1;<i>\r\nc.log;9;2;x\r\nd.log;9;0\r\n");

  EXPECT_THAT(Get("/log.html?mode=errors"),
              AllOf(HasSubstr("file=a%26b.log&line=1#l1'>01/02/23 10:00:01.000 "),
                    HasSubstr("<td> Jam &amp; &quot;more&quot;</td>"), Not(HasSubstr("line=2"))));
  EXPECT_THAT(Get("/log.html?mode=history"),
              AllOf(testing::ContainsRegex("2 errors<.*>2 KB<.*>1 error<.*&lt;i&gt;.*e.log Empty log"),
                    Not(HasSubstr("d.log"))));
  EXPECT_THAT(Get("/log.html?mode=stored&file=a%26b.log&line=1"),
              AllOf(HasSubstr("brown;' id=l0>"), HasSubstr("yellow;' id=l1>"), HasSubstr("red;' id=l2>")));

  folder.write("outside.log", error);
  folder.write("Logs/other.txt", error);
  for (const std::string file : {"../outside.log", "..%5Coutside.log", "other.txt", "%3Cxss%3E"}) {
    EXPECT_THAT(Get("/log.html?mode=stored&file=" + file), Not(testing::ContainsRegex("Jam|<xss>"))) << file;
  }
  EXPECT_THAT(Get("/log.html?mode=');alert('"), HasSubstr("initPage('live')"));
  EXPECT_THAT(Get("/log.html", 3), Not(HasSubstr("Debug windows")));
  EXPECT_THAT(Get("/log.html", 4), AllOf(HasSubstr("Debug windows"), Not(HasSubstr("Remote Panel"))));
  EXPECT_THAT(Get("/log.html", 5), HasSubstr("width=840,height=640"));
  EXPECT_THAT(BodyOf(Get("/Logs-x.zip")), AllOf(testing::StartsWith("PK"), HasSubstr("a&b.log")));
  EXPECT_EQ(BodyOf(Get("/Meteor-x.zip")), "");
}

TEST_F(WebPages, AnArchiveOfTheLogsThatCannotBeMadeIsAFailure) {
  const SystemCommands commands({{"zip", "exit 14"}});
  EXPECT_THAT(StatusLine(Get("/Logs-x.zip")), HasSubstr("500"));
}

TEST_F(WebPages, AccountsAreListedMadeAndRemovedUpToTheOwnLevel) {
  EXPECT_THAT(Get("/access", 2),
              AllOf(HasSubstr("Logged as: 2 (PowerUser)"), HasSubstr("RemoveUser('2')"),
                    Not(HasSubstr("RemoveUser('3')")), HasSubstr("disabled onclick=\"AddAccount('admin'"),
                    Not(HasSubstr("disabled onclick=\"AddAccount('poweruser'"))));
  const auto changes = app.AccountChanges();
  for (const std::string& query : std::initializer_list<std::string>{
           "", "user=%00x", "user=x&level=0", "user=x&level=4", "user=" + std::string(32, 'x')}) {
    EXPECT_THAT(StatusLine(Get("/access_create_user?" + query, 5)), HasSubstr("422")) << query;
  }
  EXPECT_EQ(StatusLine(Get("/access_create_user?user=x&level=3", 2)), unauthorised);
  EXPECT_EQ(StatusLine(Get("/access_remove_user?user=4", 3)), unauthorised);
  EXPECT_THAT(Get("/access_create_user?user=5", 1), HasSubstr("User already exist!"));
  EXPECT_EQ(app.AccountChanges(), changes);

  // A longer name stands for the account with its first 31 bytes.
  const std::string longest(31, 'x');
  EXPECT_THAT(Get("/access_create_user?level=3&user=" + longest, 3), HasSubstr(longest));
  EXPECT_EQ(StatusLine(Get("/access_remove_user?user=" + longest + "y", 2)), unauthorised);
  EXPECT_THAT(Get("/access_remove_user?user=" + longest, 3), Not(HasSubstr(longest)));
}

TEST_F(WebPages, AnAccountThatCouldNotBeSavedDoesNotPassForOne) {
  {
    const FullDisk full(0);
    EXPECT_THAT(Get("/access_create_user?user=new", 3),
                AllOf(HasSubstr("RemoveUser('new')"), HasSubstr("not saved")));
    EXPECT_THAT(Get("/access_remove_user?user=new", 3), HasSubstr("not saved"));
  }
  app.SaveUnsavedAccounts();
  EXPECT_THAT(Get("/access", 3), Not(HasSubstr("not saved")));
}

TEST_F(WebPages, TheBrowserLogsTheMachineInAndOut) {
  EXPECT_THAT(Get("/access_authenticate?level=2", 3), HasSubstr("<strong>PowerUser (PowerUser)"));
  for (const std::string level : {"-1", "6"})
    EXPECT_THAT(StatusLine(Get("/access_authenticate?level=" + level, 5)), HasSubstr("422"));
  EXPECT_EQ(app.login.get().userLevel, levelPowerUser);
  EXPECT_TRUE(app.login.get().webLogin);
  EXPECT_THAT(Get("/access_logout", 1), AllOf(HasSubstr("Clear-Site-Data"), Not(HasSubstr("Logged as"))));
  EXPECT_EQ(app.login.get().userLevel, levelNone);
  app.httpAuthDisabled = 1;
  EXPECT_EQ(StatusLine(Get("/access_logout?_=1")), unauthorised) << "the browser would keep its login";
  EXPECT_THAT(StatusLine(Get("/access_logout")), HasSubstr("200")) << "typed by somebody without a login";
}

}  // namespace
