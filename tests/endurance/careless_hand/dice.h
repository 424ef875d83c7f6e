#pragma once

#include <cstdint>
#include <iterator>
#include <random>

/// The chances of a run, all from one seed.
class Dice {
 public:
  explicit Dice(std::uint32_t seed) : engine_(seed) {}

  /// With both ends.
  [[nodiscard]] int Between(int least, int most) {
    return std::uniform_int_distribution(least, most)(engine_);
  }
  [[nodiscard]] bool OneIn(int count) { return Between(1, count) == 1; }
  [[nodiscard]] const auto& AnyOf(const auto& all) { return all[Between(0, std::ssize(all) - 1)]; }

 private:
  std::mt19937 engine_;
};
