#include "tools/flash/options.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string_view>

namespace {

[[nodiscard]] bool Contains(std::string_view argument, std::string_view text) {
  return argument.find(text) != std::string_view::npos;
}

/// Returns the number in an argument such as "-node=12" or "-node=0x0C", or nothing when there are no digits.
/// The argument has to begin with "-node=" or "-node=0x". Otherwise the result is wrong or nothing, because
/// the digits are always read from the place behind this prefix.
[[nodiscard]] std::optional<std::int32_t> NodeNumber(const std::string& argument) {
  const bool isHex = Contains(argument, "0x");
  const char* const digits = argument.c_str() + std::string_view(isHex ? "-node=0x" : "-node=").size();
  char* end = nullptr;
  const long long number = std::strtoll(digits, &end, isHex ? 16 : 10);
  if (end == digits) return std::nullopt;
  // Without the limits a number that is too large would lose its upper bits, and could become that of another
  // board.
  return static_cast<std::int32_t>(std::clamp<long long>(number, INT32_MIN, INT32_MAX));
}

}  // namespace

FlashOptions FlashOptions::Parse(std::span<const std::string> arguments) {
  FlashOptions options;
  if (arguments.empty()) return options;
  options.file = arguments.back();
  for (const std::string& argument : arguments.first(arguments.size() - 1)) {
    if (Contains(argument, "-reset")) options.reset = true;
    if (Contains(argument, "-log")) options.log = true;
    if (Contains(argument, "-node=")) options.node = NodeNumber(argument).value_or(options.node);
  }
  return options;
}
