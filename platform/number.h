#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

namespace plat {

/// The one way from a double to a whole number: truncated toward zero; none for NaN, infinity and values
/// that do not fit.
template <class T>
[[nodiscard]] std::optional<T> to_integer(double value) {
  static_assert(std::is_integral_v<T>);
  const double whole = std::trunc(value);
  // One beyond the largest value is a power of two, and so an exact double, which max() itself need not be.
  constexpr std::uint64_t half_of_end = std::uint64_t{1} << (std::numeric_limits<T>::digits - 1);
  constexpr double end = 2.0 * static_cast<double>(half_of_end);
  constexpr double begin = std::is_signed_v<T> ? -end : 0.0;
  if (!(whole >= begin && whole < end)) return std::nullopt;
  return static_cast<T>(whole);
}

/// Like to_integer(), but held inside the type's range; 0 for NaN.
template <class T>
[[nodiscard]] T clamp_to_integer(double value) {
  if (std::isnan(value)) return 0;
  if (const auto exact = to_integer<T>(value)) return *exact;
  return value < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

}  // namespace plat
