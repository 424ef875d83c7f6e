// What a job does besides its passes, and how it meets the program's start and end.
#include <signal.h>

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "app/boot.h"
#include "drivers/units/moving_roll.h"
#include "heads/simulated_heads.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/families/drives.h"
#include "machine/inside/machine_axis.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/media_profile.h"
#include "model/records/counters.h"
#include "printing/printer.h"
#include "printing/test_prints.h"
#include "simulation/devices/drives/drive.h"
#include "simulation/devices/legacy/ink_unit.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::SizeIs;

namespace {

// Shared by the fixture below and by both runs of the killed program, so that the second run meets
// the same conditions as the first.
constexpr const char* withoutMachine = "-simulator -no_ctrl";

// Returns a copy, the state at that moment. Whoever waits for a change has to call it again at
// each look, as the predicates below do. It needs a head at position 0, 0.
SimulatedHeads::Controller FirstController() {
  return TheSimulatedHeads().ControllerAt(HeadPortAt(0, 0)->controller);
}

// Leaves the start to the test, since some need a program that is started but not homed. A derived
// fixture can pass other switches; the model stays 11.
class JobsWithoutMachine : public Printer {
 protected:
  explicit JobsWithoutMachine(const char* switches = withoutMachine) : Printer(11, switches) {}

  // Follows a failed job to its end: the box must give the reason and the number 210, and once it
  // is answered the job is idle and remote mode has been left.
  void ExpectFailure(const char* reason) {
    ASSERT_TRUE(program.AwaitBox(reason));
    EXPECT_THAT(*program.Box(),
                testing::AllOf(testing::HasSubstr("Print job failed"), testing::HasSubstr("#210")));
    program.Answer("Continue");
    EXPECT_TRUE(Reaches(JobStateCode::idle));
    EXPECT_FALSE(CTRL_IsRemoteMode());
  }
};

// Takes the obstacles one by one and clears each before the next is set, so that a box can have
// but one reason. The failed starts together may leave no record.
TEST_F(JobsWithoutMachine, WhatCannotStartLeavesNoTrace) {
  ASSERT_TRUE(program.Start());
  program.Give(ID_TESTDRAW);
  ExpectFailure("Machine not ready");
  ASSERT_TRUE(program.Home());
  ThePlotter->ink.cleaningRunning = 1;
  program.Give(ID_TESTDRAW);
  ExpectFailure("cleaning in progress");
  ThePlotter->ink.cleaningRunning = 0;
  ThePlotter->pmu.fault = 1;
  program.Give(ID_TESTDRAW);
  ExpectFailure("PMU unit fault");
  ThePlotter->pmu.fault = 0;
  // A call with 200 starts nothing: no job, no test draw and no remote mode.
  PRINT_TestDraw(200);
  EXPECT_FALSE(JobRuns() || CurrentJob.testDrawRunning || CTRL_IsRemoteMode());

  AbortJob();
  EXPECT_TRUE(program.RunUntil([] { return !JobRuns(); }, 1000)) << "an abort without a job";
  EXPECT_EQ(GetPrintJobs().size(), 0U);

  // A job that waits for the operator is not resumed by a test print.
  program.ShowPage("GeneralSettings");  // that of the test prints would end it
  SendSwathes(*Order(20));
  ASSERT_TRUE(Reaches(JobStateCode::awaitingRemoteMode));
  EXPECT_EQ(PRINT_GetProgress(), 40);
  program.Give(ID_TESTDRAW);
  // The waiting job also keeps a second order out: `Order` gives nothing then, and the refusal is
  // logged once.
  EXPECT_FALSE(Order(1) || CTRL_IsRemoteMode());
  // Ends the waiting job although it is no test print, and the swathes it had received are dropped
  // with it.
  PRINT_TestDraw(endTestDraw);
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
  EXPECT_EQ(ReadySwathes().count(), 0);
  EXPECT_EQ(PRINT_GetStatusText(), "Ready...");
  EXPECT_THAT(program.Logged("no print data is taken"), SizeIs(1));
}

TEST_F(JobsWithoutMachine, HeadsThatStayColdOrFailEndTheJob) {
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_TESTDRAW);
  ASSERT_TRUE(program.RunUntil([] { return HeadSetPoint[0][0] != 0; }));
  // Must come after the job has written its own set point, which is what the wait above is for.
  // Set earlier, this value would be overwritten.
  HeadSetPoint[0][0] = 9000;
  program.RunFor(500);
  // Ten minutes pass in one step, so the job's patience with cold heads runs out without the test
  // running that long.
  program.clock.advance_ms(10 * 60'000);
  ExpectFailure("Heads too cold");
  EXPECT_TRUE(EndsAs(Status::error));

  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));
  // One advance of 108 shows as 0.1 meters, and the ink consumption must already be above zero.
  EXPECT_THAT(PRINT_GetStatusText(),
              testing::MatchesRegex(R"(Printing... \(0 %, 0.1 meters, [1-9][0-9.]+ ml/h\))"));
  // The controller gets its swathes not far ahead of the carriage: at most 8 when one is printed.
  EXPECT_LE(FirstController().swathes.size(), 8U);
  // A second test print beside a running one is turned away with a log line, and the first goes
  // on.
  program.Give(ID_TESTDRAW);
  EXPECT_THAT(program.Logged("TestDrawThreadHandle già esistente!"), SizeIs(1));
  TheSimulatedHeads().SetFaults(*HeadPortAt(0, 0), 1);
  ExpectFailure("Heads not ready");
  EXPECT_TRUE(EndsAs(Status::error));
  EXPECT_THAT(LastJob().error, ElementsAre(210, 0, 0));
}

// Needs no homing, since nothing moves: the job stays in `receiving` while its swathes go out and
// are counted as printed.
TEST_F(JobsWithoutMachine, TheConnectionTestOnlySendsSwathes) {
  ASSERT_TRUE(program.Start());
  PRINT_StartHeadsConnectionTest();
  const HeadPort head = *HeadPortAt(0, 0);
  ASSERT_TRUE(
      program.RunUntil([&] { return PrintedSwathes > 0 && HeadSpeedMBs[head.controller][head.port] > 0; }));
  EXPECT_EQ(JobState, JobStateCode::receiving);
  AbortJob();
  ASSERT_TRUE(program.RunUntil([] { return !JobRuns(); }, 1000));

  // 200 is less than two swathes of 108, and the remainder takes a whole one, so 2 are sent.
  Parm("TestLength").SetInt(200);
  PRINT_StartHeadsConnectionTest();
  ASSERT_TRUE(Reaches(JobStateCode::idle));
  EXPECT_EQ(PrintedSwathes, 2);
  // A test of the connection is no print: neither a record nor a scan of the carriage may remain.
  EXPECT_EQ(GetPrintJobs().size(), 0U);
  EXPECT_EQ(Counters.get().carriageScans, 0);
}

TEST_F(JobsWithoutMachine, TheActiveRowsAreLoadedWithTheirLayout) {
  ASSERT_TRUE(program.Start());
  ASSERT_EQ(Parm("Settings.ActiveHeadsRows").ChoiceCount(), 1);
  TWFparm::SaveAll(false);
  program.Preset("HeadsLayout.HeadsPerColor=3");
  program.Preset("Settings.ActiveHeadsRows=2");
  // The stored choice 2 fits the layout of three heads per colour, which offers 6 choices where
  // the layout before offered 1. So the layout has to be in force when the rows are loaded.
  LoadParameters();
  EXPECT_EQ(Parm("Settings.ActiveHeadsRows").GetInt(), 2);
  EXPECT_EQ(Parm("Settings.ActiveHeadsRows").ChoiceCount(), 6);
}

class JobsWithoutHeads : public JobsWithoutMachine {
 protected:
  JobsWithoutHeads() : JobsWithoutMachine("-no_heads -no_ctrl") {}
};

TEST_F(JobsWithoutHeads, RunDry) {
  ASSERT_TRUE(program.StartAndHome());
  ThePlotter->pmu.fault = 1;  // a machine without heads needs no ink
  program.Give(ID_TESTDRAW);
  ASSERT_TRUE(EndsAs(Status::completed, 5000));
  // Two swathes of 108. The length is recorded even without heads, while the ink stays at 0.
  EXPECT_EQ(LastJob().printedLength, 216);
  EXPECT_EQ(LastJob().inks[0].inkToPrint, 0);
}

/// Completes one test print and is killed in the next. Its folder is reached through `link`.
void PrintUntilKilled(const fs::path& link) {
  TestProgram program(11, withoutMachine);
  // The folder's name is known in the child process alone. The link, at a place that the parent
  // has chosen, leads the parent there.
  fs::create_directory_symlink(program.folder.path(), link);
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_TESTDRAW);
  // The first print must be wholly over before the second begins, so that its record is complete.
  ASSERT_TRUE(program.RunUntil([] { return !CurrentJob.testDrawRunning; }));
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));
  // SIGKILL cannot be caught: no destructor runs, nothing more is saved, and the folder stays for
  // the parent to read.
  raise(SIGKILL);
}

TEST(KilledInAJob, TheProgramStartsAgainWithThatJobFailed) {
  const TemporaryFolder meeting;
  const fs::path link = meeting.path() / "killed";
  // The statement runs in a child process, so the kill leaves the test itself alive.
  ASSERT_EXIT(PrintUntilKilled(link), testing::KilledBySignal(SIGKILL), "");

  // A new program with a folder of its own. `Start` has to wait until the copy is made, or it
  // would not find the data of the killed program.
  TestProgram program(11, withoutMachine);
  // The new folder may already hold files; those of the killed program take their place.
  fs::copy(
      link / ".", program.folder.path(),
      fs::copy_options::recursive | fs::copy_options::overwrite_existing | fs::copy_options::skip_symlinks);
  // The killed process could not clean up after itself. `read_symlink` gives the folder behind the
  // link; removing the link alone would leave that folder on the disk.
  fs::remove_all(fs::read_symlink(link));
  ASSERT_TRUE(program.Start());
  const PrintJobs jobs = GetPrintJobs();
  ASSERT_EQ(jobs.size(), 2U);
  EXPECT_EQ(jobs[0].status, Status::completed);
  EXPECT_EQ(jobs[0].printedLength, 216);
  EXPECT_EQ(jobs[1].name, "Full density");
  // The job that ran when the program died had no chance to record its end, so the next start has
  // to show it as failed.
  EXPECT_EQ(jobs[1].status, Status::error);
  // These are the two scans of the first print. The swathe that the killed one had printed is not
  // among them.
  EXPECT_EQ(Counters.get().carriageScans, 2);
}

class JobsOnVXKevo : public Printer {
 protected:
  JobsOnVXKevo() : Printer(3) {}
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }
};

TEST_F(JobsOnVXKevo, CleansAndSpitsByThePrintedMetres) {
  // Four steps of 350 make 1400. Spitting is set to 0.6 metres and falls due after the second
  // step, at 700; cleaning is set to 1 metre and falls due after the third, at 1050.
  Parm("Status.Test.FeedStepMM").SetInt(350);
  Parm("TestWidth").SetInt(100);
  Parm("AutoCleaning").SetInt(1);
  Parm("AutoCleaningInterval").SetInt(1);
  Parm("Color%dAutoCleaning", 1).SetInt(1);
  // Colour 0 is marked for manual cleaning and colour 1 for the automatic one, so that a mix-up
  // shows. The job must leave the manual choice as the operator had it.
  Parm("Color%dManualCleaning", 0).SetInt(1);
  Parm("InkSupply.Spitting.OnPrintSpace").SetDouble(0.6, false);
  const double capping = program.Value("x");
  Fed();

  program.Give(ID_FEEDING_STEP_TEST);
  ASSERT_TRUE(program.RunUntil([] { return FirstController().spittings == 1; }));
  EXPECT_EQ(PrintedSwathes, 2);
  // The heads spit at their capping: the carriage is back where it stood before the job.
  EXPECT_NEAR(program.Value("x"), capping, 1);

  // A pause that comes when the cleaning is due, and the job is just giving the machine back for it.
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 3; }));
  CTRL_EnterLocalMode();
  program.RunFor(3000);
  // The pause comes first: the cleaning that was due does not run in it, but after the resumption,
  // as the order of the events below confirms.
  EXPECT_EQ(ThePlotter->ink.cleaningRunning, 0);
  program.Tap(ID_TEST_REMOTE);

  ASSERT_TRUE(EndsAs(Status::completed, 300'000));
  EXPECT_NEAR(Fed(), 1400, 1);
  EXPECT_EQ(FirstController().spittings, 1);
  EXPECT_EQ(LastJob().inks[0].softCleanings, 0);
  EXPECT_EQ(LastJob().inks[1].softCleanings, 1);
  EXPECT_THAT(EventsOf(LastJob()), ElementsAre(eventJobStart, eventPause, eventHeadsCleaning, eventJobEnd));
  EXPECT_TRUE(Parm("Color%dManualCleaning", 0).IsOn() && !Parm("Color%dManualCleaning", 1).IsOn());
}

TEST_F(JobsOnVXKevo, StepsBackPrintsOneWayAndRunsOut) {
  Parm("TestStepBack").SetInt(1);
  Parm("TestDirection").SetInt(0);
  Parm("Settings.EndOfPrintFeeding").SetInt(300);
  Fed();
  program.Give(ID_TESTDRAW_ALL_LEVELS);
  ASSERT_TRUE(program.RunUntil([] { return Counters.get().carriageScans == 1; }));
  // The belt has gone back by one advance before the first pass, and nothing has been fed since.
  EXPECT_NEAR(Fed(), -Advance(), 1);
  const double end = program.Value("x");
  ASSERT_TRUE(program.RunUntil([] { return Counters.get().carriageScans == 2; }));
  // As it prints one way, the second pass ends on the same side as the first. Printing both ways
  // it would end at the other side.
  EXPECT_NEAR(program.Value("x"), end, 20);
  ASSERT_TRUE(program.RunUntil([] { return CurrentJob.slowFeed.load(); }));
  ASSERT_TRUE(EndsAs(Status::completed));
  // Counted from the position after the step back: two advances and the 300 of the feed at the
  // end.
  EXPECT_NEAR(Fed(), 2 * Advance() + 300, 1);
}

TEST_F(JobsOnVXKevo, AFoldKeepsTheCarriageWhereItIsAndTheProgramsEndParksIt) {
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  program.Do("set fold 1");
  ASSERT_TRUE(program.RunUntil([] { return CurrentJobRecord.get().foldDetections == 1; }));
  const double x = program.Value("x");
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
  // An abort would otherwise take the heads to their capping; over a fold the carriage has to
  // stay.
  EXPECT_NEAR(program.Value("x"), x, 1);

  program.Do("set fold 0");
  program.RunFor(1000);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  // The program's end takes the running job along: it is recorded as terminated, and the heads are
  // capped.
  program.End();
  EXPECT_TRUE(program.IsOn("capped"));
  EXPECT_EQ(LastJob().status, Status::terminatedFromPrinter);
}

class JobsWithUv : public Printer {
 protected:
  JobsWithUv() : Printer({0, sim::Variant::uv_heaters}) {}
};

TEST_F(JobsWithUv, TheLampThatTrailsIsOn) {
  ASSERT_TRUE(program.StartAndHome());
  const auto lamps = [] { return std::pair<bool, bool>(Plotter.uvLamps.left, Plotter.uvLamps.right); };
  // As the checks show, 0 lights the lamp that trails and 1 lights both. The value is changed
  // during an advance and counts from the next pass on.
  CurrentMedia.uvLamps = 0;
  CurrentMedia.uvLampPower = 50;
  program.Give(ID_TESTDRAW);
  ASSERT_TRUE(IsInPass(1));
  EXPECT_EQ(lamps(), std::pair(true, false));
  const auto& unit = program.plant.device<sim::InkUnit>("104");
  EXPECT_EQ(unit.parameter(60, 2), 2047) << "the power";
  EXPECT_EQ(unit.parameter(12, 4), Plotter.uvLamps.leftEnd) << "where the left lamp goes off";
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  EXPECT_EQ(lamps(), std::pair(false, false));
  CurrentMedia.uvLamps = 1;
  ASSERT_TRUE(IsInPass(2));
  EXPECT_EQ(lamps(), std::pair(true, true));
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_EQ(Plotter.uvLamps.enable, 0);
}

class JobsOnVXK : public Printer {
 protected:
  JobsOnVXK() : Printer(13) {}
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }
};

TEST_F(JobsOnVXK, ACoverLosesNothingOfAnAdvanceWheneverItOpens) {
  // The cover opens 5 ms later in each round, from 5 to 100 ms after the carriage has stopped, so
  // that it meets the advance at twenty different moments.
  constexpr int swathes = 20, stepMs = 5;
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(swathes * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);
  for (int pass = 1; pass <= swathes; ++pass) {
    SCOPED_TRACE(testing::Message() << pass * stepMs << " ms after the pass");
    ASSERT_TRUE(IsInPass(pass));
    // Nothing is fed before the first pass. Later ones must find exactly one advance behind them,
    // though a cover has interrupted it.
    EXPECT_NEAR(Fed(), pass == 1 ? 0 : Advance(), 1);
    // In every other advance the drive's position counter runs over.
    constexpr int highestPosition = 16'384 * countsPerMotorRevolution - 1;
    // In even passes the counter is put half an advance below its highest value, so that it runs
    // over midway; in odd ones it starts at 0.
    const int position = pass % 2 == 0 ? highestPosition - YCounts(Advance() / 2) : 0;
    ThePlotter->YAxis.Get()->SetConfig("HomePosition", {position});
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }));
    program.RunFor(pass * stepMs);
    program.Do("set rear_cover 1");
    // One cover makes one pause, so their count equals the number of the pass.
    ASSERT_TRUE(program.RunUntil([=] { return LastJob().pauseCount == pass; }));
    program.Do("set rear_cover 0");
    program.RunFor(1000);
    Resume();
  }
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), Advance(), 1);
}

TEST_F(JobsOnVXK, NoFeedRunsOnIntoRemoteMode) {
  // Returns with the belt already running; a feed that had not begun yet would prove nothing about
  // its end.
  const auto feed = [this] {
    program.Give(ID_MEDIA_FEED_FWD);
    EXPECT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  };
  feed();
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return JobRuns(); }));
  EXPECT_FALSE(MediaIsFed());
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));

  ASSERT_TRUE(program.RunUntil([] { return !CTRL_IsRemoteMode(); }));

  Parm("Options.PressureRoll").SetInt(1);
  program.Give(ID_REMOTE);
  ASSERT_TRUE(program.AwaitBox("Enable pressure roll ?"));
  // The feed begins while the question is open, after remote mode was asked for and before it is
  // entered. Entering it has to end this feed too.
  feed();
  // "No" refuses the pressure roll, not remote mode.
  program.Answer("No");
  ASSERT_TRUE(program.RunUntil([] { return CTRL_IsRemoteMode(); }));
  EXPECT_FALSE(MediaIsFed());
}

TEST_F(JobsOnVXK, PlayDoesNothingOverAFold) {
  StartTestPrint(3);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  program.Tap(ID_TEST_LOCAL);
  program.Do("set fold 1");
  program.RunFor(1000);
  program.Tap(ID_TEST_REMOTE);
  program.RunFor(1000);
  EXPECT_FALSE(CTRL_IsRemoteMode() || program.Box());
  EXPECT_EQ(program.Text(ID_STATUS), "Fold detected!");
  program.Do("set fold 0");
  program.RunFor(1000);
  program.Tap(ID_TEST_REMOTE);
  EXPECT_TRUE(EndsAs(Status::completed));
}

TEST_F(JobsOnVXK, AJobDoesNotCompleteTheAdvanceOfTheOneBefore) {
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  // Halts the belt in the middle of an advance, so that its rest is still owed when the job is
  // aborted.
  program.Do("set rear_cover 1");
  ASSERT_TRUE(program.RunUntil([] { return LastJob().pauseCount == 1; }));
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
  EXPECT_TRUE(program.IsOn("capped")) << "that cover does not stop the carriage";
  program.Do("set rear_cover 0");
  program.RunFor(2000);

  program.ShowPage("GeneralSettings");  // that of the test prints would end it
  SendSwathes(*Order(20));
  ASSERT_TRUE(Reaches(JobStateCode::awaitingRemoteMode));
  Fed();
  Resume();
  ASSERT_TRUE(IsInPass(1));
  // The new job prints where the media lies: the rest that the old one owed must not be fed before
  // its first pass.
  EXPECT_NEAR(Fed(), 0, 1);
  program.Give(ID_ABORTPRINT);
  // This job is no test print, so the button asks back first; the test print above was aborted
  // without a question.
  program.AnswerBox("Abort", "Yes");
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

class JobsOnVx4 : public Printer {
 protected:
  JobsOnVx4() : Printer(11) { program.Preset("Options.EnableTUVAltRestore=1"); }
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }

  [[nodiscard]] static bool RollsAreAutomatic() {
    return ThePlotter->unwinder.EnableAutoMode != 0 || ThePlotter->winder.EnableAutoMode != 0;
  }
};

TEST_F(JobsOnVx4, TheHaltKeyPausesAPassOrAnAdvanceAndTheResumptionCompletesIt) {
  Parm("TestWidth").SetInt(1000);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  // The first round halts pass 1, the second halts an advance.
  for (const std::string axis : {"x", "belt"}) {
    ASSERT_TRUE(program.RunUntil([&] { return program.Value(axis + ".speed") > 10; }));
    program.Do("set key.halt 1");
    program.RunFor(1000);
    // Taken after a second, when carriage and belt have come to rest. Over the next eight seconds
    // neither may change at all.
    const double x = program.Value("x"), belt = program.Value("belt");
    program.RunFor(8000);
    EXPECT_EQ(program.Value("x"), x);
    EXPECT_EQ(program.Value("belt"), belt);
    EXPECT_TRUE(JobIsPrinting());

    // Releasing the halt key is not enough: the restore key has to be pressed as well, and then
    // the job still waits to be resumed.
    program.Do("set key.halt 0");
    program.Do("set key.restore 1");
    program.RunFor(300);
    program.Do("set key.restore 0");
    program.RunFor(1000);
    Resume();
  }
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 4 * Advance(), 1);
}

TEST_F(JobsOnVx4, AHaltedPrintThatIsAbortedTellsOfItsHeadsOnceTheKeyIsRestored) {
  Parm("TestWidth").SetInt(1000);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  program.Do("set key.halt 1");
  program.RunFor(1000);
  program.Do("set key.halt 0");
  AbortJob();
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
  // As long as the key is not restored, no box tells of the open capping; it comes with the
  // restore key.
  EXPECT_FALSE(program.Box());
  program.Do("set key.restore 1");
  program.AnswerBox("Cannot close capping", "Continue");
  program.Do("set key.restore 0");
}

TEST_F(JobsOnVx4, HeadsGoHomeByNoDecisionFromBeforeAStop) {
  const auto open = [this] { program.StopFor(150, "cover"); };
  const auto halt = [this] {
    program.StopFor(50, "key.halt");
    program.Do("set key.restore 1");
    EXPECT_TRUE(program.RunUntil([] { return MachineState != MachineStateCode::halt; }));
    program.Do("set key.restore 0");
    program.RunFor(50);
  };
  // Each case stops a print of one swathe in its last advance. An abort given before the stop no
  // longer counts for the way home, so the heads stay where they are. One given after it is a new
  // decision and caps them, while the status remains `completed`.
  const struct {
    std::function<void()> before, stop, after;
    Status status;
    bool isCapped;
  } cases[] = {{[] {}, open, [] {}, Status::completed, false},
               {AbortJob, open, [] {}, Status::completed, false},
               {AbortJob, halt, [] {}, Status::terminatedFromPrinter, false},
               {[] {}, open, AbortJob, Status::completed, true}};
  int number = 0;
  for (const auto& [before, stop, after, status, isCapped] : cases) {
    SCOPED_TRACE(number++);
    StartTestPrint(1);
    ASSERT_TRUE(IsInPass(1));
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
    before();
    stop();
    after();
    const double x = program.Value("x");
    ASSERT_TRUE(EndsAs(status));
    EXPECT_EQ(program.IsOn("capped"), isCapped);
    if (isCapped) continue;
    EXPECT_NEAR(program.Value("x"), x, 1);
    // The cases that end uncapped have to be cleared up, with the box answered and the machine
    // homed, before the next print starts.
    program.AnswerBox("Cannot close capping", "Continue");
    program.Give(ID_HOME);
    ASSERT_TRUE(program.AwaitCommand());
  }
}

TEST_F(JobsOnVx4, ABrokenDriveIsToldOfBeforeTheHeadsLeaveTheirCapping) {
  for (const char* place : {"0:11", "0:12"}) {
    SCOPED_TRACE(place);
    auto& drive = program.plant.device<sim::Drive>(place);
    // Otherwise the fault could be reset, and the print would start on a drive that works.
    drive.ignore(sim::Drive::Demand::fault_reset);
    drive.fail(0x1300);
    program.RunFor(1000);
    // A box may have come by now or not. It is answered if so, so that the next one belongs to the
    // print.
    ASSERT_TRUE(!program.Box() || program.AnswerMildly());
    StartTestPrint(1);
    ASSERT_TRUE(program.AwaitBox("Driver fault!"));
    EXPECT_TRUE(program.IsOn("capped"));
    program.Answer("Continue");
    ASSERT_TRUE(EndsAs(Status::error));
    // The first drive accepts a reset again for the second round. The second stays broken, for the
    // print without feeding at the end. `std::string` makes this a comparison of texts, not of
    // pointers.
    if (place == std::string("0:11")) drive.ignore(sim::Drive::Demand::fault_reset, false);
  }
  // Such a print does without the belt.
  Parm("TestWithoutFeeding").SetInt(1);
  StartTestPrint(1);
  EXPECT_TRUE(EndsAs(Status::completed));
}

TEST_F(JobsOnVx4, APauseEndsTheMeasuringOfTheRollsAndTheNextOneBringsTheBeltBack) {
  // A diameter of 0 makes the job measure the rolls first, so the belt's first movement is no
  // advance.
  ThePlotter->winder.diameter.SetValue(0);
  StartTestPrint(2);
  // Both pauses fall into a measurement, the second into the one that the resumption has begun.
  // After them pass 1 must find the belt back at its start, within 0.5.
  for (int pause = 0; pause < 2; ++pause) {
    ASSERT_TRUE(program.RunUntil([&] { return JobIsPrinting() && program.Value("belt.speed") > 0; }));
    program.RunFor(100);
    program.Tap(ID_TEST_LOCAL);
    EXPECT_FALSE(CurrentJob.isAtWork);
    const double belt = program.Value("belt");
    program.RunFor(3000);
    EXPECT_EQ(program.Value("belt"), belt);
    EXPECT_FALSE(RollsAreAutomatic());
    program.Tap(ID_TEST_REMOTE);
  }
  ASSERT_TRUE(IsInPass(1));
  EXPECT_NEAR(Fed(), 0, 0.5);
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 2 * Advance(), 0.5);
}

TEST_F(JobsOnVx4, APrintThatTheMediasEndAbortsAsksNothing) {
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  program.Do("set media 0");
  ASSERT_TRUE(program.RunUntil([] { return !CTRL_IsRemoteMode(); }));
  // The job is lost with its media. A tap on remote must neither ask about the roll nor bring the
  // job back.
  program.Tap(ID_TEST_REMOTE);
  EXPECT_FALSE(program.Box());
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

TEST_F(JobsOnVx4, ASlowPassGoesOnThroughAPauseAndKeepsItsRollsUntilItHasEnded) {
  Parm("TestWidth").SetInt(1000);
  // Makes a pass last long enough for the checks that are made inside it.
  Parm("Settings.Carriage.SpeedLimit").SetInt(5);
  program.Give(ID_FULLDENSITY);
  for (const bool waits : {true, false}) {
    SCOPED_TRACE(waits);
    ASSERT_TRUE(IsInPass(waits ? 1 : 2));
    program.RunFor(1000);
    // With `waitsForPass` the call returns after the pass, when the job is no longer at work.
    // Without it the call returns while the carriage still runs, and the rolls must stay automatic
    // until the pass has ended.
    CTRL_EnterLocalMode({.waitsForPass = waits});
    EXPECT_NE(CurrentJob.isAtWork, waits);
    if (!waits) {
      EXPECT_NE(program.Value("x.speed"), 0);
      EXPECT_TRUE(RollsAreAutomatic());
    }
    ASSERT_TRUE(program.RunUntil([] { return !CurrentJob.isAtWork; }));
    EXPECT_EQ(program.Value("x.speed"), 0);
    EXPECT_FALSE(RollsAreAutomatic());

    program.Give(ID_MEDIA_FEED_FWD);
    program.RunFor(2000);
    // The job is paused already, and the rolls now serve the operator's feed. Asking for local
    // mode once more must not take them from it.
    CTRL_EnterLocalMode({.waitsForPass = true});
    EXPECT_TRUE(RollsAreAutomatic()) << "a second pause takes the rolls from the feed";
    program.Tap(ID_TEST_REMOTE);
  }
  AbortJob();
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

class JobsWithExternalRolls : public Printer {
 protected:
  JobsWithExternalRolls() : Printer({13, sim::Variant::external_rolls}) {}
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }

  [[nodiscard]] static bool RollsAreManual() {
    return ThePlotter->extUnwinder.EnableAutoMode == 0 && ThePlotter->extWinder.EnableAutoMode == 0;
  }
};

TEST_F(JobsWithExternalRolls, AnAdvanceThatACoverHaltsIsCompleted) {
  Parm("Status.Washer").SetInt(1);
  Parm("TestWidth").SetInt(500);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  EXPECT_TRUE(program.IsOn("washer.up"));
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  program.Do("set rear_cover 1");
  ASSERT_TRUE(program.RunUntil([] { return LastJob().pauseCount == 1; }));
  program.Do("set rear_cover 0");
  program.RunFor(2000);
  // Made in the pause and served after the resumption, when the blade goes down. This extra work
  // may not change the feed of four advances.
  BladeCleaningRequest = true;
  Resume();
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("blade.up"); }));

  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 4 * Advance(), 1);
  EXPECT_TRUE(RollsAreManual());
}

TEST_F(JobsWithExternalRolls, TheRollsStandWithABeltThatIsStoppedInAnAdvance) {
  // Lets the belt run for 50 ms, stops it, gives the rolls 500 ms to settle and then watches each
  // for two seconds. A failed ASSERT leaves this lambda alone, so the callers have to check for
  // fatal failures themselves.
  const auto stopsRollsBy = [this](const std::function<void()>& stop) {
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
    program.RunFor(50);
    stop();
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") == 0; }));
    program.RunFor(500);
    for (const std::string roll : {"external_unwinder", "external_winder"}) {
      const double turns = program.Value(roll);
      program.RunFor(2000);
      EXPECT_NEAR(program.Value(roll), turns, 0.01) << roll;
    }
  };
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  // The direction that was known for the roll must outlast both stops, by the cover and by the
  // abort.
  const int direction = Plotter.extUnwinder.rollDirection;
  program.Give(ID_FULLDENSITY);
  ASSERT_NO_FATAL_FAILURE(stopsRollsBy([this] { program.Do("set rear_cover 1"); }));
  program.Do("set rear_cover 0");
  program.RunFor(2000);
  Resume();
  ASSERT_TRUE(IsInPass(2));
  ASSERT_NO_FATAL_FAILURE(stopsRollsBy(AbortJob));
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
  EXPECT_EQ(Plotter.extUnwinder.rollDirection, direction);
}

TEST_F(JobsWithExternalRolls, TheRollsStandAtOnceWhenACoverOpensInAPass) {
  StartTestPrint(4);
  ASSERT_TRUE(IsInPass(3));
  program.Do("set rear_cover 1");
  program.RunFor(300);
  // The rear cover lets the pass go on, and the rolls must not wait for its end. This shows that
  // the job is indeed still at work.
  ASSERT_TRUE(CurrentJob.isAtWork);
  const double turns = program.Value("external_unwinder"), windings = program.Value("external_winder");
  program.RunFor(3000);
  EXPECT_NEAR(program.Value("external_unwinder"), turns, 0.01);
  EXPECT_NEAR(program.Value("external_winder"), windings, 0.01);
  program.Do("set rear_cover 0");
  program.RunFor(1000);
  Resume();
  EXPECT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 4 * Advance(), 1);
}

TEST_F(JobsWithExternalRolls, TheRollsGoAlongWhileTheBeltMeetsTheWasher) {
  // Whatever the overrun of 250 moves may not remain in the feed: two swathes still make two
  // advances.
  Parm("Settings.Belt.WasherOverrun").SetInt(250);
  Parm("Status.Washer").SetInt(1);
  StartTestPrint(2);
  EXPECT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 2 * Advance(), 1);
}

TEST_F(JobsWithExternalRolls, TheRollsFollowAnAdvanceThatWasAboutToBeginAtAPause) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  program.Tap(ID_TEST_LOCAL);
  program.RunFor(1000);
  EXPECT_TRUE(RollsAreManual());
  ASSERT_TRUE(Plotter.washer.brushStop);
  program.Tap(ID_TEST_REMOTE);
  // The washer's brushes start before the belt.
  ASSERT_TRUE(program.RunUntil([] { return !Plotter.washer.brushStop; }));
  // The pause falls between the start of the brushes and that of the belt. The advance is made all
  // the same, so the rolls must be automatic for it and manual after it.
  CTRL_EnterLocalMode();
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }, 2000));
  EXPECT_FALSE(RollsAreManual());
  EXPECT_TRUE(program.RunUntil(RollsAreManual, 5000));
  EXPECT_NEAR(program.Value("belt.speed"), 0, 1);
  AbortJob();
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

TEST_F(JobsWithExternalRolls, AnAbortLeavesTheFeedThatTheOperatorHasBegunInAPause) {
  Parm("Status.Washer").SetInt(1);
  StartTestPrint(3);
  ASSERT_TRUE(IsInPass(2));
  program.Tap(ID_TEST_LOCAL);
  program.Give(ID_MEDIA_FEED_FWD);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  AbortJob();
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
  program.RunFor(2000);
  // This feed is the operator's, not the job's: the abort may stop neither the belt nor the
  // brushes. They stop when the command is given again.
  EXPECT_GT(program.Value("belt.speed"), 0);
  EXPECT_FALSE(Plotter.washer.brushStop);
  program.Give(ID_MEDIA_FEED_FWD);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(RollsAreManual() && Plotter.washer.brushStop);
}

TEST_F(JobsWithExternalRolls, ACoverThatHaltsTheParkingIsNoError) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(108 * HeadRowCount);
  program.Give(ID_FULLDENSITY);
  // With the only swathe printed, a negative speed means that the heads are on their way home.
  ASSERT_TRUE(program.RunUntil([&] { return PrintedSwathes == 1 && program.Value("x.speed") < -100; }));
  program.Do("set cover 1");
  // The print itself was complete, so the halted parking does not change its status; two boxes
  // tell the operator of it instead.
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_FALSE(program.IsOn("capped"));
  ASSERT_TRUE(program.AwaitBox("Motion stopped"));
  program.Do("set cover 0");
  program.RunFor(3000);
  program.Answer("Continue");
  program.AnswerBox("Cannot close capping", "Continue");
  program.Give(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(program.IsOn("capped"));

  // Whoever reaches for his print at the back does not keep the heads from it.
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([&] { return PrintedSwathes == 1 && program.Value("x.speed") < -100; }));
  program.Do("set rear_cover 1");
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_TRUE(program.IsOn("capped"));
  program.Do("set rear_cover 0");
}

TEST_F(JobsWithExternalRolls, TheWasherIsCaredForByThePrintedMetres) {
  Parm("Status.Washer").SetInt(1);
  Parm("TestWidth").SetInt(500);
  // A metre and two swathes more, so that the care falls due while there are still passes to come.
  Parm("TestLength").SetInt(1000 + 2 * 108 * HeadRowCount);
  CurrentMedia.antiFoamFrequency = CurrentMedia.antiFoamDuration = 1;
  Plotter.washer.bladeCleaningFrequency = 1;
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  ASSERT_TRUE(program.RunUntil([&] { return program.IsOn("washer.antifoam") || !program.IsOn("blade.up"); }));
  // Due with the swathe that completes the metre: with an advance of 108, 1000 / 108 is 9.26, so
  // it comes after 10 swathes.
  EXPECT_EQ(PrintedSwathes, std::ceil(1000 / Advance()));
  EXPECT_TRUE(program.RunUntil([&] { return program.IsOn("washer.antifoam"); }, 500));
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("blade.up"); }, 5000));
  // The duration set above is one second; 100 ms are left for delays.
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("washer.antifoam"); }, 1100));
  EXPECT_TRUE(EndsAs(Status::completed));
}

TEST_F(JobsWithExternalRolls, TheMovingRollFollowsTheAdvancesOfANarrowPrint) {
  Parm("TestWidth").SetInt(300);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  program.Do("set key.roll_auto 1");
  program.Touch(ID_PRESSURE_ROLL);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  const std::int64_t start = plat::ticks_ms();
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("moving_roll") > 10; }, 5000));
  ASSERT_TRUE(IsInPass(3));
  // From pass to pass the media moves by one advance. The roll's speed in metres per hour, times
  // these hours, must give about that advance in metres: 108 m/h over 3.6 s, or 0.001 h, make
  // 0.108 m. A quarter is allowed either way.
  const double hours = static_cast<double>(plat::ticks_ms() - start) / 3'600'000;
  const auto roll = std::dynamic_pointer_cast<MovingRoll>(ThePlotter->PressureRollDrv.Get());
  // The cast gives null for a driver of another type, hence this check before its readings are
  // used.
  ASSERT_TRUE(roll);
  EXPECT_NEAR(roll->Readings().jobSpeed * hours / (Advance() / 1000), 1, 0.25);
  EXPECT_TRUE(EndsAs(Status::completed));
}

TEST_F(JobsWithExternalRolls, TheRollsFollowALongFeedAtTheEnd) {
  Parm("Settings.EndOfPrintFeeding").SetInt(1500);
  // At this speed the feed of 1500 takes long, which is why the wait below has a limit of 600'000
  // ms.
  Parm("Motion.Belt.SlowSpeed").SetInt(20);
  Fed();
  program.Give(ID_TESTDRAW);
  double tightest = 0;
  const auto hasAdvanced = [&] {
    // The predicate also keeps the highest value it has seen, since a short overshoot would be
    // gone by the end.
    tightest = std::max(tightest, ThePlotter->extWinder.dancer.GetValue());
    return PrintedSwathes == 2;
  };
  ASSERT_TRUE(program.RunUntil(hasAdvanced, 600'000));
  EXPECT_LT(tightest, 82) << "the winder overshoots after the short first pass; its limit is 90 %";
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 2 * Advance() + 1500, 1);
  EXPECT_TRUE(RollsAreManual());
}

TEST_F(JobsWithExternalRolls, ATestWithoutFeedingLeavesTheMediaWhereItIs) {
  Parm("TestWithoutFeeding").SetInt(1);
  Parm("Settings.EndOfPrintFeeding").SetInt(500);
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);
  double tightest = 0;
  const auto hasEnded = [&] {
    tightest = std::max(tightest, ThePlotter->extWinder.dancer.GetValue());
    return !JobRuns();
  };
  // Has to come first: before the job runs, `hasEnded` would be true at once.
  ASSERT_TRUE(program.RunUntil([] { return JobIsPrinting(); }));
  ASSERT_TRUE(program.RunUntil(hasEnded, 600'000));
  // A winder that turned against a standing belt would pull the dancer away from its set point, so
  // even the highest value must stay within 3 of it.
  EXPECT_NEAR(tightest, ThePlotter->extWinderManager.setPoint, 3)
      << "the winder turns though the belt stands";
  EXPECT_TRUE(EndsAs(Status::completed));
  // Not even the 500 of the feed at the end are made.
  EXPECT_NEAR(Fed(), 0, 1);
  EXPECT_EQ(PrintedSwathes, 4);
  // The record counts the media that was fed, not the swathes that were printed.
  EXPECT_EQ(LastJob().printedLength, 0);
}

TEST_F(JobsWithExternalRolls, ANewRollJoinsTheJobAndWithoutOneTheRollsAreGivenBack) {
  const auto runOutOfMedia = [&](int pauses) {
    program.Do("set media 0");
    return program.RunUntil([=] { return LastJob().pauseCount == pauses; });
  };
  const auto threadMedia = [&] {
    program.Do("set media 1");
    program.RunFor(1000);
  };
  Parm("TestWidth").SetInt(100);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  ASSERT_TRUE(runOutOfMedia(1));
  threadMedia();
  // The end of the media has made the roll's direction unknown. It must be set again before the
  // resumption, so that the rolls can follow the job on the new media.
  ASSERT_EQ(Plotter.extUnwinder.rollDirection, 0);
  Plotter.extUnwinder.rollDirection = 1;  // as its keys find it
  Resume();
  ASSERT_TRUE(IsInPass(3));
  EXPECT_NE(ThePlotter->extUnwinder.EnableAutoMode, 0);

  ASSERT_TRUE(runOutOfMedia(2));
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
  EXPECT_TRUE(RollsAreManual());

  // Without the unwinder's direction both stay manual, and the winder must not pull.
  threadMedia();
  program.Give(ID_TESTDRAW);
  program.AnswerBox("Unwinder not ready", "Yes");
  EXPECT_TRUE(EndsAs(Status::completed));
}

class JobsOnVx3 : public Printer {
 protected:
  /// Its advance could tear the web.
  JobsOnVx3() : Printer(8) { program.Preset("HeadsLayout.HeadsPerColor=2"); }
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }

  /// While a cover is open. Returns the direction that it had.
  int TurnRollRound() {
    program.StopFor(500, "cover");
    program.RunFor(1000);
    const int direction = Plotter.unwinder.rollDirection;
    // Turning the stored value round does for the program what turning the roll would do: the two
    // no longer agree. A direction of 0 stays 0. The minus yields an `int`, hence the cast.
    Plotter.unwinder.rollDirection = static_cast<std::int8_t>(-direction);
    return direction;
  }
};

TEST_F(JobsOnVx3, ARollThatWasTurnedRoundInAPausePausesTheJobUntilItsKeysHaveFoundItsWay) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(3 * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  program.Give(ID_LOCAL);
  program.RunFor(2000);
  const int direction = TurnRollRound();
  Resume();
  // The unwinder's direction is wrong now, and the job pauses of its own accord: the second pause,
  // after that of the operator.
  ASSERT_TRUE(program.RunUntil([] { return LastJob().pauseCount == 2; }, 30'000));
  program.RunFor(2000);

  const auto press = [&](const std::string& key) {
    program.Do("set key." + key + " 1");
    program.RunFor(1500);
    program.Do("set key." + key + " 0");
    program.RunFor(300);
  };
  // How many presses it takes is not fixed: up to six, until the dancer's switch reads 0. The
  // reverse key then lets the program find the direction again, which must be the one from before.
  for (int presses = 0; presses < 6 && ThePlotter->unwinder.dancerSwitch != 0; ++presses) {
    press("unwinder_forward");
  }
  press("unwinder_reverse");
  ASSERT_EQ(Plotter.unwinder.rollDirection, direction);
  Resume();
  EXPECT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 3 * Advance(), 1);
}

TEST_F(JobsOnVx3, PrintOnATightWebOfANewRollOnlyWithoutFeeding) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(2 * 108 * HeadRowCount);
  // Sets the dancer and tells whether its switch then reports: it does at 200 and does not at 348.
  const auto isTight = [&](const char* dancer) {
    program.Do(std::string("set unwinder.dancer ") + dancer);
    program.RunFor(500);
    return ThePlotter->unwinder.dancerSwitch != 0;
  };
  ASSERT_TRUE(isTight("200"));
  Plotter.unwinder.rollDirection = 0;
  program.RunFor(600);  // the panel follows
  program.Give(ID_FULLDENSITY);
  // Here the box leaves no choice and is answered with "Ok". Further down, with the switch at 0,
  // the same text comes as a question that can be answered with "No".
  program.AnswerBox("Unwinder not ready", "Ok");
  EXPECT_FALSE(JobRuns());

  Fed();
  // Without feeding nothing pulls at the web, so neither its tightness nor the unknown direction
  // may keep the print from starting or pause it.
  Parm("TestWithoutFeeding").SetInt(1);
  program.Give(ID_FULLDENSITY);
  EXPECT_TRUE(EndsAs(Status::completed));
  EXPECT_EQ(LastJob().pauseCount, 0);
  EXPECT_NEAR(Fed(), 0, 1);

  Parm("TestWithoutFeeding").SetInt(0);
  ASSERT_FALSE(isTight("348"));
  program.Give(ID_FULLDENSITY);
  program.AnswerBox("Unwinder not ready", "No");
  EXPECT_FALSE(JobRuns());
}

TEST_F(JobsOnVx3, TheHeadsAreCappedAlsoWhenTheRollIsFoundOutMeanwhile) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(108 * HeadRowCount);
  TurnRollRound();
  program.Give(ID_FULLDENSITY);
  // Shortly before the rolls are asked to follow, and not after: a roll that loosens the web proves its way.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") != 0; }));
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }));
  program.Do("set unwinder.dancer 348");  // the web gets tight as the only advance ends
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));
  // The direction is still known here and is 0 once the job has ended, so it was lost during the
  // parking; the heads must reach their capping all the same.
  ASSERT_NE(Plotter.unwinder.rollDirection, 0);
  EXPECT_TRUE(EndsAs(Status::completed));
  EXPECT_EQ(Plotter.unwinder.rollDirection, 0);
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST_F(JobsOnVx3, ACoverThatIsShutAgainDuringTheParkingIsTold) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(108 * HeadRowCount);
  // The second round aborts the job during the parking. Heads that stay uncapped weigh more than
  // that abort: both rounds end with `Status::error`.
  for (const bool isAborted : {false, true}) {
    SCOPED_TRACE(isAborted);
    program.Give(ID_FULLDENSITY);
    ASSERT_TRUE(program.RunUntil([&] { return PrintedSwathes == 1 && program.Value("x.speed") != 0; }));
    if (isAborted) AbortJob();
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }));
    program.RunFor(100);  // no drive moves that would tell of a halt
    program.StopFor(50, "cover");
    ASSERT_TRUE(program.AwaitBox("Cannot close capping"));
    EXPECT_FALSE(program.IsOn("capped"));
    program.Answer("Continue");
    EXPECT_TRUE(EndsAs(Status::error));
  }
}

TEST_F(JobsOnVx3, APauseGivesBackTheRollsOfAnyJob) {
  program.ShowPage("GeneralSettings");
  SendSwathes(*Order(20));
  ASSERT_TRUE(Reaches(JobStateCode::awaitingRemoteMode));
  Resume();
  ASSERT_TRUE(IsInPass(1));
  program.Give(ID_LOCAL);
  // This job comes from an order and not from the test prints; its winder too must be manual again
  // within ten seconds of the pause.
  EXPECT_TRUE(program.RunUntil([] { return !ThePlotter->winder.EnableAutoMode; }, 10'000));
  program.Give(ID_ABORTPRINT);
  program.AnswerBox("Abort", "Yes");
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

}  // namespace
