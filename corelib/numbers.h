#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_set>

#include "corelib/memory/allocators.h"
#include "corelib/text.h"

/// Conversions between numbers and text, which may be narrow (UTF-8) or wide. Fractions have a decimal point,
/// whatever the language of the computer. Any thread may call.
namespace tw::utils {

/// Returns the number that the text holds. Returns 0 when the whole text is not one number that fits T, so a
/// blank before or after the number gives 0 too. With an unsigned T negative numbers count down from the top:
/// "-1" gives the highest value of T, and "-2" the second highest. T can be std::int64_t, a signed or
/// unsigned integer of 16 or 32 bits, float or double.
template <class T>
[[nodiscard]] T to_number(std::string_view text);
/// Returns true for the text "true", and false for any other.
template <>
[[nodiscard]] bool to_number(std::string_view text);
template <class T>
[[nodiscard]] T to_number(std::wstring_view text) {
  return to_number<T>(text::wide_to_utf8(text));
}

/// Returns only the low byte of the number that the text holds, so "300" gives 44. A number above 65535 gives
/// 0.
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
/// Returns true for the text "true", and false for any other.
[[nodiscard]] bool to_bool(const auto& text) {
  return to_number<bool>(text);
}

/// These functions write up to 9 digits for a float, and up to 17 for a double. So many digits always give
/// exactly the same value when they are read back. But the text is not the shortest one: 0.1f becomes
/// "0.100000001".
[[nodiscard]] std::string to_string(float value);
[[nodiscard]] std::string to_string(double value);
/// Writes a byte as a number, not as a character, and a bool as "true" or "false".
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

/// Returns the numbers of a list such as "1, 2, 17". White space around a number is ignored. An item that is
/// not a number counts as 0.
[[nodiscard]] NumberSet parse_number_set(std::string_view text);
/// Returns the numbers as a list with commas. The list is not sorted.
[[nodiscard]] std::string join_numbers(const NumberSet& numbers);

}  // namespace tw::utils
