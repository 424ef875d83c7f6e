#pragma once

#include <cstdint>

/// The place of a process-data field on its bus. Drivers and function blocks pass this address to each other
/// as one number (`Packed`), in which each part has only a few bits.
struct ACC_IOADDRESS {
  static constexpr int maxNode = 63;

  bool sent = false;  ///< the field is sent to a node, or is the result of a function block
  int line = 0, node = 0;
  int pdo = 0;     ///< the number of the process-data object, counted from 0
  int offset = 0;  ///< the field's first bit in the object
  int size = 0;    ///< in bits, and negative for a number with a sign

  /// Returns the address as one number. A part that is too large loses its upper bits.
  [[nodiscard]] constexpr std::uint32_t Packed() const {
    return static_cast<std::uint32_t>((sent ? 1 : 0) | (line & 7) << 1 | (node & maxNode) << 4 |
                                      (pdo & 0xF) << 10 | (offset & 0x7F) << 14 | (size & 0x3F) << 21);
  }

  /// Returns the address that was packed into this number. A negative `size` does not come back: -16 becomes
  /// 48, which has the same six bits. The size is only passed on to the gateway, which gets just these six
  /// bits.
  [[nodiscard]] static constexpr ACC_IOADDRESS Of(std::uint32_t packed) {
    const auto part = [packed](int shift, std::uint32_t mask) {
      return static_cast<int>(packed >> shift & mask);
    };
    return {part(0, 1) != 0, part(1, 7), part(4, maxNode), part(10, 0xF), part(14, 0x7F), part(21, 0x3F)};
  }
};
