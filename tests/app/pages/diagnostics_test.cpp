// The motion diagnostics, the page of the two Z motors and the logs, at the simulated machine.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/monitors/graph.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_info.h"
#include "model/machine_model.h"
#include "platform/files/files.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "support/test_program.h"

using testing::StartsWith;

namespace {

// Works the pages as an operator does and compares what they show with the simulated plant. The
// helpers take the panel's numbers for buttons and fields, and the plant's names for values and
// loads.
class Diagnostics : public testing::Test {
 protected:
  explicit Diagnostics(const sim::Build& build, const char* switches = "-simulator")
      : program(build, switches) {}

  void Open(const char* page = "Diagnostics", int level = levelDeveloper) {
    program.LogIn(level);
    program.ShowPage(page);
  }
  // Longer than the page takes to bring its lamps and read-outs up to date, so whatever is read
  // afterwards belongs to the state after the last action.
  void AwaitRefresh() { program.RunFor(600); }
  // Every step that starts a command ends here, so the next one finds the machine free. A failing
  // ASSERT leaves only this helper; the test itself goes on.
  void Finish() {
    ASSERT_TRUE(program.AwaitCommand());
    AwaitRefresh();
  }
  // For commands that end by themselves. A test that has to see something during the command uses
  // Tap and calls Finish later.
  void Run(int button) {
    program.Tap(button);
    Finish();
  }
  void Choose(int button, const char* choice) {
    program.Choose(button, choice);
    Finish();
  }
  /// The field's read-out goes on meanwhile, and leaves its parameter alone.
  void Enter(int field, int value) {
    // The tap opens the entry, and one refresh passes before anything is typed. A read-out that
    // wrote into its parameter would then change the value compared here.
    const int before = TWFparm::GetById(field).GetInt();
    program.Tap(field);
    AwaitRefresh();
    EXPECT_EQ(TWFparm::GetById(field).GetInt(), before);
    program.Type(std::to_string(value));
    Finish();
  }
  // Takes the number at the start of the text and throws when there is none, so it suits only
  // fields that show a count.
  [[nodiscard]] int Shown(int field) { return std::stoi(program.Text(field)); }

  /// How far the plant's value goes while the button is held. It has to stand afterwards.
  double Jog(int button, const char* value, int ms = 1000) {
    const double before = program.Value(value);
    program.Hold(button, ms);
    // Gives the axis two seconds to run out after the release. The way is measured after that, and
    // a further 300 ms must not add to it.
    program.RunFor(2000);
    const double after = program.Value(value);
    program.RunFor(300);
    EXPECT_NEAR(program.Value(value), after, 0.001) << value << " goes on";
    return after - before;
  }
  void ExpectToJogThereAndBack(int there, int back, const char* value) {
    const double way = Jog(there, value);
    // The product is negative only if both jogs moved and went opposite ways: 12 and -11 pass,
    // while 12 and 0 or 12 and 11 fail. Which way comes first does not matter.
    EXPECT_LT(way * Jog(back, value), 0) << value << " went " << way;
  }
  /// A roll whose drive stays on between two jogs, for as long as "Enable" is lit.
  void ExpectToJogEnabledOrNot(int enable, int there, int back, const char* roll, const char* node) {
    const auto& drive = program.plant.device<sim::Lxm32Drive>(node);
    // Each pass taps the button once, so the drive has to be off when this is called: the first
    // tap enables it, the second disables it. The roll has to jog in both states, and the jog must
    // leave the drive as it was.
    for (const bool isEnabled : {true, false}) {
      program.Tap(enable);
      AwaitRefresh();
      EXPECT_EQ(program.State(enable), isEnabled) << roll;
      EXPECT_EQ(drive.is_enabled(), isEnabled) << roll;
      ExpectToJogThereAndBack(there, back, roll);
      EXPECT_EQ(drive.is_enabled(), isEnabled) << roll << " after a jog";
    }
  }
  void ExpectLimitSwitchesOk() {
    AwaitRefresh();
    for (const int lamp : {ID_LED_X_MAX_LIMIT, ID_LED_X_MIN_LIMIT}) EXPECT_EQ(program.State(lamp), 1) << lamp;
  }
  void ExpectToSwitch(int button, const char* load) {
    const bool before = program.IsOn(load);
    // Goes to the opposite state first and then back, so both directions are tried and the load is
    // left as it was found.
    for (const bool on : {!before, before}) {
      program.Tap(button);
      EXPECT_TRUE(program.RunUntil([&] { return program.IsOn(load) == on; }, 5000)) << load;
      AwaitRefresh();
      EXPECT_EQ(program.State(button), on) << load;
    }
  }
  /// Of the list of inputs; 0 when there is none.
  [[nodiscard]] int Input(std::string_view caption) {
    // The list ends at its first hidden line. Only the start of a line is compared, because a line
    // may carry a reading after its caption.
    for (int line = 0; program.IsShown(ID_LED1[line]); ++line) {
      if (program.Text(ID_LED1[line]).starts_with(caption)) return ID_LED1[line];
    }
    return 0;
  }

  TestProgram program;
};

// Fixes the model in the type, so that tests written for one machine can use plain TEST_F.
template <int model>
struct DiagnosticsOf : Diagnostics {
  DiagnosticsOf() : Diagnostics(model) {}
};
using VxkEvoDiagnostics = DiagnosticsOf<3>;
using Vx3Diagnostics = DiagnosticsOf<8>;
using Vx4Diagnostics = DiagnosticsOf<11>;
using CorvinaDiagnostics = DiagnosticsOf<12>;

// GoogleTest sets the parameter before it makes the fixture, so GetParam can already choose the
// model in the constructor.
struct DiagnosticsOfEachFamily : testing::WithParamInterface<int>, Diagnostics {
  DiagnosticsOfEachFamily() : Diagnostics(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, DiagnosticsOfEachFamily, testing::Values(0, 8, 11, 12),
                         testing::PrintToStringParamName());

TEST_P(DiagnosticsOfEachFamily, TheAxesGoWhereTheyAreSent) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  program.TakePicture("diagnostics_" + std::to_string(GetParam()));
  EXPECT_EQ(program.State(ID_DEBUG_CAPPING_UP), 1);
  // The heads have to leave the capping before the axes are sent anywhere, and the test brings
  // them back at its end.
  Run(ID_DEBUG_CAPPING_DOWN);
  EXPECT_FALSE(program.IsOn("capped"));
  EXPECT_EQ(program.State(ID_DEBUG_CAPPING_DOWN), 1);

  const double z = program.Value("z"), x = program.Value("x"), belt = program.Value("belt");
  // The fields of Z and X take a position, so the target is the count shown plus the way. The
  // field of Y takes a distance: 10 and then 20 move the belt by 30.
  Enter(ID_DEBUG_Z_ENCODER, Shown(ID_DEBUG_Z_ENCODER) + ZCounts(2));
  EXPECT_NEAR(program.Value("z"), z + 2, 0.1);
  Enter(ID_DEBUG_X_ENCODER, Shown(ID_DEBUG_X_ENCODER) + XCounts(100));
  EXPECT_NEAR(program.Value("x"), x + 100, 0.5);
  Enter(ID_DEBUG_Y_ENCODER, YCounts(10));
  Enter(ID_DEBUG_Y_ENCODER, YCounts(20));
  EXPECT_NEAR(program.Value("belt"), belt + 30, 0.5);

  // Wiper 3 belongs to the color with index 2, and its place is counted from the first color: 50 -
  // 10 gives the 40 that is added to the wiping position below.
  Parm("HeadsLayout.Color%dRow%d.Offset", 0, 0).SetInt(10);
  Parm("HeadsLayout.Color%dRow%d.Offset", 2, 0).SetInt(50);
  Choose(ID_DEBUG_X_MOVETO, "Wiper 3");
  EXPECT_NEAR(Shown(ID_DEBUG_X_ENCODER), Parm("Motion.Carriage.WipingPosition").GetInt() + XCounts(40),
              XCounts(0.5));
  Run(ID_DEBUG_X_HOME);
  EXPECT_EQ(program.State(ID_DEBUG_X_HOME), 1);
  // The carriage has been homed in between, so it must go back over the capping before that is
  // raised.
  Choose(ID_DEBUG_X_MOVETO, "Capping");
  Run(ID_DEBUG_CAPPING_UP);
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST_F(Vx3Diagnostics, TheRollsFollowTheBeltThatIsSentFar) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  const double belt = program.Value("belt");
  // Rolls that did not follow would tear the web, and the belt would stop on its way back.
  for (const int mm : {800, -800}) Enter(ID_DEBUG_Y_ENCODER, YCounts(mm));
  // Each entry is a distance, so 800 and -800 bring the belt back to where it began.
  EXPECT_NEAR(program.Value("belt"), belt, 0.5);
}

struct DiagnosticsOfEachModel : testing::WithParamInterface<int>, Diagnostics {
  DiagnosticsOfEachModel() : Diagnostics(GetParam()) {}

  /// On a legacy machine the motion unit gives it by this output.
  [[nodiscard]] bool HasPower(std::string_view motor, sim::MotionUnit::Output output) {
    // A motion unit answers as soon as it is met, before any role is compared, since there the
    // output and not the motor's name decides. Otherwise the station with the motor's role
    // answers, either as a drive or by the run bit of its motor board; a node of another kind
    // would make the cast throw.
    for (const sim::Station& station : program.plant.stations()) {
      const sim::Node* const node = station.node.get();
      if (const auto* unit = dynamic_cast<const sim::MotionUnit*>(node)) return unit->output(output);
      if (station.role != motor) continue;
      if (const auto* drive = dynamic_cast<const sim::Drive*>(node)) return drive->is_enabled();
      constexpr unsigned run = 1 << 6;
      return (dynamic_cast<const sim::MotorBoard&>(*node).commands() & run) != 0;
    }
    // The plant has no such motor, so it cannot have power.
    return false;
  }
};
// Range leaves its end out, so there is one test for each row of the model table, and a new row is
// tried without a change here.
INSTANTIATE_TEST_SUITE_P(, DiagnosticsOfEachModel, testing::Range(0, static_cast<int>(std::size(modelRows))),
                         testing::PrintToStringParamName());

TEST_P(DiagnosticsOfEachModel, EachEnableGivesItsMotorPower) {
  using Output = sim::MotionUnit::Output;
  // Pairs each button with the role of its motor in the plant and, for the three axes, with the
  // output of a motion unit. On model 13 the Z motor has a role of its own; elsewhere it is looked
  // up as "carriage".
  const struct {
    int button;
    const char* motor;
    Output output = {};
  } enables[] = {
      {ID_DEBUG_X_ENABLE, "X", Output::x_enable},
      {ID_DEBUG_Y_ENABLE, "belt", Output::y_enable},
      {ID_DEBUG_Z_ENABLE, GetParam() == 13 ? "Z" : "carriage", Output::z_enable},
      {ID_DEBUG_UNWINDER_ENABLE, "unwinder"},
      {ID_DEBUG_WINDER_ENABLE, "winder"},
  };
  ASSERT_TRUE(program.Start());
  // There the buttons work the unwinder only while its selector stands in the middle.
  if (ModelIs(models::vxkFamily)) program.Do("set key.unwinder_runs_forward 0");
  program.LogIn(levelDeveloper);
  program.Tap(ID_ENTER_MAINTENANCE);
  AwaitRefresh();
  int tried = 0;
  for (const auto& [button, motor, output] : enables) {
    // Models differ in the buttons they have. The count at the end keeps a page that shows fewer
    // than two of them from passing.
    if (!program.IsShown(button)) continue;
    SCOPED_TRACE(motor);
    ++tried;
    for (const bool on : {true, false}) {
      // A button may go round three steps, two of them lit, so switching off can take two presses.
      // None is made if the state is already right.
      for (int taps = 0; program.State(button) != on && taps < 2; ++taps) Run(button);
      EXPECT_EQ(program.State(button), on);
      // The lamp alone would not prove anything, so the plant is asked too, with up to 10 seconds
      // for the motor to follow.
      EXPECT_TRUE(program.RunUntil([&] { return HasPower(motor, output) == on; }, 10'000));
    }
  }
  EXPECT_GE(tried, 2);
}

TEST_F(VxkEvoDiagnostics, PowerSignalsAndTheWipersSpeed) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  ExpectLimitSwitchesOk();
  program.TakePicture("diagnostics_3");
  const auto power = [] { return CTRL_GetStatusBits({StatusCode::yPower, StatusCode::yKeepPosition}); };
  // Brings the button to its dark step, from where the three steps below are counted. Two taps are
  // enough from any of them: 0b01 goes through 0b11 to 0b00.
  for (int taps = 0; power() != 0 && taps < 2; ++taps) program.Tap(ID_DEBUG_Y_ENABLE);
  for (const unsigned expected : {0b01, 0b11, 0b00}) {
    Run(ID_DEBUG_Y_ENABLE);
    EXPECT_EQ(power(), expected);
    // The lamp tells only dark from lit, so it looks the same for 0b01 and 0b11.
    EXPECT_EQ(program.State(ID_DEBUG_Y_ENABLE), expected != 0);
  }
  // The beeper sounds only while the button is held, which is why it is pressed and released in
  // two steps.
  program.Press(ID_BEEP);
  EXPECT_EQ(Plotter.beacon.beeper, 1);
  program.Release();
  EXPECT_EQ(Plotter.beacon.beeper, 0);

  Run(ID_DEBUG_CAPPING_DOWN);
  Choose(ID_DEBUG_X_MOVETO, "Maintenance");
  Run(ID_DEBUG_CHECK_WIPER_SPEED);
  EXPECT_THAT(program.Text(ID_DEBUG_CHECK_WIPER_SPEED), StartsWith("Speed: "));
  EXPECT_EQ(program.State(ID_DEBUG_CHECK_WIPER_SPEED), 1);
  EXPECT_TRUE(program.IsOn("wiper.down"));

  // A wiper that cannot move gives no speed, so the button has to drop the earlier reading and go
  // back to its caption and dark lamp.
  program.Do("jam 103 wiper");
  Run(ID_DEBUG_CHECK_WIPER_SPEED);
  EXPECT_EQ(program.Text(ID_DEBUG_CHECK_WIPER_SPEED), "Check speed");
  EXPECT_EQ(program.State(ID_DEBUG_CHECK_WIPER_SPEED), 0);
}

TEST_F(Vx4Diagnostics, WiperAndDurabilityRunAndAFaultyDriveIsReset) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  ExpectLimitSwitchesOk();
  ExpectToSwitch(ID_DEBUG_VACUUM_PLATE, "vacuum_plate");
  Run(ID_DEBUG_CAPPING_DOWN);
  Choose(ID_DEBUG_X_MOVETO, "Maintenance");
  EXPECT_NE(Jog(ID_DEBUG_WIPER_JOG, "wiper"), 0);
  Run(ID_DEBUG_WIPER_HOME);
  EXPECT_EQ(program.State(ID_LED_WIPER_DOWN), 1);
  // The lowered wiper must leave its place and come back to it, so both positions are checked at
  // the plant.
  Choose(ID_DEBUG_WIPER_MOVETO, "Start");
  EXPECT_FALSE(program.IsOn("wiper.down"));
  Choose(ID_DEBUG_WIPER_MOVETO, "Down");
  EXPECT_TRUE(program.IsOn("wiper.down"));

  // This run goes on until the button is tapped again, so it is not awaited as a command. Its
  // caption counts meanwhile, and the second tap brings the plain one back.
  program.Tap(ID_DEBUG_Z_DURABILITY);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z.speed") != 0; }, 2000));
  AwaitRefresh();
  EXPECT_THAT(program.Text(ID_DEBUG_Z_DURABILITY), StartsWith("0001 "));
  program.Tap(ID_DEBUG_Z_DURABILITY);
  EXPECT_EQ(program.Text(ID_DEBUG_Z_DURABILITY), "Durability");

  program.Do("fail 0:11 A320");
  ASSERT_TRUE(program.AwaitBox("Following error"));
  program.TakePicture("diagnostics_box");
  program.Answer("Maintenance");
  AwaitRefresh();
  program.TakePicture("diagnostics_fault");
  // While the X drive has a fault, its enable button is hidden. It comes back only after the
  // reset, hence the wait.
  EXPECT_FALSE(program.IsShown(ID_DEBUG_X_ENABLE));
  program.Tap(ID_DEBUG_X_DRIVE_RESET);
  EXPECT_TRUE(program.RunUntil([&] { return program.IsShown(ID_DEBUG_X_ENABLE); }, 5000));

  program.Hold(ID_EXIT_TO_SHELL);
  EXPECT_EQ(program.AwaitEnd(), 0);
}

TEST_F(Vx4Diagnostics, DrivesAreSwitchedAndHomedAndTheWiperMakesACycle) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  Run(ID_DEBUG_CAPPING_DOWN);
  Choose(ID_DEBUG_X_MOVETO, "Wiper 1");
  // Tapped without waiting for the end, because the raised wiper can only be seen during the
  // cycle. After Finish it has to be down again.
  program.Tap(ID_DEBUG_WIPING);
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("wiper.down"); }));
  Finish();
  EXPECT_TRUE(program.IsOn("wiper.down"));

  // Z is homed in the same way, so that its motion is seen before the lamp is checked.
  program.Tap(ID_DEBUG_Z_HOME);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z.speed") != 0; }, 5000));
  Finish();
  EXPECT_EQ(program.State(ID_DEBUG_Z_HOME), 1);

  // Their lamps follow the drives. Six presses go round two steps as well as three.
  for (const int button : {ID_DEBUG_Z_ENABLE, ID_DEBUG_Z_UNLOCK, ID_DEBUG_X_ENABLE}) {
    // Repeated states fall together in the set, so it has to end up holding both dark and lit,
    // however many steps the button has.
    std::set<int> states;
    for (int press = 0; press < 6; ++press) {
      Run(button);
      states.insert(program.State(button));
    }
    EXPECT_EQ(states, (std::set{0, 1})) << button;
  }
}

struct BigRollDiagnostics : Diagnostics {
  BigRollDiagnostics() : Diagnostics({11, sim::Variant::big_roll}) {}
};

TEST_F(BigRollDiagnostics, RollsTurnWhileHeldAndTellTheirDiameters) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  program.TakePicture("diagnostics_big_roll");
  // A roll does not pull at a dancer that is above its set point.
  program.Do("set unwinder.dancer 400");
  program.Do("set winder.dancer 400");
  ExpectToJogEnabledOrNot(ID_DEBUG_UNWINDER_ENABLE, ID_DEBUG_UNWINDER_JOG_FWD, ID_DEBUG_UNWINDER_JOG_REV,
                          "unwinder", "1:14");
  // The winder's two buttons are given the other way round than those of the other rolls. The
  // check takes either order, as it asks only for opposite ways.
  ExpectToJogEnabledOrNot(ID_DEBUG_WINDER_ENABLE, ID_DEBUG_WINDER_JOG_REV, ID_DEBUG_WINDER_JOG_FWD, "winder",
                          "1:15");
  ExpectToJogEnabledOrNot(ID_DEBUG_FEEDER_ENABLE, ID_DEBUG_FEEDER_JOG_FWD, ID_DEBUG_FEEDER_JOG_REV, "feeder",
                          "1:16");

  // The line's number is looked up once and then read after the diameter has changed. The reading
  // stands behind a "[" in the text, so the number is taken from there, within 3 of the 300 that
  // was set.
  const int diameter = Input("Unwinder diameter");
  program.Do("set unwinder.diameter 300");
  AwaitRefresh();
  const std::string text = program.Text(diameter);
  EXPECT_NEAR(std::stod(text.substr(text.find('[') + 1)), 300, 3) << text;
  EXPECT_EQ(program.State(diameter), 0);
  EXPECT_EQ(program.State(Input("Unwinder sensor")), 0);
}

TEST_F(CorvinaDiagnostics, WasherAndPressureRoll) {
  ASSERT_TRUE(program.StartAndHome());
  Open();
  ExpectToSwitch(ID_DEBUG_WASHER_TOGGLE, "washer.up");
  ExpectToSwitch(ID_DEBUG_WASHER_WATER1, "washer.water.1");
  ExpectToSwitch(ID_DEBUG_WASHER_BLADE_RAISE, "blade.up");
  ExpectToSwitch(ID_DEBUG_WASHER_BLADE_ROTATE, "blade.turned_up");

  // S is homed before it is sent anywhere. Its field takes a position, so 5000 is added to the
  // count shown.
  Run(ID_DEBUG_S_HOME);
  const int target = Shown(ID_DEBUG_S_ENCODER) + 5000;
  Enter(ID_DEBUG_S_ENCODER, target);
  EXPECT_NEAR(Shown(ID_DEBUG_S_ENCODER), target, 20);
  ExpectToJogThereAndBack(ID_KEYPAD_MOVING_ROLL_JOG_FWD, ID_KEYPAD_MOVING_ROLL_JOG_REV, "moving_roll");

  // With the drawer no longer in, the page has to block the washer's button and not just put out
  // the lamp.
  program.Do("set washer.drawer_in 0");
  program.RunFor(1500);
  EXPECT_EQ(program.State(ID_DEBUG_WASHER_IN), 0);
  EXPECT_FALSE(program.IsEnabled(ID_DEBUG_WASHER_TOGGLE));
}

TEST_F(CorvinaDiagnostics, TheUnwinderTurnsWhileHeld) {
  ASSERT_TRUE(program.StartAndHome());
  // The page's buttons work the unwinder only with its selector in the middle, so this has to come
  // before the jogs.
  program.Do("set key.unwinder_runs_forward 0");
  Open();
  AwaitRefresh();
  ExpectToJogEnabledOrNot(ID_DEBUG_UNWINDER_ENABLE, ID_DEBUG_UNWINDER_JOG_FWD, ID_DEBUG_UNWINDER_JOG_REV,
                          "unwinder", "1:14");
}

TEST_F(CorvinaDiagnostics, OneZMotorIsJoggedAndTheOtherAlignedToIt) {
  // The elements are numbered from ID_ZM_ENCODER, and those of the second motor stand 20 after
  // those of the first: position 10 and 30, homing 11 and 31.
  constexpr int position1 = ID_ZM_ENCODER[10], encoder1 = ID_ZM_ENCODER[20], zeroEncoder1 = ID_ZM_ENCODER[21];
  constexpr int copyToEncoder1 = ID_ZM_ENCODER[22], position2 = ID_ZM_ENCODER[30],
                alignMotor2 = ID_ZM_ENCODER[33];
  ASSERT_TRUE(program.StartAndHome());
  Open();
  Run(ID_DEBUG_CAPPING_DOWN);
  Run(ID_DEBUG_Z_ADV_DIAG);
  program.TakePicture("z_motors");
  program.Tap(ID_ZM_ENCODER);
  ASSERT_EQ(program.Page(), "AdvancedZdiag");

  EXPECT_FALSE(program.IsEnabled(ID_M1_UP));
  // The single motor can be jogged only with the service key turned; until then its button stays
  // disabled.
  program.Do("set key.service 1");
  AwaitRefresh();
  // The second motor must not move along with the first. The jog leaves it lower, so aligning has
  // to raise it until both positions agree within 3 counts.
  const double other = program.Value("z2");
  EXPECT_GT(Jog(ID_M1_UP, "z", 600), 0);
  EXPECT_NEAR(program.Value("z2"), other, 0.001);
  Run(alignMotor2);
  EXPECT_GT(program.Value("z2"), other);
  EXPECT_NEAR(Shown(position2), Shown(position1), 3);

  const int height = Shown(encoder1);
  // A short tap must change nothing; the encoder is set to zero only by holding the button.
  Run(zeroEncoder1);
  EXPECT_EQ(Shown(encoder1), height);
  program.Hold(zeroEncoder1);
  Finish();
  EXPECT_EQ(Shown(encoder1), 0);
  // Both motors were aligned above, so copying from the other one gives back about the height that
  // was lost by zeroing.
  program.Hold(copyToEncoder1);
  Finish();
  EXPECT_NEAR(Shown(encoder1), height, 5);

  program.Tap(ID_BACK);
  EXPECT_EQ(program.Page(), "Diagnostics");
}

TEST_F(CorvinaDiagnostics, ASlantingBeamIsLevelledOnItsPage) {
  constexpr int homeMotor1 = ID_ZM_ENCODER[11], homeMotor2 = ID_ZM_ENCODER[31],
                alignMotor2 = ID_ZM_ENCODER[33];
  // The difference between the beam's two ends: zero when it is level, positive when the first
  // motor stands higher.
  const auto slant = [&] { return program.Value("z") - program.Value("z2"); };
  // Checks the text of the first box and then dismisses whatever else has come up, as a mismatch
  // may raise several.
  const auto closeBoxes = [&](std::string_view told) {
    EXPECT_TRUE(program.AwaitBox(told));
    while (program.Box()) program.Dismiss();
  };
  ASSERT_TRUE(program.StartAndHome());
  Open();
  program.Press(ID_HEADS_UP);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z") > -11.5; }));
  // Jammed while the heads are rising, so one end stays behind and the beam slants. Freeing the
  // motor afterwards does not level it, so the mismatch is reported again at the next start.
  program.Do("jam 1:1");
  closeBoxes("Encoders mismatch");
  program.Do("unjam 1:1");
  program.Give(ID_EXIT_MAINTENANCE);
  ASSERT_TRUE(program.AwaitStart());
  closeBoxes("Encoders mismatch");
  const double slants = slant();
  EXPECT_GT(slants, 0.8);
  // Homing has to refuse a slanting beam without moving it, hence the narrow limit of 0.001.
  program.Tap(ID_INITIALIZE);
  closeBoxes("Encoders mismatch");
  EXPECT_NEAR(slant(), slants, 0.001);

  program.LogIn(levelAdministrator);
  program.Tap(ID_ENTER_MAINTENANCE);
  Run(ID_DEBUG_Z_ADV_DIAG);
  // The order counts: each motor finds its own zero first, and only then is the second aligned to
  // the first. After that the ordinary homing works again.
  for (const int button : {homeMotor1, homeMotor2, alignMotor2}) Run(button);
  EXPECT_NEAR(slant(), 0, 0.05);
  program.Give(ID_EXIT_MAINTENANCE);
  ASSERT_TRUE(program.AwaitStart());
  EXPECT_TRUE(program.Home());
  EXPECT_NEAR(slant(), 0, 0.05);
}

TEST_F(CorvinaDiagnostics, ASlantingBeamTakesTheReadinessAndHomingTellsWhy) {
  ASSERT_TRUE(program.StartAndHome());
  program.Touch(ID_LEFT, 300);  // lifts the heads
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z") > -11.5; }));
  program.Do("jam 1:1");
  const auto closeBoxes = [&] {
    EXPECT_TRUE(program.AwaitBox("Encoders mismatch"));
    while (program.Box()) program.Dismiss();
  };
  closeBoxes();
  program.Do("unjam 1:1");
  // The error takes the homed state away, so the program falls back to the start page. Homing from
  // there gives the same reason and must not leave the page.
  ASSERT_TRUE(program.AwaitPage("StartupPage"));
  program.Tap(ID_INITIALIZE);
  closeBoxes();
  EXPECT_EQ(program.Page(), "StartupPage");
}

struct LogsPage : Diagnostics {
  LogsPage() : Diagnostics(11, "-simulator -no_ctrl") {}
  // Puts drive D into the test's own folder. The base class is built first, so the folder is known
  // here, and the override ends before the program does.
  const plat::SettingOverride drive{"drive.D", (program.folder.path() / "stick").string()};
};

TEST_F(LogsPage, TheArchiveIsOnTheStickWholeOrTheOperatorIsTold) {
  ASSERT_TRUE(program.Start());
  Open("LogsPage", levelUser);
  program.TakePicture("logs");
  EXPECT_TRUE(program.IsEnabled(ID_CTRL1_LOG));
  EXPECT_FALSE(program.IsEnabled(ID_CTRL4_LOG));
  // No stick is there yet, so there is nowhere to write a backup.
  EXPECT_FALSE(program.IsEnabled(ID_BACKUP_LOGS));

  // Noon UTC, so the date stays the same in time zones less than twelve hours away. It gives the
  // 210305 in the file's name; in the order number the slashes and the colon become underscores,
  // which keeps the file on the stick.
  constexpr int noonOf5March2021 = 1'614'945'600;
  MachineIdentity.set(
      {.manufacturingId = "", .installationDate = noonOf5March2021, .orderNumber = "/../A:1"});
  std::filesystem::create_directory("stick");
  AwaitRefresh();
  Run(ID_BACKUP_LOGS);
  // Zip files begin with "PK". A missing file reads as empty text and fails the check too.
  EXPECT_THAT(plat::read_file("stick/Logs-_.._A_1-210305.zip").value_or(""), StartsWith("PK"));

  // Pulled before the page has seen it.
  std::filesystem::remove_all("stick");
  // Executes the command directly, as the button might already be disabled by the next refresh.
  // The failed backup must not create the stick's folder either.
  program.OnPanel([] { ThePanel->ExecuteAsync(ID_BACKUP_LOGS); });
  program.AnswerBox("Backup failed!", "Ok");
  EXPECT_FALSE(std::filesystem::exists("stick"));

  // Opened this time at the default developer level, where the operator's button for the first log
  // is gone and the graph can be opened instead.
  Open("LogsPage");
  EXPECT_FALSE(program.IsShown(ID_CTRL1_LOG));
  program.Tap(ID_XXX1);
  EXPECT_TRUE(program.OnPanel([] { return TheGraph.IsOpen(); }));
  program.OnPanel([] { TheGraph.Close(); });
}

}  // namespace
