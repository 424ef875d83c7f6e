/*
 * Checks the conversions between UTF-8, wide strings, UTF-16 and Windows-1252, and the cutting,
 * splitting and comparing of text. Malformed input yields U+FFFD, and a character that
 * Windows-1252 lacks yields a question mark.
 */
#include "platform/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using namespace std::string_literals;

TEST(Text, DecodesUtf8AndReplacesWhatIsNone) {
  // A torn but possible beginning gives one replacement, as E2 82 does; bytes that cannot belong
  // to a character give one each, as E0 80 AF does.
  const struct {
    std::string bytes;
    std::wstring wide;
  } cases[] = {
      {"a\0b"s, L"a\0b"s},
      {"é€😀", L"\u00E9\u20AC\U0001F600"},
      {"\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBD\xF4\x8F\xBF\xBF", L"\uD7FF\uE000\uFFFD\U0010FFFF"},
      {"\xE9t\xE9", L"\uFFFDt\uFFFD"},          // Windows-1252
      {"\xE2\x82", L"\uFFFD"},                  // torn
      {"\xE2\x82z", L"\uFFFDz"},                // torn
      {"\xC0\xAF", L"\uFFFD\uFFFD"},            // too long a form of '/'
      {"\xE0\x80\xAF", L"\uFFFD\uFFFD\uFFFD"},  // the same
      {"\xED\xA0\x80", L"\uFFFD\uFFFD\uFFFD"},  // half a surrogate pair
      {"\xF4\x90\x80\x80", L"\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, wide] : cases) {
    EXPECT_EQ(plat::wide(bytes), wide) << bytes;
    // Bytes are good exactly if they survive the way there and back. A torn E2 82 returns as EF BF
    // BD, whereas a genuine U+FFFD returns unchanged.
    const bool is_good = plat::utf8(wide) == bytes;
    EXPECT_EQ(plat::is_utf8(bytes), is_good) << bytes;
  }
  EXPECT_EQ(plat::utf8(L"\xD800\xFFFFFFFF"), "\uFFFD\uFFFD");
}

TEST(Text, ConvertsUtf16) {
  const std::string bytes = "a\0\xAC\x20\x3D\xD8\x00\xDE"s;
  EXPECT_EQ(plat::utf16le("a€😀"), bytes);
  EXPECT_EQ(plat::utf8_from_utf16le(bytes), "a€😀");
  // The units are D83D, z and DE00; the z between them keeps the halves from forming a pair, and
  // the last byte has no partner.
  EXPECT_EQ(plat::utf8_from_utf16le("\x3D\xD8z\0\x00\xDEz"s), "\uFFFDz\uFFFD\uFFFD");  // halves, an odd byte
}

TEST(Text, KeepsEveryByteOfWindows1252) {
  std::string all;
  for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
  EXPECT_EQ(plat::windows_1252(plat::utf8_from_1252(all)), all);

  EXPECT_EQ(plat::utf8_from_1252("\x80 \x95 \xB0"), "€ • °");
  EXPECT_EQ(plat::windows_1252("20 °C 😀"), "20 \xB0"s + "C ?");
  EXPECT_EQ(plat::utf8_from_any("20 \xB0"), "20 °");
  EXPECT_EQ(plat::utf8_from_any("20 °"), "20 °");
}

TEST(Text, CutsBetweenCharacters) {
  const std::string text = "aé😀";  // 1 + 2 + 4 bytes
  // A cut at 2 falls inside the é and goes back to 1; cuts at 4 to 6 go back to 3.
  const std::size_t kept[] = {0, 1, 1, 3, 3, 3, 3, 7, 7};
  for (std::size_t bytes = 0; bytes < std::size(kept); ++bytes) {
    EXPECT_EQ(plat::cut(text, bytes), text.substr(0, kept[bytes])) << bytes;
  }
  // No character starts here, so the search backwards must give up instead of cutting everything
  // away.
  EXPECT_EQ(plat::cut("\x80\x80\x80\x80\x80\x80", 5).size(), 5u);
}

TEST(Text, ReadsLinesOfBothKinds) {
  EXPECT_THAT(plat::text_lines("a\r\n\nb\rc\nd"), ElementsAre("a", "", "b\rc", "d"));
  EXPECT_THAT(plat::text_lines("a\n"), ElementsAre("a"));
  EXPECT_THAT(plat::text_lines(""), ElementsAre());
}

TEST(Text, FoldsAsciiLettersOnly) {
  EXPECT_EQ(plat::lower("ÄB[Z"), "Äb[z");
  EXPECT_EQ(plat::upper("äb{z"), "äB{Z");
  EXPECT_TRUE(plat::equal_ignoring_case("Settings.PAR", "settings.par"));
  EXPECT_FALSE(plat::equal_ignoring_case("a", "ab"));
  EXPECT_TRUE(plat::less_ignoring_case("a", "B"));
  EXPECT_FALSE(plat::less_ignoring_case("B", "b"));
  // The é starts with byte C3, which sorts after z only if bytes compare as unsigned.
  EXPECT_TRUE(plat::less_ignoring_case("z", "é"));
}

TEST(Text, GoesToFilesAndPeersSoThatItComesBack) {
  EXPECT_EQ(plat::any_from_utf8("20 °C"), "20 \260C");
  // In Windows-1252, "Ã©" would be C3 A9, which reads back as é, so it stays UTF-8.
  for (const char* stays : {"plain", "é Ω", "Ã©", "Ãƒ"}) EXPECT_EQ(plat::any_from_utf8(stays), stays);
  // The limit counts bytes after conversion.
  EXPECT_EQ(plat::any_from_utf8("a°°°", 3), "a\260\260");
  EXPECT_EQ(plat::any_from_utf8("ΩΩ", 3), "Ω");
}
