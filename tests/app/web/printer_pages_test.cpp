/*
 * Checks the pages and replies that tell of the machine, its heads, inks, accounts, log and
 * backup. Values are set by request, in a browser or directly in the model, then read back through
 * another way: a page, JSON, XML, a file or the model itself. The program is started within each
 * test and not by the fixture, since the tests with odd record files have to write these before it
 * loads them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QJsonArray>
#include <QJsonObject>
#include <cstdlib>

#include "app/web/web_program.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "machine/commands/environment.h"
#include "model/inks.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "platform/files/files.h"
#include "support/peers/browser.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Holds what HTML, URLs and number signs in links treat as special, but no backslash or backtick,
// which Answer() could not pass on unchanged.
const std::string oddName = "<b>'\"é&ı+%41#";

class PrinterWeb : public WebProgram {
 protected:
  /// Clicks, and answers the page's question.
  static void Answer(Browser& browser, std::string_view selector, const std::string& text) {
    // The text stands between backticks, so both kinds of quotes may occur in it. The replaced
    // prompt gives the same answer to each question of the page. The mark on the window tells the
    // old page from the one loaded after the click.
    browser.Run("window.isOldPage = true; window.prompt = () => `" + text + "`");
    browser.Click(selector);
    EXPECT_TRUE(browser.Await("!window.isOldPage && document.readyState === 'complete'"));
  }

  // A reply that is no JSON is parsed to null. The XML goes through a file named without its
  // folder, so the program's folder has to be the working folder.
  void ExpectWellFormed(const std::string& path) {
    EXPECT_FALSE(Json("/json/" + path).isNull()) << path;
    program.folder.write("reply.xml", program.Get("/xml/" + path).body);
    EXPECT_EQ(std::system("xmllint --noout reply.xml"), 0) << path;
  }
};

TEST_F(PrinterWeb, NameAndNumbersAreSetWholeOrNotAtAll) {
  ASSERT_TRUE(program.Start());
  // 90061 seconds are 86400 + 3600 + 60 + 1, hence 1 day and 01:01:01.
  Counters.with([](MachineCounters& counters) { counters.powerOnTime = 90061; });
  EXPECT_THAT(program.Get("/info_set?SerialNumber=A1&OrderNumber=B2").body,
              AllOf(HasSubstr(">A1<"), HasSubstr("1 days 01:01:01 hours"), Not(HasSubstr("Capping motion"))));
  // The order number is too long. The serial number in the same request would be fine, but must
  // not be taken alone: the file still has A1.
  EXPECT_EQ(program.Get("/info_set?SerialNumber=A2&OrderNumber=1234567890123456").status, 422);
  EXPECT_THAT(program.folder.read("info.dat"), AllOf(HasSubstr("A1"), HasSubstr("B2")));
  EXPECT_EQ(program.Get("/info_set?Settings.PrinterName=Line%203").status, 200);
  const QJsonDocument info = Json("/json/info");
  EXPECT_EQ(info["FriendlyName"], "Line 3");
  EXPECT_EQ(info["ManufacturingID"], "A1");
  EXPECT_EQ(program.Get("/info").status, 404);

  EXPECT_THAT(program.Get("/menu.html").body, AllOf(HasSubstr("pjlist"), Not(HasSubstr("navigo/"))));
  // The menu is built for each request, so changed parameters show without a new start.
  Parm("Settings.DisablePrintjobList").SetInt(1);
  Parm("Devices.Enable.Navigo").SetInt(1);
  EXPECT_THAT(program.Get("/menu.html").body, AllOf(Not(HasSubstr("pjlist")), HasSubstr("navigo/log.html")));
}

TEST_F(PrinterWeb, AReplacedHeadChangesListsAndInksAreCounted) {
  ASSERT_TRUE(program.Start());
  const QJsonArray before = Json("/json/heads")["Installed"].toArray();
  ASSERT_GE(before.size(), 2);
  // Only one head is found now, so the others leave the installed list and the first of them heads
  // the uninstalled one, with its serial and colour kept. Channel 1 is told as column 2, as
  // columns count from one.
  EnterHeads(std::array{FoundHead{.channel = 1, .row = 0, .serial = 4711}});
  const QJsonDocument after = Json("/json/heads");
  EXPECT_EQ(after["Installed"].toArray().size(), 1);
  EXPECT_EQ(after["Installed"][0]["Column"], 2);
  EXPECT_EQ(after["Uninstalled"][0]["Serial"], before[0]["Serial"]);
  EXPECT_EQ(after["Uninstalled"][0]["Color"], before[0]["Color"]);

  // The three cleanings add up to 5, told as 0.005 beside 1.500 for the print; the total is 1.505.
  for (const int kind : {0, 0, 1}) CountInkCleaning(2, kind);
  CountInkPrinted(2, 1500);
  EXPECT_EQ(Json("/json/inkusage")[2]["Usage"]["ToClean"], 5);
  EXPECT_THAT(program.Get("/inkusage").body, testing::ContainsRegex("Totals.*>1.500<.*>0.005<.*>1.505<"));
  InkChannelColour[0] = 13;
  // A number without a colour has to give a word, not a read beyond the table.
  InkChannelColour[1] = 99;
  const QJsonValue inks = Json("/json/inkconfig")["inks"];
  EXPECT_EQ(inks[0]["rgbcolor"], "#40FFF080");
  EXPECT_EQ(inks[1]["color"], "Unused");

  // The page answers as usual but must not set a parameter that is not its own.
  EXPECT_EQ(program.Get("/inkusage_setpn?TWF.DisableHTTPAuthentication=1").status, 200);
  EXPECT_EQ(TheApp->httpAuthDisabled, 0);
  // Switching twice shows both directions and leaves the setting as it was at the start.
  for (const int expected : {1, 0}) {
    EXPECT_EQ(program.Get("/access_toggle_html_auth").status, 200);
    EXPECT_EQ(TheApp->httpAuthDisabled, expected);
  }
}

TEST_F(PrinterWeb, OddNamesStayTextInBrowserXmlAndJson) {
  ASSERT_TRUE(program.Start());
  Browser browser(program);
  ASSERT_TRUE(browser.Open("info.html"));
  Answer(browser, "[onclick^=GetSerial]", oddName);
  EXPECT_EQ(MachineIdentity.get().manufacturingId, oddName);
  EXPECT_TRUE(browser.AwaitText("#root", oddName));

  // The ink's name enters by its parameter and shows only after the inks are loaded again.
  Parm("InkSet.Color%d.InkWaveform", 0).SetFromText(oddName);
  LoadInks();
  ASSERT_TRUE(browser.Open("inkusage"));
  Answer(browser, "[onclick^=GetPN]", oddName);
  EXPECT_TRUE(browser.AwaitText("#root", oddName + " (PN: " + oddName + ")"));
  browser.TakePictures("inks");
  ASSERT_TRUE(browser.Open("heads"));
  EXPECT_TRUE(browser.AwaitText("#root", oddName));
  browser.TakePictures("heads");

  ASSERT_TRUE(browser.Open("access"));
  // Name and password are both asked for and get the same answer, so the login below uses the text
  // twice.
  Answer(browser, "[onclick*=poweruser]", oddName);
  EXPECT_TRUE(browser.AwaitText("#root", oddName));
  browser.TakePictures("access");
  ASSERT_TRUE(browser.LogIn(oddName, oddName));
  ASSERT_TRUE(browser.Open("access"));
  EXPECT_TRUE(browser.AwaitText(".navbar-brand", "Logged as: " + oddName + " (PowerUser)"));
  Answer(browser, "[onclick^=RemoveUser]", "");
  EXPECT_FALSE(TheApp->AccountExists(oddName));

  // The serial number and the ink names are still the odd ones here, so JSON and XML have to
  // escape them as well.
  for (const char* path : {"info", "usage", "heads", "inkusage", "inkconfig"}) ExpectWellFormed(path);
}

TEST_F(PrinterWeb, TheLogIsFollowedInTheBrowser) {
  ASSERT_TRUE(program.Start());
  Browser browser(program);
  ASSERT_TRUE(browser.Open("log.html"));
  // The text already contains an entity, which has to appear letter by letter and not as a plain
  // ampersand.
  TWFlogger::Printf(0, "SetError: \"é\" &amp; more");
  EXPECT_TRUE(browser.AwaitText("#log_tbody", "\"é\" &amp; more"));
  browser.Click(".dropdown-toggle");
  // An element that is not displayed has no width, so this waits until the menu is open.
  EXPECT_TRUE(browser.Await("document.querySelector('[onclick*=pdo_monitor]').offsetWidth > 0"));
  browser.TakePictures("log");

  // The second page shows the stored log, so lines still held back have to be written first.
  TWFlogger::Instance().Flush();
  ASSERT_TRUE(browser.Open("log.html?mode=errors"));
  // Leads from the list of errors to the same line within the log, where it is marked yellow.
  browser.Click("#log_tbody a");
  EXPECT_TRUE(browser.AwaitText("[id^=l][style*=yellow]", "\"é\" &amp; more"));
  browser.TakePictures("stored_log");
}

TEST_F(PrinterWeb, ABackupIsRestoredInTheBrowser) {
  ASSERT_TRUE(program.Start());
  ASSERT_TRUE(plat::make_folder("Media"));
  program.folder.write("Media/Linen", "as it was");
  Browser browser(program);
  ASSERT_TRUE(browser.Open("parameters"));
  ASSERT_TRUE(browser.Await("!document.getElementById('backup').hidden"));
  // A script cannot put a path into a file field, but it can assign the files of a DataTransfer.
  // The backup is fetched before the file is changed, so it holds the old content.
  browser.Run(
      "fetch(document.getElementById('backup').href).then(reply => reply.blob()).then(image => {"
      "  window.chosen = new DataTransfer(); chosen.items.add(new File([image], 'a.vxbk')); })");
  program.folder.write("Media/Linen", "changed");

  // Files assigned by a script raise no change event, so the page has to be told by one sent here.
  browser.Run("file.files = chosen.files; file.dispatchEvent(new Event('change'))");
  ASSERT_TRUE(
      browser.Await("location.pathname === '/restore_selection' && document.readyState === 'complete'"));
  browser.Run("for (const box of document.querySelectorAll('[name^=toggle_]')) box.click()");
  browser.Click("[onclick*=submit]");
  EXPECT_EQ(program.AwaitEnd(), 3) << "the code that starts it again";
  EXPECT_EQ(program.folder.read("Media/Linen"), "as it was");
  browser.Run("location = 'about:blank'");
  browser.TakeFaults();  // the page's styles may come too late for the program
}

/// The size of each record file, which is nonsense and ends within a record. Negative: there is none.
class OddRecordFiles : public PrinterWeb, public testing::WithParamInterface<int> {};

TEST_P(OddRecordFiles, GiveWellFormedReplies) {
  // Written before the start, which is when the records are loaded. As 37 is odd, the pattern runs
  // through all 256 byte values before it repeats. Size 0 gives empty files, a negative size none.
  for (const char* file : {"printjobs6.dat", "events.log", "heads.dat", "counters2.dat", "info.dat"}) {
    std::string bytes;
    for (int i = 0; i < GetParam(); ++i) bytes += static_cast<char>(i * 37);
    if (GetParam() >= 0) program.folder.write(file, bytes);
  }
  ASSERT_TRUE(program.Start());
  for (const char* path : {"status", "joblist", "events", "info", "usage", "heads", "inkusage", "inkconfig"})
    ExpectWellFormed(path);
  // A single job can be asked for only if the nonsense yielded one.
  if (!GetPrintJobs().empty()) ExpectWellFormed("jobid-0");
  // This reply has to be JSON even when there is no job 0.
  EXPECT_FALSE(Json("/json/job?id=0").isNull());
}

INSTANTIATE_TEST_SUITE_P(PrinterWeb, OddRecordFiles, testing::Values(-1, 0, 5003));

}  // namespace
