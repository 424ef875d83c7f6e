#pragma once

#include <cmath>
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
  // The limits as powers of two are exact doubles, which max() itself need not be.
  constexpr double end = static_cast<double>(std::numeric_limits<T>::max() / 2 + 1) * 2.0;
  constexpr double begin = std::is_signed_v<T> ? -end : 0.0;
  if (!(whole >= begin && whole < end)) return std::nullopt;
  return static_cast<T>(whole);
}

/// The same, held inside the type's range; 0 for NaN.
template <class T>
[[nodiscard]] T clamp_to_integer(double value) {
  if (std::isnan(value)) return 0;
  if (const auto exact = to_integer<T>(value)) return *exact;
  return value < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

}  // namespace plat
