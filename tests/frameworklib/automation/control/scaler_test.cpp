/*
 * Checks the conversion between raw counts and engineering values, in both directions and at its
 * edges, and that a flag keeps a single byte.
 */
#include "frameworklib/automation/control/scaler.h"

#include <gtest/gtest.h>

#include <cmath>

#include "frameworklib/automation/control/flag.h"

TEST(Scaler, FollowsTheLineThroughItsTwoPoints) {
  Scaler scaler;
  EXPECT_EQ(scaler.SetValue(4501), 4501);
  EXPECT_EQ(scaler.ThresholdCounts(10), 10);
  ASSERT_TRUE(scaler.Calibrate(180, 0, 598, 689));
  EXPECT_FALSE(scaler.Calibrate(300, 0, 300, 689));
  // The line rises 689 over 418 counts, so 5 units are 3.03 counts. The refused call before this
  // has left the line in force.
  EXPECT_EQ(scaler.ThresholdCounts(5), 3);
  scaler.RawPtr() = 598;
  EXPECT_DOUBLE_EQ(scaler.GetValue(), 689);
  // 180 + 100 * 418 / 689 = 240.67, and the fraction is cut off.
  EXPECT_EQ(scaler.SetValue(100), 240);

  ASSERT_TRUE(scaler.Calibrate(0, 5, 100, 5));
  EXPECT_EQ(scaler.ThresholdCounts(5), 0) << "no gain";
  EXPECT_EQ(scaler.SetValue(6), 0);
}

TEST(Scaler, TellsWhereItStandsInItsRange) {
  Scaler scaler;
  scaler.Calibrate(0, 0, 1000, 500);
  scaler.SetRangeValues(100, 300);
  scaler.RawPtr() = 300;
  EXPECT_DOUBLE_EQ(scaler.Percent(), 25);
  scaler.Calibrate(0, 100, 1000, 0);
  // The value is now 70, yet the result mirrors the 25 above. That fits limits kept as the counts
  // 200 and 600, taken from the first line.
  EXPECT_DOUBLE_EQ(scaler.Percent(), 75);
}

TEST(Scaler, AnOutputKeepsTheLowWordOfWhatDoesNotFit) {
  OutputScaler scaler;
  for (const auto& [value, raw] : std::initializer_list<std::pair<double, int>>{
           {1.9, 1}, {-1.9, 0xFFFF}, {65'540, 4}, {0x1p40 + 3, 3}, {1e300, 0}, {NAN, 0}, {-INFINITY, 0}}) {
    EXPECT_EQ(scaler.SetValue(value), raw) << value;
  }
  // The value comes first here and the raw count second, the reverse of Scaler: (60 - 10) * 10 =
  // 500.
  ASSERT_TRUE(scaler.Calibrate(10, 0, 110, 1000));
  EXPECT_FALSE(scaler.Calibrate(10, 0, 10, 1000));
  EXPECT_EQ(scaler.SetInt(60), 500);
  EXPECT_EQ(scaler.RawPtr(), 500);
}

TEST(Flag, KeepsTheLowByte) {
  TWFflag flag;
  EXPECT_EQ(FLAG_SetValue(flag, 0x1FF), 0xFF);
  EXPECT_EQ(FLAG_GetU8(flag), 0xFF);
}
