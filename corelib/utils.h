#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corelib/memory/allocators.h"

/// Small helpers for texts and bytes; numbers.h, times.h and raw_data.h have more. Any thread may call.
namespace tw::utils {

using StringVector = std::vector<std::string, memory::StdAllocator<std::string>>;
using StringSet = std::set<std::string>;

/// Fills `pieces` with what stands between any of the separator characters, and returns how many it holds.
/// There are no empty pieces, whatever `skip_empty` says.
std::uint32_t split(std::string_view text, StringVector& pieces, std::string_view separators,
                    bool skip_empty = true);
std::uint32_t split(std::string_view text, StringSet& pieces, std::string_view separators,
                    bool skip_empty = true);

/// With the separator between them, unless one of them is empty or `first` ends with it in any letter case.
[[nodiscard]] std::string join(std::string_view first, std::string_view second, std::string_view separator);
[[nodiscard]] std::wstring join(std::wstring_view first, std::wstring_view second,
                                std::wstring_view separator);

/// As std::printf. Empty for a null pattern and when the conversion fails.
[[nodiscard, gnu::format(printf, 1, 2)]] std::string format(const char* pattern, ...);
[[nodiscard, gnu::format(printf, 1, 0)]] std::string vformat(const char* pattern, std::va_list arguments);

/// Of the character in the low byte; -1 when it is no hexadecimal digit.
[[nodiscard]] int hex_value(int character);
[[nodiscard]] inline bool is_hex_digit(int character) {
  return hex_value(character) >= 0;
}
/// In upper case.
[[nodiscard]] inline char hex_digit(int value) {
  return static_cast<char>(value < 10 ? '0' + value : 'A' + value - 10);
}

/// Whether each of the first `count` characters is that of `a` or that of `b`, such as "nan" and "NAN".
template <class Char>
[[nodiscard]] bool match_either(const Char* text, const Char* a, const Char* b, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    if (text[i] != a[i] && text[i] != b[i]) return false;
  }
  return true;
}

/// Null does nothing.
void reverse_bytes(void* bytes, std::size_t count);
/// The first place where the text stands in the bytes; their end when there is none.
[[nodiscard]] const std::uint8_t* find_text(const std::uint8_t* bytes, std::uint32_t count,
                                            std::string_view text);

/// True when both files can be read and hold the same bytes.
[[nodiscard]] bool files_equal(std::string_view a, std::string_view b);

/// A random one of version 4, in lower case. Throws when the system has no randomness to give.
[[nodiscard]] std::string generate_uuid();

/// One line for whoever debugs the program; it begins with "file(line): " when both are given.
void debug_output(std::string_view text, const char* file = nullptr, std::uint64_t line = 0);

}  // namespace tw::utils
