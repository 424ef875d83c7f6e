// Jobs and events as the web tells them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QJsonArray>
#include <QJsonObject>
#include <regex>

#include "app/web/web_program.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "support/peers/browser.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

using Status = PrintJobRecord::Status;
// In UTF-8 the two letters beyond ASCII take two bytes each, which shows where a reply treats
// bytes as characters.
const std::string oddName = "<b>\"Caf\u00e9\" & \u0131\\";

class WebJobs : public WebProgram {
 protected:
  void SetUp() override { ASSERT_TRUE(program.Start()); }

  /// They are loaded as from a former run.
  static void StoreJobs(const std::vector<PrintJobRecord>& jobs) {
    // Records lie one after the other, and a job's place in the vector becomes its id.
    std::string bytes;
    for (const PrintJobRecord& job : jobs) bytes += job.Bytes();
    ASSERT_TRUE(plat::replace_file("printjobs6.dat", bytes));
    LoadPrintJobs();
  }
  // The default start is evaluated at each call, so it is the time at which the job is made.
  static PrintJobRecord Job(const std::string& name, std::int64_t start = plat::now().seconds) {
    PrintJobRecord job;
    job.name = name;
    job.status = Status::completed;
    job.printMode = 1;
    job.startTime = start;
    return job;
  }

  /// The first group of each match.
  std::vector<std::string> Found(const std::string& path, const char* pattern) {
    // Body and expression need names of their own: the iterators point into them until the strings
    // have been copied out.
    const std::string body = Body(path);
    const std::regex expression(pattern);
    return {std::sregex_token_iterator(body.begin(), body.end(), expression, 1), {}};
  }
};

TEST_F(WebJobs, ARecordIsToldWholeHoweverOddItIs) {
  // The times are 25 hours apart: 2'500'000 mm are 2500 m, which gives 100.0 m/h. The elapsed time
  // must not be told like a time of day, where 25 hours would read 01:00:00.
  PrintJobRecord job = Job(oddName, plat::now().seconds - 25 * 3600);
  job.endTime = plat::now().seconds;
  job.status = Status::error;
  job.error = {66, 1, -2};
  job.user = job.mediaName = job.inks[0].waveform = oddName;
  job.printedLength = 2'500'000;
  // More inks than a record has room for; the reply has to stop at the eight there are. The last
  // of them gets an amount, to be found in the CSV.
  job.inkCount = 200;
  job.inks[7].inkToPrint = 1500;
  job.firstEvent = LogEvent(7, oddName, oddName) - 1;
  // Reaches beyond the events that exist, so the reply has to stop at the last one.
  job.eventCount = 1000;
  PrintJobRecord unknown = Job("");
  // Values outside the enumerations and a first event below zero: the status is then told as empty
  // text, and the other replies must still be readable.
  unknown.status = Status{9};
  unknown.direction = PrintJobRecord::Direction{-5};
  unknown.firstEvent = -100;
  unknown.eventCount = 3;
  PrintJobRecord idle = Job("#IDLE#");
  idle.printMode = 0;
  StoreJobs({job, unknown, idle});

  const QJsonDocument details = Json("/json/job?id=0");
  EXPECT_EQ(details["job_status"], "Terminated with error code 66,1,-2");
  EXPECT_EQ(details["average_speed"], "100.0 m/h");
  EXPECT_NE(details["elapsed_time"], "01:00:00");
  // In this reply quotes become entities and each byte beyond ASCII is written as 0X and its hex
  // value: é is C3 A9, so it reads 0XC30XA9.
  EXPECT_EQ(details["job_name"], "<b>&quot;Caf0XC30XA9&quot; & 0XC40XB1\\");
  EXPECT_EQ(details["inks"].toArray().size(), 8);
  EXPECT_EQ(details["events"][0]["code"], "07");
  EXPECT_EQ(Json("/json/job?id=1")["job_status"], "");
  EXPECT_TRUE(Json("/json/job?id=2")["fold_detected"].isUndefined());
  EXPECT_EQ(Body("/xml/jobid-1"), Body("/xml/jobid?id=1"));
  // With three jobs the ids end at 2. The others are no number and, after the path's own hyphen,
  // -1.
  for (const char* path : {"/xml/jobid-3", "/json/jobid-U1", "/xml/jobid--1"})
    EXPECT_EQ(Body(path), "") << path;

  // Each path is asked for in both forms. JSON that cannot be parsed comes back as null, and
  // xmllint reads the XML from its input and reports faults by its exit code.
  for (const std::string path : {"status", "jobid-0", "jobid-1", "jobid-2", "joblist", "events"}) {
    EXPECT_FALSE(Json("/json/" + path).isNull()) << path;
    EXPECT_TRUE(
        plat::run({"xmllint", "--noout", "-"}, {.folder = {}, .input = Body("/xml/" + path), .output = {}})
            .succeeded())
        << path;
  }

  const char* const id = "<Id>(\\d+)";
  // The newest job comes first, and last=1 keeps just that one.
  EXPECT_THAT(Found("/xml/joblist", id), ElementsAre("2", "1", "0"));
  EXPECT_THAT(Found("/xml/joblist?last=1", id), ElementsAre("2"));
  EXPECT_THAT(Found("/xml/joblist?from_id=1&last=2", id), ElementsAre("1"));
  // Quotes within a field are doubled, a job without a name is called by its id, and amounts are
  // divided by a thousand: 1500 of ink reads 1.500.
  EXPECT_THAT(Body("/PrintedJobs-All.csv?time_range=0"),
              AllOf(HasSubstr(",\"#IDLE#\",,,0.000,\r\n"), HasSubstr(",Job #1,0.0,,0.000,\r\n"),
                    HasSubstr(",\"<b>\"\"Caf\u00e9\"\" & \u0131\\\",2500.0,"),
                    HasSubstr(",1.500,error #66/1/-2\r\n")));

  Browser browser(program);
  ASSERT_TRUE(browser.Open("pjlist"));
  EXPECT_TRUE(browser.AwaitText("#list", oddName));
  EXPECT_TRUE(browser.AwaitText("#table_caption", "Showing 3 out of 3 jobs for a total of 2500.0 meters"));
  browser.TakePictures("job_list");
  ASSERT_TRUE(browser.Open("eventlog"));
  EXPECT_TRUE(browser.AwaitText("table", oddName));
  browser.TakePictures("event_log");
}

TEST_F(WebJobs, TheListGoesByMonthNameAndPage) {
  const std::int64_t november = plat::seconds_of({2023, 11}, plat::Zone::local);
  // One second before November is still October in local time, so the first two jobs fall into
  // different months.
  std::vector jobs = {Job("ABC-poster", november - 1), Job("xabcx", november)};
  // Ids 2 to 1001 are filled with copies of one job.
  jobs.resize(1002, Job("other"));
  StoreJobs(jobs);

  const char* const id = "jobs.html\\?id=(\\d+)";
  // Without a time range job 0 is not listed. The remaining 1001 make pages of 500, 500 and 1:
  // page 0 has ids 1001 to 502, page 1 begins with 501, page 2 holds id 1 alone.
  EXPECT_THAT(Found("/pjlist?current_page=2", id), ElementsAre("1"));
  EXPECT_EQ(Found("/pjlist?current_page=1", id).front(), "501");
  EXPECT_THAT(Body("/pjlist?current_page=-4&time_range=32"),
              AllOf(HasSubstr("Page 1 of 3"), HasSubstr("selected>November 23")));
  // The largest 32-bit number would overflow if multiplied by the page size; the answer has to be
  // an empty page.
  EXPECT_THAT(Found("/pjlist?current_page=2147483647", id), testing::IsEmpty());
  EXPECT_THAT(Found("/pjlist?time_range=2", id), ElementsAre("1", "0"));
  // Upper and lower case count as equal, and the text may stand anywhere in the name.
  EXPECT_THAT(Found("/pjlist?name_string=aBc", id), ElementsAre("1"));
  EXPECT_THAT(Body("/pjlist?name_string='><b>"), Not(HasSubstr("<b>")));
}

TEST_F(WebJobs, EventsGoByTimeAndTheirSettingsOnlyByTheForm) {
  const std::int64_t now = plat::now().seconds, day = 24 * 3600;
  // The two ages lie on either side of the limit of range 4, which shows only the newer event.
  AppendEvent({.description = "old"}, now - 10 * day);
  AppendEvent({.duration = 5, .position = 1.5, .description = "new"}, now - 3 * day);
  EXPECT_THAT(Body("/eventlog?time_range=4"), AllOf(HasSubstr("Showing 1 events"), HasSubstr("1.50 m")));
  EXPECT_THAT(Body("/eventlog?time_range=1"), HasSubstr(">old<"));
  EXPECT_THAT(Found("/xml/events?last=2", "<Description>(\\w+)"), ElementsAre("new", "old"));
  EXPECT_TRUE(Json("/json/events?from_time=" + std::to_string(now - day)).array().isEmpty());

  Browser browser(program);
  ASSERT_TRUE(browser.Open("setup_eventlog"));
  browser.Fill("[name=CODE_3]", "7");
  browser.Fill("[name=DESCRIPTION_3]", oddName);
  browser.Click("[name=REMARKS_REQUIRED_3]");
  browser.Click("[name='Settings.EventLog.CreateIdlePrintJob']");
  browser.Fill("[name='Settings.EventLog.RemoteModeTimeout']", "-1");
  browser.Fill("[name='Settings.EventLog.MinimumPauseTime']", "45");
  browser.Click("[type=submit]");
  // 7 was typed, so 07 can come only from the page that the program sent after storing the form.
  ASSERT_TRUE(browser.Await("document.querySelector('[name=CODE_3]')?.value === '07'"));
  browser.TakePictures("event_settings");
  // Opened without a form's fields, this must leave the settings just stored as they are; the
  // checks below would show a loss.
  ASSERT_TRUE(browser.Open("setup_eventlog_apply"));

  // Reads the reasons anew, so that the check is of what was stored.
  TheEventList.Load();
  EXPECT_EQ(TheEventList.GetReasons()[3], (EventReason{7, true, oddName}));
  EXPECT_TRUE(Parm("Settings.EventLog.CreateIdlePrintJob").IsOn());
  // The negative timeout from the form is kept as 0, whereas 45 is taken as it was typed.
  EXPECT_EQ(Parm("Settings.EventLog.RemoteModeTimeout").GetInt(), 0);
  EXPECT_EQ(Parm("Settings.EventLog.MinimumPauseTime").GetInt(), 45);

  // Meanwhile another administrator has added a reason.
  ASSERT_TRUE(browser.Open("setup_eventlog"));
  // The browser's page was loaded before this change, so its form still rests on the old list and
  // must be refused as a whole.
  EventList::Reasons reasons = TheEventList.GetReasons();
  reasons[4] = {8, false, "Lunch"};
  TheEventList.SetReasons(reasons);
  browser.Fill("[name=DESCRIPTION_3]", "Tea");
  browser.Click("[type=submit]");
  EXPECT_TRUE(browser.AwaitText(".alert", "Nothing was changed!"));
  EXPECT_EQ(TheEventList.GetReasons(), reasons);
  // The page has his reason now, so the form counts again.
  browser.Fill("[name=DESCRIPTION_3]", "Tea");
  browser.Click("[type=submit]");
  ASSERT_TRUE(browser.Await("document.querySelector('.alert') === null"));
  EXPECT_EQ(TheEventList.GetReasons()[3].description, "Tea");
  // Both changes have to be there: the form may not put back an older state of the other row.
  EXPECT_EQ(TheEventList.GetReasons()[4].description, "Lunch");
}

TEST_F(WebJobs, AnAbortWithoutAJobLocksNothingAndPowerGoesOffOnlyWhenAllowed) {
  EXPECT_EQ(program.Get("/abort_job").status, 200);
  EXPECT_TRUE(program.RunUntil([] { return !JobRuns(); }, 1000));
  program.ShowPage("SystemSettings");
  // Refusal is tried first, because a request once set to 1 would stay and hide a wrong
  // acceptance.
  for (const std::uint8_t isAllowed : {0, 1}) {
    PowerOffAllowed = isAllowed;
    program.Get("/power_off");
    EXPECT_EQ(PowerOffRequest, isAllowed);
  }
  // The request is a global variable and would otherwise still stand when the program is shut down
  // after the test.
  PowerOffRequest = 0;
}

}  // namespace
