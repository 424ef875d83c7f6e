#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_set>

#include "corelib/memory/allocators.h"
#include "corelib/text.h"

/// Numbers from and to narrow or wide text, in the C locale. Any thread may call.
namespace tw::utils {

/// 0 unless the whole text, without any blank, is a number that T holds. For an unsigned T a minus counts
/// back from the end of its range. T is one of those below.
template <class T>
[[nodiscard]] T to_number(std::string_view text);
template <>
[[nodiscard]] bool to_number(std::string_view text);
template <class T>
[[nodiscard]] T to_number(std::wstring_view text) {
  return to_number<T>(text::wide_to_utf8(text));
}

/// The low byte of a number of 16 bits.
[[nodiscard]] std::uint8_t to_uint8(const auto& text) {
  return static_cast<std::uint8_t>(to_number<std::uint16_t>(text));
}
[[nodiscard]] std::int16_t to_int16(const auto& text) {
  return to_number<std::int16_t>(text);
}
[[nodiscard]] std::uint16_t to_uint16(const auto& text) {
  return to_number<std::uint16_t>(text);
}
[[nodiscard]] std::int32_t to_int32(const auto& text) {
  return to_number<std::int32_t>(text);
}
[[nodiscard]] std::uint32_t to_uint32(const auto& text) {
  return to_number<std::uint32_t>(text);
}
[[nodiscard]] std::int64_t to_int64(const auto& text) {
  return to_number<std::int64_t>(text);
}
[[nodiscard]] float to_float(const auto& text) {
  return to_number<float>(text);
}
[[nodiscard]] double to_double(const auto& text) {
  return to_number<double>(text);
}
/// True for "true" alone.
[[nodiscard]] bool to_bool(const auto& text) {
  return to_number<bool>(text);
}

/// With as many digits as it takes to read the same value back: 9 and 17.
[[nodiscard]] std::string to_string(float value);
[[nodiscard]] std::string to_string(double value);
/// Bytes are written as numbers too; a bool as "true" or "false".
template <std::integral T>
[[nodiscard]] std::string to_string(T value) {
  if constexpr (std::is_same_v<T, bool>) return value ? "true" : "false";
  return std::to_string(value);
}
[[nodiscard]] std::wstring to_wstring(auto value) {
  return text::utf8_to_wide(utils::to_string(value));
}

using NumberSet = std::unordered_set<std::uint32_t, std::hash<std::uint32_t>, std::equal_to<>,
                                     memory::StdAllocator<std::uint32_t>>;

/// Of a list with commas, whose items may have white space around them. One that is no number counts as 0.
[[nodiscard]] NumberSet parse_number_set(std::string_view text);
/// With commas, in the set's own order.
[[nodiscard]] std::string join_numbers(const NumberSet& numbers);

}  // namespace tw::utils
