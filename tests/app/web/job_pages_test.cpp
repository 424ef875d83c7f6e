// The pages of the status and of a printed job, in a browser.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "support/peers/browser.h"
#include "support/test_program.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

class JobsInTheBrowser : public testing::Test {
 protected:
  // Returns while the job is still at its first swathe, so the caller can follow, pause or abort
  // it.
  [[nodiscard]] testing::AssertionResult PrintsASwathe() {
    program.Give(ID_FULLDENSITY);
    return program.RunUntil([] { return JobIsPrinting() && PrintedSwathes == 1; });
  }
  // Both flags have to be down, as a test draw is tracked apart from the job. The long limit
  // leaves room for a print that runs to its end.
  [[nodiscard]] testing::AssertionResult JobEnds() {
    return program.RunUntil([] { return !JobRuns() && !CurrentJob.testDrawRunning; }, 600'000);
  }

  // Each test gets a fixture, and so a program, of its own; jobs of one test are not in the list
  // of the next.
  TestProgram program{11};
};

TEST_F(JobsInTheBrowser, ATestPrintIsFollowedPausedAndAbortedAndListed) {
  ASSERT_TRUE(program.StartAndHome());
  // A short print, which is to end by itself. The second one is 5000 long, so that it is still
  // running when it is paused and aborted.
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(432);
  Browser browser(program);
  ASSERT_TRUE(browser.Open("status"));
  EXPECT_TRUE(browser.AwaitText("#machine", "Ready"));
  EXPECT_TRUE(browser.AwaitText("#inks", "Simulated A.wf"));
  EXPECT_TRUE(browser.AwaitText("#heads", "Cyan"));
  EXPECT_EQ(browser.Run("part('abort_job').disabled"), "true");

  ASSERT_TRUE(PrintsASwathe());
  ASSERT_TRUE(JobEnds());
  EXPECT_TRUE(browser.AwaitText("#job", "completed"));

  Parm("TestLength").SetInt(5000);
  ASSERT_TRUE(PrintsASwathe());
  ASSERT_TRUE(browser.Await("part('progress').value > 0 && !part('pause_job').disabled"));
  browser.TakePictures("status");
  browser.Click("#pause_job");
  ASSERT_TRUE(browser.AwaitText("#machine", "Paused"));
  // The abort waits until the paused machine has capped, so it meets a pause that is complete.
  ASSERT_TRUE(program.RunUntil([&] { return program.IsOn("capped"); }));
  browser.Click("#abort_job");
  ASSERT_TRUE(browser.AwaitText("#job", "terminated from printer"));
  ASSERT_TRUE(JobEnds());

  // The 432 of the first print appears in metres with one decimal, as 0.4; the other text is the
  // end of the aborted job's row.
  EXPECT_THAT(program.Get("/PrintedJobs.csv").body,
              AllOf(HasSubstr("\"Full density\",0.4,"), HasSubstr(",terminated from printer\r\n")));
  ASSERT_TRUE(browser.Open("pjlist"));
  browser.TakePictures("job_list");
  // Both jobs have this name and find() takes the first link. The page must then tell of the
  // aborted job, so the list has to begin with the newest.
  browser.Run("[...document.links].find(link => link.text === 'Full density').click()");
  EXPECT_TRUE(browser.AwaitText("#job", "terminated from printer"));
  browser.TakePictures("job");

  ASSERT_TRUE(browser.Open("status"));
  ASSERT_TRUE(browser.AwaitText("#machine", "Ready"));
  // The program ends under an open page, which has to notice by itself that replies no longer
  // come.
  program.End();
  // Looks every 20 ms until the page shows a state. A promise settles only once, so the interval
  // may go on without harm.
  EXPECT_THAT(browser.Run("new Promise(done => setInterval(() => part('state').textContent && "
                          "done(part('state').textContent), 20))"),
              HasSubstr("does not answer"));
  // The page is left first, so that its vain requests do not add faults after these have been
  // taken.
  browser.Run("location = 'about:blank'");
  browser.TakeFaults();
}

TEST_F(JobsInTheBrowser, OddNamesStayTextAndAMissingJobIsNoData) {
  ASSERT_TRUE(program.Start());
  // Markup, both quotes, letters beyond ASCII, a percent escape and a backslash: each would show
  // if a page escaped too little or decoded twice, as %41 would become A. The id is the number of
  // jobs before this one is added, which is its index.
  const std::string name = "<b>'\"é&ı+%41#\\", id = std::to_string(GetPrintJobs().size());
  PrintJobRecord job;
  job.name = job.inks[0].waveform = name;
  job.inkCount = job.printMode = 1;
  OpenJobRecord(job);
  // Logged between opening and closing the record, so that the job's page lists it among its
  // events.
  LogEvent(eventHeadsCleaning, "Cleaning", name);
  CloseJobRecord(PrintJobRecord::Status::error);

  Browser browser(program);
  ASSERT_TRUE(browser.Open("jobs.html?id=" + id));
  for (const char* place : {"h2", ".card:nth-child(2) tbody", ".card:nth-child(3) tbody"})
    EXPECT_TRUE(browser.AwaitText(place, name));
  ASSERT_TRUE(browser.Open("status"));
  EXPECT_TRUE(browser.AwaitText("#warnings", name + ": Terminated with error"));
  LogEvent(eventError, "#514,X:1", name);
  EXPECT_TRUE(browser.AwaitText("#warnings", name + " – #514,X:1"));
  program.Do("set main_tank.3 0");
  EXPECT_TRUE(browser.AwaitText("#warnings", "Red: the ink is low"));
  browser.TakePictures("status_with_warnings");
  // Being ready again takes the earlier error off the warnings.
  LogEvent(eventMachineReady, "Machine ready");
  EXPECT_TRUE(browser.Await("!part('warnings').textContent.includes('#514')"));
  browser.SetWidth(400);
  for (const char* path : {"pjlist", "eventlog"}) {
    ASSERT_TRUE(browser.Open(path));
    EXPECT_TRUE(browser.AwaitText("table", name));
    // A wider content would make scrollWidth exceed the window's 400.
    EXPECT_EQ(browser.Run("document.documentElement.scrollWidth"), "400") << "also outside the frame";
  }
  // An index past the end, a negative one and one that is no number all have to end in the same
  // message.
  for (const char* path : {"jobs.html?id=99", "jobs.html?id=-1", "jobs.html?id=x"}) {
    ASSERT_TRUE(browser.Open(path));
    EXPECT_TRUE(browser.AwaitText("#state", "No data."));
  }
}

TEST_F(JobsInTheBrowser, EveryPageOfTheMenuOpensAndFitsAPhone) {
  ASSERT_TRUE(program.Start());
  // Gives the climate and head temperature logs an entry before their pages are opened.
  AppendEnvLog(plat::now().seconds, 21, 50);
  AppendHeadTemp();
  Browser browser(program);
  ASSERT_TRUE(browser.Open(""));
  browser.Click("#opener");
  browser.TakePictures("menu");
  const int links = std::stoi(browser.Run("menu.contentDocument.links.length"));
  EXPECT_EQ(links, 10);
  for (int i = 0; i < links; ++i) {
    const std::string link = "menu.contentDocument.links[" + std::to_string(i) + "]";
    const std::string title = browser.Run(link + ".textContent");
    // The mark sits on the old window and goes with it. Without it the wait below could be met at
    // once by the old page, which is complete too. The frame is narrowed before the click, so the
    // new page is laid out at 400 from the start.
    browser.Run("page.contentWindow.isOldPage = true; page.style.width = '400px'; " + link + ".click()");
    ASSERT_TRUE(
        browser.Await("!page.contentWindow.isOldPage && page.contentDocument.readyState === 'complete'"));
    EXPECT_TRUE(browser.Await(link + ".className === 'shown'")) << title;
    EXPECT_LE(std::stoi(browser.Run("page.contentDocument.documentElement.scrollWidth")), 400) << title;
    // Back to full width for the pictures.
    browser.Run("page.style.width = ''");
    browser.TakePictures("menu_" + std::to_string(i));
  }
}

}  // namespace
