#include "corelib/utils.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <boost/algorithm/string/predicate.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <cstdio>

#include "corelib/io/file.h"
#include "platform/host.h"

namespace tw::utils {

namespace {

/// Cuts the text at each character that occurs in `separators`, replaces the content of `pieces` by the
/// pieces that are not empty, and returns the number of elements. `pieces` is a list or a set of texts, for
/// which split() has one form each.
template <class Container>
std::uint32_t split_into(std::string_view text, Container& pieces, std::string_view separators) {
  Container found;  // `pieces` is replaced at the end only, because `text` may be one of its elements
  // Each round of the loop finds one piece. The piece begins at a character that is no separator, and ends
  // before the next separator or at the end of the text.
  for (std::size_t end = 0, begin; (begin = text.find_first_not_of(separators, end)) != text.npos;) {
    end = text.find_first_of(separators, begin);
    found.insert(found.end(), std::string(text.substr(begin, end - begin)));
  }
  pieces = std::move(found);
  return static_cast<std::uint32_t>(pieces.size());
}

/// Returns the two texts with the separator between them. The separator is left out when one of the texts is
/// empty, or when `first` already ends with it. `Char` is char or wchar_t, for which join() has one form
/// each.
template <class Char, class View = std::basic_string_view<Char>>
std::basic_string<Char> joined(View first, View second, View separator) {
  std::basic_string<Char> text(first);
  if (!first.empty() && !second.empty() && !boost::algorithm::iends_with(first, separator)) text += separator;
  return text += second;
}

}  // namespace

std::uint32_t split(std::string_view text, StringVector& pieces, std::string_view separators, bool) {
  return split_into(text, pieces, separators);
}

std::uint32_t split(std::string_view text, StringSet& pieces, std::string_view separators, bool) {
  return split_into(text, pieces, separators);
}

std::string join(std::string_view first, std::string_view second, std::string_view separator) {
  return joined<char>(first, second, separator);
}

std::wstring join(std::wstring_view first, std::wstring_view second, std::wstring_view separator) {
  return joined<wchar_t>(first, second, separator);
}

std::string format(const char* pattern, ...) {
  std::va_list arguments;
  va_start(arguments, pattern);
  std::string text = vformat(pattern, arguments);
  va_end(arguments);
  return text;
}

std::string vformat(const char* pattern, std::va_list arguments) {
  if (!pattern) return {};
  // An argument list can be walked through only once. So a copy of it serves to find the length of the text.
  std::va_list counted;
  va_copy(counted, arguments);
  const int length = std::vsnprintf(nullptr, 0, pattern, counted);
  va_end(counted);
  if (length <= 0) return {};
  std::string text(static_cast<std::size_t>(length), '\0');
  // vsnprintf also writes a final zero. A std::string has a place for that zero behind its last character.
  std::vsnprintf(text.data(), text.size() + 1, pattern, arguments);
  return text;
}

int hex_value(int character) {
  const auto c = static_cast<char>(character);
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

void reverse_bytes(void* bytes, std::size_t count) {
  if (auto* const first = static_cast<std::uint8_t*>(bytes)) std::reverse(first, first + count);
}

const std::uint8_t* find_text(const std::uint8_t* bytes, std::uint32_t count, std::string_view text) {
  const std::string_view range(reinterpret_cast<const char*>(bytes), count);
  return bytes + std::min(range.find(text), range.size());
}

bool files_equal(std::string_view a, std::string_view b) {
  io::File first(a, io::File::for_reading);
  io::File second(b, io::File::for_reading);
  if (!first.isOpen() || !second.isOpen()) return false;
  constexpr std::uint32_t piece = 16 * 1024;
  std::array<char, piece> of_first, of_second;
  for (;;) {
    const std::uint32_t count = first.read(of_first.data(), piece);
    if (second.read(of_second.data(), piece) != count) return false;
    if (!std::equal(of_first.begin(), of_first.begin() + count, of_second.begin())) return false;
    // The files have been equal so far, and this piece is not a full one. That can mean the end of the files,
    // but also that reading has failed.
    if (count < piece) return first.eof() && second.eof();
  }
}

std::string generate_uuid() {
  return boost::uuids::to_string(boost::uuids::random_generator()());
}

void debug_output(std::string_view text, const char* file, std::uint64_t line) {
  const std::string place = file && line != 0 ? fmt::format("{}({}): ", file, line) : "";
  plat::write_debug_output(fmt::format("{}{}\n", place, text));
}

}  // namespace tw::utils
