/*
 * Runs the built-in unwinder of a simulated model 13 and compares what its roll and drive do with
 * the warnings and errors of the machine. The tests turn key switches through the plant, give belt
 * commands, let simulated time pass and then read the turns of the roll or the torque of the
 * drive. With both direction switches off the roll is jogged or held by hand. Once one is chosen,
 * the unwinder searches its direction and warns until it has found it. Job state and error box are
 * shared variables, so a test that changes them sets them back.
 */
#include <gmock/gmock.h>

#include "../feeding.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "simulation/devices/drives/lxm32_drive.h"

namespace {

class VxkUnwinder : public testing::Test {
 protected:
  // The 200 ms let the control see the switch. They count in what a test measures next: a key has
  // been held that long before TurnsIn() starts.
  void Set(const std::string& key, bool on) {
    machine.Do("set key.unwinder_" + key + (on ? " 1" : " 0"));
    machine.RunFor(200);
  }
  /// As a job does between its passes.
  void Advance(int times) {
    JobState = JobStateCode::printing;
    for (; times > 0; --times) {
      ASSERT_TRUE(CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(100), moveRelative, 1000));
      machine.RunFor(2500);
    }
  }
  /// By how much the roll turns in that time.
  double TurnsIn(int ms) {
    const double before = machine.Value("unwinder");
    machine.RunFor(ms);
    return machine.Value("unwinder") - before;
  }
  int Torque() {
    machine.RunFor(500);
    return drive.torque();
  }

  // Must stay before `drive`, which refers into its plant and is initialised second.
  TestMachine machine{13};
  sim::Lxm32Drive& drive = machine.plant.device<sim::Lxm32Drive>("1:14");
};

TEST_F(VxkUnwinder, JogsByItsKeysOnlyWhileTheCoversAreClosed) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(5000);
  Set("reverse", true);
  EXPECT_NEAR(TurnsIn(600), -0.1, 0.01);
  Set("reverse", false);
  EXPECT_EQ(TurnsIn(500), 0);

  // Between short presses the drive keeps its power. Otherwise none of them would turn the roll.
  const double before = machine.Value("unwinder");
  for (int press = 0; press < 5; ++press) Press(machine, "unwinder_reverse");
  EXPECT_LT(machine.Value("unwinder"), before - 0.02);

  Set("forward", true);
  machine.Do("set cover 1");
  machine.RunFor(300);
  EXPECT_EQ(TurnsIn(1000), 0);
  machine.Do("set cover 0");
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.carriageHalt == 0; }));
  // The key was held all the while, so it is released first to make this a new press. The roll
  // then stands for 1200 ms, the 200 of Set() included, and turns within the next 600.
  Set("forward", false);
  Set("forward", true);
  EXPECT_EQ(TurnsIn(1000), 0);
  EXPECT_GT(TurnsIn(600), 0.03);
}

TEST_F(VxkUnwinder, IsHeldByHandUntilAnEmergency) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(5000);
  for (const int ms : {20, 200, 2000}) {
    SCOPED_TRACE(ms);
    machine.plotter.UnwinderDrv.Axis().Jog(true, directionForward, 0);  // as the diagnostics page enables it
    Parm("UnwinderOn").SetInt(1);
    ASSERT_TRUE(machine.RunUntil([&] { return drive.is_enabled(); }, 3000));
    machine.StopFor(ms, "emergency");
    machine.RunFor(2000);
    // RunUntil() would end at the first moment of power, so this shows that the hold does not come
    // back by itself, however short the emergency was.
    EXPECT_FALSE(machine.RunUntil([&] { return drive.is_enabled(); }, 5000));
    EXPECT_FALSE(Parm("UnwinderOn").IsOn());
    machine.TakeErrors();
    machine.CloseErrorBox();
  }
}

TEST_F(VxkUnwinder, IsHeldOnlyWhileTheBeltStands) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("UnwinderOn").SetInt(1);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  for (int feed = 0; feed < 3; ++feed) {  // the first one leaves the web tight
    // From the second pass on this also checks the stop before it: the drive must take hold again
    // within 3 s.
    ASSERT_TRUE(machine.RunUntil([&] { return drive.is_enabled(); }, 3000));
    ASSERT_TRUE(Feed(feedingForward));
    machine.RunFor(5000);
    EXPECT_GT(TurnsIn(2000), 0.1) << "the belt pulls the web off the roll";
    ASSERT_TRUE(Feed(feedingStopped));
  }
  EXPECT_THAT(machine.plant.damage(), testing::IsEmpty());
}

TEST_F(VxkUnwinder, StandsAndWarnsWhenItsSelectorIsWrong) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(5000);
  Set("runs_reverse", true);
  // Longer than the 3000 ms in which the right direction clears the warning below, so this warning
  // is not just that of a search still under way.
  machine.RunFor(3500);
  EXPECT_TRUE(HasMachineWarning(warningBuiltinUnwinderNotReady));
  EXPECT_EQ(TurnsIn(1000), 0);

  Set("runs_reverse", false);
  EXPECT_FALSE(HasMachineWarning(warningBuiltinUnwinderNotReady));
  machine.Do("set unwinder.dancer 300");
  machine.RunFor(100);  // else the search may begin before its sensor has told
  // Not by Set(), whose 200 ms would pass unwatched. The warning must first be seen to come,
  // otherwise the wait for its end could succeed before the search has begun.
  machine.Do("set key.unwinder_runs_forward 1");
  EXPECT_TRUE(machine.RunUntil([] { return HasMachineWarning(warningBuiltinUnwinderNotReady); }, 500));
  EXPECT_TRUE(machine.RunUntil([] { return !HasMachineWarning(warningBuiltinUnwinderNotReady); }, 3000));
}

TEST_F(VxkUnwinder, IsPulledByTheBeltUntilItsDirectionCanBeSearched) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(5000);
  Set("runs_forward", true);
  EXPECT_GT(TurnsIn(2000), 0.1);
  EXPECT_TRUE(HasMachineWarning(warningBuiltinUnwinderNotReady));
  EXPECT_THAT(machine.plant.damage(), testing::IsEmpty());
  machine.Do("set unwinder.dancer 200");
  ASSERT_TRUE(Feed(feedingStopped));
  EXPECT_TRUE(machine.RunUntil([] { return !HasMachineWarning(warningBuiltinUnwinderNotReady); }, 3000));
}

TEST_F(VxkUnwinder, AFeedDuringTheSearchEndsItBeforeTheWebTears) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Motion.Belt.JogSpeed").SetInt(100);
  // Leaves little loose web, against 280 in the next test, where the search may finish during the
  // feed. Here the belt would soon use it up, so the search has to give way.
  machine.Do("set unwinder.dancer 100");
  Set("runs_forward", true);
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(3000);
  EXPECT_TRUE(HasMachineWarning(warningBuiltinUnwinderNotReady));
  EXPECT_GT(TurnsIn(1000), 0.1) << "the belt pulls the web off the roll";
  EXPECT_THAT(machine.plant.damage(), testing::IsEmpty());
  ASSERT_TRUE(Feed(feedingStopped));
}

TEST_F(VxkUnwinder, AFeedDuringTheSearchLetsItSucceedWhileTheWebHasItsLoop) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.StartAndHome());
  machine.Do("set unwinder.dancer 280");
  machine.RunFor(100);
  Set("runs_forward", true);
  machine.RunFor(500);
  ASSERT_TRUE(HasMachineWarning(warningBuiltinUnwinderNotReady));
  ASSERT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil([] { return !HasMachineWarning(warningBuiltinUnwinderNotReady); }, 3000));
}

TEST_F(VxkUnwinder, IsStillReadyAfterAFeedBackAndARestart) {
  ASSERT_TRUE(machine.StartAndHome());
  machine.Do("set unwinder.dancer 480");  // the roll takes no web back
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(5000);
  EXPECT_FALSE(HasMachineWarning(warningBuiltinUnwinderNotReady));
}

TEST_F(VxkUnwinder, PullsByItsTargetOnlyOnAReadyMachine) {
  Set("feeds", false);
  Plotter.unwinder.targetTorque = 100;
  Plotter.unwinder.maxTargetTorque = 15;
  ASSERT_TRUE(machine.Start());
  machine.RunFor(5000);
  EXPECT_EQ(Torque(), 0) << "also when it is limited";
  ASSERT_TRUE(machine.Home());
  // Ten times the limit of 15, which wins over the target of 100.
  EXPECT_EQ(Torque(), 150);
  ErrorBoxOpen = true;
  EXPECT_EQ(Torque(), 0);
  ErrorBoxOpen = false;

  for (int press = 0; press < 2; ++press) {
    Set("reverse", true);
    Set("reverse", false);
  }
  // Nine tenths of the 160 that a target of 100 gives in the next test. As this is below the limit
  // of 150, it shows that the two presses lowered the target.
  EXPECT_EQ(Torque(), 144);

  // A cover that was opened during a job does not turn the pull round.
  JobState = JobStateCode::awaitingRemoteMode;
  machine.Do("set cover 1");
  EXPECT_EQ(Torque(), 0);
  machine.Do("set cover 0");
  machine.RunFor(5000);
  EXPECT_EQ(Torque(), 144);
  JobState = JobStateCode::idle;

  Set("runs_forward", false);
  Set("runs_reverse", true);
  EXPECT_EQ(Torque(), -32);
  machine.Do("set media 0");
  // Without media no error may come in the first 13 s, but the one about the direction must follow
  // within 5 s more.
  machine.RunFor(13'000);
  EXPECT_THAT(machine.TakeErrors(), testing::IsEmpty());
  EXPECT_TRUE(machine.AwaitError(errorUnwinderDirection, 0, 5000));
}

TEST_F(VxkUnwinder, ItsTorqueShrinksWithTheRoll) {
  Set("feeds", false);
  Plotter.unwinder.targetTorque = 100;
  ASSERT_TRUE(machine.StartAndHome());
  Advance(6);
  EXPECT_NEAR(machine.plotter.unwinder.startDiameter, 300, 10);
  // Half the diameter needs half the torque for the same pull on the web: 160 at 300 becomes 80 at
  // 150.
  machine.Do("set unwinder.diameter 150");
  Advance(2);
  EXPECT_NEAR(Torque(), 80, 5);
  JobState = JobStateCode::idle;

  // The homing gives the belt another position.
  ASSERT_TRUE(machine.Home());
  // If the jump of the belt position were taken for web drawn off the roll, the computed diameter
  // and with it the torque would change here.
  Advance(1);
  EXPECT_NEAR(Torque(), 80, 5);
  JobState = JobStateCode::idle;

  // A new roll, which the keys turn until its web is tight.
  Set("runs_forward", false);
  machine.Do("set unwinder.diameter 300");
  Set("forward", true);
  machine.RunFor(3000);
  Set("forward", false);
  Set("runs_forward", true);
  Plotter.unwinder.targetTorque = 100;
  EXPECT_EQ(Torque(), 160);
  Advance(3);
  EXPECT_NEAR(Torque(), 160, 5);
  EXPECT_NEAR(machine.plotter.unwinder.startDiameter, 300, 10);
  JobState = JobStateCode::idle;
}

TEST_F(VxkUnwinder, AFaultThatStaysIsResetOnceASecond) {
  Set("runs_forward", false);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(5000);
  drive.ignore(sim::Drive::Demand::fault_reset);
  machine.Do("fail 1:14 2300");
  int resets = 0;
  bool wasReset = false;
  std::ignore = machine.RunUntil(
      [&] {
        constexpr std::uint16_t controlWord = 0x6040, resetFault = 0x80;
        const bool isReset = (drive.get<std::uint16_t>(controlWord) & resetFault) != 0;
        // Counts rising edges of the bit. While it is off, && skips the exchange, so the next line
        // has to clear `wasReset`.
        resets += isReset && !std::exchange(wasReset, isReset);
        wasReset = isReset;
        // Never true, so that the whole 2500 ms are watched. Resets one second apart then fall at
        // about 0, 1000 and 2000 ms, which makes three.
        return false;
      },
      2500);
  EXPECT_EQ(resets, 3);
  EXPECT_TRUE(machine.AwaitError(errorDriver));
}

}  // namespace
