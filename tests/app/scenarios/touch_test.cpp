// Short touches on a sound machine. What only prepares a movement comes to its end, and the next touch goes
// on from there; no box asks for anything.
#include "app/scenarios/scenario.h"
#include "machine/commands/commands.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/shared_variables.h"

namespace {

class ShortTouches : public ModelScenario {
 protected:
  /// Returns once the panel takes touches again.
  void Touch(int id, int ms) {
    program.Touch(id, ms);
    for (int round = 0; round < 5; ++round) program.OnPanel([] {});  // it has noticed
    program.RunFor(50);
    program.Release();  // once more, as that waits
    program.RunFor(300);
    ASSERT_EQ(program.Box(), std::nullopt);
  }
  /// In mm, for good.
  [[nodiscard]] double WayOf(const std::string& axis, int id, int ms) {
    const double start = program.Value(axis);
    Touch(id, ms);
    return std::abs(program.Value(axis) - start);
  }

  static constexpr double standstill = 0.2, movement = 1;
};
INSTANTIATE_TEST_SUITE_P(Scenario, ShortTouches, testing::Values(3, 8, 11, 12));

TEST_P(ShortTouches, GoOnWhereTheLastOneHasEnded) {
  ASSERT_TRUE(GetsReady());
  EXPECT_LT(WayOf("x", ID_LEFT, 300), standstill) << "it lifts the heads";
  EXPECT_GT(WayOf("x", ID_LEFT, 300), movement);
  Touch(ID_LEFT, 1000);
  program.Touch(ID_RIGHT, 300);
  // The drive tells its speed every 250 ms. So it takes up to 300 until the carriage is known to stand.
  EXPECT_GT(WayOf("x", ID_LEFT, 1000), 50) << "while the carriage still slows down";
  program.Tap(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  ASSERT_TRUE(IsReady());

  // The feed button stops what it prepares, and asks anew.
  constexpr double quickestFeed = 3;  // mm; some rolls are ready within half a second
  const bool hasWasher = ThePlotter->WasherDrv.IsSet();
  Parm("Status.Washer").SetInt(1);
  const double start = program.Value("belt");
  program.Touch(ID_MEDIA_FEED_FWD);
  program.RunFor(300);
  Touch(ID_MEDIA_FEED_FWD, 50);
  program.RunFor(7000);
  EXPECT_LT(program.Value("belt") - start, quickestFeed);
  EXPECT_FALSE(program.Box() || (hasWasher && program.IsOn("washer.up")));
  Touch(ID_MEDIA_FEED_FWD, 50);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("belt") - start > 10; }, 20'000));
  program.Tap(ID_MEDIA_FEED_FWD);
  EXPECT_TRUE(StandsWithin2s("belt"));

  // An arrow has its washer rise, and then feeds.
  ASSERT_TRUE(!hasWasher || CTRL_Execute(CMD_WASHER | commandWait, 0));
  EXPECT_LT(WayOf("belt", ID_DOWN, 100), quickestFeed);
  EXPECT_TRUE(!hasWasher || program.IsOn("washer.up"));
  if (family == sim::Family::vxk) {
    program.RunFor(1000);
    EXPECT_EQ(program.Value("washer.brushes"), 0);
    EXPECT_FALSE(program.IsOn("washer.water.1"));
  }
  EXPECT_GT(WayOf("belt", ID_DOWN, 2500), movement);
  EXPECT_EQ(MediaFeeding.Value(), feedingStopped);
}

}  // namespace
