/*
 * Follows a single parameter from typed text to value and from value to the text shown or stored,
 * and then what builds on that: edits, bound variables, lookup by id, choices, JSON and
 * descriptions sent by a peer. SetText judges a text by type, range and format; Format gives it
 * back for the display or for the file. Parameters with a nonzero id also enter a process-wide
 * list for as long as they live, so tests that use ids share that state.
 */
#include "frameworklib/core/parameters/parm.h"

#include <gmock/gmock.h>

#include <clocale>
#include <cstdlib>
#include <limits>
#include <memory>
#include <stdexcept>

#include "platform/clock.h"
#include "support/host/temporary_folder.h"

namespace {

TWFchoices Choices(std::vector<std::string> texts) {
  return std::make_shared<const std::vector<std::string>>(std::move(texts));
}

// The value starts at 0 even where the range excludes it, as in Number(1, 10).
TWFparm Number(double min, double max, std::string_view format = "%.2lf") {
  return {"", min, 0, max, TWFunbound<double>, 0, format};
}

TWFparm Text(std::string_view format, std::string_view excluded = {}) {
  return {"", "", nullptr, 0, format, excluded};
}

}  // namespace

TEST(Parm, ReadsATypedTextByTheRulesOfItsType) {
  struct Case {
    TWFparm parm;
    std::string_view typed;
    bool accepted;
    // Depending on the type this is the number, the index of the choice, the seconds since
    // midnight or the time of a date; for plain texts and addresses it is 0. For example 9:05:07
    // gives 9 * 3600 + 5 * 60 + 7 = 32707.
    double value;
    std::string_view shown;
    // Left empty where the file text is not compared.
    std::string_view stored;
  };
  const double noon2024 =
      static_cast<double>(plat::seconds_of({.year = 2024, .month = 2, .day = 29}, plat::Zone::local));
  // 2023 has no 29 February. That day is accepted all the same and counts as 1 March, while the
  // display keeps 29/02/23; 30 February and 31 April are refused.
  const double march2023 =
      static_cast<double>(plat::seconds_of({.year = 2023, .month = 3, .day = 1}, plat::Zone::local));
  // A refused text leaves the initial value in place. Numbers may come with blanks, a sign and a
  // unit; the words "on" and "what" count as 1 and 0, but have to fit the range, so "what" fails
  // for 1 to 10. A format that begins with a minus sign turns a typed -2.5 into 2.5. Choices take
  // a text or an index, and an unknown text selects index 0. Line ends are removed from texts,
  // since "a\r\nB.x=1" would otherwise add a second entry to the file.
  const Case cases[] = {
      {Number(0, 10), "2.5", true, 2.5, "2.50", "2.500000"},
      {Number(0, 10), " +2.5 mm", true, 2.5, "2.50", "2.500000"},
      {Number(0, 10), "11", false, 0, "0.00", "0.000000"},
      {Number(0, 0), "1e999", false, 0, "0.00", "0.000000"},
      {Number(0, 0), "inf", false, 0, "0.00", "0.000000"},
      {Number(0, 0), "nan", false, 0, "0.00", "0.000000"},
      {Number(0, 10), "on", true, 1, "1.00", "1.000000"},
      {Number(0, 10), "what", true, 0, "0.00", "0.000000"},
      {Number(1, 10), "what", false, 0, "0.00", "0.000000"},
      {Number(-10, 10), "-", true, 0, "-0", "0.000000"},
      {Number(0, 10, "-%.1lf"), "-2.5", true, 2.5, "-2.5", "2.500000"},
      {Number(0, 100, "%.0f %%"), "50 %", true, 50, "50 %", "50.000000"},
      {{"", 0, 0, 2e9, TWFunbound<int>, 0, "%.0lf"}, "7", true, 7, "7", "7"},
      {{"", 0, 0, 9, TWFunbound<std::uint8_t>, 0, "", Choices({"A", "B"})}, "B", true, 1, "B", "1"},
      {{"", 0, 0, 9, TWFunbound<std::uint8_t>, 0, "", Choices({"A", "B"})}, "C", true, 0, "A", "0"},
      {{"", 0, 0, 9, TWFunbound<std::uint8_t>, 0, "", Choices({"A", "B"})}, "1", true, 1, "B", "1"},
      {{"", 0, 0, 9, TWFunbound<std::uint8_t>, 0, "", Choices({"A", "B"})}, "2", false, 0, "A", "0"},

      {Text("%s"), "a\r\nB.x=1", true, 0, "aB.x=1", "aB.x=1"},
      {Text("%s", "=.£"), "a=b.c £é", true, 0, "abc é", "abc é"},
      {Text("%s"), std::string_view("\xE9t\xE9"), true, 0, "été", "été"},
      {Text("(%s)"), "a", true, 0, "(a)", "a"},

      {Text("%N"), "10.0.0.1", true, 0, "10.0.0.1", "10.0.0.1"},
      {Text("%N"), "010.0.0.1", true, 0, "10.0.0.1", "10.0.0.1"},
      {Text("%N"), "0.1.2.3", false, 0, "", ""},
      {Text("%N"), "1.2.3.256", false, 0, "", ""},
      {Text("%N"), "1.2.3", false, 0, "", ""},
      {Text("%N"), "1.2.3.4 & reboot", false, 0, "", ""},

      {Text("%T"), "1230", true, 45000, "12:30:00", "12:30:00"},
      {Text("%T"), "9:05:07", true, 32707, "09:05:07", "09:05:07"},
      {Text("%T"), "12.30.00", true, 45000, "12:30:00", "12:30:00"},
      {Text("%T"), "12:30", true, 45000, "12:30:00", "12:30:00"},
      {Text("%T"), "123:0", false, 0, "00:00:00", "00:00:00"},
      {Text("%T"), "2460", false, 0, "00:00:00", "00:00:00"},
      {Text("%T"), "noon", false, 0, "00:00:00", "00:00:00"},
      {Text("%T"), "", true, 0, "00:00:00", "00:00:00"},
      {Text("%D"), "290224", true, noon2024, "29/02/24", "29/02/24"},
      {Text("%D"), "29/2/2024", true, noon2024, "29/02/24", "29/02/24"},
      {Text("%D"), "29/02/23", true, march2023, "29/02/23", "29/02/23"},
      {Text("%D"), "300224", false, 0, "00/00/00", "00/00/00"},
      {Text("%D"), "26.12.1999", false, 0, "00/00/00", "00/00/00"},
      {Text("%D"), "310424", false, 0, "00/00/00", "00/00/00"},
      {Text("%D"), "010107", false, 0, "00/00/00", "00/00/00"},
      {Text("%D"), "000000", true, 0, "00/00/00", "00/00/00"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.typed);
    // SetText needs a parameter it may change, and the rows are constant.
    TWFparm parm = test.parm;
    EXPECT_EQ(parm.SetText(test.typed), test.accepted);
    EXPECT_EQ(parm.GetDouble(), test.value);
    EXPECT_EQ(parm.Format(TWFparm::forDisplay), test.shown);
    if (!test.stored.empty()) {
      EXPECT_EQ(parm.Format(TWFparm::forFile), test.stored);
    }
  }
}

TEST(Parm, OffsetBelongsToEverythingShownAndStored) {
  TWFparm parm("", 0, 7, 20, TWFunbound<int>, 0, "%.0lf");
  // The offset is added on the way out and subtracted on the way in: 7 is shown and stored as 10,
  // and a typed 12 becomes 9. The range applies to the inner value, so 23 gives the permitted 20
  // and 24 gives 21, which is refused.
  parm.SetOffset(3);
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "10");
  EXPECT_EQ(parm.Format(TWFparm::forFile), "10");
  EXPECT_TRUE(parm.SetText("12"));
  EXPECT_EQ(parm.GetInt(), 9);
  EXPECT_EQ(parm.FormatNumber(parm.max()), "23");
  EXPECT_TRUE(parm.SetText("23"));
  EXPECT_FALSE(parm.SetText("24"));
}

TEST(Parm, AFormatThatDoesNotFitIsReplacedByAPlainOne) {
  struct Case {
    std::string_view format, shown;
  };
  // A numeric format is used if it has a single ordinary conversion for a double, or none at all.
  // Given to printf with a double, "%s" or "%n" would be undefined behaviour, "%Lf" expects
  // another type and "%*f" another argument; a huge width is turned down too. In the last row,
  // width 6 with sign and zeros makes "+002.5".
  for (const Case& test : {Case{"%s", "2.50"},
                           {"%d", "2.50"},
                           {"%n", "2.50"},
                           {"%lf %lf", "2.50"},
                           {"%*f", "2.50"},
                           {"%999999999f", "2.50"},
                           {"50%", "2.50"},
                           {"%", "2.50"},
                           {"", "2.50"},
                           {"%Lf", "2.50"},
                           {"none", "none"},
                           {"100%%", "100%"},
                           {"%+06.1lf bar", "+002.5 bar"}}) {
    TWFparm parm("", 0, 2.5, 10, TWFunbound<double>, 0, test.format);
    EXPECT_EQ(parm.Format(TWFparm::forDisplay), test.shown) << test.format;
  }
  EXPECT_EQ(TWFparm("", "a", nullptr, 0, "%d%n").Format(TWFparm::forDisplay), "a");
  EXPECT_EQ(TWFparm("", "a", nullptr, 0, "").Format(TWFparm::forDisplay), "a");
}

TEST(Parm, NumbersIgnoreTheLocaleOfTheProcess) {
  const TemporaryFolder folder;
  folder.write("source",
               "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n");
  // Builds a locale with a decimal comma. Under it strtod would read "2.5" as 2 and printf would
  // show "2,50", so the parameter must not depend on either one's view of the locale.
  const int warned = std::system("localedef -c -i ./source -f UTF-8 ./comma >/dev/null 2>&1");
  // LOCPATH makes setlocale look for the new locale in the temporary folder; if it could not be
  // built, the test is skipped.
  setenv("LOCPATH", folder.path().c_str(), 1);
  if (!std::setlocale(LC_NUMERIC, "comma")) GTEST_SKIP() << "localedef gave " << warned;
  TWFparm parm = Number(0, 10);
  EXPECT_TRUE(parm.SetText("2.5"));
  EXPECT_EQ(parm.GetDouble(), 2.5);
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "2.50");
  EXPECT_EQ(parm.Format(TWFparm::forFile), "2.500000");
  // The locale belongs to the whole process and would carry over into later tests.
  std::setlocale(LC_NUMERIC, "C");
  unsetenv("LOCPATH");
}

TEST(Parm, AnEditReachesTheProgramOnlyWhenItEnds) {
  plat::Shared<int> speed;
  TWFparm parm("", 10, 20, 100, &speed, 0, "%.0lf");
  EXPECT_EQ(speed, 20);

  parm.BeginEdit();
  // 5 is below the minimum 10, so it is refused as a value, yet it stays on display, as it may be
  // the beginning of 50.
  EXPECT_FALSE(parm.SetText("5"));
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "5");
  EXPECT_TRUE(parm.SetText("50"));
  // Until EndEdit the program, the bound variable and the file keep seeing 20; only GetRawDouble
  // and the display follow the edit.
  EXPECT_EQ(parm.GetInt(), 20);
  EXPECT_EQ(parm.GetDouble(), 20);
  EXPECT_EQ(parm.GetRawDouble(), 50);
  EXPECT_EQ(parm.Format(TWFparm::forFile), "20");
  EXPECT_EQ(speed, 20);
  parm.EndEdit();
  EXPECT_EQ(parm.GetInt(), 50);
  EXPECT_EQ(speed, 50);

  parm.BeginEdit();
  EXPECT_FALSE(parm.SetText("-"));
  // The lone minus sign is no valid entry, so the answer still rests on the 50 from before the
  // edit.
  EXPECT_TRUE(parm.IsOn());
  parm.CancelEdit();
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "50");

  TWFparm time = Text("%T");
  time.SetText("0100");
  // An edit of a time starts from an empty text, not from 01:00:00. Cancelling has to restore both
  // the text and the 3600 seconds.
  EXPECT_EQ(time.BeginEdit(), "");
  time.SetText("02");
  time.CancelEdit();
  EXPECT_EQ(time.GetInt(), 3600);
  EXPECT_EQ(time.Format(TWFparm::forDisplay), "01:00:00");
}

TEST(Parm, ValueAndBoundVariableFollowEachOther) {
  plat::Shared<std::uint8_t> level;
  TWFparm parm("", 0, 3, 0, &level, 0, "%.0lf");
  // SetValue does not apply the range 0 to 3 here, and -1 wraps to 255 in a byte. Parameter and
  // variable have to agree on the wrapped value.
  parm.SetValue(-1, true);
  EXPECT_EQ(level, 255);
  EXPECT_EQ(parm.GetInt(), 255);
  level = 7;
  EXPECT_TRUE(parm.BoundDiffers());
  // The display reads the bound variable directly, while GetInt keeps the last value taken over
  // until LoadBound fetches the new one.
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "7");
  EXPECT_EQ(parm.GetInt(), 255) << "showing changes nothing";
  parm.LoadBound();
  EXPECT_EQ(parm.GetInt(), 7);
  EXPECT_FALSE(parm.BoundDiffers());

  plat::Guarded<std::string> name;
  TWFparm text("", "first", &name, 0);
  EXPECT_EQ(name.get(), "first");
  name.set("second\nX.y=1");
  // The program can put a line end into a bound text without passing SetText, so it is removed
  // again on the way to the file.
  EXPECT_EQ(text.Format(TWFparm::forFile), "secondX.y=1");
  text.SetFromText("third");
  EXPECT_EQ(name.get(), "third");

  TWFparm date = Text("%D");
  const auto day = plat::seconds_of({.year = 2025, .month = 12, .day = 26}, plat::Zone::local);
  EXPECT_TRUE(date.SetDouble(static_cast<double>(day), true));
  EXPECT_EQ(date.Format(TWFparm::forDisplay), "26/12/25");
  EXPECT_FALSE(date.SetDouble(std::numeric_limits<double>::infinity(), true));
}

TEST(Parm, IsFoundByIdWhileItLives) {
  {
    TWFparm first("", 0, 1, 0, TWFunbound<int>, 40, "%.0lf");
    {
      const TWFparm second("", 0, 2, 0, TWFunbound<int>, 40, "%.0lf");
      // A copy keeps the id but does not enter the list, so it neither hides the original nor
      // leaves an entry behind.
      const TWFparm copy = second;
      const TWFparm password("", "secret", nullptr, 0);
      // Of two parameters with the same id the later one is found; when it is destroyed, the
      // earlier one shows up again.
      EXPECT_EQ(&TWFparm::GetById(40), &second);
      EXPECT_THAT(TWFparm::All(), testing::ElementsAre(&first, &second));
    }
    EXPECT_EQ(&TWFparm::GetById(40), &first);
  }
  // An unknown id yields a reference to an invalid parameter that ignores changes, so callers need
  // no check for null. GetByIdChecked is the variant that throws.
  TWFparm& none = TWFparm::GetById(40);
  EXPECT_FALSE(none.IsValid());
  EXPECT_FALSE(TWFparm::GetById(-1).IsValid());
  EXPECT_FALSE(TWFparm::GetById(1 << 30).IsValid());
  EXPECT_THROW((void)TWFparm::GetByIdChecked(40), std::logic_error);
  EXPECT_FALSE(none.SetText("1"));
  EXPECT_FALSE(none.SetValue(1, true));
  none.BeginEdit();
  EXPECT_FALSE(none.IsEditing());
  EXPECT_TRUE(none.IsZero());
}

TEST(Parm, CanBeMadeAnotherOne) {
  plat::Shared<std::int16_t> word;
  TWFparm parm;
  parm.Init("", -5, 3, 5, &word, 40, "%.0lf mm");
  EXPECT_EQ(word, 3);
  EXPECT_EQ(&TWFparm::GetById(40), &parm);
  parm.SetOffset(1);
  parm.BeginEdit();

  // A new Init drops the old id, edit, offset and binding. With the offset 1 still in force the
  // display would be 3.5, and a remaining binding would have changed word.
  parm.InitDouble("", 0, 2.5, 10, "%.1lf", 41);
  EXPECT_THAT(TWFparm::All(), testing::ElementsAre(&parm));
  EXPECT_FALSE(TWFparm::GetById(40).IsValid());
  EXPECT_FALSE(parm.IsEditing());
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "2.5");
  EXPECT_EQ(word, 3) << "no longer bound";

  parm.InitChoices("", Choices({"A", "B"}), 41);
  EXPECT_TRUE(parm.SetText("B"));
  EXPECT_EQ(parm.type(), TWFparm::uint8);
  EXPECT_EQ(parm.max(), 100);

  // The id 0 takes the parameter out of the list.
  parm.InitText("", "1230", nullptr, 0, "%T");
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "12:30:00");
  EXPECT_THAT(TWFparm::All(), testing::IsEmpty());

  parm.InitInt("", 1, 7, 9, "%.0lf", 0);
  EXPECT_EQ(parm.type(), TWFparm::int32);
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "7");
  EXPECT_FALSE(parm.SetText("10"));

  TWFparm::Null.InitInt("", 1, 7, 9, "%.0lf", 42);
  EXPECT_TRUE(TWFparm::Null.IsZero());
}

TEST(Parm, TakesPartInExpressions) {
  const TWFparm parm("", 0, 2.5, 0, TWFunbound<double>, 0, "");
  // The arithmetic is done with 2.5 and only the result is cut: 3 * 2.5 = 7.5 gives 7, whereas
  // cutting first would give 6.
  EXPECT_EQ(TWFparm_IntTimes(3, parm), 7);
  EXPECT_EQ(TWFparm_IntPlus(3, parm), 5);
  EXPECT_EQ(TWFparm_DoubleTimes(2, parm), 5.0);
  // The integer comparisons use the parameter cut to 2, so 2 is neither below nor above it,
  // although 2 < 2.5.
  EXPECT_TRUE(TWFparm_IntBelow(1, parm) && !TWFparm_IntBelow(2, parm));
  EXPECT_TRUE(TWFparm_IntAbove(3, parm) && !TWFparm_IntAbove(2, parm));
  // EqualsInt and DiffersFromInt are not opposites: the first compares the cut value 2, the second
  // the full 2.5, so both are true for 2.
  EXPECT_TRUE(parm.EqualsInt(2) && !TWFparm_IntDiffers(2, parm) && parm.DiffersFromInt(2));
  EXPECT_TRUE(TWFparm_AndBool(parm, true) && !TWFparm_BoolAnd(false, parm));
}

TEST(Parm, PollTellsOfEachChangeOnce) {
  TWFparm parm("", 0, 0, 0, TWFunbound<std::uint8_t>, 0, "", Choices({"A"}));
  // The first poll reports a change although nothing has been set yet, which lets a display draw
  // the initial value.
  EXPECT_TRUE(parm.PollChange());
  EXPECT_FALSE(parm.PollChange());
  parm.SetInt(1);
  EXPECT_TRUE(parm.PollChange());
  EXPECT_EQ(parm.Format(TWFparm::forDisplay), "") << "beyond the list";
  parm.SetChoices(Choices({"A"}));
  // A new list counts as a change even if it has the same texts and the value stays as it is.
  // PollChange then clears the mark.
  EXPECT_TRUE(parm.ChoicesChanged());
  EXPECT_TRUE(parm.PollChange());
  EXPECT_FALSE(parm.PollChange());
}

TEST(Parm, KeyboardRefusesWhatTheTypeCannotHold) {
  EXPECT_TRUE(Number(0, 10).RejectsChar('-'));
  EXPECT_FALSE(Number(-1, 10).RejectsChar('-'));
  EXPECT_TRUE(TWFparm("", -1, 0, 1, TWFunbound<int>, 0, "").RejectsChar('.'));
  EXPECT_TRUE(Number(0, 0).RejectsChar('a'));
  EXPECT_TRUE(Text("%s", "a£").RejectsChar('a'));
  EXPECT_TRUE(Text("%s", "a£").RejectsChar(L'£'));
  EXPECT_FALSE(Text("%N").RejectsChar('.'));
  // The length covers just the digits, as in 290224; separators need not be typed.
  EXPECT_EQ(Text("%D").maxLength(), 6);
}

TEST(Parm, DescribesItselfInJson) {
  EXPECT_EQ(TWFparm("A.B", 0, 5, 10, TWFunbound<int>, 7, "").ToJson(),
            "{\r\n\"group\": \"A\",\r\n\"paramKey\": \"A.B\",\r\n\"id\": \"A.B\",\r\n\"value\": 5,\r\n"
            "\"type\": \"int\",\r\n\"min\": 0,\r\n\"max\": 10,\r\n\"default\": 5\r\n}");
  // Here the sign from the format goes into the numbers. Negating also swaps the limits: 1 to 4
  // becomes -4 to -1. The id is the number 7, where ToJson gives the name.
  EXPECT_EQ(TWFparm("A.B", 1, 2.5, 4, TWFunbound<double>, 7, "-%.1lf bar").ToJsonValue("gap"),
            "\"gap\":{\"id\": \"7\",\"paramKey\": \"A.B\",\"group\": \"A\",\"value\":-2.5,\"type\": \"real\","
            "\"min\":-4.000000,\"max\":-1.000000,\"default\":-2.500000}");

  // What a strict reader would refuse.
  TWFparm negated("", 0, -3, 0, TWFunbound<int>, 0, "-%.0lf");
  // Putting the format's minus sign before -3 would give --3, which is not a JSON number.
  EXPECT_THAT(negated.ToJson(), testing::HasSubstr("\"value\": 3,"));
  // The default 2 lies beyond the two texts, so the value is an empty text while the default stays
  // a number. Quotes and backslashes in names and texts have to be escaped.
  TWFparm quoted("A.\"", 0, 2, 9, TWFunbound<std::uint8_t>, 0, "", Choices({"4\"", "a\\b"}));
  EXPECT_THAT(quoted.ToJson(),
              testing::AllOf(testing::HasSubstr("\"paramKey\": \"A.\\\"\""),
                             testing::HasSubstr("\"value\": \"\",\r\n\"type\": \"enum\""),
                             testing::HasSubstr("\"default\": 2,"),
                             testing::HasSubstr("\"accepted_values\": [\"4\\\"\",\"a\\\\b\"]")));
  EXPECT_THAT(TWFparm("", "a\tb", nullptr, 0).ToJson(), testing::HasSubstr("\"value\": \"a\\u0009b\""));
}

TEST(Parm, BecomesTheImageOfAPeersParameter) {
  TWFparm source("A.b", 0, 1, 3, TWFunbound<std::uint8_t>, 0, "", Choices({"A", "B", "C"}));
  source.SetInt(2);
  TWFparm image("", "", nullptr, 0);
  // Type, limits, list of texts and value are all replaced, so the former text parameter now
  // behaves as a choice.
  EXPECT_TRUE(image.ApplyDescription(source.Describe()));
  EXPECT_EQ(image.Format(TWFparm::forDisplay), "C");
  EXPECT_EQ(image.GetInt(), 2);
  EXPECT_EQ(image.max(), 3);

  TWFparm time("", "123000", nullptr, 0, "%T");
  EXPECT_TRUE(image.ApplyDescription(time.Describe()));
  EXPECT_EQ(image.type(), TWFparm::timeOfDay);
  EXPECT_EQ(image.GetInt(), 45000);

  TWFparm::Description hostile;
  hostile.type = TWFparm::real64;
  // A format that came with a description is checked like any other: this one does not fit a
  // double, so the plain form with two decimals is used.
  hostile.format = "%s%n";
  hostile.displayText = "2";
  EXPECT_TRUE(image.ApplyDescription(hostile));
  EXPECT_EQ(image.Format(TWFparm::forDisplay), "2.00");
  // A number outside the enumeration must not become the type, as the value could not be
  // interpreted.
  hostile.type = static_cast<TWFparm::Type>(99);
  EXPECT_FALSE(image.ApplyDescription(hostile));
  // The description that image accepted is refused by source, a parameter that has a name of its
  // own.
  EXPECT_FALSE(source.ApplyDescription(time.Describe()));
}
