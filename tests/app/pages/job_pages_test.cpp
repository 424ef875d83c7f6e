// The pages of jobs, media and test prints, in the whole program.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/core/app.h"
#include "heads/simulated_heads.h"
#include "machine/commands/modes.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/media_profile.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "printing/job_control.h"
#include "support/test_program.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// The cast gives a plain number, which the tests can compare with their own constants and which a
// failed expectation prints readably.
int JobStatus() {
  return static_cast<int>(CurrentJobRecord.get().status);
}

// Two prints run in one program: the first is paused, resumed and runs to its end, the second is
// aborted. Both outcomes are read from the job record after the page has gone back, so a check
// made earlier would still see the job under way.
TEST(JobPages, ATestPrintIsPausedResumedAndEndsAndAnotherIsAborted) {
  constexpr int completed = 1, abortedAtThePrinter = 3;
  constexpr std::int64_t longestPrint = 600'000;
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());
  program.LogIn(levelAdministrator);
  program.ShowPage("AdvancedTests");
  program.TakePicture("advanced_tests");
  program.Enter(ID_TESTWIDTH, "300");
  program.Enter(ID_TESTLENGTH, "432");
  // The belt has moved before this, so the length of the print is measured from here: 432 is
  // expected as the difference, not as a position.
  const double belt = program.Value("belt");

  program.Tap(ID_FULLDENSITY);
  ASSERT_EQ(program.Page(), "TestPrintPage");
  // One counted swathe proves that the pause below falls into a running print and not into its
  // preparation.
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }, longestPrint));
  program.Tap(ID_TEST_LOCAL);
  // The carriage and the belt get time to come to rest before the belt is read; the second
  // reading, another 3000 later, then shows that the pause holds.
  program.RunFor(3000);
  const double pausedAt = program.Value("belt");
  program.RunFor(3000);
  program.TakePicture("test_print");
  EXPECT_NEAR(program.Value("belt"), pausedAt, 0.1);
  EXPECT_EQ(program.Value("x.speed"), 0);
  EXPECT_EQ(program.State(ID_TEST_LOCAL), 1);
  EXPECT_EQ(program.State(ID_TEST_REMOTE), 0);
  EXPECT_EQ(program.Text(ID_JOBNAME), "Full density");
  // The print counts as four swathes of 25 % each, so a pause after the first reads "Printing: 25
  // %" and one after the second "Printing: 50 %". The count is taken from the program because a
  // further swathe may finish before the pause takes hold.
  EXPECT_EQ(program.Text(ID_STATUS), "Printing: " + std::to_string(25 * PrintedSwathes) + " %");

  program.Tap(ID_TEST_REMOTE);
  // The page goes back by itself when the print has ended, which makes it the sign that the job
  // record can be read.
  ASSERT_TRUE(program.AwaitPage("AdvancedTests", longestPrint));
  EXPECT_EQ(JobStatus(), completed);
  EXPECT_NEAR(program.Value("belt") - belt, 432, 1);
  EXPECT_TRUE(program.IsOn("capped"));
  EXPECT_FALSE(CTRL_IsRemoteMode());

  program.ShowPage("MediaAndAlignments");
  program.Tap(ID_BIDIR_ALIGNMENT_TEST);
  // Waiting for the carriage to move makes sure that the abort meets a print in progress.
  ASSERT_TRUE(
      program.RunUntil([&] { return JobIsPrinting() && program.Value("x.speed") > 0; }, longestPrint));
  program.Tap(ID_ABORTPRINT);
  // An aborted print returns to the page it was started from, here another one than for the first
  // print.
  ASSERT_TRUE(program.AwaitPage("MediaAndAlignments", longestPrint));
  EXPECT_EQ(JobStatus(), abortedAtThePrinter);
  EXPECT_FALSE(JobRuns());
  EXPECT_TRUE(program.IsOn("capped"));

  program.LogIn(levelTWAdministrator);
  program.ShowPage("MediaAndAlignments");
  // The prints have moved the belt, so the way of the sheet is measured from this position too.
  const double sheetAt = program.Value("belt");
  program.Tap(ID_FEEDING_SHEET_FWD);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(program.Value("belt") - sheetAt, YLength(580'000), 1);
}

TEST(JobPages, RemoteModeEndsAtAWarningThatBlocks) {
  TestProgram program(0, "-simulator -no_ctrl");
  ASSERT_TRUE(program.StartAndHome());
  // The gap of 2 and the carriage offset of 0.5 add up in what is shown: the parameter formats as
  // "2.50" and the page tells a head gap of 2.5.
  Parm("HeadGap").SetDouble(2, true);
  Parm("Motion.CarriageHeight.OffsetMM").SetDouble(0.5, true);
  EXPECT_EQ(Parm("HeadGap").FormatNumber(2), "2.50");
  Parm("Status.CurrentMediaCode").SetText("AB12");
  // With the vacuum trap as the blocking warning, the steps at the end can show that ignoring it,
  // in either of two ways, keeps remote mode alive.
  BlockingWarnings = warningVacuumTrap;
  program.Give(ID_REMOTE);
  ASSERT_EQ(program.Page(), "RemoteModePage");
  program.TakePicture("remote_mode");
  EXPECT_EQ(program.Text(ID_STATUS), "Ready");
  EXPECT_EQ(program.Text(ID_MEDIAINFO), "Media: Default - Head gap: 2.5 - Media code: AB12");
  EXPECT_TRUE(PowerOffAllowed);

  // As job control tells of a job that is cleaning the heads.
  const auto reads = [&](const char* status) {
    return program.RunUntil([&] { return program.Text(ID_STATUS) == status; }, 2000);
  };
  // Two of eight swathes make the 25 % expected below.
  JobSwathes = 8;
  PrintedSwathes = 2;
  JobState = JobStateCode::printing;
  EXPECT_TRUE(reads("Printing: 25 %"));
  // Read after the text has changed, when the page is known to have seen the printing state.
  EXPECT_FALSE(PowerOffAllowed);
  ThePlotter->ink.cleaningRunning = 1;
  // The text blinks while the heads are cleaned. Waiting for it, for an empty text and for it
  // again proves the alternation, which one reading could miss.
  for (const char* phase : {"Cleaning...", "", "Cleaning..."}) EXPECT_TRUE(reads(phase));
  ThePlotter->ink.cleaningRunning = 0;
  JobState = JobStateCode::idle;
  EXPECT_TRUE(reads("Ready"));

  // The parameter is overwritten with 0 after the entry, and loading the profile must bring the 7
  // back. So the entry has reached the stored profile and not just the parameter.
  program.Enter(ID_ANTIFOAM_DURATION, "7");
  Parm("AntiFoamDuration").SetInt(0);
  ASSERT_EQ(MEDIA_LoadProfile(defaultMediaName), 0);
  EXPECT_EQ(CurrentMedia.antiFoamDuration, 7);
  program.Tap(ID_ANTIFOAM);
  program.RunFor(600);
  EXPECT_FALSE(program.IsEnabled(ID_ANTIFOAM));

  IgnoredWarnings = warningVacuumTrap;
  SetMachineWarning(warningVacuumTrap, true);
  program.RunFor(1000);
  // No time runs between clearing the mask and setting the parameter. The warning is still on, and
  // a moment in which neither ignores it could end remote mode too early.
  IgnoredWarnings = 0;
  Parm("Devices.Debug.IgnoreWarnings").SetInt(1);
  program.RunFor(1000);
  EXPECT_TRUE(CTRL_IsRemoteMode());
  Parm("Devices.Debug.IgnoreWarnings").SetInt(0);
  // The log line checked below names the ink, which tells this cause from the vacuum trap warning
  // that is still set.
  SetMachineWarning(warningInkEmpty, true);
  program.RunFor(1000);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_FALSE(program.Logged("EnterLocalMode due to InkEnd").empty());
}

TEST(JobPages, EachMediaProfileKeepsItsEditsAndLegacyHeadsFollowItsGap) {
  TestProgram program(0);
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_ENTER_MENU_MEDIA);
  EXPECT_FALSE(program.IsEnabled(ID_DELMEDIA));
  program.Enter(ID_HEAD_HEIGHT, "3");
  ASSERT_TRUE(program.AwaitCommand());
  // The height at a gap of 3 is the reference: a gap of 5 must lie 2 above it, and choosing the
  // first media again must return to it.
  const double low = program.Value("z");

  program.Enter(ID_ADDMEDIA, "Silk");
  // The added media is selected at once and can be deleted, which the default one could not.
  EXPECT_TRUE(program.IsEnabled(ID_DELMEDIA));
  program.Enter(ID_HEAD_HEIGHT, "5");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(program.Value("z"), low + 2, 0.1);
  // This width is not saved by a button. It has to survive the change to another media, which the
  // load of "Silk" below proves.
  program.Enter(ID_MEDIA_WIDTH, "1234");
  program.Choose(ID_MEDIANAME, "Default");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(program.Value("z"), low, 0.1);
  EXPECT_NE(CurrentMedia.width, 1234);

  program.Enter(ID_MEDIA_WIDTH, "900");
  program.Tap(ID_SAVEMEDIA);
  // Both profiles are loaded in turn after the edits, so a width that had gone into the wrong one
  // would show.
  ASSERT_EQ(MEDIA_LoadProfile("Silk"), 0);
  EXPECT_EQ(CurrentMedia.width, 1234);
  ASSERT_EQ(MEDIA_LoadProfile(defaultMediaName), 0);
  EXPECT_EQ(CurrentMedia.width, 900);

  Parm("Settings.test_level").SetInt(1);
  program.ShowPage("MediaAndAlignments");
  program.Choose(ID_FULLDENSITY_PRINTMODE, "600x600 40 kHz");
  program.TakePicture("media_service");
  // At the chosen 40 kHz mode just the last of the three speed classes, index 2, can be aligned.
  for (int speedClass = 0; speedClass < 3; ++speedClass) {
    EXPECT_EQ(program.IsEnabled(ID_BIDIR1[speedClass]), speedClass == 2);
  }
}

TEST(JobPages, TheWasherOptionsShowAndSetTheirSettings) {
  TestProgram program(12, "-simulator -no_ctrl");
  // The options are preset before the start, so the program comes up with them and the list can
  // show the stored 80 % before another value is chosen.
  program.Preset("Options.WasherMovingBlade=1");
  program.Preset("Options.BeltAirBlade=1");
  program.Preset("Settings.Washer.WaterFlow=80");
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_REMOTE);
  program.Tap(ID_WASHER_OPTIONS);
  program.TakePicture("washer_options");
  EXPECT_EQ(program.Text(ID_WASHER_WATER_FLOW_LIST), "80 %");
  program.Choose(ID_WASHER_WATER_FLOW_LIST, "30 %");
  program.Choose(ID_WASHER_BRUSH_SPEED_LIST, "100 %");
  program.Choose(ID_WASHER_BLADE_CLEANING_LIST, "Every 150 meters");
  program.Tap(ID_WASHER_BLADE_CLEAN_NOW);
  program.Tap(ID_BELT_AIR_BLADE);
  // The options are closed before the results are read. The number in each chosen text must arrive
  // in its word: "30 %" as 30, "Every 150 meters" as 150.
  program.Dismiss();
  EXPECT_TRUE(Parm("Status.BeltAirBlade").IsOn());
  EXPECT_EQ(Plotter.washer.waterFlow, 30);
  EXPECT_EQ(Plotter.washer.brushSpeed, 100);
  EXPECT_EQ(Plotter.washer.bladeCleaningFrequency, 150);
  EXPECT_TRUE(BladeCleaningRequest);
}

TEST(JobPages, RemoteModeTellsTheUnwindersForceAndMakesRoomForTheDryersPanel) {
  TestProgram program(12);
  ASSERT_TRUE(program.StartAndHome());
  Parm("Settings.Unwinder.TargetTorque").SetInt(20);
  Parm("Options.EnableDryer").SetInt(dryerProgram);
  program.Give(ID_REMOTE);
  // A question may come before the page does. Left unanswered, it would keep the wait below from
  // ending.
  if (program.Box()) program.Answer("Yes");
  ASSERT_TRUE(program.AwaitPage("RemoteModePage"));
  // The force is left out while the unwinder feeds. Once that key is off, it is added to the end
  // of the same text, with the target of 20 set above.
  EXPECT_THAT(program.Text(ID_MEDIAINFO), Not(HasSubstr("UForce")));
  program.Do("set key.unwinder_feeds 0");
  program.RunFor(1500);
  EXPECT_THAT(program.Text(ID_MEDIAINFO), EndsWith(" UForce:20 % (20.0)"));
  program.TakePicture("remote_mode_force");

  program.Tap(ID_CALORX_SHOW_PANEL);
  program.RunFor(600);
  program.TakePicture("remote_mode_dryer");
  EXPECT_EQ(program.Text(ID_STATUS), "Ready");
  // The dryer's panel takes the place of the media text, while the status stays readable; closing
  // the panel brings the text back.
  EXPECT_FALSE(program.IsShown(ID_MEDIAINFO));
  program.Tap(ID_CLOSE_REMOTE_PANEL);
  EXPECT_TRUE(program.IsShown(ID_MEDIAINFO));
}

TEST(JobPages, TheCheckOfTwoEncodersEndsByItsButtonByAnyTouchOrWithTheProgramAndCoversLockTheTests) {
  TestProgram program(13);
  ASSERT_TRUE(program.StartAndHome());
  program.LogIn(levelAdministrator);
  program.ShowPage("AdvancedTests");
  EXPECT_FALSE(program.IsShown(ID_TEST_BITMAP));
  // A lit button alone would not prove that the check runs, so the carriage must also have passed
  // 55. Each way of ending the check starts from this same point.
  const auto startCheck = [&] {
    program.Tap(ID_X_DUAL_ENC_CHECK);
    return program.RunUntil(
        [&] { return program.State(ID_X_DUAL_ENC_CHECK) == 1 && program.Value("x") > 55; });
  };
  ASSERT_TRUE(startCheck());
  program.Tap(ID_X_DUAL_ENC_CHECK);
  // Both conditions are needed, since the heads could be reported as capped while the carriage is
  // still moving.
  const auto isCapped = [&] { return program.IsOn("capped") && program.Value("x.speed") == 0; };
  ASSERT_TRUE(program.RunUntil(isCapped));
  EXPECT_FALSE(JobRuns());
  program.RunFor(2000);

  ASSERT_TRUE(startCheck());
  const double x = program.Value("x");
  // An arrow ends the check and jogs from where the carriage is, so x must have grown by more than
  // 20. The long wait after it would reveal a check that still goes on and brings the heads back.
  program.Hold(ID_LEFT, 1000);
  EXPECT_GT(program.Value("x"), x + 20);
  program.RunFor(600);
  EXPECT_EQ(program.State(ID_X_DUAL_ENC_CHECK), 0);
  program.RunFor(10'000);
  EXPECT_GT(program.Value("x"), x + 20) << "it has run back by itself";
  ASSERT_TRUE(startCheck());
  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(program.IsOn("capped"));

  program.Do("set cover 1");
  program.RunFor(1000);
  // These tests are locked by an open cover, whereas the feed compensation test below stays
  // available.
  for (const int test : {ID_FULLDENSITY, ID_TESTDRAW, ID_PLANAR_TEST, ID_X_DUAL_ENC_CHECK}) {
    EXPECT_FALSE(program.IsEnabled(test)) << test;
  }
  EXPECT_TRUE(program.IsEnabled(ID_FEEDING_COMP_TEST));

  program.Do("set cover 0");
  program.RunFor(1000);
  // The program is ended in the middle of a check and must still leave with exit code 0.
  ASSERT_TRUE(startCheck());
  EXPECT_EQ(program.End(), 0);
}

TEST(JobPages, TheHeadsDiagnosticsTellFaultsAndSwitchTheHeads) {
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());
  program.ShowPage("HeadsDiagnostics");
  // Only the start of a line is compared, because values follow it, and the wait is long enough
  // for texts that take turns.
  const auto reads = [&](int line, const char* start) {
    return program.RunUntil([&] { return program.Text(ID_LIST1[line]).starts_with(start); }, 30'000);
  };
  EXPECT_TRUE(reads(0, " Ready|"));
  EXPECT_EQ(program.Text(ID_LED1[2]), "3.1 [1/2] ");
  EXPECT_FALSE(program.IsShown(ID_SCROLL));
  // The page raises this value at the controller while it is shown; the last expectation finds it
  // at 0 after another page has been opened.
  EXPECT_EQ(TheSimulatedHeads().ControllerAt(0).diagnosticValue, 1000);

  // The test sends for as long as it is let.
  program.Tap(ID_HEADS_SPEED_TEST);
  program.RunFor(1500);
  program.TakePicture("heads_speed_test");
  EXPECT_THAT(program.Text(ID_LIST1[0]), HasSubstr(" MB/s| 0"));
  EXPECT_FALSE(program.IsShown(ID_BOARDSPOWER));
  program.Tap(ID_HEADS_SPEED_TEST);
  // The power button is hidden during the speed test, so its return tells that the test has ended.
  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_BOARDSPOWER); }, 5000));
  EXPECT_FALSE(JobRuns());

  Parm("HeadsLayout.Color%dRow%d.Port", 3, 0).SetInt(19);
  Parm("HeadsLayout.Color%dRow%d.Port", 4, 0).SetInt(95);
  // Three bits are set over the two fault words, and three texts are expected. Bit 20 has no name
  // of its own and is shown by its number.
  TheSimulatedHeads().SetFaults(*HeadPortAt(1, 0), 1U << 14 | 1U << 20, 1U << 5);
  ASSERT_TRUE(program.RunUntil([&] { return !program.Text(ID_LIST1[1]).starts_with(" Ready|"); }));
  EXPECT_THAT(program.Text(ID_LIST1[1]), StartsWith(" Head overtemperature|"));
  // The faults take turns in one line. Starting from the overtemperature, the loop waits for the
  // two others and then for the first again, which proves a full round.
  for (const char* fault : {" Error bit 20|", " Temperature sensor failure|", " Head overtemperature|"}) {
    EXPECT_TRUE(reads(1, fault)) << fault;
  }
  for (const int line : {3, 4}) EXPECT_EQ(program.Text(ID_LIST1[line]), " Not configured|| ");
  program.TakePicture("heads_diagnostics");
  TheSimulatedHeads().SetFaults(*HeadPortAt(1, 0), 0);

  program.Tap(ID_HEADSPOWER);
  EXPECT_FALSE(TheSimulatedHeads().ControllerAt(0).headsPower);
  // A tap is enough to switch the power off, but switching it on takes a held button. The same
  // holds for the power of the boards below, which takes that of the heads with it.
  program.Hold(ID_HEADSPOWER);
  EXPECT_TRUE(TheSimulatedHeads().ControllerAt(0).headsPower);
  program.Tap(ID_BOARDSPOWER);
  EXPECT_TRUE(reads(0, " Power off|"));
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("heads_power"); }, 2000));
  program.Hold(ID_BOARDSPOWER);
  EXPECT_TRUE(reads(0, " Ready|"));
  EXPECT_TRUE(program.IsOn("heads_power"));

  program.ShowPage("AdvancedTests");
  EXPECT_EQ(TheSimulatedHeads().ControllerAt(0).diagnosticValue, 0);
}

}  // namespace
