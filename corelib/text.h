#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Conversions between narrow and wide text. Narrow text is a std::string in UTF-8. Wide text is a
/// std::wstring with one Unicode character (code point) per wchar_t.
///
/// The functions with "ansi" in their names also read the text of old files: narrow text that is not valid
/// UTF-8 is taken for Windows-1252. They write UTF-8 like the others. What cannot be converted becomes
/// U+FFFD, the replacement character.
namespace tw::text {

/// An Encoding tells encoded_to_wide() and wide_to_encoded() which conversions to use: those with "ansi" in
/// their names, or those with "utf8".
enum Encoding : std::uint32_t { encoding_ansi = 0, encoding_utf8 = 1 };

/// The platform object calls initialize() when it is made, and cleanup() when it is destroyed. The
/// conversions need no preparation at present, so both functions do nothing.
[[nodiscard]] inline bool initialize() {
  return true;
}
inline void cleanup() {}

[[nodiscard]] std::wstring ansi_to_wide(std::string_view text);
[[nodiscard]] std::wstring utf8_to_wide(std::string_view text);
/// Returns UTF-8, as wide_to_utf8() does. Only reading takes Windows-1252 into account, for the sake of old
/// files.
[[nodiscard]] std::string wide_to_ansi(std::wstring_view text);
[[nodiscard]] std::string wide_to_utf8(std::wstring_view text);

/// These functions convert like ansi_to_wide() and wide_to_ansi() when `encoding` is `encoding_ansi`, and
/// like utf8_to_wide() and wide_to_utf8() when it is `encoding_utf8`. For any other number they throw
/// tw::Exception.
[[nodiscard]] std::wstring encoded_to_wide(std::string_view text, Encoding encoding);
[[nodiscard]] std::string wide_to_encoded(std::wstring_view text, Encoding encoding);

/// These functions compare without regard to letter case, or change the case. Only the case of ASCII letters
/// is ignored or changed, because the functions follow the global C++ locale, which the program leaves at
/// "C".
[[nodiscard]] bool iequals(std::wstring_view a, std::wstring_view b);
[[nodiscard]] std::wstring to_lower(std::wstring_view text);
[[nodiscard]] std::wstring to_upper(std::wstring_view text);

/// Other names of the conversions above, in which wide text is called "unicode". `unicode_to_wide` and
/// `wide_to_unicode` only copy the text. The program itself uses none of these names.
inline constexpr auto& ansi_to_unicode = ansi_to_wide;
inline constexpr auto& utf8_to_unicode = utf8_to_wide;
inline constexpr auto& encoded_to_unicode = encoded_to_wide;
inline constexpr auto& unicode_to_ansi = wide_to_ansi;
inline constexpr auto& unicode_to_utf8 = wide_to_utf8;
inline constexpr auto& unicode_to_encoded = wide_to_encoded;
[[nodiscard]] std::wstring unicode_to_wide(std::wstring_view text);
inline constexpr auto& wide_to_unicode = unicode_to_wide;

}  // namespace tw::text
