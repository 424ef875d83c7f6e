#include "platform/text.h"

#include <algorithm>
#include <array>

namespace plat {
namespace {

constexpr char32_t replacement = 0xFFFD;

struct Character {
  char32_t code = replacement;
  std::size_t length = 1;  ///< in bytes; a bad sequence ends where a good one may begin
  bool valid = false;
};

bool is_continuation(char byte) {
  return (byte & 0xC0) == 0x80;
}

/// How many bytes at the beginning are ASCII, the same in UTF-8 and Windows-1252; in most texts all.
std::size_t ascii_run(std::string_view text) {
  return std::ranges::find_if(text, [](char byte) { return (byte & 0x80) != 0; }) - text.begin();
}

bool is_surrogate(char32_t code) {
  return code >= 0xD800 && code <= 0xDFFF;
}

/// The first character of a text that is not empty.
Character first_character(std::string_view text) {
  const auto lead = static_cast<unsigned char>(text[0]);
  if (lead < 0x80) return {lead, 1, true};
  if (lead < 0xC2 || lead > 0xF4) return {};

  const std::size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  char32_t code = lead & (0x7F >> length);
  for (std::size_t i = 1; i < length; ++i) {
    if (i == text.size() || !is_continuation(text[i])) return {replacement, i, false};
    code = code << 6 | (text[i] & 0x3F);
    // The second byte tells forms that are too long, surrogates, and codes beyond the last one.
    const char32_t first_code = code << 6 * (length - 1 - i);
    if (i == 1 && ((length == 3 && (first_code < 0x800 || is_surrogate(first_code))) ||
                   (length == 4 && (first_code < 0x10000 || first_code > 0x10FFFF)))) {
      return {};
    }
  }
  return {code, length, true};
}

template <class Take>
void for_each_code(std::string_view utf8, Take take) {
  while (!utf8.empty()) {
    const Character character = first_character(utf8);
    take(character.code);
    utf8.remove_prefix(character.length);
  }
}

void append(std::string& utf8, char32_t code) {
  if (code > 0x10FFFF || is_surrogate(code)) code = replacement;
  if (code < 0x80) {
    utf8 += static_cast<char>(code);
    return;
  }
  const int continuations = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  utf8 += static_cast<char>((0xFF00 >> (continuations + 1) & 0xFF) | code >> 6 * continuations);
  for (int i = continuations - 1; i >= 0; --i) utf8 += static_cast<char>(0x80 | (code >> 6 * i & 0x3F));
}

/// Windows-1252 from 0x80 to 0x9F; the rest is Latin-1. The five bytes without a character keep their code,
/// so that every byte survives the way there and back.
constexpr std::array<char32_t, 32> windows_1252_high = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,  //
    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,  //
    0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,  //
    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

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
      add_unit(0xD800 + ((code - 0x10000) >> 10));
      add_unit(0xDC00 + (code & 0x3FF));
    }
  });
  return result;
}

std::string utf8_from_utf16le(std::string_view bytes) {
  const auto unit_at = [&](std::size_t i) -> char32_t {
    if (i + 1 >= bytes.size()) return replacement;
    return static_cast<unsigned char>(bytes[i]) | static_cast<unsigned char>(bytes[i + 1]) << 8;
  };
  std::string result;
  result.reserve(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); i += 2) {
    char32_t code = unit_at(i);
    const char32_t next = unit_at(i + 2);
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
  const bool is_misread = is_utf8(narrow) && ascii_run(narrow) < narrow.size();
  if (is_misread || !utf8.starts_with(utf8_from_1252(narrow))) return std::string(cut(utf8, bytes));
  return narrow;
}

std::string_view cut(std::string_view utf8, std::size_t bytes) {
  if (utf8.size() <= bytes) return utf8;
  std::size_t end = bytes;
  while (end > 0 && bytes - end < 3 && is_continuation(utf8[end])) --end;
  // Bytes without a first byte in reach are no character.
  return utf8.substr(0, is_continuation(utf8[end]) ? bytes : end);
}

std::vector<std::string> text_lines(std::string_view content) {
  std::vector<std::string> lines;
  while (!content.empty()) {
    const std::size_t end = std::min(content.find('\n'), content.size());
    std::string_view line = content.substr(0, end);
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
