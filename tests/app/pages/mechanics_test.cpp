// The mechanical parameters, their keypads and calibrations, at the simulated machine.
#include <gtest/gtest.h>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/commands.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "support/test_program.h"

namespace {

// Tapped like the id of a control, to hand the keypad's value to the parameter.
constexpr int enterKey = 10000;
constexpr const char* tree = "MechanicalParametersTree";

/// Opens the group that has the control.
[[nodiscard]] bool OpenGroupWith(TestProgram& program, int id) {
  program.LogIn(levelTWAdministrator);
  program.ShowPage(tree);
  // Taps the shown group rows one after another until the control appears. A control that is
  // already visible ends the loop before the first tap, and a row that is not shown is skipped.
  for (int group = 0; group < ID_TITLE1.count && !program.IsShown(id); ++group) {
    if (program.IsShown(ID_TREE1[group])) program.Tap(ID_TREE1[group]);
  }
  return program.IsShown(id);
}

TEST(Mechanics, AKeypadMovesItsAxisAndHandsOverThePosition) {
  TestProgram program(11);
  ASSERT_TRUE(program.StartAndHome());

  // The parameter's id doubles as the id of its control, so one number finds the group, opens the
  // keypad and is worked out at compile time.
  constexpr int maintenance = ParmId("Motion.Carriage.MaintenancePosition");
  ASSERT_TRUE(OpenGroupWith(program, maintenance));
  program.TakePicture("mechanics_tree");
  program.Tap(maintenance);
  program.Press(ID_LEFT_MP);
  // The run that follows counts from the moment the axis moves, not from the press, so a slow
  // start does not shorten the travel.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") > 0; }));
  program.RunFor(300);
  program.Release();
  // The axis has to stand still before its position is taken over. Otherwise the stored value and
  // the status that is read afterwards could belong to two different places.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }, 2000));
  program.RunFor(600);
  program.TakePicture("mechanics_x_keypad");
  program.Tap(ID_CURRENT_VALUE);
  program.Tap(enterKey);
  EXPECT_EQ(Parm("Motion.Carriage.MaintenancePosition").GetInt(), CTRL_GetStatus(StatusCode::xPosition));

  constexpr int wiping = ParmId("Motion.Carriage.WipingPositionZ");
  ASSERT_TRUE(OpenGroupWith(program, wiping));
  program.Tap(wiping);
  program.TakePicture("mechanics_z_keypad");
  const double height = program.Value("z");
  program.Tap(ID_HEADS_UP_01);
  EXPECT_NEAR(program.Value("z"), height + 0.1, 0.02);
  program.Hold(ID_HEADS_UP, 500);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z.speed") == 0; }, 2000));
  // Measured from the height before the single step. That step added at most 0.12, so passing 0.2
  // takes more than 0.08 from the held key itself.
  EXPECT_GT(program.Value("z"), height + 0.2);
  program.Dismiss();
  program.Hold(ID_HEADS_WIPING_MOVETO);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(CTRL_GetStatus(StatusCode::zPosition), Parm("Motion.Carriage.WipingPositionZ").GetInt(), 2);

  constexpr int down = ParmId("Motion.Wiper.DownPos");
  ASSERT_TRUE(OpenGroupWith(program, down));
  program.Tap(down);
  const double wiper = program.Value("wiper");
  program.Touch(ID_WIPER_STEP_FWD);
  EXPECT_TRUE(program.RunUntil(UI_IsWaiting, 1000)) << "the panel's thread goes on repainting";
  EXPECT_TRUE(program.AwaitPanel());
  // The new base for the jog further down: comparing with the position before the step would let
  // the step alone satisfy that check.
  const double afterStep = program.Value("wiper");
  EXPECT_NE(afterStep, wiper);
  CTRL_Execute(CMD_Z_POSITION | commandWait, 0, moveAbsolute, 0);  // clear of the wiper
  program.Hold(ID_WIPER_JOG, 500);
  EXPECT_NE(program.Value("wiper"), afterStep);
  program.Dismiss();
}

/// On a machine of each family whose wiper has a board.
class WiperSearch : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Mechanics, WiperSearch, testing::Values(11, 12, 13));

// Takes the configured value as the truth, halves it and expects the search to bring it back. With
// a turn of 1000 the search starts from 500 and must end between 970 and 1030. The value may be
// negative, hence the absolute value in the tolerance: a negative tolerance could never be met.
TEST_P(WiperSearch, FindsOneTurn) {
  TestProgram program(GetParam());
  ASSERT_TRUE(program.StartAndHome());
  program.ShowPage("LocalModePage");
  program.Hold(ID_LEFT, 500);  // the wiper does not turn under the carriage
  const int turn = Parm("Motion.Wiper.DownPos").GetInt();
  Parm("Motion.Wiper.DownPos").SetInt(turn / 2);

  ASSERT_TRUE(OpenGroupWith(program, ID_WIPER_FIND_DOWN));
  program.Hold(ID_WIPER_FIND_DOWN);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_NEAR(Parm("Motion.Wiper.DownPos").GetInt(), turn, std::abs(turn) * 0.03);
  EXPECT_TRUE(program.IsOn("wiper.down"));
}

TEST(Mechanics, ADiameterSensorIsSetAtTheBareCoreButNotWithoutAReading) {
  TestProgram program({11, sim::Variant::big_roll});
  // Has to come before the start, so that the program comes up with the winder already disabled.
  program.Preset("Devices.Enable.Winder=0");
  ASSERT_TRUE(program.Start());
  TWFparm& distance = Parm("Motion.UnwinderBigRoll.DiamSensDistance");
  const int mounted = distance.GetInt();
  // Moves the distance far outside the tolerance of 1, so a button that does nothing cannot pass:
  // from 300 it goes to 250, and only 299 to 301 is accepted.
  distance.SetInt(mounted - 50);
  ASSERT_TRUE(OpenGroupWith(program, ID_UNWINDER_SENSOR_SET));

  program.Do("set unwinder.diameter 74");
  program.RunFor(5000);
  program.Hold(ID_UNWINDER_SENSOR_SET);
  EXPECT_NEAR(distance.GetInt(), mounted, 1);

  // The winder is switched off, and its sensor with it.
  ASSERT_TRUE(OpenGroupWith(program, ID_WINDER_SENSOR_SET));
  program.Hold(ID_WINDER_SENSOR_SET);
  ASSERT_TRUE(program.AwaitBox("no reading", 1000));
  program.Answer("Ok");
  // The expected number was read from the unwinder, so this check relies on both sensors starting
  // with the same distance.
  EXPECT_EQ(Parm("Motion.WinderBigRoll.DiamSensDistance").GetInt(), mounted);
}

TEST(Mechanics, TheSpeedCalibrationShowsItsStepsAndLeavesAWayBack) {
  TestProgram program(0);
  ASSERT_TRUE(program.StartAndHome());
  // Puts the button into state 0 first, so that the state 1 at the end comes from this run and not
  // from an earlier value.
  Parm("Motion.Carriage.CalibratedSpeed2Forward").SetInt(0);
  ASSERT_TRUE(OpenGroupWith(program, ID_CARRIAGE_SPEED_CALIBRATION));
  EXPECT_EQ(program.State(ID_CARRIAGE_SPEED_CALIBRATION), 0);

  program.Touch(ID_CARRIAGE_SPEED_CALIBRATION, 3100);
  program.RunFor(5000);
  // The key goes down and up again during the calibration. If the press were kept for later, the
  // belt would start once the calibration is over.
  program.Do("set key.feed 1");
  program.RunFor(200);
  program.Do("set key.feed 0");
  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_CARRIAGE_SPEED_CALIBRATION_DONE); }, 600'000));
  EXPECT_EQ(program.Text(ID_TEXT11[5]), "done!");
  // Gives a belt that starts late the time to show itself before its speed is read.
  program.RunFor(1000);
  EXPECT_EQ(program.Value("belt.speed"), 0) << "the key that was pressed minutes ago does not count any more";
  program.TakePicture("mechanics_speed_calibration");
  program.ShowPage("SpeedCalibration");
  program.Tap(ID_CARRIAGE_SPEED_CALIBRATION_DONE);
  EXPECT_EQ(program.Page(), tree);
  EXPECT_EQ(program.State(ID_CARRIAGE_SPEED_CALIBRATION), 1);
}

}  // namespace
