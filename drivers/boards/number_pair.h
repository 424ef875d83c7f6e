#pragma once

#include <charconv>
#include <optional>
#include <string_view>

/// Two numbers that were read from a text. A number that the text does not have is empty.
struct NumberPair {
  std::optional<int> first, second;
};

/// Reads one number, or two numbers with `separator` between them, at the beginning of a text such as "3" or
/// "3.1".
[[nodiscard]] inline NumberPair ReadNumberPair(std::string_view text, char separator) {
  const char* const end = text.data() + text.size();
  int first = 0, second = 0;
  const auto [rest, error] = std::from_chars(text.data(), end, first);
  if (error != std::errc()) return {};
  if (rest == end || *rest != separator || std::from_chars(rest + 1, end, second).ec != std::errc()) {
    return {first, std::nullopt};
  }
  return {first, second};
}
