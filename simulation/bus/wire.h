#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>

#include "simulation/bus/node.h"

namespace sim {

/// Returns the number that begins at `offset` of `message` and has its lowest byte first. The whole number
/// must lie within the message.
template <std::integral T>
[[nodiscard]] T get(std::span<const std::uint8_t> message, std::size_t offset) {
  return to_number<T>(message.subspan(offset));
}

/// Writes `number` into `message` at `offset`, lowest byte first. The whole number must fit into the message.
template <std::integral T>
void put(std::span<std::uint8_t> message, std::size_t offset, T number) {
  auto bits = static_cast<std::uint64_t>(number);
  for (std::uint8_t& byte : message.subspan(offset, sizeof number)) {
    byte = static_cast<std::uint8_t>(bits);
    bits >>= 8;
  }
}

}  // namespace sim
