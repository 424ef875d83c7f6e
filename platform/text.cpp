#include "platform/text.h"

#include <algorithm>
#include <array>

namespace plat {
namespace {

/// The character that stands for bytes that are no valid text.
constexpr char32_t replacement = 0xFFFD;

/// The first character of a UTF-8 text, or the bad bytes with which the text begins.
struct Character {
  char32_t code = replacement;
  std::size_t length = 1;  ///< in bytes; the next character may begin behind them
  bool valid = false;
};

/// True for a byte that can only be the second, third or fourth one of a character.
bool is_continuation(char byte) {
  return (byte & 0xC0) == 0x80;
}

/// Returns how many bytes at the beginning of the text are ASCII. They mean the same in UTF-8 and in
/// Windows-1252, so only the rest has to be looked at. In most texts there is no rest.
std::size_t ascii_run(std::string_view text) {
  return std::ranges::find_if(text, [](char byte) { return (byte & 0x80) != 0; }) - text.begin();
}

/// True for the codes of which UTF-16 uses two to write one character. They are no characters themselves.
bool is_surrogate(char32_t code) {
  return code >= 0xD800 && code <= 0xDFFF;
}

/// Returns the first character of a text, which must not be empty.
Character first_character(std::string_view text) {
  const auto lead = static_cast<unsigned char>(text[0]);
  if (lead < 0x80) return {lead, 1, true};
  if (lead < 0xC2 || lead > 0xF4) return {};  // no character begins with this byte, so it is bad

  const std::size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  // The first byte holds the highest bits of the code, and each further byte holds six bits.
  char32_t code = lead & (0x7F >> length);
  for (std::size_t i = 1; i < length; ++i) {
    // A character that breaks off here has `i` bad bytes. The byte behind them may begin another character.
    if (i == text.size() || !is_continuation(text[i])) return {replacement, i, false};
    code = code << 6 | (text[i] & 0x3F);
    // With the second byte it is known whether the character is bad: written with more bytes than it needs, a
    // surrogate, or beyond the last code. The lowest code that begins with these two bytes is enough to tell.
    const char32_t lowest_code = code << 6 * (length - 1 - i);
    if (i == 1 && ((length == 3 && (lowest_code < 0x800 || is_surrogate(lowest_code))) ||
                   (length == 4 && (lowest_code < 0x10000 || lowest_code > 0x10FFFF)))) {
      return {};  // only the first byte is reported as bad here
    }
  }
  return {code, length, true};
}

/// Calls `take` with the code of each character in the text.
template <class Take>
void for_each_code(std::string_view utf8, Take take) {
  while (!utf8.empty()) {
    const Character character = first_character(utf8);
    take(character.code);
    utf8.remove_prefix(character.length);
  }
}

/// Appends the character with this code to the text.
void append(std::string& utf8, char32_t code) {
  if (code > 0x10FFFF || is_surrogate(code)) code = replacement;
  if (code < 0x80) {
    utf8 += static_cast<char>(code);
    return;
  }
  // The first byte begins with as many set bits as the character has bytes. Each further byte, a
  // continuation, holds six bits of the code.
  const int continuations = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  utf8 += static_cast<char>((0xFF00 >> (continuations + 1) & 0xFF) | code >> 6 * continuations);
  for (int i = continuations - 1; i >= 0; --i) utf8 += static_cast<char>(0x80 | (code >> 6 * i & 0x3F));
}

/// The characters that Windows-1252 gives to the bytes 0x80 to 0x9F. All other bytes are the codes of their
/// characters. Five of the bytes in this table have no character. They become the code of the same number, so
/// that every byte survives the way to UTF-8 and back.
constexpr std::array<char32_t, 32> windows_1252_high = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,  //
    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,  //
    0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,  //
    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

/// Returns the byte that stands for a character in Windows-1252, or '?' when there is none.
char byte_of_1252(char32_t code) {
  if (code < 0x80 || (code >= 0xA0 && code <= 0xFF)) return static_cast<char>(code);
  const auto* const found = std::ranges::find(windows_1252_high, code);
  return found == windows_1252_high.end() ? '?'
                                          : static_cast<char>(0x80 + (found - windows_1252_high.begin()));
}

char lower_letter(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
char upper_letter(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

}  // namespace

std::wstring wide(std::string_view utf8) {
  std::wstring result;
  result.reserve(utf8.size());
  for_each_code(utf8, [&](char32_t code) { result += static_cast<wchar_t>(code); });
  return result;
}

std::string utf8(std::wstring_view wide) {
  std::string result;
  result.reserve(wide.size());
  for (const wchar_t code : wide) append(result, static_cast<char32_t>(code));
  return result;
}

std::string utf16le(std::string_view utf8) {
  std::string result;
  result.reserve(2 * utf8.size());
  const auto add_unit = [&](char32_t unit) {
    result += static_cast<char>(unit & 0xFF);
    result += static_cast<char>(unit >> 8);
  };
  for_each_code(utf8, [&](char32_t code) {
    if (code < 0x10000) {
      add_unit(code);
    } else {
      // A code that does not fit into one unit of 16 bits is written as two surrogates.
      add_unit(0xD800 + ((code - 0x10000) >> 10));
      add_unit(0xDC00 + (code & 0x3FF));
    }
  });
  return result;
}

std::string utf8_from_utf16le(std::string_view bytes) {
  // Returns the unit of 16 bits at the byte `i`. The last unit may lack its second byte.
  const auto unit_at = [&](std::size_t i) -> char32_t {
    if (i + 1 >= bytes.size()) return replacement;
    return static_cast<unsigned char>(bytes[i]) | static_cast<unsigned char>(bytes[i + 1]) << 8;
  };
  std::string result;
  result.reserve(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); i += 2) {
    char32_t code = unit_at(i);
    const char32_t next = unit_at(i + 2);
    // Two surrogates are one character.
    if (code >= 0xD800 && code < 0xDC00 && next >= 0xDC00 && next < 0xE000) {
      code = 0x10000 + ((code - 0xD800) << 10) + (next - 0xDC00);
      i += 2;
    }
    append(result, code);
  }
  return result;
}

std::string utf8_from_1252(std::string_view bytes) {
  std::string result;
  result.reserve(bytes.size());
  for (const char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    append(result, byte >= 0x80 && byte < 0xA0 ? windows_1252_high[byte - 0x80] : byte);
  }
  return result;
}

std::string windows_1252(std::string_view utf8) {
  std::string result;
  result.reserve(utf8.size());
  for_each_code(utf8, [&](char32_t code) { result += byte_of_1252(code); });
  return result;
}

bool is_utf8(std::string_view bytes) {
  bytes.remove_prefix(ascii_run(bytes));
  while (!bytes.empty()) {
    const Character character = first_character(bytes);
    if (!character.valid) return false;
    bytes.remove_prefix(character.length);
  }
  return true;
}

std::string utf8_from_any(std::string_view bytes) {
  return is_utf8(bytes) ? std::string(bytes) : utf8_from_1252(bytes);
}

std::string any_from_utf8(std::string_view utf8, std::size_t bytes) {
  std::string narrow = windows_1252(utf8).substr(0, bytes);
  // Bytes of Windows-1252 may happen to be valid UTF-8 as well. utf8_from_any() would then make another text
  // of them, unless they are all ASCII.
  const bool is_misread = is_utf8(narrow) && ascii_run(narrow) < narrow.size();
  // The second condition finds characters that Windows-1252 lacks. It compares only the beginning of the
  // text, because `narrow` may have been cut.
  if (is_misread || !utf8.starts_with(utf8_from_1252(narrow))) return std::string(cut(utf8, bytes));
  return narrow;
}

std::string_view cut(std::string_view utf8, std::size_t bytes) {
  if (utf8.size() <= bytes) return utf8;
  // The cut moves back to the first byte of the character, which is three bytes away at most.
  std::size_t end = bytes;
  while (end > 0 && bytes - end < 3 && is_continuation(utf8[end])) --end;
  // When there is no first byte so near, these bytes are no character, and may be cut anywhere.
  return utf8.substr(0, is_continuation(utf8[end]) ? bytes : end);
}

std::vector<std::string> text_lines(std::string_view content) {
  std::vector<std::string> lines;
  while (!content.empty()) {
    const std::size_t end = std::min(content.find('\n'), content.size());
    std::string_view line = content.substr(0, end);
    // A CR belongs to the end of the line only when an LF follows it.
    if (end < content.size() && line.ends_with('\r')) line.remove_suffix(1);
    lines.emplace_back(line);
    content.remove_prefix(std::min(end + 1, content.size()));
  }
  return lines;
}

std::string lower(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), lower_letter);
  return result;
}

std::string upper(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), upper_letter);
  return result;
}

bool equal_ignoring_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower_letter, lower_letter);
}

bool less_ignoring_case(std::string_view a, std::string_view b) {
  const auto order = [](char c) { return static_cast<unsigned char>(lower_letter(c)); };
  return std::ranges::lexicographical_compare(a, b, {}, order, order);
}

}  // namespace plat
