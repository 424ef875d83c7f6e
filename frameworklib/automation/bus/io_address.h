#pragma once

#include <cstdint>

/// Where a field of process data lies on its bus. Drivers and function blocks hand it to each other as one
/// number, in which each part keeps only as many bits as it has room for.
struct ACC_IOADDRESS {
  static constexpr int maxNode = 63;

  bool sent = false;  ///< to a node, or by a function block
  int line = 0, node = 0;
  int pdo = 0;     ///< index, from 0
  int offset = 0;  ///< in bits
  int size = 0;    ///< in bits; negated for a number with a sign

  [[nodiscard]] constexpr std::uint32_t Packed() const {
    return static_cast<std::uint32_t>((sent ? 1 : 0) | (line & 7) << 1 | (node & maxNode) << 4 |
                                      (pdo & 0xF) << 10 | (offset & 0x7F) << 14 | (size & 0x3F) << 21);
  }

  /// `size` comes back without its sign, as the number that its six bits hold: -16 as 48.
  [[nodiscard]] static constexpr ACC_IOADDRESS Of(std::uint32_t packed) {
    const auto part = [packed](int shift, std::uint32_t mask) {
      return static_cast<int>(packed >> shift & mask);
    };
    return {part(0, 1) != 0, part(1, 7), part(4, maxNode), part(10, 0xF), part(14, 0x7F), part(21, 0x3F)};
  }
};
