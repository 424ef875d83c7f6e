// What an order becomes, and what the operator can choose. Nothing moves here.
#include "printing/job_plan.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "model/words/ink_channels.h"
#include "model/words/machine_state.h"
#include "printing/test_orders.h"

using testing::ElementsAre;

namespace {

// The catalogue is a member, so it exists before the constructor's body sets parameters. Three
// head rows of 108 mm make the advance of 324 mm that the tests below expect.
class Plans : public testing::Test {
 protected:
  Plans() {
    Parm("Motion.Carriage.EncoderResolution").SetInt(254);  // 10 counts for each mm
    Parm("Motion.Carriage.MaxSpeedRange").SetInt(500);
    HeadRowCount = 3;
  }

 private:
  const ParameterCatalogue parameters_;
};

// Of the 3000 mm ordered, 1800 - 300 mm remain. The carriage starts 20 mm ahead of the print, 280
// mm or 2800 counts past the printing position. It ends 30 mm behind the right edge plus the 900
// mm offset of row 2, so that those heads cross the whole print too.
TEST_F(Plans, APassTakesEveryHeadOverThePrint) {
  InkChannelCount = 2;
  Parm("HeadsLayout.Color%dRow%d.Offset", 1, 2).SetInt(900);
  Parm("Motion.Carriage.PrintingPosition").SetInt(5000);
  Parm("Status.PrintStart").SetInt(300);
  Parm("Settings.Carriage.XOverRunMMstart").SetInt(20);
  Parm("Settings.Carriage.XOverRunMMend").SetInt(30);

  const JobPlan plan = PlanJob({.name = "", .width = 3000, .length = 649});
  EXPECT_EQ(plan.width, 1800 - 300);
  EXPECT_NEAR(plan.startX, 5000 + 2800, 1);
  EXPECT_NEAR(plan.endX, 5000 + 18000 + 9000 + 300, 1);
  EXPECT_EQ(plan.advance, 324);
  // 649 mm is just over two advances of 324 mm, so a third swathe is needed.
  EXPECT_EQ(plan.swathes, 3);

  // Value 1 selects two rows, which advance 216 mm, and 648 / 216 is exactly 3. Three rows would
  // need only 2 swathes.
  Parm("Settings.ActiveHeadsRows").SetInt(1);
  EXPECT_EQ(PlanJob({.name = "", .length = 648}).swathes, 3) << "two rows";
}

// The print covers counts 5000 to 15000, and the overruns widen that to 0 and 20000. Limits of 0
// and 0 count as none, and limits of 2000 and 18000 cut the overrun short. Where the limits lie
// inside the print, its own edges win.
TEST_F(Plans, TheOverrunEndsWithTheCarriagesWayButNotBeforeThePrint) {
  Parm("Motion.Carriage.PrintingPosition").SetInt(5000);
  Parm("Settings.Carriage.XOverRunMMstart").SetInt(500);
  Parm("Settings.Carriage.XOverRunMMend").SetInt(500);
  constexpr struct {
    int lowest, highest;
    int start, end;
  } cases[] = {
      {0, 0, 0, 20000}, {-1000, 30000, 0, 20000}, {2000, 18000, 2000, 18000}, {6000, 9000, 5000, 15000}};
  for (const auto& [lowest, highest, start, end] : cases) {
    Parm("Motion.Carriage.MinPulsesLimit").SetInt(lowest);
    Parm("Motion.Carriage.MaxPulsesLimit").SetInt(highest);
    const JobPlan plan = PlanJob({.name = "", .width = 1000, .length = 100});
    EXPECT_EQ(std::pair(plan.startX, plan.endX), std::pair(start, end));
    EXPECT_EQ(plan.passLength, (end - start) / 10.0);
  }
}

TEST_F(Plans, TheSpeedIsTheClassesOrWhatWasCalibratedForIt) {
  // Half of 280 is the 140 expected for class 1, so the limit of 50 percent holds for calibrated
  // speeds too. Forward has no calibration here and keeps 150.
  Parm("Motion.Carriage.CalibratedSpeed2Reverse").SetInt(280);
  Parm("Settings.Carriage.SpeedLimit").SetInt(50);
  using enum PrintJobRecord::Direction;
  constexpr struct {
    int speedClass;
    PrintJobRecord::Direction direction;
    int forward, reverse;
  } cases[] = {{0, bidirectional, 100, 100},
               {1, bidirectional, 150, 140},
               {3, bidirectional, 250, 250},
               {2, unidirectional, 200, 100}};
  for (const auto& [speedClass, direction, forward, reverse] : cases) {
    const JobPlan plan = PlanJob({.name = "", .mode = {1, "", speedClass}, .direction = direction});
    EXPECT_EQ(plan.forwardSpeed, forward) << speedClass;
    EXPECT_EQ(plan.reverseSpeed, reverse) << speedClass;
  }
}

TEST_F(Plans, EachTestPrintHasItsSize) {
  Parm("TestLength").SetInt(1000);
  // The feeding cross must still get 4 swathes with a step of 0, so its count cannot come from
  // dividing a length by the advance.
  Parm("Status.Test.FeedStepMM").SetInt(0);
  constexpr struct {
    int id;
    const char* name;
    double width, advance;
    int swathes;
  } cases[] = {{25, "Test draw", 1800, 324, 2},
               {451, "Test 451", 1800, 324, 2},
               {464, "Grid", 1500, 324, 2},
               {1333, "Vertical Lines", 1500, 324, 4},
               {198, "Feeding cross", 1500, 0, 4}};
  for (const auto& [id, name, width, advance, swathes] : cases) {
    const PrintOrder order = OrderOfTestPrint(id).value();
    const JobPlan plan = PlanJob(order);
    EXPECT_EQ(std::tie(order.name, plan.width, plan.advance, plan.swathes),
              std::tie(name, width, advance, swathes));
  }
  EXPECT_FALSE(OrderOfTestPrint(200));
}

// Each choice differs from what a print gets without it, so the table shows which ids take it. Id
// 25 takes none and gets four colours, mode 1, both ways and dot size 1, while id 1332 takes
// colour, mode, direction and dot size.
TEST_F(Plans, ATestPrintTakesOnlyTheChoicesThatConcernIt) {
  constexpr int oneWay = 0, bothWays = 1;
  Parm("HeadsLayout.NumberOfColors").SetInt(4);
  for (int ink = 0; ink < 4; ++ink) {
    InkChannelColour[ink] = 1;
    InkChannelWaveform[ink].set("waveform");
  }
  Parm("Color%dTestPrint", 1).SetInt(1);
  // The parameter holds a position from 0 and the order a code, so 2 becomes mode 3.
  Parm("TestPrintMode").SetInt(2);
  Parm("TestDirection").SetInt(0);
  Parm("TestDotSize").SetInt(2);
  Parm("VoltageTestColor").SetInt(2);
  constexpr struct {
    int id;
    unsigned colours;
    int mode, direction, dotSize;
  } cases[] = {
      {25, 0b1111, 1, bothWays, 1},   {198, 0b1111, 1, bothWays, 3}, {447, 0b10, 1, oneWay, 3},
      {459, 0b10, 1, bothWays, 1},    {464, 0b10, 1, bothWays, 3},   {595, 0b100, 2, bothWays, 1},
      {1328, 0b10, 3, oneWay, 1},     {1332, 0b10, 3, oneWay, 3},    {1340, 0b1111, 3, bothWays, 1},
      {1342, 0b1111, 1, bothWays, 1},
  };
  for (const auto& [id, colours, mode, direction, dotSize] : cases) {
    const PrintOrder order = OrderOfTestPrint(id).value();
    EXPECT_EQ(order.colours, colours) << id;
    EXPECT_EQ(order.mode.code, mode) << id;
    EXPECT_EQ(PlanJob(order).isBidirectional, direction == bothWays) << id;
    EXPECT_EQ(order.dotSize, dotSize) << id;
  }
}

TEST_F(Plans, TheChoicesFollowMachineAndLayout) {
  ModelIndex = MachineModel::VX3;
  Parm("TestPrintMode").SetInt(3);
  Parm("TestDirection").SetInt(2);
  // The lists depend on the model, so this call has to follow each change of it. Choice 3 stays
  // valid here as code 4, while direction 2 falls back to 0.
  PRINT_InitPrintModes();
  EXPECT_THAT(*Parm("Settings.ActiveHeadsRows").choices(),
              ElementsAre("3: 1..3", "2: 1..2", "2: 2..3", "1: 1..1", "1: 2..2", "1: 3..3"));
  EXPECT_EQ(PRINT_TestMode().code, 4);
  EXPECT_EQ(Parm("TestDirection").GetInt(), 0);

  ModelIndex = MachineModel::VXK;
  PRINT_InitPrintModes();
  EXPECT_EQ(Parm("TestPrintMode").ChoiceCount(), 3);
  // Position 3 does not exist in a list of 3, so the mode falls back to code 1.
  EXPECT_EQ(PRINT_TestMode().code, 1);
  EXPECT_EQ(PRINT_GetModeName(4), "Unknown print mode");

  UvMachine = true;
  PRINT_InitPrintModes();
  EXPECT_THAT(*Parm("TestPrintMode").choices(), ElementsAre("600x600 20 kHz", "600x600 40 kHz"));
}

}  // namespace
