/*
 * Checks that values are read by their type, with a wrong type or index giving an empty result,
 * and that an answer owns the texts put into it.
 */
#include "frameworklib/automation/driver/values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/core/last_log_line.h"

using testing::HasSubstr;

// A pointer would otherwise turn into bool and pass as a value.
static_assert(!std::is_convertible_v<int*, TWFvalue>);

TEST(Values, AreReadByTypeAndAWrongOneIsLogged) {
  const auto read = [](TWFvalues given) {
    const TWFvalues values = given.About("Key");
    EXPECT_EQ(values.Integer(0), 1);
    EXPECT_EQ(values.Real(0), 1.0);
    EXPECT_EQ(values.Real(1), 2.5);
    EXPECT_EQ(values.Text(2), "text");
    EXPECT_EQ(values.Integer(3), 7);
    // Indexes start at 0 but the log counts from 1, so index 1 is "value 2 of 4".
    EXPECT_FALSE(values.Integer(1));
    EXPECT_THAT(last_log_line(), HasSubstr("Key: value 2 of 4 is not a whole number"));
    EXPECT_FALSE(values.Text(0));
    EXPECT_FALSE(values.Real(2));
    EXPECT_FALSE(values.Integer(4));
  };
  const plat::Shared<std::uint8_t> word = 7;
  read({true, 2.5, "text", word});
}

TEST(Values, AnAnswerKeepsItsTexts) {
  TWFanswer answer;
  for (int i = 0; i < 200; ++i) answer.Add("a text too long to lie in place " + std::to_string(i));
  EXPECT_EQ(answer.Text(0), "a text too long to lie in place 0");
  // The new text comes from the answer itself, so Set must copy it before dropping the old ones.
  answer.Set({-1, *answer.Text(199)});
  EXPECT_EQ(answer.size(), 2u);
  EXPECT_EQ(answer.Text(1), "a text too long to lie in place 199");
}
