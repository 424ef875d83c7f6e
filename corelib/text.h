#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Conversions between narrow text and wide text, which has one code point per wchar_t. Narrow text is UTF-8.
/// Where a name says "ansi", bytes of old files are understood too: what is not valid UTF-8 is read as
/// Windows-1252. Bad input becomes U+FFFD.
namespace tw::text {

enum Encoding : std::uint32_t { encoding_ansi = 0, encoding_utf8 = 1 };

/// Called at the start and the end of the platform object. The conversions need no preparation.
[[nodiscard]] inline bool initialize() {
  return true;
}
inline void cleanup() {}

[[nodiscard]] std::wstring ansi_to_wide(std::string_view text);
[[nodiscard]] std::wstring utf8_to_wide(std::string_view text);
[[nodiscard]] std::string wide_to_ansi(std::wstring_view text);
[[nodiscard]] std::string wide_to_utf8(std::wstring_view text);

/// These throw tw::Exception for an encoding that does not exist.
[[nodiscard]] std::wstring encoded_to_wide(std::string_view text, Encoding encoding);
[[nodiscard]] std::string wide_to_encoded(std::wstring_view text, Encoding encoding);

/// By the global locale, which the program leaves at "C": ASCII letters only.
[[nodiscard]] bool iequals(std::wstring_view a, std::wstring_view b);
[[nodiscard]] std::wstring to_lower(std::wstring_view text);
[[nodiscard]] std::wstring to_upper(std::wstring_view text);

/// Wide text also goes by the name "unicode".
inline constexpr auto& ansi_to_unicode = ansi_to_wide;
inline constexpr auto& utf8_to_unicode = utf8_to_wide;
inline constexpr auto& encoded_to_unicode = encoded_to_wide;
inline constexpr auto& unicode_to_ansi = wide_to_ansi;
inline constexpr auto& unicode_to_utf8 = wide_to_utf8;
inline constexpr auto& unicode_to_encoded = wide_to_encoded;
[[nodiscard]] std::wstring unicode_to_wide(std::wstring_view text);
inline constexpr auto& wide_to_unicode = unicode_to_wide;

}  // namespace tw::text
