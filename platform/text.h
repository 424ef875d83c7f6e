#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// Text conversions. Everywhere inside the program text is UTF-8 in std::string. Bytes that are no valid text
/// become the replacement character U+FFFD. Nothing here throws because of bad text.
namespace plat {

/// These two convert between UTF-8 and wide text with one code point per wchar_t.
[[nodiscard]] std::wstring wide(std::string_view utf8);
[[nodiscard]] std::string utf8(std::wstring_view wide);

/// These two convert between UTF-8 and the bytes of little-endian UTF-16, which old files and peers use.
[[nodiscard]] std::string utf16le(std::string_view utf8);
[[nodiscard]] std::string utf8_from_utf16le(std::string_view bytes);

/// These two convert between UTF-8 and Windows-1252, in which each character is one byte. A character that
/// Windows-1252 lacks becomes '?'.
[[nodiscard]] std::string utf8_from_1252(std::string_view bytes);
[[nodiscard]] std::string windows_1252(std::string_view utf8);

/// True when the bytes are valid UTF-8.
[[nodiscard]] bool is_utf8(std::string_view bytes);
/// Returns text of unknown origin as UTF-8. Valid UTF-8 stays as it is, and anything else is read as
/// Windows-1252.
[[nodiscard]] std::string utf8_from_any(std::string_view bytes);
/// Returns a text in the form in which it goes into files and to peers. That is Windows-1252 if
/// utf8_from_any() makes the same text of it again, else UTF-8. The result has `bytes` bytes at most, and is
/// cut between characters.
[[nodiscard]] std::string any_from_utf8(std::string_view utf8, std::size_t bytes = std::string_view::npos);

/// Returns the beginning of the text, cut between characters, with `bytes` bytes at most.
[[nodiscard]] std::string_view cut(std::string_view utf8, std::size_t bytes);

/// Returns the lines of a text file, without the LF or CR LF at their ends. The last line needs no such end.
[[nodiscard]] std::vector<std::string> text_lines(std::string_view content);

/// These four treat only the letters A to Z as upper and lower case, whatever the locale.
[[nodiscard]] std::string lower(std::string_view text);
[[nodiscard]] std::string upper(std::string_view text);
[[nodiscard]] bool equal_ignoring_case(std::string_view a, std::string_view b);
[[nodiscard]] bool less_ignoring_case(std::string_view a, std::string_view b);

}  // namespace plat
