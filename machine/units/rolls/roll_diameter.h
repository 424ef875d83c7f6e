#pragma once

#include <array>
#include <cstddef>

/// The mean of the last 16 estimates of a roll's diameter, or of all estimates while there are fewer.
class DiameterAverage {
 public:
  /// Adds an estimate and returns the new mean. Both are in mm.
  double Add(double diameter);

 private:
  std::array<double, 16> estimates_{};
  std::size_t count_ = 0;  ///< how many estimates were ever added
};
