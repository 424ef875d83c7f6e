#pragma once

#include <array>
#include <cstddef>

/// The mean of the last 16 estimates of a roll's diameter.
class DiameterAverage {
 public:
  /// Returns the new mean.
  double Add(double diameter);

 private:
  std::array<double, 16> estimates_{};
  std::size_t count_ = 0;  ///< ever added
};
