/*
 * Gives tests a simulated machine on which they start jobs, run the program until a condition
 * holds and read the records left behind. Job state comes from the program's shared variables and
 * positions from the simulation, so a test first gives a command and then waits with one of the
 * methods that return an assertion result. Jobs are 100 mm wide to keep passes short.
 */
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <utility>
#include <vector>

#include "model/parameters.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "printing/job_control.h"
#include "printing/job_plan.h"
#include "printing/status_text.h"
#include "printing/swathe_feed.h"
#include "support/test_program.h"

using Status = PrintJobRecord::Status;

/// The whole program at a machine whose jobs are narrow and quick.
class Printer : public testing::Test {
 protected:
  explicit Printer(const sim::Build& build, const char* switches = "-simulator") : program(build, switches) {
    for (const char* line : {"Status.PrintWidth=100", "Motion.Carriage.JogSpeed=60"}) program.Preset(line);
  }

  /// Starts a job that is no test print. Its swathes are the test's to send.
  static std::shared_ptr<SwatheFeed> Order(int swathes) {
    return PRINT_StartJob({.name = "Order",
                           .mode = PRINT_ActiveModes().back(),
                           .colours = 1,
                           .width = 100,
                           .swathes = swathes});
  }
  /// As many as the job takes ahead.
  static void SendSwathes(SwatheFeed& feed) {
    // Stops when the feed refuses a swathe or the job has received as many as it takes ahead.
    while (feed.SendSwathe() && JobAmountReceived < SwatheFeed::mostAhead) {
    }
  }

  /// Of narrow swathes. Fed tells what is fed for it.
  void StartTestPrint(int swathes) {
    Parm("TestWidth").SetInt(100);
    // The length is an exact multiple of the advance, so it gives the wanted number of swathes: 2
    // with three rows are 648 mm.
    Parm("TestLength").SetInt(swathes * 108 * HeadRowCount);
    // The result is dropped on purpose: the call moves the starting point, so that the next one
    // measures this print's feed alone.
    Fed();
    program.Give(ID_FULLDENSITY);
  }
  void Resume() {
    program.Give(ID_REMOTE);
    if (program.Box() == "Enable pressure roll ?") program.Answer("Yes");
  }

  /// mm since the last call.
  double Fed() {
    const double belt = program.Value("belt");
    // The exchange stores the new position and returns the old one: after 324, a belt at 648 gives
    // 324.
    return belt - std::exchange(belt_, belt);
  }
  [[nodiscard]] static double Advance() { return 108.0 * HeadRowCount; }

  [[nodiscard]] testing::AssertionResult Reaches(JobStateCode state) {
    return program.RunUntil([=] { return JobState == state; });
  }
  /// The carriage is on its way through that pass, from 1.
  [[nodiscard]] testing::AssertionResult IsInPass(int pass) {
    const auto moves = [&] { return program.Value("x.speed") != 0; };
    const auto hasBegun = [&] {
      // PrintedSwathes counts finished passes, so pass 1 is under way while it is still 0.
      return JobIsPrinting() && PrintedSwathes == pass - 1 && PrintingON.Value() && moves();
    };
    return program.RunUntil(hasBegun);
  }
  [[nodiscard]] testing::AssertionResult EndsAs(Status status, std::int64_t limit = 120'000) {
    auto ended = program.RunUntil([] { return !JobRuns() && !CurrentJob.testDrawRunning; }, limit);
    if (!ended) return ended;
    // A limit of 0 leaves no more time for the status to change and turns the comparison into a
    // result that can carry the message.
    return program.RunUntil([&] { return LastJob().status == status; }, 0)
           << "\nstatus " << static_cast<int>(LastJob().status) << ", error " << LastJob().error[0];
  }

  [[nodiscard]] static PrintJobRecord LastJob() {
    const PrintJobs jobs = GetPrintJobs();
    return jobs.empty() ? PrintJobRecord() : jobs.back();
  }
  [[nodiscard]] static std::vector<int> EventsOf(const PrintJobRecord& job) {
    const EventLog log = ReadEventLog();
    std::vector<int> codes;
    // The job's events begin one after firstEvent: with firstEvent 10 and a count of 2 they are
    // entries 11 and 12.
    for (int event = 1; event <= job.eventCount; ++event) codes.push_back(log[job.firstEvent + event].code);
    return codes;
  }

  TestProgram program;

 private:
  double belt_ = 0;
};
