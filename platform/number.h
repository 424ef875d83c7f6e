#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

namespace plat {

/// Converts a double to a whole number of type T, truncated toward zero. Returns nothing for NaN, infinity
/// and values that do not fit into T. A plain cast must not be used instead, because its result is undefined
/// for these values.
template <class T>
[[nodiscard]] std::optional<T> to_integer(double value) {
  static_assert(std::is_integral_v<T>);
  const double whole = std::trunc(value);
  // `end` is the largest value of T plus 1. That is a power of two, which a double holds exactly; the largest
  // value itself may be rounded. `end` is made from its half, because the `end` of an unsigned 64-bit T does
  // not fit into an integer.
  constexpr std::uint64_t half_of_end = std::uint64_t{1} << (std::numeric_limits<T>::digits - 1);
  constexpr double end = 2.0 * static_cast<double>(half_of_end);
  constexpr double begin = std::is_signed_v<T> ? -end : 0.0;
  // NaN is neither above `begin` nor below `end`, so this condition refuses it too.
  if (!(whole >= begin && whole < end)) return std::nullopt;
  return static_cast<T>(whole);
}

/// Converts a double to a whole number of type T, truncated toward zero. Returns the nearest value of T for a
/// value that does not fit into T, and 0 for NaN.
template <class T>
[[nodiscard]] T clamp_to_integer(double value) {
  if (std::isnan(value)) return 0;
  if (const auto exact = to_integer<T>(value)) return *exact;
  return value < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

}  // namespace plat
