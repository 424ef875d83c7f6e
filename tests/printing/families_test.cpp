// Jobs on one model of each family, judged by what the plant does.
#include <algorithm>
#include <functional>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "heads/simulated_heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/modes.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "printing/printer.h"
#include "support/roll_keys.h"

using testing::ElementsAre;

namespace {

using States = std::vector<JobStateCode>;

// Runs its tests for the models 0, 8, 11 and 12, whose number goes to `Printer`. The helpers build
// on each other: `BringJobInto` starts a job and stops at a chosen state, `InEachOf` interrupts it
// there and checks status, record and feed, and `PrintAgain` proves that the machine still prints.
class Family : public testing::WithParamInterface<int>, public Printer {
 protected:
  Family() : Printer(GetParam()) {}
  void SetUp() override { ASSERT_TRUE(program.StartAndHome()); }

  void ExpectAtRest() {
    EXPECT_TRUE(program.IsOn("capped"));
    EXPECT_FALSE(PrintingON.Value());
    EXPECT_EQ(ThePlotter->unwinder.EnableAutoMode, 0);
    EXPECT_FALSE(program.IsOn("vacuum_plate"));
  }

  /// Starts an order of two swathes, and returns with it in that state. In `starting` it stays for as long as
  /// `disk_` is held.
  void BringJobInto(JobStateCode state) {
    using enum JobStateCode;
    // The mode has to be set before the order: in local mode a job that has its swathes stops in
    // `awaitingRemoteMode`, in remote mode it goes on to print.
    state == awaitingRemoteMode ? CTRL_EnterLocalMode() : CTRL_EnterRemoteMode();
    // Written for every state, since `InEachOf` goes through several with one set of parameters:
    // after `heating` the 55 must go back to 20, or the next job would wait for that heat as well.
    Parm("InkSupply.Color%d.TargetTemperature", 0).SetInt(state == heating ? 55 : 20);
    // Must be taken before `Order`: a job that is past its start could not be held there any more.
    if (state == starting) disk_ = LockDataFiles();
    const auto feed = Order(2);
    ASSERT_TRUE(feed);
    ASSERT_TRUE(program.time.pass_until([] { return JobSwathes != 0; }));
    if (state == starting) return;
    // Without its swathes a job stays in `receiving`; the states behind that one need them.
    if (state != receiving) SendSwathes(*feed);
    // For `printing` and `aborting` the state alone is not enough: the job must be in pass 1, so
    // that the interruption meets a movement.
    ASSERT_TRUE(state == printing || state == aborting ? IsInPass(1) : Reaches(state));
    if (state == aborting) AbortJob();
  }

  /// `interrupt` must not wait for the panel. `recover` leaves a machine that is ready.
  void InEachOf(const States& states, Status status, const std::function<void()>& interrupt,
                const std::function<void()>& recover) {
    // The rounds share one machine, so each must leave it ready for the next. A fatal failure ends
    // the loop, because the rounds after it would prove nothing.
    for (const JobStateCode state : states) {
      SCOPED_TRACE("state " + std::to_string(static_cast<int>(state)));
      const std::size_t jobs = GetPrintJobs().size();
      ASSERT_NO_FATAL_FAILURE(BringJobInto(state));
      ASSERT_EQ(JobState, state);
      // `Fed` gives the feed since its last call. This call drops what came before, so that the
      // check below sees the interrupted job alone.
      Fed();
      interrupt();
      program.time.pass(50);
      // The files are let go after the interruption has had 50 ms to arrive, so that a job held in
      // `starting` meets it there. In the other states the lock is empty and this does nothing.
      disk_ = {};
      ASSERT_TRUE(EndsAs(status));
      EXPECT_EQ(GetPrintJobs().size(), jobs + 1);
      EXPECT_NEAR(Fed(), 0, 1);
      ASSERT_NO_FATAL_FAILURE(recover());
    }
  }

  // Raises the emergency by way of `InEachOf`. The interruption waits for `emergencyHalt` while
  // time passes, as it may not wait for the panel; the recovery waits for the machine's state and
  // then releases the stop.
  void ExpectEmergencyToEndIn(const States& states) {
    InEachOf(
        states, Status::terminatedFromPrinter,
        [&] {
          program.Do("set emergency 1");
          EXPECT_TRUE(program.time.pass_until([] { return Plotter.emergencyHalt != 0; }));
        },
        [&] {
          ASSERT_TRUE(program.RunUntil([] { return MachineState == MachineStateCode::emergency; }));
          ReleaseEmergency();
        });
  }

  void ReleaseEmergency() {
    EXPECT_EQ(program.Value("x.speed"), 0);
    program.Do("set emergency 0");
    program.RunFor(2500);  // a legacy unit's error is acknowledged meanwhile
    // A drive that was halted in a move asks for a restart of machine control, but under a safety controller.
    for (int drive = 0; drive < 4 && program.Box(); ++drive) {
      // How many boxes come is not fixed: the loop answers up to four, one at a time, and leaves
      // at the first moment without one. The button's name depends on the family.
      program.Answer(ModelIs(models::vxkFamily) ? "Continue" : "Reset");
      ASSERT_TRUE(program.AwaitStart());
    }
    ASSERT_TRUE(program.Home());
  }

  // Two swathes show that the interruptions before have left nothing behind. With an advance of
  // 108 the feed must be 216.
  void PrintAgain() {
    program.Give(ID_TESTDRAW);
    Fed();
    ASSERT_TRUE(EndsAs(Status::completed));
    EXPECT_NEAR(Fed(), 2 * Advance(), 1);
    ExpectAtRest();
  }

 private:
  // Members are destroyed before the base class: if a test stops early, this lock is released
  // before `Printer` goes, and a job that waits for it can still come to its end.
  std::unique_lock<std::recursive_mutex> disk_;
};
INSTANTIATE_TEST_SUITE_P(Jobs, Family, testing::Values(0, 8, 11, 12), testing::PrintToStringParamName());

TEST_P(Family, ATestPrintRunsToItsEndAndIsRecorded) {
  Parm("TestWidth").SetInt(200);
  // Four swathes: an advance is 108 for each head row, so one row gives 432.
  Parm("TestLength").SetInt(4 * 108 * HeadRowCount);
  Parm("TestDotSize").SetInt(1);
  Parm("Color%dTestPrint", 1).SetInt(1);
  // A compensation of 15 makes the advances 5 % longer than nominal, as the factor 1.05 below
  // expects.
  CurrentMedia.feedingCompensation = 15;
  Fed();

  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(1));
  EXPECT_GE(TheSimulatedHeads().HeadAt(*HeadPortAt(0, 0)).temperature, 30);
  double travel = 0, x = program.Value("x");
  ASSERT_TRUE(program.RunUntil([&] {
    const double now = program.Value("x");
    // Adds up the way between two looks at x, whichever the direction. What is lost at a turn
    // between two looks has room in the 5 % tolerance for `carriageTravel`.
    travel += std::abs(now - std::exchange(x, now));
    return PrintedSwathes == 4;
  }));
  ASSERT_TRUE(EndsAs(Status::completed));
  ExpectAtRest();

  // `Advance` and the width are in millimetres, these values in metres. With an advance of 108 the
  // length is 0.432, the area 0.2 * 0.432 * 1.05 = 0.0907 and the ink 8 * 0.2 * 0.432 = 0.691: the
  // compensation counts for the area, not for the ink.
  const double fed = Fed(), length = 4 * Advance() / 1000, area = 0.2 * length * 1.05,
               ink = 4 * 2 * 0.2 * length;
  EXPECT_NEAR(fed, 4 * Advance() * 1.05, 1);
  const PrintJobRecord job = LastJob();
  EXPECT_EQ(job.name, "Full density");
  EXPECT_NEAR(job.printedLength, fed, 1);
  EXPECT_EQ(job.printWidth, 200);
  EXPECT_EQ(job.pauseCount, 0);
  EXPECT_EQ(job.inks[0].inkToPrint, 0);
  EXPECT_NEAR(job.inks[1].inkToPrint, ink, 1e-4);
  EXPECT_NEAR(InkUsageOf(1)->inkToPrint, ink, 1e-4);
  EXPECT_THAT(EventsOf(job), ElementsAre(eventJobStart, eventJobEnd));

  ReloadCounters();
  const MachineCounters counters = Counters.get();
  EXPECT_EQ(counters.carriageScans, 4);
  EXPECT_NEAR(counters.carriageTravel, travel, travel / 20);
  EXPECT_NEAR(counters.printedLength, fed / 1000, 0.001);
  EXPECT_NEAR(counters.printedArea, area, 1e-4);
}

TEST_P(Family, APauseLosesNoAdvanceAndMakesNoneTwice) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(3 * 108 * HeadRowCount);
  Fed();
  program.Give(ID_FULLDENSITY);

  // On the way to the print: that is made again.
  ASSERT_TRUE(Reaches(JobStateCode::printing));
  program.RunFor(500);
  program.Give(ID_PAUSE_AND_PARK);
  ASSERT_TRUE(program.AwaitCommand());
  ASSERT_TRUE(program.IsOn("capped"));
  Resume();

  // In a pass: it ends, and its advance stays owed. The operator takes the carriage away.
  ASSERT_TRUE(IsInPass(1));
  program.Give(ID_LOCAL);
  program.RunFor(1000);
  // Where the pass has ended. Homing takes the carriage away from here, and the resumed job has to
  // bring it back before the belt moves.
  const double x = program.Value("x"), z = program.Value("z");
  EXPECT_NEAR(Fed(), 0, 1);
  program.Give(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  ASSERT_TRUE(program.IsOn("capped"));
  Resume();

  // In an advance: that ends.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }));
  EXPECT_NEAR(program.Value("x"), x, 1);
  EXPECT_NEAR(program.Value("z"), z, 0.1);
  program.Give(ID_LOCAL);
  program.RunFor(1000);
  // The advance owed since pass 1 is made once, here. The checks of `Fed` add up: 0, 1 and at the
  // end 2 advances for three swathes.
  EXPECT_NEAR(Fed(), Advance(), 1);
  EXPECT_NEAR(program.Value("x"), x, 1);
  Resume();

  ASSERT_TRUE(EndsAs(Status::completed));
  ExpectAtRest();
  EXPECT_NEAR(Fed(), 2 * Advance(), 1);
  EXPECT_EQ(Counters.get().carriageScans, 3);
  EXPECT_EQ(LastJob().pauseCount, 3);
  EXPECT_GE(LastJob().pauseTime, 3);
  EXPECT_THAT(EventsOf(LastJob()),
              ElementsAre(eventJobStart, eventPause, eventPause, eventPause, eventJobEnd));
}

TEST_P(Family, NothingResumesAPrintWhoseHeadsGoHome) {
  Parm("Settings.Enable.InkDustExauster").SetInt(1);
  StartTestPrint(1);
  // The only swathe is printed and the job is no longer at work, yet it has not ended: the heads
  // are still to go home.
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1 && !CurrentJob.isAtWork; }));
  program.Tap(ID_TEST_LOCAL);
  program.Tap(ID_TEST_REMOTE);
  ASSERT_TRUE(Plotter.belt.exhauster);
  ASSERT_TRUE(EndsAs(Status::completed));
  ExpectAtRest();
  EXPECT_FALSE(Plotter.belt.exhauster);
  ASSERT_TRUE(program.RunUntil([] { return !CTRL_IsRemoteMode(); }));
  program.Give(ID_MEDIA_FEED_FWD);
  program.RunFor(3000);
  EXPECT_GT(program.Value("belt.speed"), 0);
  program.Give(ID_MEDIA_FEED_FWD);
  ASSERT_TRUE(program.AwaitCommand());
  ExpectAtRest();
}

TEST_P(Family, ATestPrintGoesOnFromWhereTheOperatorHasFedTheMedia) {
  Parm("TestWidth").SetInt(100);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  program.Tap(ID_TEST_LOCAL);
  program.Give(ID_MEDIA_FEED_FWD);
  program.RunFor(1000);
  ASSERT_GT(program.Value("belt.speed"), 0);
  // Drops what the operator has fed until now, so that the check after the tap would show a belt
  // that runs back to where the pause began.
  Fed();
  program.Tap(ID_TEST_REMOTE);
  EXPECT_GE(Fed(), 0);
  EXPECT_TRUE(IsInPass(3));
  AbortJob();
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
}

TEST_P(Family, PlayDoesNothingBehindAnOpenCover) {
  StartTestPrint(3);
  ASSERT_TRUE(IsInPass(2));
  program.Tap(ID_TEST_LOCAL);
  program.Do("set cover 1");
  program.RunFor(1000);
  program.Tap(ID_TEST_REMOTE);
  program.RunFor(2000);
  EXPECT_FALSE(CTRL_IsRemoteMode() || CurrentJob.isAtWork || program.Box());
  EXPECT_THAT(program.Text(ID_STATUS), testing::HasSubstr("open"));
  program.Do("set cover 0");
  program.RunFor(2000);
  program.Tap(ID_TEST_REMOTE);
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 3 * Advance(), 1);
}

TEST_P(Family, AnAbortEndsTheJobCapped) {
  using enum JobStateCode;
  // `aborting` is left out, because the interruption is itself an abort. Nothing has to be
  // repaired, so the check for rest is the whole recovery.
  ASSERT_NO_FATAL_FAILURE(InEachOf({starting, receiving, heating, awaitingRemoteMode, printing},
                                   Status::terminatedFromPrinter, AbortJob, [&] { ExpectAtRest(); }));
  PrintAgain();
}

TEST_P(Family, APrintEndsWhatAServiceEngineerHasLeftRunning) {
  const auto loadInk = [] { ThePlotter->ink.fillUp[0].request = 1; };
  const auto tryHeight = [] { ThePlotter->ZDurabilityRun = 1; };
  std::vector<std::function<void()>> functions = {loadInk};
  if (ModelIs(models::withRollControl)) functions.emplace_back(tryHeight);
  if (ModelIs(models::vxkFamily)) functions.emplace_back(CTRL_ToggleDualXCheck);
  double lowest = 0, highest = 0;
  program.Watch([&] {
    if (!JobIsPrinting() || program.Value("x.speed") < 500) return;
    lowest = std::min(lowest, program.Value("z"));
    highest = std::max(highest, program.Value("z"));
  });
  for (const auto& leaveRunning : functions) {
    ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
    leaveRunning();
    program.RunFor(3000);
    // Without this check a function that had not started at all would pass as one that the print
    // has ended.
    ASSERT_TRUE(CTRL_RunsLongFunction());
    // Start values that the first height between -50 and 50 replaces: a z of 3 makes both 3. They
    // are set anew for each print, or heights from the round before would count.
    lowest = 50;
    highest = -50;
    ASSERT_NO_FATAL_FAILURE(PrintAgain());
    EXPECT_LT(highest - lowest, 0.1);
    EXPECT_FALSE(CTRL_RunsLongFunction());
  }
}

class FamilyWithRolls : public Family {};
INSTANTIATE_TEST_SUITE_P(Jobs, FamilyWithRolls, testing::Values(11), testing::PrintToStringParamName());

TEST_P(FamilyWithRolls, AnAbortEndsTheMeasuringOfTheRolls) {
  // With no diameter known, the job measures the rolls first and moves the belt before its first
  // pass.
  ThePlotter->winder.diameter.SetValue(0);
  const double start = program.Value("belt");
  double way = 0;
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([&] { return JobIsPrinting() && program.Value("belt.speed") != 0; }));
  AbortJob();
  ASSERT_TRUE(program.RunUntil([&] {
    // The belt goes to and fro, so its last position would say little; the largest distance from
    // the start counts.
    way = std::max(way, std::abs(program.Value("belt") - start));
    return !JobRuns();
  }));
  EXPECT_LT(way, 15) << "it measures 50 mm to and fro";
  EXPECT_TRUE(EndsAs(Status::terminatedFromPrinter));
  ExpectAtRest();
}

TEST_P(FamilyWithRolls, AParkingWaitsForAnotherCommandUnlessTheJobGoesOnMeanwhile) {
  Parm("Motion.Belt.MoveBackButtonOffset").SetInt(200);
  StartTestPrint(3);
  for (const bool goesOn : {false, true}) {
    ASSERT_TRUE(IsInPass(1 + goesOn));
    program.Give(ID_LOCAL);
    // Does not wait for its end, so that the parking that follows finds the panel busy with
    // another command.
    ASSERT_EQ(program.OnPanel([] { return ThePanel->ExecuteAsync(ID_BELT_MOVE_BACK); }), 0);
    program.Give(ID_PAUSE_AND_PARK);
    EXPECT_EQ(ThePanel->GetPendingCommand(), ID_BELT_MOVE_BACK);
    ASSERT_TRUE(program.AwaitPanel());  // the panel has handed the parking over
    if (goesOn) Resume();
    ASSERT_TRUE(program.AwaitCommand());
    // A job that was resumed while the parking still waited must not lose its place to it: the
    // heads stay out.
    EXPECT_EQ(program.IsOn("capped"), !goesOn);
    if (!goesOn) Resume();
  }
  EXPECT_TRUE(IsInPass(3));
  EXPECT_TRUE(EndsAs(Status::completed));
}

class FamilyWithUnwinder : public Family {
 protected:
  const sim::Family family = sim::Build(GetParam()).family();
};
INSTANTIATE_TEST_SUITE_P(Jobs, FamilyWithUnwinder, testing::Values(8, 11, 12),
                         testing::PrintToStringParamName());

TEST_P(FamilyWithUnwinder, ATestPrintPullsAtARollThatIsNotReadyOnlyIfTheOperatorSaysSo) {
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(3 * 108 * HeadRowCount);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(IsInPass(2));
  program.Tap(ID_TEST_LOCAL);
  ChangeRoll(program, family);
  Fed();
  EXPECT_THAT(program.Text(ID_STATUS), testing::EndsWith("nwinder not ready"));

  program.Tap(ID_TEST_REMOTE);
  ASSERT_TRUE(program.AwaitBox("nwinder not ready"));
  program.Do("set cover 1");
  program.RunFor(2000);
  EXPECT_FALSE(program.Box()) << "a stop closes the question";
  program.Do("set cover 0");
  program.RunFor(2000);
  program.Tap(ID_TEST_REMOTE);
  program.AnswerBox("nwinder not ready", "No");
  program.RunFor(3000);
  EXPECT_NEAR(Fed(), 0, 0.1);

  ASSERT_TRUE(MakeRollsReady(program, family));
  program.Tap(ID_TEST_REMOTE);
  EXPECT_FALSE(program.Box());
  ASSERT_TRUE(EndsAs(Status::completed));
  ExpectAtRest();
}

TEST_P(FamilyWithUnwinder, TheOperatorsAnswerCountsForOneTestPrint) {
  ChangeRoll(program, family);
  program.Do("set media 0");  // it prints on a sheet
  program.Give(ID_TESTDRAW);
  program.AnswerBox("nwinder not ready", "Yes");
  ASSERT_TRUE(IsInPass(1));
  program.Tap(ID_TEST_LOCAL);
  // The answer given at the start still holds when the same print is resumed; the next print has
  // to ask again.
  program.Tap(ID_TEST_REMOTE);
  EXPECT_FALSE(program.Box());
  ASSERT_TRUE(EndsAs(Status::completed));

  program.Give(ID_TESTDRAW);
  program.AnswerBox("nwinder not ready", "No");
  EXPECT_FALSE(JobRuns());
  // Without feeding nothing pulls at the roll, so no question is expected: the print must end with
  // nobody answering.
  Parm("TestWithoutFeeding").SetInt(1);
  program.Give(ID_TESTDRAW);
  EXPECT_TRUE(EndsAs(Status::completed));
}

TEST_P(Family, AnErrorEndsTheJobWithItsCode) {
  using enum JobStateCode;
  ERR_Register(700, "Broken", errorContinueButton);
  const auto acknowledge = [&] {
    EXPECT_THAT(LastJob().error, ElementsAre(700, 1, 2));
    program.AnswerBox("Broken", "Continue");
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }));
  };
  // `aborting` is included: an error that comes during an abort decides the status, not the abort.
  ASSERT_NO_FATAL_FAILURE(InEachOf(
      {starting, receiving, heating, awaitingRemoteMode, printing, aborting}, Status::error,
      [] { TheApp->RaiseErrorArgs(700, 1, 2, ""); }, acknowledge));
  PrintAgain();
}

TEST_P(Family, AnEmergencyStopEndsTheJobWhereItStands) {
  if (ModelIs(models::vx3Family)) {
    // It has no input for that: its drives lose their power, and tell.
    ASSERT_NO_FATAL_FAILURE(BringJobInto(JobStateCode::printing));
    // Here the drives' own error ends the job, hence `Status::error` and not
    // `terminatedFromPrinter`.
    program.Do("set emergency 1");
    ASSERT_TRUE(EndsAs(Status::error));
    program.RunFor(2000);
    ASSERT_NO_FATAL_FAILURE(ReleaseEmergency());
  } else {
    ASSERT_NO_FATAL_FAILURE(ExpectEmergencyToEndIn({JobStateCode::printing}));
  }
  PrintAgain();
}

// Model 8 is missing, since it has no input for the emergency stop.
class FamilyWithEmergencyInput : public Family {};
INSTANTIATE_TEST_SUITE_P(Jobs, FamilyWithEmergencyInput, testing::Values(0, 11, 12),
                         testing::PrintToStringParamName());

TEST_P(FamilyWithEmergencyInput, AnEmergencyStopEndsAJobThatHasNotMovedYet) {
  using enum JobStateCode;
  ExpectEmergencyToEndIn({starting, receiving, heating, awaitingRemoteMode});
}

TEST_P(Family, TheEndOfTheMediaEndsOrPausesTheJob) {
  CTRL_EnterRemoteMode();
  Fed();
  SendSwathes(*Order(4));
  ASSERT_TRUE(IsInPass(2));
  program.Do("set media 0");
  // Models with roll control end the job and record the length fed until then. The others pause
  // it, and it is completed on new media.
  if (ModelIs(models::withRollControl)) {
    ASSERT_TRUE(EndsAs(Status::terminatedFromPrinter));
    EXPECT_NEAR(LastJob().printedLength, Fed(), 1);
    ExpectAtRest();
    if (ModelIs(models::vx4Family)) return;

    // A test print needs no roll: it may be made on a sheet.
    program.Give(ID_TESTDRAW);
    program.AnswerBox("Unwinder not ready", "Yes");
    EXPECT_TRUE(EndsAs(Status::completed));
    return;
  }
  ASSERT_TRUE(program.RunUntil([] { return LastJob().pauseCount == 1; }));
  program.RunFor(1000);
  EXPECT_TRUE(JobIsPrinting());
  EXPECT_EQ(program.Value("x.speed"), 0);
  program.Do("set media 1");
  program.RunFor(1000);
  Resume();
  ASSERT_TRUE(EndsAs(Status::completed));
  EXPECT_NEAR(Fed(), 4 * Advance(), 1);
}

}  // namespace
