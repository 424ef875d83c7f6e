// What a newcomer does first, in real time.
#include <gtest/gtest.h>

#include "support/eventually.h"
#include "support/simulated_run.h"

namespace {

TEST(Run, StartsAVx4AndChangesToAVx3) {
  constexpr int vx4 = 11, vx3 = 8;
  SimulatedRun run;
  ASSERT_TRUE(Eventually([&] { return run.HasStarted(vx4); }));
  ASSERT_TRUE(run.Initialize());

  // "Select model", and the row of its list.
  constexpr int x = 700, listTop = 25, rowHeight = 35;
  run.Tap(x, 13);
  run.Tap(x, listTop + vx3 * rowHeight + rowHeight / 2);
  ASSERT_TRUE(Eventually([&] { return run.HasStarted(vx3); }));
  EXPECT_TRUE(run.Initialize());
  EXPECT_TRUE(run.End());
}

}  // namespace
