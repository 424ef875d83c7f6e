/*
 * Sends errors to CTRL_HandleError, directly or as a warning from a simulated unit, and checks
 * what goes out of service: inks, axis power, the wiper, the feed. The first two tests need no
 * started machine, because they write the shared Plotter words and parameters themselves and read
 * them back after the call. The last two start and home the simulation first, since they measure
 * movement.
 */
#include "machine/commands/modes.h"

#include <gmock/gmock.h>

#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "support/test_machine.h"

namespace {

// A row's mask counts inks from zero, while sub2 counts them from one: in the row with sub1 = 31
// and sub2 = 3 the mask is 0b100, so ink 2 goes. With common valves sub2 = 3 takes all four, and
// sub2 = 6 lies beyond the four colours and takes none.
TEST(Modes, AnErrorTakesTheInksThatItConcernsOutOfService) {
  const struct {
    int unit, code, sub1, sub2;
    bool commonValves;
    unsigned inks;
  } cases[] = {
      {0, 64, 32, 0, false, 0b1111},   {0, 64, 34, 0, false, 0},        {0, 62, 51, 2, false, 0b1111},
      {104, 500, 3, 0, false, 0b1111}, {104, 500, 31, 3, false, 0b100}, {104, 500, 51, 3, true, 0b1111},
      {104, 500, 31, 6, false, 0},     {104, 500, 31, 0, true, 0},      {103, 500, 3, 0, false, 0},
  };
  TestMachine machine(0);
  Parm("HeadsLayout.NumberOfColors").SetInt(4);
  for (const auto& [unit, code, sub1, sub2, commonValves, inks] : cases) {
    SCOPED_TRACE(testing::Message() << code << "/" << sub1 << "/" << sub2 << " of " << unit);
    machine.plotter.ink.commonValves = commonValves;
    for (int ink = 0; ink < inkChannelLimit; ++ink) {
      Parm("InkSupply.Color%d.DisableInkLoading", ink).SetInt(0);
      Plotter.inkSupply.valveA[ink] = 1;
    }
    // Power is on and the event clear before each row, so the last two checks prove that this
    // row's error changed them, even where no ink is taken.
    Plotter.x.power = Plotter.y.power = 1;
    CTRL_ResetErrorEvent();

    TWFerrorEvent error;
    std::tie(error.unit, error.code, error.sub1, error.sub2) = std::tie(unit, code, sub1, sub2);
    CTRL_HandleError(&error);
    for (int ink = 0; ink < inkChannelLimit; ++ink) {
      const bool isTaken = (inks >> ink & 1) != 0;
      EXPECT_EQ(Parm("InkSupply.Color%d.DisableInkLoading", ink).IsOn(), isTaken) << ink;
      EXPECT_EQ(Plotter.inkSupply.valveA[ink], !isTaken) << ink;
    }
    EXPECT_TRUE(ErrorEvent().is_set());
    EXPECT_FALSE(Plotter.x.power || Plotter.y.power);
  }
}

TEST(Modes, OnlyALegacyMachineKnowsItsUnitsByTheirIds) {
  TestMachine machine(13);
  const auto takesInks = [](int unit, int code, int sub1) {
    Plotter.inkSupply.valveA[0] = 1;
    TWFerrorEvent error;
    std::tie(error.unit, error.code, error.sub1) = std::tie(unit, code, sub1);
    CTRL_HandleError(&error);
    return Plotter.inkSupply.valveA[0] == 0;
  };
  EXPECT_FALSE(takesInks(104, errorDriver, 3));  // the board of the fold sensors
  EXPECT_FALSE(takesInks(103, errorDriver, 91));
  EXPECT_FALSE(WiperLost);
  EXPECT_TRUE(takesInks(0, errorIss, issInkLoadingFailure));
}

TEST(Modes, ALostWiperLiftsTheHeadsWithoutHoldingTheCycleUp) {
  TestMachine machine(3);
  ASSERT_TRUE(machine.StartAndHome());
  machine.plant.device<sim::MotionUnit>("103").warn(91);
  EXPECT_TRUE(machine.AwaitError(errorDriver, 91, 1000));
  EXPECT_TRUE(WiperLost);
  // The unsigned difference stays right if the counter wraps. More than 20 cycles in 200 ms shows
  // that no cycle waits for the lift to finish.
  const std::uint32_t cycles = machine.plotter.statistics.cycles;
  machine.RunFor(200);
  EXPECT_GT(machine.plotter.statistics.cycles - cycles, 20U);
  EXPECT_TRUE(machine.RunUntil([&] { return std::abs(machine.Value("z")) < 0.1; }, 20'000));
}

TEST(Modes, AnEmergencyStopsTheFeed) {
  TestMachine machine(8);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingForward));
  machine.RunFor(500);
  // No simulated time is run between this call and the checks, so the feed must have stopped by
  // the time the handler returns.
  CTRL_HandleError(nullptr);
  EXPECT_EQ(MediaFeeding.Value(), feedingStopped);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  EXPECT_TRUE(ErrorEvent().is_set());
}

}  // namespace
