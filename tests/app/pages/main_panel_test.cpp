// What the main panel does to the machine. Its commands that need none: tests/pages/frame/.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>

#include "app/pages/own_pages.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/touch.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/machine_model.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"
#include "platform/processes/program.h"
#include "support/test_program.h"

using enum MachineStateCode;

namespace {

// Builds the whole program for one model. Derived fixtures choose the model and the switches, and
// each test decides for itself when to start, so it can preset parameters before.
class MainPanel : public testing::Test {
 protected:
  explicit MainPanel(int model = 11, const char* switches = "-simulator") : program(model, switches) {}

  // Waits for the speed of one axis to reach 0, so "belt" reads "belt.speed". The short limit
  // makes it a check that the axis stops soon and not just at some time.
  [[nodiscard]] testing::AssertionResult Stands(const char* axis) {
    return program.RunUntil([&] { return program.Value(std::string(axis) + ".speed") == 0; }, 2000);
  }
  // A fatal assertion leaves only this function. Callers therefore wrap it in
  // ASSERT_NO_FATAL_FAILURE, without which a test would go on with a machine that is not homed.
  void StartAndHome() {
    ASSERT_TRUE(program.StartAndHome());
    program.ShowPage("Controls");
  }

 private:
  // Members are built in the order of their declaration and destroyed in reverse, so the pages
  // exist before the program and outlive it. Keep this line above it.
  OwnPages pages_;

 protected:
  TestProgram program;
};

// WithParamInterface adds just the parameter. TestWithParam would bring in testing::Test a second
// time, beside the one in MainPanel.
class EachFamily : public testing::WithParamInterface<int>, public MainPanel {
 protected:
  EachFamily() : MainPanel(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, EachFamily, testing::Values(0, 3, 8, 11, 12), testing::PrintToStringParamName());

TEST_P(EachFamily, ArrowsMoveWhileHeldAndHomeCapsTheHeads) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.TakePicture("controls");
  const double capping = program.Value("x");
  // The heads are at the end of their way to the right, so this arrow must neither uncap nor move
  // them.
  program.Hold(ID_RIGHT, 500);
  EXPECT_TRUE(program.IsOn("capped"));
  EXPECT_NEAR(program.Value("x"), capping, 0.1);

  // The button stays pressed: leaving the capping comes first, and the jog follows as long as the
  // arrow is held.
  program.Press(ID_LEFT);
  EXPECT_FALSE(program.IsOn("capped"));
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") > 0; }, 2000));
  program.RunFor(500);
  program.Release();
  EXPECT_TRUE(Stands("x"));
  program.RunFor(500);  // a legacy unit takes no new jog before it has reported the end of the last
  const double left = program.Value("x");
  program.Hold(ID_RIGHT, 1000);
  EXPECT_TRUE(Stands("x"));
  // x grows to the left, so a jog to the right makes it smaller.
  EXPECT_LT(program.Value("x"), left - 5);

  const double height = program.Value("z");
  program.Hold(ID_HEADS_UP, 1000);
  EXPECT_TRUE(Stands("z"));
  EXPECT_GT(program.Value("z"), height + 0.2);

  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(program.IsOn("capped"));
  // The tolerance is wider than for the arrow above, because the carriage has been away and comes
  // back.
  EXPECT_NEAR(program.Value("x"), capping, 1);

  const double belt = program.Value("belt");
  program.Hold(ID_DOWN, 1500);
  EXPECT_TRUE(Stands("belt"));
  EXPECT_GT(program.Value("belt"), belt + 5);
}

TEST_P(EachFamily, ALiftedFingerEndsAJogOnItsWayOutOfTheCapping) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  // The finger is lifted at three different moments of the way out, so each phase of it has to
  // cope with the release.
  for (const int ms : {300, 1500, 2500}) {
    program.Touch(ID_LEFT, ms);
    program.RunFor(1000);
    EXPECT_TRUE(Stands("x")) << ms;
    // The carriage must already stand here, while the panel may still be waiting for the heads to
    // arrive. When they have, the carriage must not have moved on for a finger that is long gone.
    const double left = program.Value("x");
    EXPECT_TRUE(program.AwaitPanel()) << "the heads arrive";
    EXPECT_EQ(program.Value("x"), left) << ms;
    // A legacy unit ends the lift of the heads by itself.
    EXPECT_TRUE(ModelIs(models::legacyFamily) || Stands("z")) << ms;
  }
  // After the short touches an ordinary jog must still begin, which shows that no release was left
  // over to end it.
  program.Press(ID_LEFT);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("x.speed") > 0; }, 2000));
  program.Release();
  EXPECT_TRUE(Stands("x"));
  program.RunFor(500);
  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST_P(EachFamily, TheHouseCountsWhateverThePanelWaitsFor) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  const double capping = program.Value("x");
  // The watcher records the greatest height while the program runs, so a peak between two steps of
  // the test is not missed.
  double highest = 0;
  program.Watch([&] { highest = std::max(highest, program.Value("z")); });
  // Touches the arrow briefly and requires that the panel is still waiting when the touch is over.
  // The touches that follow in the test are thus made during that wait, which is the case under
  // test.
  const auto leaveCapping = [&] {
    highest = 0;
    program.Touch(ID_LEFT, 300);
    ASSERT_TRUE(UI_IsWaiting());
  };
  ASSERT_NO_FATAL_FAILURE(leaveCapping());
  ASSERT_TRUE(program.AwaitPanel());
  // This is how high the heads rise on an undisturbed way out, for comparison with the way that is
  // interrupted by the home button.
  const double free = highest;
  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  ASSERT_TRUE(program.IsOn("capped"));

  ASSERT_NO_FATAL_FAILURE(leaveCapping());
  program.Touch(ID_HOME);
  // The heads may still be capped here, and waiting for the capping alone would then succeed at
  // once. Seeing them leave first makes the next wait mean their return.
  ASSERT_TRUE(program.RunUntil([&] { return !program.IsOn("capped"); }, 10'000));
  EXPECT_TRUE(program.RunUntil([&] { return program.IsOn("capped"); }, 20'000));
  EXPECT_NEAR(highest, free, 0.1) << "the heads arrive first";
  EXPECT_NEAR(program.Value("x"), capping, 0.1);
  ASSERT_TRUE(program.AwaitCommand());

  // Waits until the belt really moves, because a feed that is stopped before would not test the
  // braking. A fatal failure leaves only this lambda, and the wrapped call in the loop below then
  // ends the test.
  const auto feed = [&] {
    program.Tap(ID_MEDIA_FEED_FWD);
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") != 0; }, 20'000));
  };
  // Three ways to end a feed: the button again, the pause key posted to the panel, and the release
  // of an arrow held for 7000. In each case the home button is touched while the belt is being
  // stopped.
  const std::pair<const char*, std::function<void()>> feedsThatStop[] = {
      {"by a second touch", [&] { feed(), program.Touch(ID_MEDIA_FEED_FWD); }},
      {"by a key", [&] { feed(), TWFapp::PostPanelUpdate(keyPause, 1); }},
      {"as a large arrow is let go", [&] { program.Touch(ID_DOWN, 7000); }},
  };
  for (const auto& [stops, feedAndStop] : feedsThatStop) {
    ASSERT_NO_FATAL_FAILURE(leaveCapping());
    ASSERT_TRUE(program.AwaitPanel());
    const double belt = program.Value("belt");
    ASSERT_NO_FATAL_FAILURE(feedAndStop());
    // The pause is kept short so that the home button is touched while the panel is still occupied
    // with the stop.
    program.RunFor(150);
    program.Touch(ID_HOME);
    EXPECT_TRUE(program.RunUntil([&] { return program.IsOn("capped"); }, 20'000)) << stops;
    // The belt must have moved, or the feed would not have run at all and the case would prove
    // nothing.
    EXPECT_GT(program.Value("belt"), belt) << stops;
    EXPECT_EQ(program.Value("belt.speed"), 0) << stops;
    ASSERT_TRUE(program.AwaitCommand());
  }

  ASSERT_NO_FATAL_FAILURE(leaveCapping());
  program.Touch(ID_HOME);
  // The stop falls between the touch of the home button and its execution. A command given before
  // a stop must not move the heads after it.
  program.StopFor(300, "cover");
  EXPECT_TRUE(program.AwaitBox(""));  // the text depends on the family
  program.RunFor(5000);
  EXPECT_FALSE(program.IsOn("capped")) << "the touch was made before the stop";
  // Answering one box may bring up another, so the boxes are answered until none is left, with
  // time between them.
  for (; program.Box(); program.RunFor(1000)) std::ignore = program.AnswerMildly();
}

TEST_P(EachFamily, ARunningFeedStopsAtOnceWhateverThePanelWaitsFor) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  // The extra 500 lets the belt gather speed, so that the stop has something to brake.
  const auto feed = [&](int button) {
    program.Tap(button);
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") != 0; }, 20'000));
    program.RunFor(500);
  };
  // Checks two things: the belt stands within 250, although the panel is occupied, and it does not
  // start again. The position is compared exactly, since even a short new feed would change it.
  const auto standsForGood = [&](const char* meanwhile) {
    constexpr int quickStop = 250;
    EXPECT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") == 0; }, quickStop)) << meanwhile;
    const double belt = program.Value("belt");
    program.RunFor(6000);  // a key that was only late would start it anew by then
    ASSERT_TRUE(program.AwaitCommand());
    EXPECT_EQ(program.Value("belt"), belt) << meanwhile;
  };

  // The arrow's own way goes on.
  feed(ModelIs(models::withoutReverseFeed) ? ID_MEDIA_FEED_FWD : ID_MEDIA_FEED_REV);
  const double x = program.Value("x");
  // The place of the button is asked for on the panel's thread, before the press is sent as a bare
  // pointer event.
  const QPoint arrow = program.OnPanel([] { return *PlaceOfControl(ID_LEFT); });
  // The press is queued and not carried out by Press, so the test can go on to the feed key while
  // the panel works on the arrow.
  program.OnPanel([=] { QueuePointer(QEvent::MouseButtonPress, arrow, Qt::LeftButton, Qt::LeftButton); });
  program.Do("set key.feed 1");
  program.RunFor(100);
  program.Do("set key.feed 0");
  standsForGood("the carriage leaves it");
  // The arrow is still held, so stopping the feed must not have ended the jog: the carriage has to
  // go more than 100 further.
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("x") > x + 100; }, 10'000));
  program.OnPanel([=] { QueuePointer(QEvent::MouseButtonRelease, arrow, Qt::NoButton, Qt::LeftButton); });
  program.RunFor(500);

  feed(ID_MEDIA_FEED_FWD);
  program.Tap(ID_HOME);
  program.Touch(ID_MEDIA_FEED_FWD);
  standsForGood("the heads go home");
  // The touch that stopped the belt must not have taken back the way home.
  EXPECT_TRUE(program.IsOn("capped"));

  feed(ID_MEDIA_FEED_FWD);
  // The brief touch starts the way out of the capping, and the feed button is touched during it.
  program.Touch(ID_LEFT, 300);
  program.Touch(ID_MEDIA_FEED_FWD);
  standsForGood("the heads leave the capping");
}

// Runs the tests below on model 8.
class Vx3 : public MainPanel {
 protected:
  Vx3() : MainPanel(8) {}
};

TEST_F(Vx3, FeedsBackwardsOnlyWhileTheArrowIsHeld) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  // Without this button the arrow is the one way backwards on the panel, and the belt stops when
  // it is let go.
  EXPECT_FALSE(program.IsShown(ID_MEDIA_FEED_REV));
  program.Do("set winder.dancer 450");  // a tight web would stop it
  program.RunFor(100);
  const double belt = program.Value("belt");
  program.Hold(ID_UP, 700);
  EXPECT_TRUE(Stands("belt"));
  EXPECT_LT(program.Value("belt"), belt - 1);
}

// Runs the tests below on model 3.
class Legacy : public MainPanel {
 protected:
  Legacy() : MainPanel(3) {}
};

TEST_F(Legacy, AFeedThatGoesOnUnderAnOpenCoverIsWashed) {
  ASSERT_TRUE(program.StartAndHome());
  ASSERT_TRUE(program.AwaitPage("LocalModePage"));
  // The cover round comes first, as its feed goes on and can be ended by the buttons. The
  // emergency round leaves a machine that would need homing, so the test returns after it.
  for (const bool goesOn : {true, false}) {
    // The washer's button toggles, so it starts from a known "off" in each round; the tap below
    // then raises it.
    Parm("Status.Washer").SetInt(0);
    program.Tap(ID_MEDIA_FEED_FWD);
    ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }, 20'000));
    program.Tap(ID_WASHER);
    program.RunFor(1000);
    const std::string cause = goesOn ? "cover" : "emergency";
    program.Do("set " + cause + " 1");
    program.RunFor(500);
    program.Do("set " + cause + " 0");
    // The cause has gone, and this is the time in which the belt and the washer may come back, or
    // must not.
    program.RunFor(6000);
    EXPECT_EQ(program.Value("belt.speed") > 0, goesOn);
    EXPECT_EQ(program.IsOn("washer.up"), goesOn);
    if (!goesOn) return;
    program.Tap(ID_WASHER);
    program.Tap(ID_MEDIA_FEED_FWD);
    // The feed gets time to end, so the next round starts from a belt at rest.
    program.RunFor(8000);
  }
}

TEST_F(Legacy, TheBeltGoesBackOnlyWhenAWasherThatTurnsBackHasSunk) {
  ASSERT_TRUE(program.StartAndHome());
  ASSERT_TRUE(program.AwaitPage("LocalModePage"));
  Parm("Status.Washer").SetInt(0);
  program.Tap(ID_MEDIA_FEED_FWD);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") > 0; }, 20'000));
  program.Tap(ID_WASHER);
  ASSERT_TRUE(program.RunUntil([&] { return program.IsOn("washer.up"); }, 2000));
  program.Tap(ID_MEDIA_FEED_FWD);
  // The feed backwards is asked for while the washer is still up.
  program.Touch(ID_MEDIA_FEED_REV);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("belt.speed") < 0; }, 20'000));
  // Checked at the moment the belt is first seen to run backwards: by then the washer has to be
  // down, not just on its way.
  EXPECT_FALSE(program.IsOn("washer.up"));
  program.Tap(ID_MEDIA_FEED_REV);
}

// Runs the tests below on model 12.
class Corvina : public MainPanel {
 protected:
  Corvina() : MainPanel(12) {}
};

TEST_F(Corvina, WorksWasherPressureRollAndCapping) {
  program.Preset("Options.PressureRoll=1");
  program.Preset("Options.BeltAirBlade=1");
  ASSERT_TRUE(program.StartAndHome());
  ASSERT_TRUE(program.AwaitPage("LocalModePage"));
  // The units take time to follow their commands, so both directions are awaited.
  const auto becomes = [&](const char* part, bool on) {
    return program.RunUntil([&] { return program.IsOn(part) == on; }, 10'000);
  };
  // A washer that was already on would turn the on and off of the loop below round.
  Parm("Status.Washer").SetInt(0);
  program.Tap(ID_MEDIA_FEED_FWD);
  // Each button toggles, so the same two commands are given twice: the first round raises the
  // washer and lowers the roll, the second reverses both.
  for (const bool on : {true, false}) {
    program.Tap(ID_WASHER);
    EXPECT_TRUE(becomes("washer.up", on));
    program.Give(keyPressureRoll);
    EXPECT_TRUE(becomes("pressure_roll.down", on));
  }
  program.Tap(ID_MEDIA_FEED_FWD);
  program.Tap(ID_WASHER_OPTIONS);
  for (const bool on : {true, false}) {
    program.Tap(ID_BELT_AIR_BLADE);
    EXPECT_TRUE(becomes("air_blade", on));
  }
  program.Dismiss();

  // From the capped position this command uncaps; the parking command below has to cap the heads
  // again and also end remote mode.
  program.Give(ID_CAPPING);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_FALSE(program.IsOn("capped"));
  CTRL_EnterRemoteMode();
  program.Give(ID_PAUSE_AND_PARK);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST_F(Corvina, AFeedThatIsBeingPreparedCanBeTakenBack) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  // With the washer on, the feed is prepared before the belt moves. The test needs that stretch of
  // time to take the feed back in it.
  Parm("Status.Washer").SetInt(1);
  const double belt = program.Value("belt");
  const auto touchButton = [&] { program.Touch(ID_MEDIA_FEED_FWD); };
  const auto pressKey = [&] {
    TWFapp::PostPanelUpdate(keyMediaForward, 1);
    // Posting leaves the key for the panel to pick up. The two empty calls give its thread turns
    // to do so before the test asks for the result.
    for (int turn = 0; turn < 2; ++turn) program.OnPanel([] {});
  };
  for (const std::function<void()>& ask : {std::function<void()>(touchButton), {pressKey}}) {
    ask();
    // The feed counts as on before the belt has moved, which is the state in which the second
    // request arrives.
    ASSERT_TRUE(program.RunUntil([] { return MediaIsFed(); }, 100));
    program.RunFor(200);
    ask();
    EXPECT_TRUE(program.RunUntil([] { return !MediaIsFed(); }, 100));
    // Longer than a preparation would take, so a feed that was merely hidden and not cancelled
    // would have moved the belt by now.
    program.RunFor(15'000);
    EXPECT_EQ(program.Value("belt"), belt);
  }

  // An ordinary feed afterwards shows that the cancelled ones have left nothing behind that blocks
  // it.
  program.Tap(ID_MEDIA_FEED_FWD);
  program.RunFor(1000);
  EXPECT_GT(program.Value("belt"), belt + 1);
  program.Tap(ID_MEDIA_FEED_FWD);
}

TEST_F(Corvina, ACoverThatClosesTakesAFeedBackWithoutAFaultOfTheRoll) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Give(keyPressureRoll);
  ASSERT_TRUE(program.RunUntil([&] { return program.IsOn("pressure_roll.down"); }, 10'000));
  program.RunFor(1000);
  program.Do("set cover 1");
  // The open cover lifts the roll. Only then does a feed have to lower it again, which the next
  // steps interrupt.
  ASSERT_TRUE(program.RunUntil([] { return Plotter.introduction.rollUp != 0; }, 10'000));
  program.Do("set key.feed 1");
  program.RunFor(100);
  program.Do("set key.feed 0");
  ASSERT_TRUE(program.RunUntil([] { return Plotter.introduction.lowerRequest != 0; }, 20'000));
  // The cover closes shortly after the roll was told to go down, while it is still on its way.
  program.RunFor(200);
  program.Do("set cover 0");
  program.RunFor(4000);
  // Neither a fault of the half-lowered roll nor the feed itself may remain.
  EXPECT_EQ(program.Box(), std::nullopt);
  EXPECT_FALSE(MediaIsFed());
}

TEST_F(Corvina, AFeedThatIsBeingPreparedDoesNotOutliveARestore) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  Parm("Status.Washer").SetInt(1);
  const double belt = program.Value("belt");
  program.Touch(ID_MEDIA_FEED_FWD);
  ASSERT_TRUE(program.RunUntil([] { return MediaIsFed(); }, 100));
  program.RunFor(200);
  // Ends the panel in the way a restore does, in the middle of the preparation. The program must
  // leave with exit code 3 and the belt must not have moved.
  ThePanel->EndModal(TWFpanelApi::dataRestored);
  EXPECT_EQ(program.AwaitEnd(), 3);
  EXPECT_EQ(program.Value("belt"), belt);
}

TEST_F(MainPanel, TheWayOutOfTheCappingIsThatOfWhoeverHoldsTheArrow) {
  constexpr int gone = 1, clicking = 2;  // remote views
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  const double capping = program.Value("x");
  const QPoint arrow = program.OnPanel([] { return *PlaceOfControl(ID_LEFT); });
  // A remote view presses the arrow and never sends the release, as if its connection had gone.
  // The heads may leave the capping but must not travel on for it.
  UI_PostToTopWindow(TWFpointer::down, arrow.x(), arrow.y(), gone);
  program.RunFor(5000);
  EXPECT_EQ(program.Value("x.speed"), 0);
  EXPECT_LT(program.Value("x"), capping + 300) << "it went on to the printing position";
  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());

  const std::int64_t start = plat::ticks_ms();
  // Sends one click from another view while the arrow is held here. Up to 500 the first condition
  // is true and the flag is not touched. At the first call after that, exchange returns false and
  // sets it, so the click is sent; later calls return early.
  program.Watch([&, hasClicked = false]() mutable {
    if (plat::ticks_ms() - start < 500 || std::exchange(hasClicked, true)) return;
    for (const TWFpointer event : {TWFpointer::down, TWFpointer::up})
      UI_PostToTopWindow(event, 5, 5, clicking);
  });
  program.Touch(ID_LEFT, 5000);
  // The click came from another view than the one that holds the arrow, so the jog must have gone
  // on past the capping.
  EXPECT_GT(program.Value("x"), capping + 300) << "somebody else's click has stopped it";
}

TEST_F(MainPanel, AJogEndsWhenThePanelWaitsForAnotherCommand) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Press(ID_LEFT);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") > 0; }, 2000));
  // The key is posted while the arrow is still held. The panel then waits for the feed and can no
  // longer watch the finger, so the jog has to end by itself, before the release below.
  TWFapp::PostPanelUpdate(keyMediaForward, 1);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }, 500));
  program.Release();
  // Ends the feed that the posted key has asked for.
  program.Give(keyMediaStop);
}

TEST_F(MainPanel, TheHaltKeyEndsAFeedAndLetsNoneBegin) {
  program.Preset("Options.EnableTUVAltRestore=1");
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Tap(ID_MEDIA_FEED_FWD);
  program.RunFor(1000);
  program.Do("set key.halt 1");
  EXPECT_TRUE(Stands("belt"));
  const double belt = program.Value("belt");
  // With the halt key on, neither direction may start the belt; the exact comparison after it
  // would show even a short feed.
  for (const int command : {keyMediaForward, keyMediaReverse}) program.Give(command);
  program.RunFor(1000);
  EXPECT_EQ(program.Value("belt"), belt);
  program.Do("set key.halt 0");
}

TEST_F(MainPanel, AnEmergencyBehindAnErrorsBoxLetsNothingMove) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  TheApp->RaiseErrorText(errorMessage, "Trouble");
  ASSERT_TRUE(program.AwaitBox("Trouble"));
  // The emergency comes and goes while the box is open, so nothing on the panel tells of it. The
  // error must still be pending until the box is answered.
  program.Do("set emergency 1");
  program.RunFor(1000);
  program.Do("set emergency 0");
  program.RunFor(1000);
  EXPECT_TRUE(ErrorEvent().is_set());
  program.Answer("Continue");
  EXPECT_FALSE(ErrorEvent().is_set());
}

TEST_F(Corvina, AFoldLeavesTheThresholdsOfTheHeightToWhichItLiftsTheHeads) {
  program.Preset("Motion.Belt.FoldSensorRes=1000");
  program.Preset("Motion.Belt.FoldSensorAbortOffset=30000");
  ASSERT_TRUE(program.StartAndHome());
  // The thresholds depend on the height of the heads over the belt, which does not exist while
  // they are capped.
  EXPECT_EQ(Plotter.fold.pauseThreshold, 0) << "the heads are capped below the belt";
  // The fold is reported as if it came from the bus, which makes the program lift the heads.
  TWFauto_ReportBusError(errorFold, foldOnBelt, 0, 0, {});
  program.AnswerBox("Fold detected", "Continue");  // before they have arrived
  // The box was answered during the lift, so the heads have to arrive before the threshold is
  // judged.
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z") > 0.9; }, 10'000));
  program.RunFor(1500);
  const int threshold = Plotter.fold.pauseThreshold;
  EXPECT_GT(threshold, 0);
  // The thresholds are worked out again at the height now reached. Nearly the same value shows
  // that those already set belong to this height and not to one on the way.
  ThePlotter->UpdateFoldThresholds();
  EXPECT_NEAR(threshold, Plotter.fold.pauseThreshold, 20);
}

TEST_F(MainPanel, TheCrossFollowsTheFeed) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Tap(ID_MEDIA_FEED_FWD);
  program.RunFor(1500);
  EXPECT_EQ(program.State(ID_MEDIA_FEED_FWD), 1);
  // While the belt is fed, the cross gives up its arrows for the belt in favour of the controls of
  // the feed.
  EXPECT_FALSE(program.IsShown(ID_UP));
  const double usual = program.Value("belt.speed");
  program.Hold(ID_MEDIA_FEED_SPEED_MORE, 500);
  program.RunFor(500);
  const double faster = program.Value("belt.speed");
  EXPECT_GT(faster, usual);
  // The button has been released, so the speed must stay where it is; two equal readings 500 apart
  // show that.
  program.RunFor(500);
  EXPECT_DOUBLE_EQ(program.Value("belt.speed"), faster);

  program.Give(keyPause);
  EXPECT_TRUE(Stands("belt"));
  program.RunFor(600);
  EXPECT_TRUE(program.IsEnabled(ID_UP));
  EXPECT_EQ(program.State(ID_MEDIA_FEED_FWD), 0);

  // In remote mode the same key must start nothing, and the arrows are locked.
  CTRL_EnterRemoteMode();
  program.Give(keyMediaForward);
  program.RunFor(600);
  EXPECT_EQ(program.Value("belt.speed"), 0);
  EXPECT_FALSE(program.IsEnabled(ID_LEFT) || program.IsEnabled(ID_DOWN));
}

TEST_F(MainPanel, AnEmergencyShowsTheStartUpPageAndAsksForHoming) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  CTRL_EnterRemoteMode();
  program.Give(ID_HEAD_CLEANING);
  // The open question is the point: the emergency has to close it and show the start-up page
  // although nobody answered.
  EXPECT_EQ(program.Box(), "Clean all colors?");
  program.Do("set emergency 1");
  ASSERT_TRUE(program.AwaitPage("StartupPage", 1000));
  EXPECT_TRUE(program.RunUntil([&] { return !program.Box(); }, 600)) << "the question has closed";
  EXPECT_EQ(MachineState, emergency);
  EXPECT_FALSE(CTRL_IsRemoteMode());

  // A homing that ends now makes no machine ready, and a closed box lets nothing move.
  SetMachineState(ready);
  // With the machine set to ready by hand, the error's box is raised during the emergency. Closing
  // it must neither keep that state nor clear the error event while the emergency lasts.
  TheApp->RaiseErrorText(errorMessage, "Trouble");
  program.RunFor(2000);
  while (program.Box()) program.Dismiss();
  EXPECT_EQ(MachineState, emergency);
  EXPECT_TRUE(ErrorEvent().is_set());

  program.Do("set emergency 0");
  // The state leads from the emergency to a request for homing and not straight to ready.
  ASSERT_TRUE(program.RunUntil([] { return MachineState == initializationRequired; }, 2000));
  EXPECT_TRUE(program.Home());
}

TEST_F(MainPanel, AnEmergencyInMaintenanceLeavesAWayOut) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Give(ID_ENTER_MAINTENANCE);
  program.Do("set emergency 1");
  ASSERT_TRUE(program.AwaitPage("StartupPage", 1000));
  program.Do("set emergency 0");
  // In maintenance the panel goes back to the main page once the emergency is over, without
  // homing, so the button that ends maintenance can be reached.
  ASSERT_TRUE(program.AwaitPage("LocalModePage", 2000));
  EXPECT_TRUE(program.IsShown(ID_EXIT_MAINTENANCE));
}

/// They may print onto thick media.
TEST_F(MainPanel, RaisedHeadsKeepTheirHeightOnTheWayToTheirMaintenance) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.Hold(ID_LEFT, 500);
  program.Hold(ID_LEFT, 500);
  // A gap of 9 lifts the heads well above their usual height, so lowering them on the way would be
  // noticed.
  Parm("HeadGap").SetDouble(9, true);
  ASSERT_TRUE(CTRL_MoveToHeadGap());
  const double height = program.Value("z");
  double lowest = height;
  // The lowest point is recorded during the whole move, since the heads could dip and rise again
  // before it ends.
  program.Watch([&] { lowest = std::min(lowest, program.Value("z")); });
  program.Give(ID_CARRIAGE_MAINTENANCE);
  ASSERT_TRUE(program.AwaitCommand());
  // An empty function ends the watching before the result is judged.
  program.Watch({});
  EXPECT_NEAR(lowest, height, 0.01);
}

TEST_F(MainPanel, CleansTheColoursThatHaveInk) {
  // The second colour has no ink. Its flag has index 1, as these flags are counted from 0, and it
  // must stay off when all colours are chosen.
  program.Preset("InkSupply.Color2.DisableInkLoading=1");
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  program.RunFor(15'000);
  program.Give(ID_HEAD_CLEANING);
  EXPECT_EQ(program.Box(), "Clean all colors?");
  program.Answer("No");
  // A refused question must not leave a command waiting that would clean later.
  EXPECT_EQ(ThePanel->GetPendingCommand(), 0);

  program.Give(ID_HEAD_CLEANING_SOFT);
  program.Answer("Yes");
  EXPECT_TRUE(Parm("Color%dManualCleaning", 0).IsOn());
  EXPECT_FALSE(Parm("Color%dManualCleaning", 1).IsOn());
  ASSERT_TRUE(program.AwaitCommand());
  // One cleaning is counted, in the first of three places, for the soft kind that was asked for.
  EXPECT_EQ(InkUsageOf(0)->cleanings, (std::array{1, 0, 0}));
  // The flag marks a cleaning that is still to be done and has to be cleared when it ends.
  EXPECT_FALSE(Parm("Color%dManualCleaning", 0).IsOn());
  EXPECT_TRUE(program.IsOn("capped"));

  program.Give(ID_CARRIAGE_MAINTENANCE);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_GT(program.Value("x"), 2000);
}

TEST_F(MainPanel, SwitchesAndSetsTheUnits) {
  // The program is started without homing, because the units and settings below need no homed
  // machine.
  ASSERT_TRUE(program.Start());
  program.ShowPage("Controls");
  for (const bool on : {true, false}) {
    program.Tap(ID_VACUUM);
    EXPECT_EQ(Plotter.vacuum.request, on);
  }
  program.Tap(ID_IR_POWER_BUTTON);
  program.Answer("70%");
  EXPECT_EQ(Parm("Settings.Belt.IRpower").GetInt(), 70);
  program.Tap(ID_IR_POWER_BUTTON);
  // Leaving the list without a choice must keep the 70 chosen before.
  program.Dismiss();
  EXPECT_EQ(Parm("Settings.Belt.IRpower").GetInt(), 70);

  program.Tap(ID_PRINTSTART);
  program.Type("1500");
  // Start and width together may not go beyond 1800, so a start of 1500 leaves a width of 300. The
  // 3000 typed next is cut to 1790, which leaves the smallest width of 10.
  EXPECT_EQ(Parm("Status.PrintWidth").GetInt(), 300);
  program.Tap(ID_PRINTSTART);
  program.Type("3000");
  EXPECT_EQ(program.Text(ID_PRINTSTART) + "+" + program.Text(ID_PRINTWIDTH), "1790+10");
}

// Starts the program with the switch -no_ctrl. Its tests set the state words and the clock by hand
// to bring about what they need.
class WithoutMachine : public MainPanel {
 protected:
  WithoutMachine() : MainPanel(11, "-simulator -no_ctrl") {}

  // The log is switched on before the start and the reasons are set after it. "Lunch" is taken as
  // it is, while "Trouble", with its flag set, asks for a note as well. The entry between them is
  // empty.
  void StartWithReasons() {
    program.Preset("Settings.EventLog.EnableLog=1");
    ASSERT_TRUE(program.StartAndHome());
    TheEventList.SetReasons({{{1, false, "Lunch"}, {}, {7, true, "Trouble"}}});
  }
  // Moves the wall clock on without letting the program run, so a pause of ten minutes costs no
  // time in the test.
  void Skip(int seconds) { program.clock.set_wall({plat::now().seconds + seconds, 0}); }
  /// From the newest, which is 0.
  static EventLogRecord Event(std::size_t age) {
    // The log is read anew for each call. With five entries, age 1 gives index 3; the age must be
    // smaller than the number of entries, as the index is unsigned and would wrap.
    const EventLog log = ReadEventLog();
    return log[log.size() - 1 - age];
  }
};

TEST_F(WithoutMachine, ResumingAfterALongPauseTakesAReason) {
  program.Preset("Settings.EventLog.CreateIdlePrintJob=1");
  ASSERT_NO_FATAL_FAILURE(StartWithReasons());
  program.Give(ID_REMOTE);
  EXPECT_EQ(program.Page(), "RemoteModePage") << "the pause was short";
  // The short pause asks for no reason, but with the preset above it still leaves a job of this
  // name.
  EXPECT_EQ(GetPrintJobs().back().name, "#IDLE#");
  program.RunFor(600);
  program.Give(ID_LOCAL);
  EXPECT_EQ(program.Page(), "LocalModePage");
  program.RunFor(600);
  // The beginning of the pause is kept, because the entry must later carry this time and not that
  // of the answer.
  const std::int64_t paused = plat::now().seconds;
  Skip(600);

  program.Give(ID_REMOTE);
  EXPECT_EQ(program.Box(), "Pause reason");
  program.TakePicture("reasons");
  // A question that is dismissed keeps the machine in local mode, so it cannot be passed over.
  program.Dismiss();
  EXPECT_FALSE(CTRL_IsRemoteMode());
  program.Give(ID_REMOTE);
  program.Answer("Trouble");
  // Here a reason is chosen but its note is dismissed. That counts as no answer either, and the
  // next try asks for the reason again.
  program.Dismiss();
  EXPECT_FALSE(CTRL_IsRemoteMode());
  program.Give(ID_REMOTE);
  program.Answer("Trouble");
  program.Type("jam");
  EXPECT_TRUE(CTRL_IsRemoteMode());

  EXPECT_EQ(Event(0).code, eventResume);
  // The pause lies directly before the resume in the log, with the code 7 and the text of the
  // reason and the typed note.
  const EventLogRecord pause = Event(1);
  EXPECT_EQ(std::tuple(pause.code, pause.description, pause.notes), std::tuple(7, "Trouble", "jam"));
  EXPECT_NEAR(pause.time, paused, 2);
  EXPECT_NEAR(pause.duration, 600, 60);
}

TEST_F(WithoutMachine, NoStandstillIsExplainedTwice) {
  program.Preset("Settings.EventLog.EnableAdvancedMaintenanceLog=1");
  ASSERT_NO_FATAL_FAILURE(StartWithReasons());
  // Long enough that opening the settings asks for a reason.
  Skip(600);
  program.Give(ID_SETUP);
  program.Answer("Lunch");
  EXPECT_EQ(program.Page(), "GeneralSettings");
  // The entry of the settings is the newest and the explained standstill lies before it.
  EXPECT_EQ(Event(0).code, 154);
  EXPECT_EQ(Event(1).description, "Lunch");
  // The standstill has its reason already, so remote mode must begin without another question.
  program.Give(ID_REMOTE);
  EXPECT_TRUE(CTRL_IsRemoteMode());
}

/// As a run leaves them that ends when a test's clock begins.
std::string CountersOfAnEarlierRun() {
  const TemporaryFolder folder;
  // Loads and saves the counters with an app of its own. The exit code tells whether the file was
  // written.
  const auto run = [] {
    const plat::TestClock clock;
    const TWFapp app;
    const ParameterCatalogue parameters;
    LoadCounters();
    plat::exit_now(SaveCounters() ? 0 : 1);
  };
  // The run happens in a child process, so its app, its clock and its counters leave those of the
  // test untouched. Just the file in the temporary folder remains, and it is read before the
  // folder goes.
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
  return folder.read("counters2.dat");
}

TEST(AfterANight, ThePanelAsksOnceWhyTheMachineWasOff) {
  constexpr int night = 8 * 3600;
  const std::string counters = CountersOfAnEarlierRun();
  TestProgram program(11, "-simulator -no_ctrl");
  // The file has to be there before the start, as the program takes from it when the machine was
  // last on.
  program.folder.write("counters2.dat", counters);
  program.Preset("Settings.EventLog.EnableLog=1");
  program.Preset("Settings.EventLog.RequestPowerOffReason=1");
  // The clock is set 8 * 3600 = 28,800 seconds on, still before the start, so the program finds
  // that gap.
  program.clock.set_wall({plat::now().seconds + night, 0});
  ASSERT_TRUE(program.Start());
  TheEventList.SetReasons({{{1, false, "Night"}}});

  program.Give(ID_LOCALMODEPAGE);
  EXPECT_EQ(program.Box(), "Power off reason");
  program.Answer("Night");
  const EventLog log = ReadEventLog();
  // The logged duration must be that of the night, with a minute of tolerance for the time both
  // runs take.
  EXPECT_NEAR(log[log.size() - 1].duration, night, 60);
  program.clock.set_wall({plat::now().seconds + 600, 0});
  // Another ten minutes have passed, but the reason was given, so the page must open without
  // asking again.
  program.Give(ID_LOCALMODEPAGE);
  EXPECT_EQ(program.Box(), std::nullopt);
}

TEST_F(WithoutMachine, ResumingAsksForALoginAndOffersThePressureRoll) {
  program.Preset("Options.LoginRequiredToPrint=1");
  program.Preset("Options.PressureRoll=1");
  ASSERT_TRUE(program.StartAndHome());
  // The login is emptied, so that the first question of the resume is the one for it.
  TheApp->login.set({});
  program.Give(ID_REMOTE);
  program.Dismiss();
  EXPECT_FALSE(CTRL_IsRemoteMode());

  program.Give(ID_REMOTE);
  program.Type("simulator");
  EXPECT_EQ(program.Box(), "Enable pressure roll ?");
  // Everything that was allowed to run is ended while the question is open. The box must close,
  // and neither remote mode nor the roll may be switched on by it.
  TWFmandate::EndAll();
  program.RunFor(600);
  EXPECT_EQ(program.Box(), std::nullopt) << "a stop has closed it";
  EXPECT_FALSE(CTRL_IsRemoteMode() || Plotter.introduction.pressureRoll);

  program.Give(ID_REMOTE);
  // The halt arrives between the question and its answer, so the state has to be checked again
  // after the "Yes".
  SetMachineState(halt);
  program.Answer("Yes");
  EXPECT_FALSE(CTRL_IsRemoteMode()) << "the machine has halted meanwhile";
  SetMachineState(ready);
  // No box is answered this time: the login is valid and the roll was accepted in the try before,
  // so remote mode begins directly.
  program.Give(ID_REMOTE);
  EXPECT_TRUE(CTRL_IsRemoteMode() && Plotter.introduction.pressureRoll);
}

TEST_F(WithoutMachine, TheLogStaysOpenOverThePanelWhenABrowserBeginsToFollow) {
  ASSERT_TRUE(program.Start());
  // The whole sequence runs as one call on the panel's thread, so no refresh of the page's own can
  // come in between.
  EXPECT_TRUE(program.OnPanel([] {
    TWFpanel& panel = TWFpanel::Instance();
    panel.OverlayLogWindow();
    panel.hasWebClient = true;
    panel.RefreshAllPages(-1);
    panel.hasWebClient = false;
    // A widget at this point means that the log still lies over the panel. It is looked up before
    // the log is docked again, which would remove it.
    const bool isCovered = panel.childAt(200, 400) != nullptr;
    panel.DockLogWindow();
    return isCovered;
  }));
}

TEST_F(WithoutMachine, ShowsAJobAndAbortsItWhenTheOperatorIsSure) {
  ASSERT_NO_FATAL_FAILURE(StartAndHome());
  EXPECT_FALSE(program.IsEnabled(ID_ABORTPRINT));
  CurrentJobRecord.with([](PrintJobRecord& job) {
    // The percent sign checks that the name is shown as it is and not taken for a format.
    job.name = "100% silk";
    job.printWidth = 1500;
    // 12,340 millimetres are shown as 12.3 metres.
    job.printedLength = 12'340;
  });
  JobState = JobStateCode::printing;
  // The speed is in metres per second: 0.05 * 3600 gives 180 metres an hour. With the width of
  // 1500, which is 1.5 metres, the tap below turns this into 270 square metres an hour.
  AverageProductionSpeed.Set(0.05F);
  program.RunFor(600);
  EXPECT_EQ(program.Text(ID_JOBNAME), "100% silk");
  EXPECT_EQ(program.Text(ID_METERS), "12.3m");
  EXPECT_EQ(program.Text(ID_SPEED), "180.0m/h");
  program.Tap(ID_SPEED);
  program.RunFor(600);
  EXPECT_EQ(program.Text(ID_SPEED), "270.0m²/h");

  program.Tap(ID_ABORTPRINT);
  program.Answer("No");
  // The "No" must leave the job as it was, so that the next tap asks again.
  EXPECT_EQ(JobState, JobStateCode::printing);
  program.Tap(ID_ABORTPRINT);
  program.Answer("Yes");
  // There is no job that could end: job control takes the abort back.
  EXPECT_TRUE(program.RunUntil([] { return !JobRuns(); }, 200));
}

}  // namespace
