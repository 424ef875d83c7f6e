/*
 * Checks the conversions between encoded bytes, wide text and unicode text, and the case helpers.
 * Valid UTF-8 must read the same under both encodings; the two part ways only at a byte that is no
 * valid UTF-8.
 */
#include "corelib/text.h"

#include <gtest/gtest.h>

#include "corelib/exception.h"

using namespace tw::text;

TEST(Text, ConvertsByEncoding) {
  for (const Encoding encoding : {encoding_ansi, encoding_utf8}) {
    EXPECT_EQ(encoded_to_wide("", encoding), L"");
    EXPECT_EQ(encoded_to_wide("abc", encoding), L"abc");
    EXPECT_EQ(encoded_to_wide("caf\xC3\xA9", encoding), L"caf\u00E9");
    EXPECT_EQ(wide_to_encoded(L"caf\u00E9 \U0001F600", encoding), "caf\xC3\xA9 \xF0\x9F\x98\x80");
  }
  // The explicit length of 3 carries the embedded null through, so the result is a, null, b and
  // not just a.
  EXPECT_EQ(unicode_to_wide(wide_to_unicode({L"a\0bc", 3})), std::wstring(L"a\0b", 3));
  // A byte of an old file.
  EXPECT_EQ(encoded_to_wide("caf\xE9", encoding_ansi), L"caf\u00E9");
  // A lone E9 is an unfinished UTF-8 sequence and becomes the replacement character.
  EXPECT_EQ(encoded_to_wide("caf\xE9", encoding_utf8), L"caf\uFFFD");
}

TEST(Text, RefusesAnUnknownEncoding) {
  const auto unknown = static_cast<Encoding>(2);
  for (const auto convert : {+[](Encoding e) { (void)encoded_to_wide("a", e); },
                             +[](Encoding e) { (void)wide_to_encoded(L"a", e); }}) {
    try {
      convert(unknown);
      ADD_FAILURE();
    } catch (const tw::Exception& error) {
      EXPECT_STREQ(error.what(), "unsupported encoding '2'");
    }
  }
}

TEST(Text, ComparesAndMapsCase) {
  EXPECT_TRUE(iequals(L"abc", L"ABC"));
  EXPECT_TRUE(iequals(L"", L""));
  EXPECT_FALSE(iequals(L"abc", L"abcd"));
  // The accented letter stays as it is while b turns into B.
  EXPECT_EQ(to_upper(L"Ab1\u00E9"), L"AB1\u00E9");
  EXPECT_EQ(to_lower(L"Ab1"), L"ab1");
}
