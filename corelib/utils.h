#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corelib/memory/allocators.h"

/// Small helpers for text, bytes and files; numbers.h, times.h and raw_data.h have more. Any thread may call.
namespace tw::utils {

using StringVector = std::vector<std::string, memory::StdAllocator<std::string>>;
using StringSet = std::set<std::string>;

/// Cuts the text at each character that occurs in `separators`, and replaces the content of `pieces` by the
/// pieces. Returns how many elements `pieces` then has. Empty pieces are always left out, whatever
/// `skip_empty` says.
std::uint32_t split(std::string_view text, StringVector& pieces, std::string_view separators,
                    bool skip_empty = true);
std::uint32_t split(std::string_view text, StringSet& pieces, std::string_view separators,
                    bool skip_empty = true);

/// Returns the two texts with the separator between them. The separator is left out when one of the texts is
/// empty, or when `first` already ends with it. That comparison ignores letter case.
[[nodiscard]] std::string join(std::string_view first, std::string_view second, std::string_view separator);
[[nodiscard]] std::wstring join(std::wstring_view first, std::wstring_view second,
                                std::wstring_view separator);

/// These functions format text as std::printf does. The result is empty when the pattern is null or the
/// conversion fails.
[[nodiscard, gnu::format(printf, 1, 2)]] std::string format(const char* pattern, ...);
[[nodiscard, gnu::format(printf, 1, 0)]] std::string vformat(const char* pattern, std::va_list arguments);

/// Returns the value of a hexadecimal digit, or -1 for any other character. Only the low byte of `character`
/// counts.
[[nodiscard]] int hex_value(int character);
[[nodiscard]] inline bool is_hex_digit(int character) {
  return hex_value(character) >= 0;
}
/// Returns the hexadecimal digit for a value from 0 to 15, in upper case.
[[nodiscard]] inline char hex_digit(int value) {
  return static_cast<char>(value < 10 ? '0' + value : 'A' + value - 10);
}

/// Returns true when each of the first `count` characters of `text` is the character that stands at the same
/// place in `a` or in `b`. With "nan" as `a` and "NAN" as `b`, the function finds the word "nan" in any mix
/// of lower and upper case. `a` and `b` must have at least `count` characters. A `text` that ends earlier,
/// with a zero, does not match.
template <class Char>
[[nodiscard]] bool match_either(const Char* text, const Char* a, const Char* b, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    if (text[i] != a[i] && text[i] != b[i]) return false;
  }
  return true;
}

/// Reverses the order of the bytes. Does nothing when `bytes` is null.
void reverse_bytes(void* bytes, std::size_t count);
/// Returns the first place in the bytes where the text stands, or the end of the bytes when they don't
/// contain the text.
[[nodiscard]] const std::uint8_t* find_text(const std::uint8_t* bytes, std::uint32_t count,
                                            std::string_view text);

/// Returns true when both files can be read and hold the same bytes.
[[nodiscard]] bool files_equal(std::string_view a, std::string_view b);

/// Returns a new random UUID (version 4) in lower case. Throws when the system cannot give random bytes.
[[nodiscard]] std::string generate_uuid();

/// Writes a line to the standard error, for whoever debugs the program. The line begins with "file(line): "
/// when both `file` and `line` are given.
void debug_output(std::string_view text, const char* file = nullptr, std::uint64_t line = 0);

}  // namespace tw::utils
