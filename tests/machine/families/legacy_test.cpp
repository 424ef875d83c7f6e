/*
 * Checks machines of the older models as a whole: feeding and counting media, a slow carriage
 * move, and starting without one of the units. Model numbers and command-line switches choose the
 * machine, and the simulated belt or the encoders confirm what the program believes.
 */
#include <gmock/gmock.h>

#include "../feeding.h"
#include "machine/commands/apply.h"
#include "machine/measures.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"

namespace {

// Keeps the plotter's order, so ElementsAre checks which drivers exist and how they are ordered.
std::vector<std::string> DriverNames(const PLOTTER& plotter) {
  std::vector<std::string> names;
  for (const TWFdrvPtr& driver : plotter.Drivers()) names.push_back(driver->Name());
  return names;
}

class LegacyModel : public testing::TestWithParam<int> {};

TEST_P(LegacyModel, FeedsAMetreAndCountsIt) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  // Of the models tested, 7 and 9 have no washer driver.
  EXPECT_EQ(machine.plotter.WasherDrv.IsSet(), GetParam() <= 6);

  const double start = machine.Value("belt");
  ASSERT_TRUE(FeedsAMetre(machine));
  machine.RunFor(1000);
  CTRL_UpdateEncoders();
  // The belt's way is in mm and the counter in metres, so 0.005 allows 5 mm.
  EXPECT_NEAR(MediaCounter, (machine.Value("belt") - start) / 1000, 0.005);
}
INSTANTIATE_TEST_SUITE_P(, LegacyModel, testing::Values(0, 1, 2, 3, 4, 5, 6, 7, 9));

class SlowMove : public testing::TestWithParam<int> {};

TEST_P(SlowMove, OfTheCarriageIsNotBrokenOff) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  const std::int32_t start = Parm("Motion.Carriage.PrintingPosition").GetInt(),
                     target = start + XCounts(1800);
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  ASSERT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, start, moveAbsolute, XJogSpeed()));
  // The slow move must be waited for until its end, not given up as overdue.
  EXPECT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, target, moveAbsolute, XSpeed(1)));
  CTRL_UpdateEncoders();
  EXPECT_NEAR(Plotter.XEncoderPosition, target, 10);
}
INSTANTIATE_TEST_SUITE_P(, SlowMove, testing::Values(3, 11));

TEST(LegacyFamily, RunsWithoutItsMotionUnit) {
  TestMachine machine(0, "-simulator -no_motion");
  ASSERT_TRUE(machine.Start());
  EXPECT_THAT(DriverNames(machine.plotter), testing::ElementsAre("InkSupply", "Washer"));
  // Homing has to succeed even though there is no motion driver.
  EXPECT_TRUE(machine.Home());
}

TEST(LegacyFamily, RunsWithoutItsInkSupplyUnit) {
  TestMachine machine({3, sim::Variant::uv_heaters}, "-simulator -no_inksupply");
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_THAT(
      DriverNames(machine.plotter),
      testing::ElementsAre("Motion", "Washer", "Carriage Ink Heater (1:4)", "Carriage Ink Heater (5:8)"));
  EXPECT_TRUE(FeedsAMetre(machine));
}

}  // namespace
