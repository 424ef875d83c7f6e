#include "machine/commands/startup.h"

#include "support/test_machine.h"

class EveryModel : public testing::TestWithParam<int> {};

TEST_P(EveryModel, IsHomedAndCapped) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_TRUE(machine.IsOn("capped"));
}
INSTANTIATE_TEST_SUITE_P(Startup, EveryModel, testing::Range(0, 15));
