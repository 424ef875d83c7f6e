/*
 * Checks the small helpers: numbers to and from text, splitting and joining, characters and raw
 * bytes, formatted text, and the comparison of files. Most of them report bad input through a
 * plain value such as 0, an empty text or an end pointer, and not through an exception. The tests
 * pin those values down because callers have nothing else to go by.
 */
#include "corelib/utils.h"

#include <gmock/gmock.h>

#include <limits>

#include "corelib/byte_fixtures.h"
#include "corelib/numbers.h"
#include "corelib/raw_data.h"
#include "support/host/temporary_folder.h"

namespace {

using namespace tw::utils;
using testing::ElementsAre;

TEST(Numbers, AreTheWholeTextOrZero) {
  // One character that does not belong to a decimal number, even a blank at either end, turns the
  // whole text into 0.
  for (const char* text : {"", " 5", "5 ", "5x", "+", "1e", "1e+", "1,5", "0x10"}) {
    EXPECT_EQ(to_int32(text), 0) << text;
    EXPECT_EQ(to_double(text), 0) << text;
  }
  // 300 wraps round to 44, which is 300 - 256, while 70000 gives 0.
  EXPECT_EQ(to_uint8("300"), 44);
  EXPECT_EQ(to_uint8("70000"), 0);
  EXPECT_EQ(to_int16("32768"), 0);
  EXPECT_EQ(to_int16(L"-32768"), -32768);
  // Negative text is accepted for unsigned types and wraps: -1 becomes 65535.
  EXPECT_EQ(to_uint16("-1"), 65535);
  EXPECT_EQ(to_int32(std::string("+7")), 7);
  EXPECT_EQ(to_uint32("-2"), 0xFFFFFFFE);
  EXPECT_EQ(to_int64("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
  EXPECT_EQ(to_float(std::wstring(L"-1.5e2")), -150);
  EXPECT_EQ(to_double("inf"), std::numeric_limits<double>::infinity());
  EXPECT_TRUE(to_bool(L"true"));
  EXPECT_FALSE(to_bool("True") || to_bool("1"));
}

TEST(Numbers, AreWrittenWithAllTheirDigits) {
  EXPECT_EQ(to_string(std::uint8_t{65}), "65");
  // Floats get 9 significant digits and doubles 17, enough to read the same value back. As 1e9 has
  // ten digits, it switches to an exponent.
  EXPECT_EQ(to_string(0.1f), "0.100000001");
  EXPECT_EQ(to_string(0.1), "0.10000000000000001");
  EXPECT_EQ(to_string(1e9f), "1e+09");
  EXPECT_EQ(to_string(-std::numeric_limits<double>::quiet_NaN()), "-nan");
  EXPECT_EQ(to_wstring(~std::uint64_t{0}), L"18446744073709551615");
  EXPECT_EQ(to_wstring(false), L"false");

  // Text that is no number counts as 0, blanks round a number do not matter, and the repeated 2 is
  // absorbed by the set.
  const NumberSet numbers = parse_number_set("1, 2,,x,\t2\n");
  EXPECT_EQ(numbers, (NumberSet{0, 1, 2}));
  EXPECT_EQ(parse_number_set(join_numbers(numbers)), numbers);
  EXPECT_EQ(join_numbers({7}), "7");
  EXPECT_EQ(join_numbers(parse_number_set("")), "");
}

TEST(Utils, SplitAndJoin) {
  StringVector list{"old"};
  // The old content is dropped and empty pieces are skipped. For a set the result is the number of
  // distinct pieces, so three pieces give 2.
  EXPECT_EQ(split(",b,;a,b;", list, ",;", false), 3u);
  EXPECT_THAT(list, ElementsAre("b", "a", "b"));
  StringSet set;
  EXPECT_EQ(split("b a b", set, " "), 2u);
  EXPECT_THAT(set, ElementsAre("a", "b"));

  // The separator is added unless the first part already ends with it, in either case: abc and C
  // need none. The start of the second part is not looked at, hence a//b, and an empty part brings
  // no separator.
  const std::array<const char*, 4> joins[] = {{"a", "b", "/", "a/b"},    {"a/", "/b", "/", "a//b"},
                                              {"abc", "d", "C", "abcd"}, {"", "x", "/", "x"},
                                              {"x", "", "/", "x"},       {"a", "b", "", "ab"}};
  for (const auto& [first, second, separator, whole] : joins)
    EXPECT_EQ(join(first, second, separator), whole);
  EXPECT_EQ(join(L"C:\\", L"ä", L"\\"), L"C:\\ä");
}

TEST(Utils, CharactersAndBytes) {
  // Only the low byte of the character counts, so 0x100 + '9' is still 9.
  EXPECT_EQ(hex_value('f') + hex_value('A') + hex_value(0x100 + '9'), 15 + 10 + 9);
  EXPECT_FALSE(is_hex_digit('g'));
  EXPECT_EQ((std::string{hex_digit(9), hex_digit(10), hex_digit(16)}), "9AG");
  // Each character may match either spelling, and only the first 3 are compared: the "!" is not
  // reached.
  EXPECT_TRUE(match_either("nAn!", "nan?", "NAN?", 3));
  EXPECT_FALSE(match_either(u"nAm", u"nan", u"NAN", 3));

  std::uint8_t bytes[] = {'a', 'b', 0xE4};
  // The bytes are now E4, b, a, which the searches below rely on. A null pointer is ignored.
  reverse_bytes(bytes, 3);
  reverse_bytes(nullptr, 3);
  EXPECT_EQ(find_text(bytes, 3, "\xE4"), bytes);
  EXPECT_EQ(find_text(bytes, 3, "ba"), bytes + 1);
  // The text is longer than what is left after its first match, so the search yields the end,
  // which means not found.
  EXPECT_EQ(find_text(bytes, 3, "ba.."), bytes + 3);

  const std::int16_t number = 1;
  EXPECT_EQ(static_cast<const void*>(raw_data(number)), &number);
  EXPECT_EQ(raw_size(number), 2u);
  // Sizes are in bytes: three 16-bit characters make 6.
  EXPECT_EQ(raw_size(std::u16string(u"abc")), 6u);
  EXPECT_EQ(raw_size(std::wstring(L"abc")), 3 * sizeof(wchar_t));
  EXPECT_EQ(raw_size(tw::crypt::Hash(BufferOf("abc"), 1)), 3u);
}

TEST(Utils, TextsForPeople) {
  EXPECT_EQ(format("%s%5000d", "n", 1).size(), 5001u);
  // A lone surrogate cannot be converted and empties the whole result.
  EXPECT_EQ(format("%ls", L"\xD800"), "");
  EXPECT_THAT(generate_uuid(),
              testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
  EXPECT_NE(generate_uuid(), generate_uuid());

  testing::internal::CaptureStderr();
  // The text is printed as it is, braces included. The place is put in front only when both a
  // function name and a line other than 0 are given.
  debug_output("a{}", "main", 42);
  debug_output("b", "main", 0);
  debug_output("c", nullptr, 42);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "main(42): a{}\nb\nc\n");
}

TEST(Utils, FilesAreEqualToTheLastByte) {
  const TemporaryFolder folder;
  const std::string content(32 * 1024, 'x');
  folder.write("a", content);
  folder.write("same", content);
  folder.write("longer", content + 'x');
  // Has the same length as the others and differs in nothing but its last byte.
  folder.write("other", content.substr(1) + 'y');
  EXPECT_TRUE(files_equal("a", "C:\\same"));
  for (const char* name : {"longer", "other", "missing"}) {
    EXPECT_FALSE(files_equal("a", name) || files_equal(name, "a")) << name;
  }
  // A folder is no readable file and is not even equal to itself.
  EXPECT_FALSE(files_equal(".", "."));
}

}  // namespace
