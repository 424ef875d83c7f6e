/*
 * Checks that the fetch operations of plat::Shared return the value from before the change, and
 * that numbers outside an integer type are refused or clamped.
 */
#include "platform/threads/shared.h"

#include <gtest/gtest.h>

#include "platform/number.h"

TEST(Shared, ReadsAndWritesLikeAPlainVariable) {
  plat::Shared<int> word = 3;
  word = word + 4;
  EXPECT_EQ(word, 7);
  EXPECT_EQ(word.fetch_or(8), 7);
  EXPECT_EQ(word.fetch_and(~1), 15);
  EXPECT_EQ(word, 14);
}

TEST(Number, RefusesWhatDoesNotFit) {
  EXPECT_EQ(plat::to_integer<int>(-2.9), -2);
  // The fraction goes before the range is checked: -128.5 becomes -128, which fits.
  EXPECT_EQ(plat::to_integer<signed char>(-128.5), -128);
  EXPECT_EQ(plat::to_integer<signed char>(128), std::nullopt);
  EXPECT_EQ(plat::to_integer<long>(9.3e18), std::nullopt);
  EXPECT_EQ(plat::to_integer<unsigned>(-1), std::nullopt);
  EXPECT_EQ(plat::to_integer<int>(std::nan("")), std::nullopt);
  EXPECT_EQ(plat::clamp_to_integer<int>(1e300), std::numeric_limits<int>::max());
  EXPECT_EQ(plat::clamp_to_integer<unsigned>(-5), 0u);
}
