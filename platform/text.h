#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// Text conversions. Everywhere inside the program text is UTF-8 in std::string. Bad input becomes U+FFFD;
/// nothing here throws.
namespace plat {

/// One code point per wchar_t.
[[nodiscard]] std::wstring wide(std::string_view utf8);
[[nodiscard]] std::string utf8(std::wstring_view wide);

/// Little-endian UTF-16 bytes, as old files and peers hold them.
[[nodiscard]] std::string utf16le(std::string_view utf8);
[[nodiscard]] std::string utf8_from_utf16le(std::string_view bytes);

/// Windows-1252. What has no place in it becomes '?'.
[[nodiscard]] std::string utf8_from_1252(std::string_view bytes);
[[nodiscard]] std::string windows_1252(std::string_view utf8);

[[nodiscard]] bool is_utf8(std::string_view bytes);
/// Text of unknown origin: as it is when it is valid UTF-8, else read as Windows-1252.
[[nodiscard]] std::string utf8_from_any(std::string_view bytes);
/// The reverse of utf8_from_any(), for files and peers: Windows-1252 where that is read as the same text
/// again, else UTF-8, which only this program reads. At most `bytes` bytes, cut between characters.
[[nodiscard]] std::string any_from_utf8(std::string_view utf8, std::size_t bytes = std::string_view::npos);

/// At most `bytes` bytes of the text, cut between characters.
[[nodiscard]] std::string_view cut(std::string_view utf8, std::size_t bytes);

/// The lines of a text file, which end with LF or CR LF. The last one needs no end.
[[nodiscard]] std::vector<std::string> text_lines(std::string_view content);

/// ASCII letters only, whatever the locale.
[[nodiscard]] std::string lower(std::string_view text);
[[nodiscard]] std::string upper(std::string_view text);
[[nodiscard]] bool equal_ignoring_case(std::string_view a, std::string_view b);
[[nodiscard]] bool less_ignoring_case(std::string_view a, std::string_view b);

}  // namespace plat
