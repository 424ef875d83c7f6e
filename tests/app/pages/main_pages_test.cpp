// The start-up page and the main page, at a machine.
#include <gmock/gmock.h>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/commands.h"
#include "machine/commands/startup.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/media_profile.h"
#include "model/records/counters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "support/test_program.h"

using testing::HasSubstr;
using testing::SizeIs;

namespace {

// The text at the moment the wait ended is added to the result, so a failure tells what was shown
// instead of only that the wait ran out.
testing::AssertionResult AwaitText(TestProgram& program, int id, std::string_view text) {
  return program.RunUntil([&] { return program.Text(id) == text; }, 10'000)
         << "it reads \"" << program.Text(id) << '"';
}

// The parameter is the model number, and the name generator uses it as the suffix of each test's
// name, so a failure names its model.
class StartUp : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, StartUp, testing::Values(3, 11, 12), testing::PrintToStringParamName());

TEST_P(StartUp, TellsWhatHindersAndHomesAtOnePress) {
  TestProgram program(GetParam());
  const std::string model = std::to_string(GetParam());
  ASSERT_TRUE(program.Start());
  program.TakePicture("start_" + model);

  program.Do("set emergency 1");
  ASSERT_TRUE(AwaitText(program, ID_INIT_STATUS, "Emergency button engaged!"));
  program.RunFor(600);
  program.TakePicture("emergency_" + model);
  EXPECT_EQ(program.IconOf(ID_EMERGENCY), "Emergency");
  EXPECT_FALSE(program.IsShown(ID_INITIALIZE));
  // The button is hidden, so its command is handed to the page directly. The machine must stay in
  // emergency even if such a command still arrives.
  program.OnPanel([] { ThePanel->GetCurrentPage()->OnCommand({.id = ID_INITIALIZE}); });
  EXPECT_EQ(MachineState, MachineStateCode::emergency);

  program.Do("set emergency 0");
  // The button has to come back before it can be tapped; from there one press must lead through
  // homing to the main page.
  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_INITIALIZE); }));
  program.Tap(ID_INITIALIZE);
  EXPECT_FALSE(program.IsShown(ID_INITIALIZE));
  ASSERT_TRUE(program.AwaitPage("LocalModePage", 300'000));
  EXPECT_TRUE(program.IsOn("capped"));
  // The emergency and the homing must not be counted as further power cycles.
  EXPECT_EQ(Counters.get().powerCycles, 1);
  program.RunFor(2000);
  program.TakePicture("main_" + model);
}

TEST(SafetyController, ANewVersionRestartsTheMachineAndAnOpenCoverIsNamed) {
  TestProgram program(12);
  // The stored version 1 differs from the 2 that the simulated controller reports. That difference
  // causes the restart, after which 2 is stored.
  program.Preset("Options.SafetyPLCvers=1");
  program.Launch();
  // The restart is awaited first, as waiting for the start alone could be satisfied by the run
  // before it.
  ASSERT_TRUE(program.RunUntil(CTRL_IsRestarting, 600'000));
  ASSERT_TRUE(program.AwaitStart());
  // One entry means that the second run found the versions equal; a restart that repeated itself
  // would log more.
  EXPECT_THAT(program.Logged("SafePLC version changed. Old=1 New=2"), SizeIs(1));
  EXPECT_EQ(Parm("Options.SafetyPLCvers").GetInt(), 2);

  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_INITIALIZE); }));
  program.Do("set cover 1");
  ASSERT_TRUE(AwaitText(program, ID_INIT_STATUS, "Covers open!"));
  EXPECT_NE(program.Text(ID_TEXT1), "");
  EXPECT_FALSE(program.IsShown(ID_INITIALIZE));
  program.TakePicture("cover");
}

TEST(SafetyController, AnUnknownVersionKeepsTheMachineFromHoming) {
  TestProgram program(12);
  program.Do("set safety_outdated 1");
  program.Launch();
  // Launch is used instead of Start because this box appears on the way up and has to be answered
  // before the start can finish.
  ASSERT_TRUE(program.AwaitBox("#206", 600'000));
  program.Answer("Continue");
  ASSERT_TRUE(program.AwaitStart());
  program.RunFor(2000);
  EXPECT_FALSE(program.IsShown(ID_INITIALIZE));
  EXPECT_EQ(Parm("Options.SafetyPLCvers").GetInt(), 2);
}

TEST(Simulator, LoadsWhatItKnowsOfABackupButKeepsItsModel) {
  TestProgram program(11, "-simulator -no_ctrl");
  ASSERT_TRUE(program.Start());
  // The backup is taken with model 0 and a speed limit of 40. Afterwards both are set to other
  // values, so the end can tell what was restored: the limit returns to 40 while the model stays
  // 11.
  Parm("Settings.Simulator.Model").SetInt(0);
  Parm("Settings.Carriage.SpeedLimit").SetInt(40);
  std::string newer = TheApp->BackupParameters(false).bytes;
  // Both names are 11 characters long, so the backup keeps its size and only the name of one entry
  // becomes unknown.
  newer.replace(newer.find("Options.par"), 11, "Unknown.par");
  program.folder.write("newer.vxbk", newer);
  program.folder.write("bad.vxbk", "no backup");
  Parm("Settings.Simulator.Model").SetInt(11);
  Parm("Settings.Carriage.SpeedLimit").SetInt(100);

  // The unreadable file comes first: it is refused and the program goes on, so the second restore
  // can be tried in the same run.
  program.Tap(ID_PARAMETERS_RESTORE);
  program.Answer("bad.vxbk");
  program.AnswerBox("Restore failed!", "Ok");
  program.Tap(ID_PARAMETERS_RESTORE);
  program.Answer("newer.vxbk");
  program.AnswerBox("Left out: Unknown.par", "Ok");
  // A restore that succeeds ends the program, so the stored files are read after it has gone.
  program.AwaitEnd();
  EXPECT_THAT(program.folder.read("Settings.par"), HasSubstr("SpeedLimit=40"));
  EXPECT_THAT(program.folder.read("Settings.par"), HasSubstr("Simulator.Model=11"));
}

TEST(OperatorsPage, AWarningLocksPlayUntilItIsIgnoredAndPowerOffAsks) {
  TestProgram program(0, "-simulator -no_ctrl");
  program.Preset("Devices.Enable.PowerControl=1");
  ASSERT_TRUE(program.StartAndHome());
  MachineWarnings = warningWinderNotReady;
  ASSERT_TRUE(AwaitText(program, ID_STATUS, "Winder not ready"));
  EXPECT_FALSE(program.IsEnabled(ID_REMOTE));
  // The first round answers "Yes" and unlocks play; the second asks again, answers "No" and must
  // lock it again.
  for (const bool ignore : {true, false}) {
    program.Tap(ID_STATUS);
    program.Answer(ignore ? "Yes" : "No");
    program.RunFor(600);
    EXPECT_EQ(program.IsEnabled(ID_REMOTE), ignore);
    if (ignore) program.TakePicture("ignored");
  }

  // "No" comes first, because after a "Yes" the request would be set already and a refused
  // question could not be told apart.
  for (const bool sure : {false, true}) {
    program.Tap(ID_POWEROFF);
    program.Answer(sure ? "Yes" : "No");
    EXPECT_EQ(PowerOffRequest, sure);
  }
}

TEST(OperatorsPage, TheKeypadTriesAHeadGapThatOnlyEnterKeeps) {
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());
  // The bytes of the profile are kept to show later whether something was saved, whatever value it
  // was.
  const std::string stored = program.folder.read("Media/Default");
  program.Tap(ID_HEAD_HEIGHT);
  // The keypad has its own arrow, with which the heads leave the capping, so that a gap can be
  // tried over the belt.
  program.Hold(ID_LEFT_HG, 500);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }, 2000));
  EXPECT_FALSE(program.IsOn("capped"));

  // Tries one digit as the gap and returns the height the heads take. The old entry is cleared
  // first, or the digit would be added to it. Keys are numbered from the character code: '5' is
  // 53, so its key is 10009 + 53 = 10062.
  const auto tryGap = [&](char digit) {
    constexpr int clearKey = 10005, characterKeys = 10009;
    program.Tap(clearKey);
    program.Tap(characterKeys + digit);
    program.RunFor(600);
    program.Tap(ID_HEAD_HEIGHT_CHECK);
    return program.Value("z");
  };
  const double low = tryGap('5');
  // From a gap of 5 to one of 8 the heads must rise by 3.
  EXPECT_NEAR(tryGap('8'), low + 3, 0.05);
  program.TakePicture("head_gap");
  program.Dismiss();
  // Leaving the keypad drops the tried gaps: the media still has 1 and its file is unchanged,
  // although the heads have moved.
  EXPECT_EQ(CurrentMedia.headGap, 1);
  EXPECT_EQ(program.folder.read("Media/Default"), stored);

  program.Tap(ID_HEAD_HEIGHT);
  program.Type("99");
  program.RunFor(600);
  // A gap out of range cannot even be tried.
  EXPECT_FALSE(program.IsEnabled(ID_HEAD_HEIGHT_CHECK));
  program.Dismiss();
  program.Tap(ID_HEAD_HEIGHT);
  program.Type("2.5");
  EXPECT_NE(program.folder.read("Media/Default"), stored);
  // Entering 2.5 saves the profile but does not move the heads, which still stand at the gap of 8
  // that was tried last.
  EXPECT_NEAR(program.Value("z"), low + 3, 0.05);
}

TEST(OperatorsPage, AMediaThatIsChosenInAnEmergencyKeepsItsValues) {
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());
  // A second media with a gap of 4 is made from the current values, and loading the default one
  // brings back its own gap.
  Parm("HeadGap").SetDouble(4, true);
  MEDIA_SaveProfile("Wool");
  MEDIA_LoadProfile("Default");

  Parm("MediaTension").SetInt(35);  // not saved yet
  program.Tap(ID_MEDIANAME);
  program.Do("set emergency 1");
  // The page under the open list changes before the list is answered, so the choice has to work
  // without the page that asked for it.
  ASSERT_TRUE(program.RunUntil([&] { return program.Page() == "StartupPage"; }, 5000));
  program.Answer("Wool");
  EXPECT_EQ(CurrentMedia.headGap, 4) << "although the page of the list is gone";
  ASSERT_EQ(MEDIA_LoadProfile("Default"), 0);
  // The unsaved tension must have been stored with the default media when the other one was
  // chosen.
  EXPECT_EQ(CurrentMedia.tension, 35);
}

TEST(OperatorsPage, AMediaThatABrowserChoosesCountsAtOnceButNotInAJob) {
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());
  Parm("HeadGap").SetDouble(4, true);
  MEDIA_SaveProfile("Wool");
  MEDIA_LoadProfile("Default");
  const auto choose = [&](const std::string& name) {
    return program.Get("/set_parm?Status.CurrentMediaName=" + name).status;
  };
  // These are the HTTP status codes of an accepted and a refused change.
  constexpr int done = 200, refused = 422;
  EXPECT_EQ(choose("Wool"), done);
  // No time has run since the request, so the media counts at once. The text on the page follows
  // after the wait below.
  EXPECT_EQ(CurrentMedia.headGap, 4);
  program.RunFor(600);
  EXPECT_EQ(program.Text(ID_HEAD_HEIGHT), "4.00");

  EXPECT_EQ(choose("Gone"), refused);
  // An open keypad edits the gap of the current media, so a change from outside is refused until
  // it is closed.
  program.Tap(ID_HEAD_HEIGHT);
  EXPECT_EQ(choose("Default"), refused) << "the operator is typing the gap of this media";
  program.Dismiss();
  // A job that still waits for remote mode counts as a job as well.
  JobState = JobStateCode::awaitingRemoteMode;
  EXPECT_EQ(choose("Default"), refused);
  JobState = JobStateCode::idle;
  // The same request succeeds once the job is gone, which shows that the state caused the refusal
  // and not the name.
  EXPECT_EQ(choose("Default"), done);
  EXPECT_EQ(CurrentMedia.headGap, 1);
}

TEST(OperatorsPage, TheOldestHeadsFollowTheGapOfFieldAndProfile) {
  TestProgram program(0);
  ASSERT_TRUE(program.StartAndHome());
  program.Hold(ID_LEFT, 500);
  Parm("HeadGap").SetDouble(4, true);
  MEDIA_SaveProfile("Wool");
  MEDIA_LoadProfile("Default");

  program.Tap(ID_HEAD_HEIGHT);
  // On this model a typed gap moves the heads at once, without the button that tries it. Going
  // from 6 to the 4 of "Wool" must then lower them by 2.
  program.Type("6");
  ASSERT_TRUE(program.AwaitCommand());
  const double height = program.Value("z");
  program.Tap(ID_MEDIANAME);
  program.Answer("Wool");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_EQ(program.Text(ID_HEAD_HEIGHT), "4.00");
  EXPECT_NEAR(program.Value("z"), height - 2, 0.05);
}

TEST(OperatorsPage, TheOldestHeadsPrintWhereTheyAreUnlessABrowserHasChosenAnotherMedia) {
  TestProgram program(0);
  ASSERT_TRUE(program.StartAndHome());
  Parm("HeadGap").SetDouble(4, true);
  MEDIA_SaveProfile("Wool");
  MEDIA_LoadProfile("Default");
  const double height = program.Value("z");
  // Starts a test print, reads the height while the carriage is printing and aborts. It waits
  // until the job is gone, so the next call starts from an idle machine and one call cannot affect
  // the height of another.
  const auto heightOfPrint = [&] {
    constexpr int longestPrint = 300'000;
    program.Give(ID_FULLDENSITY);
    EXPECT_TRUE(
        program.RunUntil([&] { return JobIsPrinting() && program.Value("x.speed") > 0; }, longestPrint));
    const double z = program.Value("z");
    program.Tap(ID_ABORTPRINT);
    EXPECT_TRUE(program.RunUntil([] { return !JobRuns(); }, longestPrint));
    return z;
  };

  ASSERT_TRUE(CTRL_Execute(CMD_Z_POSITION | commandWait, AboveBelt(2)));  // by hand, for one print
  // The heads stood for a gap of 1, so 2 above the belt is 1 higher. The print must take this
  // height and not go back to that of the profile.
  EXPECT_NEAR(heightOfPrint(), height + 1, 0.05);
  const auto chooseWool = [&] {
    EXPECT_EQ(program.Get("/set_parm?Status.CurrentMediaName=Wool").status, 200);
  };
  chooseWool();
  // "Wool" has a gap of 4, which is 3 above the first height. This time the print must move the
  // heads, since the browser's choice replaced the height set by hand.
  EXPECT_NEAR(heightOfPrint(), height + 3, 0.05);

  // A cover stops the heads on their way down to thinner media.
  ASSERT_TRUE(program.AwaitPage("LocalModePage"));
  program.Choose(ID_MEDIANAME, "Default");
  // On the way down from 3 above to the first height, passing 2 shows that the heads have started,
  // so the cover stops them in between.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("z") < height + 2; }, 20'000));
  program.Do("set cover 1");
  ASSERT_TRUE(program.AwaitBox("Cover opened"));
  program.Dismiss();
  // The warning must be seen to come and to go again; asking just for its absence could succeed
  // before the cover was noticed.
  ASSERT_TRUE(program.RunUntil([] { return HasMachineWarning(warningCarriageCover); }));
  program.Do("set cover 0");
  ASSERT_TRUE(program.RunUntil([] { return !HasMachineWarning(warningCarriageCover); }));
  ASSERT_TRUE(program.AwaitCommand());
  chooseWool();
  // The heads were left at a height that belongs to neither media. The print must still bring them
  // to that of the chosen one.
  EXPECT_NEAR(heightOfPrint(), height + 3, 0.05);
}

TEST(OperatorsPage, AUvMachineShowsItsInksTemperaturesAndSavesTheLampsPower) {
  TestProgram program(11, "-simulator -no_ctrl -uv");
  program.Preset("Settings.Carriage.SpeedLimit=80");
  program.Preset("Options.EnableDryer=6");
  ASSERT_TRUE(program.StartAndHome());
  ThePlotter->ink.heaterTemperature[1].SetValue(42);
  ThePlotter->dryerProgram.Temp[0].Set(1200);
  EXPECT_TRUE(AwaitText(program, ID_INK1[1], "42.0°"));
  EXPECT_EQ(program.Text(ID_SPEED_LIMIT_MSG), "80%");
  program.TakePicture("uv");

  program.Tap(ID_UV_LAMPS_POWER);
  program.Type("65");
  // The lamp's power is one byte of the saved profile, so typing "65" must leave the value 65 at
  // this place, not the characters.
  constexpr int lampPowerOffset = 41;
  EXPECT_EQ(program.folder.read("Media/Default").at(lampPowerOffset), 65);

  const auto showDryerPanel = [&] {
    program.OnPanel([] { ThePanel->Widget(ID_CALORX_SHOW_PANEL).Activate(false); });
    EXPECT_TRUE(program.IsShown(ID_CLOSE_REMOTE_PANEL));
  };
  showDryerPanel();
  program.TakePicture("dryer_panel");
  program.Tap(ID_CLOSE_REMOTE_PANEL);
  EXPECT_FALSE(program.IsShown(ID_CLOSE_REMOTE_PANEL));

  // No job runs here; the state is set by hand so that the abort button asks its question. It is
  // set back at the end.
  JobState = JobStateCode::printing;
  program.RunFor(600);
  showDryerPanel();
  program.Tap(ID_ABORTPRINT);
  program.Answer("No");
  // Even a "No" leaves the dryer's panel closed, because opening the question was enough.
  EXPECT_FALSE(program.IsShown(ID_CLOSE_REMOTE_PANEL)) << "the question has closed it";
  JobState = JobStateCode::idle;
}

class BeltBack : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, BeltBack, testing::Values(3, 8, 11, 12), testing::PrintToStringParamName());

TEST_P(BeltBack, StopsTheFeedAndGoesBackItsDistance) {
  TestProgram program(GetParam());
  program.Preset("Motion.Belt.MoveBackButtonOffset=50");
  program.Preset("Settings.ShowMediaCounter=<Date/Time>");
  ASSERT_TRUE(program.StartAndHome());
  const double start = program.Value("belt");
  program.Tap(ID_MEDIA_FEED_FWD);
  program.RunFor(8000);
  program.TakePicture("feeding_" + std::to_string(GetParam()));
  // The first press meets a running feed and has to stop it, so its distance is not measured. The
  // second starts from rest and must go back exactly the 50 preset above.
  program.Hold(ID_BELT_MOVE_BACK);
  ASSERT_TRUE(program.AwaitCommand());
  program.RunFor(600);
  const double belt = program.Value("belt");
  program.Hold(ID_BELT_MOVE_BACK);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(program.Value("belt"), belt - 50, 1);
  program.RunFor(1500);
  // The counter shows metres while the belt is measured in millimetres: 1250 of way since the
  // start reads as 1.25. The wait before it lets the text catch up.
  EXPECT_NEAR(std::stod(program.Text(ID_MEDIA_COUNTER)), (program.Value("belt") - start) / 1000, 0.06);
}

TEST(OperatorsPage, TheRollsFollowTheBeltThatLoadsOrEjectsATestSheet) {
  TestProgram program(8);
  ASSERT_TRUE(program.StartAndHome());
  program.LogIn(levelDeveloper);
  program.ShowPage("MediaAndAlignments");
  // Three sheets forwards and three back cancel each other, so the belt must end near 0. Every
  // move has to finish without a fault of the rolls before the next begins.
  for (const int button : {ID_FEEDING_SHEET_FWD, ID_FEEDING_SHEET_BCK}) {
    for (int round = 0; round < 3; ++round) {
      program.Tap(button);
      ASSERT_TRUE(program.AwaitCommand());
    }
  }
  EXPECT_NEAR(program.Value("belt"), 0, 5);
}

TEST(OperatorsPage, TheUnwindersForceDoesNotDisturbItsTypedTarget) {
  TestProgram program(12);
  ASSERT_TRUE(program.StartAndHome());
  EXPECT_FALSE(program.IsShown(ID_UNWINDER_TORQUE));
  program.Do("set key.unwinder_feeds 0");
  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_UNWINDER_TORQUE); }, 5000));
  program.Tap(ID_UNWINDER_TORQUE);
  // The field shows the measured force as well, so time passes with the keypad open. A refresh
  // that wrote into the entry would spoil the 40 typed next.
  program.RunFor(1100);
  program.Type("40");
  EXPECT_TRUE(AwaitText(program, ID_UNWINDER_TORQUE, "40 % (40.0)"));
  // Exactly one entry shows that the typed value was set once and was not disturbed or repeated by
  // the display.
  EXPECT_THAT(program.Logged("Unwinder torque changed in 40.0 percent"), SizeIs(1));
}

}  // namespace
