#include "frameworklib/http/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#include "corelib/io/buffer.h"
#include "corelib/utils.h"
#include "platform/text.h"

namespace {

/// The characters that have a meaning in HTML, and how they are written in a text.
constexpr std::pair<char, std::string_view> htmlMarks[] = {
    {'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'"', "&quot;"}, {'\'', "&#39;"},
};

bool IsLetterOrDigit(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

/// Returns the text with '%' and two hexadecimal digits for each byte. Letters, digits and the characters in
/// `plainMarks` stay as they are.
std::string Encoded(std::string_view text, std::string_view plainMarks) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string encoded;
  encoded.reserve(text.size());
  for (const char c : text) {
    if (IsLetterOrDigit(c) || plainMarks.find(c) != std::string_view::npos) {
      encoded += c;
    } else {
      encoded += {'%', digits[c >> 4 & 15], digits[c & 15]};
    }
  }
  return encoded;
}

}  // namespace

std::string HTTP_EscapeHtml(std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  for (const char c : text) {
    const auto* const mark = std::ranges::find(htmlMarks, c, &std::pair<char, std::string_view>::first);
    if (mark == std::end(htmlMarks)) {
      escaped += c;
    } else {
      escaped += mark->second;
    }
  }
  return escaped;
}

std::string HTTP_EscapeScript(std::string_view text) {
  std::string escaped;
  for (const wchar_t c : plat::wide(text)) {
    // All characters but letters, digits and blanks are written by their number, also quotes and '<'. So the
    // text can end neither the string nor the attribute around it.
    const auto code = static_cast<std::uint32_t>(c);
    if (code < 0x80 && (IsLetterOrDigit(static_cast<char>(c)) || c == ' ')) {
      escaped += static_cast<char>(c);
    } else if (code < 0x10000) {
      escaped += fmt::format("\\u{:04x}", code);
    } else {
      // JavaScript writes a character above 0xFFFF as two numbers: a pair of UTF-16 surrogates. The first one
      // is 0xD800 plus the upper bits of `code - 0x10000`, and the second one 0xDC00 plus the lower ten bits.
      // 0xD7C0 is 0xD800 less the upper bits of 0x10000.
      escaped += fmt::format("\\u{:04x}\\u{:04x}", 0xd7c0 + (code >> 10), 0xdc00 + (code & 0x3ff));
    }
  }
  return escaped;
}

std::string_view HTTP_CopyLine(std::string_view text, std::string& line) {
  line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  std::erase(line, '\r');
  return text;
}

std::string HTTP_UrlDecode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    // hex_value returns -1 for a character that is no hexadecimal digit. The '%' then stays.
    const bool hasDigits = text[i] == '%' && i + 2 < text.size();
    const int high = hasDigits ? tw::utils::hex_value(text[i + 1]) : -1;
    const int low = hasDigits ? tw::utils::hex_value(text[i + 2]) : -1;
    if (high >= 0 && low >= 0) {
      decoded += static_cast<char>(high << 4 | low);
      i += 2;
    } else {
      decoded += text[i] == '+' ? ' ' : text[i];
    }
  }
  return decoded;
}

std::string HTTP_UrlEncode(std::string_view text) {
  return Encoded(text, "-_.~");
}

std::string HTTP_UrlEncodePath(std::string_view path) {
  return Encoded(path, "-_.~/");
}

std::string HTTP_Base64Decode(std::string_view text) {
  // The decoder skips characters that are no Base64 digits. Here they count as zero bits, so they are
  // replaced by 'A', the digit for 0.
  std::string groups(text.substr(0, text.size() / 4 * 4));
  std::ranges::replace_if(
      groups, [](char c) { return !IsLetterOrDigit(c) && c != '+' && c != '/'; }, 'A');
  tw::io::Buffer bytes;
  bytes.fromBase64(groups);
  std::string decoded(bytes.data(), bytes.data() + bytes.size());
  decoded.resize(std::min(decoded.find('\0'), decoded.size()));
  return decoded;
}
