/*
 * Checks how parameters become the words that drive the machine's inks and motion, and how the two
 * carriage encoders are compared. The ink tests set parameters, apply them and read the words
 * back, or let the simulated machine run until its pressures settle. The encoder tests begin with
 * the bare counter and go on to the whole check, which is started, ended and started again while
 * the machine moves. A toggle only asks for a change, so the machine must run on before its effect
 * can be seen.
 */
#include "machine/commands/apply.h"

#include <gmock/gmock.h>

#include "machine/commands/measuring/encoder_tracker.h"
#include "model/parameters.h"
#include "platform/files/files.h"
#include "support/test_machine.h"

namespace {

using Four = std::array<int, 4>;

// Copies words of different types into plain numbers, so that one comparison serves them all.
template <class Words>
Four FirstFour(const Words& words) {
  return {words[0], words[1], words[2], words[3]};
}

TEST(Apply, InksGetTheirPressureAloneInPairsOrFromTheFirst) {
  using enum InkChannelMode;
  // In the first row ink 0 alone gets a set point: ink 1 has no colour, ink 2 no target, and ink 3
  // is disabled, though its negative valve still opens. In the paired row ink 1 takes the 30 of
  // ink 0, which has no colour itself, and the other pair gets 0 as both are disabled. In the last
  // row the first target is 0, so nobody gets pressure, yet all the A valves open.
  const struct {
    InkChannelMode mode;
    Four colours, targets, faults;
    Four setPoints, negativeValves, valvesA;
  } cases[] = {
      {single, {1, 0, 1, 1}, {30, 31, 0, 33}, {0, 0, 0, 1}, {30, 0, 0, 0}, {1, 0, 0, 1}, {1, 0, 1, 0}},
      {paired, {0, 1, 1, 1}, {30, 31, 32, 33}, {0, 0, 1, 1}, {30, 30, 0, 0}, {0, 1, 1, 1}, {0, 1, 0, 0}},
      {allFromFirst,
       {0, 1, 1, 1},
       {30, 0, 32, 33},
       {0, 0, 1, 0},
       {30, 30, 30, 30},
       {0, 1, 0, 1},
       {0, 1, 0, 1}},
      {allFromFirst, {1, 1, 1, 1}, {0, 31, 32, 33}, {}, {}, {}, {1, 1, 1, 1}},
  };
  TestMachine machine(0);
  Parm("HeadsLayout.NumberOfColors").SetInt(4);
  for (const auto& inks : cases) {
    // The distance from the start of the table is the row's index, which a failure then shows.
    SCOPED_TRACE(&inks - cases);
    machine.plotter.ink.channelMode = inks.mode;
    for (int ink = 0; ink < 4; ++ink) {
      Parm("InkSet.Color%d.ColorIndex", ink).SetInt(inks.colours[ink]);
      Parm("InkSupply.Color%d.TargetMeniscus", ink).SetInt(inks.targets[ink]);
      Parm("InkSupply.Color%d.DisableInkLoading", ink).SetInt(inks.faults[ink]);
    }
    CTRL_ApplyInkChannels(true, true);
    EXPECT_EQ(FirstFour(Plotter.inkUnit.meniscusSetPoint), inks.setPoints);
    EXPECT_EQ(FirstFour(Plotter.inkSupply.negativeValve), inks.negativeValves);
    EXPECT_EQ(FirstFour(Plotter.inkSupply.valveA), inks.valvesA);
    EXPECT_EQ(FirstFour(Plotter.inkSupply.channelDisabled), inks.faults);
    // With four colours the fifth channel stays at 0, even where all take the first ink's target.
    EXPECT_EQ(Plotter.inkUnit.meniscusSetPoint[4], 0);
  }
}

TEST(Apply, ALegacyMachineGetsItsRampsAndHoldsItsMeniscus) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.Start());
  EXPECT_EQ(machine.plotter.motion.xAcceleration, 1666);
  EXPECT_EQ(Plotter.inkSupply.mainTankEmptyDelay, 16 * 60'000);
  // Parameters count the inks from 0 and the simulated machine from 1, so this is meniscus.2
  // below.
  Parm("InkSupply.Color%d.TargetMeniscus", 1).SetInt(50);
  CTRL_ApplyInkChannels(true, true);
  machine.RunFor(4000);
  EXPECT_NEAR(machine.Value("meniscus.1"), 35, 2);
  EXPECT_NEAR(machine.Value("meniscus.2"), 50, 2);
}

TEST(Encoders, ACountGoesOnBeyondItsRangeAndOverARestart) {
  WrapCounter counter;
  counter.SetRange(4001);
  counter.SetPosition(1000);
  // Readings 4001 apart mean the same place: -1000 + 4001 = 3001.
  EXPECT_EQ(counter.Update(-1000), 3001);
  EXPECT_EQ(counter.Update(1900), 1900);
  // A fall from 1900 to 10 is taken for a counter that began again at zero, so the 10 is added to
  // 1900.
  EXPECT_EQ(counter.Update(10), 1910);
}

TEST(Encoders, TheCheckWritesALineForEachStepAndUndoesAllThatItSwitchedOn) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Motion.Carriage.PrintingWidth").SetInt(401);
  EXPECT_TRUE(CTRL_CheckDualXEncoders());
  // The last digit is left open, as the carriage need not stop on the same pulse each time.
  EXPECT_THAT(plat::read_file("dual_x_enc_check.txt").value_or(""),
              testing::MatchesRegex("5669[0-9],0,0\r\n5676[0-9],0,0\r\n"));
  EXPECT_TRUE(machine.IsOn("capped"));

  // The limit lies far below the positions of about 56,700 that the first run wrote, so this check
  // cannot succeed.
  Parm("Motion.Carriage.MaxPulsesLimit").SetInt(20'000);
  EXPECT_FALSE(CTRL_CheckDualXEncoders());
  EXPECT_FALSE(DualXCheckRunning || Plotter.x.power);
  machine.TakeErrors();
}

TEST(Encoders, ACheckThatIsEndedWhileItWaitsMovesNothing) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  machine.plotter.ink.fillUp[0].request = 1;  // the check waits until this has ended
  CTRL_ToggleDualXCheck();
  machine.RunFor(50);
  CTRL_ToggleDualXCheck();
  EXPECT_FALSE(machine.RunUntil([&] { return !machine.IsOn("capped"); }, 3000));
  EXPECT_FALSE(DualXCheckRunning);
}

TEST(Encoders, ACheckThatIsAskedForAgainBeginsThoughTheLastOneHasNotEnded) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  const auto leavesCapping = [&] {
    return machine.RunUntil([&] { return !machine.IsOn("capped"); }, 20'000);
  };
  machine.plotter.ink.fillUp[0].request = 1;  // the check waits until this has ended
  // Each toggle turns the request round, so three of them mean start, end, start, and the check
  // must still be wanted afterwards.
  for (int touch = 0; touch < 3; ++touch) {
    CTRL_ToggleDualXCheck();
    machine.RunFor(20);
  }
  EXPECT_TRUE(DualXCheckRunning);
  ASSERT_TRUE(leavesCapping());

  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x") > 60; }, 20'000));
  CTRL_ToggleDualXCheck();
  machine.RunFor(500);
  CTRL_ToggleDualXCheck();  // while the heads go back into the capping
  // Both steps are needed: the heads arrive from the ended check, and only leaving once more shows
  // that the new request was kept.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.IsOn("capped"); }, 60'000));
  EXPECT_TRUE(leavesCapping());
  CTRL_AwaitDualXCheck();
  EXPECT_TRUE(machine.IsOn("capped"));
}

}  // namespace
