#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>

#include "simulation/bus/node.h"

namespace sim {

/// The number at `offset` of a message, lowest byte first. Every message that is looked at has its full size.
template <std::integral T>
[[nodiscard]] T get(std::span<const std::uint8_t> message, std::size_t offset) {
  return to_number<T>(message.subspan(offset));
}

template <std::integral T>
void put(std::span<std::uint8_t> message, std::size_t offset, T number) {
  auto bits = static_cast<std::uint64_t>(number);
  for (std::uint8_t& byte : message.subspan(offset, sizeof number)) {
    byte = static_cast<std::uint8_t>(bits);
    bits >>= 8;
  }
}

}  // namespace sim
