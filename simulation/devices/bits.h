#pragma once

#include <concepts>
#include <cstdint>

namespace sim {

/// Returns a word in which only the given bit is set, or 0 when `on` is false. In all functions of this file,
/// bits count from 0.
[[nodiscard]] constexpr std::uint64_t bit_if(int bit, bool on) {
  return std::uint64_t{on} << bit;
}

[[nodiscard]] constexpr bool has_bit(std::uint64_t word, int bit) {
  return (word >> bit & 1) != 0;
}

/// Sets the bit with the number `bit` in `word` when `on` is true, and clears it otherwise.
template <std::unsigned_integral T>
constexpr void set_bit(T& word, int bit, bool on) {
  word = static_cast<T>((word & ~bit_if(bit, true)) | bit_if(bit, on));
}

}  // namespace sim
