#pragma once

#include <concepts>
#include <cstdint>

namespace sim {

/// A word with only this bit, when `on`.
[[nodiscard]] constexpr std::uint64_t bit_if(int bit, bool on) {
  return std::uint64_t{on} << bit;
}

[[nodiscard]] constexpr bool has_bit(std::uint64_t word, int bit) {
  return (word >> bit & 1) != 0;
}

template <std::unsigned_integral T>
constexpr void set_bit(T& word, int bit, bool on) {
  word = static_cast<T>((word & ~bit_if(bit, true)) | bit_if(bit, on));
}

}  // namespace sim
