#pragma once

#include <cstdint>

/// An object of a device that holds a number of 1 to 4 bytes, or a text of at most `length` bytes.
struct DeviceObject {
  int index = 0, subIndex = 0, length = 0;
  bool isSigned = false;

  [[nodiscard]] constexpr DeviceObject Signed() const { return {index, subIndex, length, true}; }
  /// The object that lies `steps` sub-indexes further on.
  [[nodiscard]] constexpr DeviceObject Next(int steps) const {
    return {index, subIndex + steps, length, isSigned};
  }
  /// What the object keeps of a value: its low bytes.
  [[nodiscard]] constexpr std::uint32_t Bytes(std::int64_t value) const {
    return static_cast<std::uint32_t>(value & ((std::int64_t{1} << 8 * length) - 1));
  }

  friend constexpr bool operator==(const DeviceObject&, const DeviceObject&) = default;
};

/// An object with the value that it was given last, for FieldDriver::WriteIfChanged.
struct KeptObject {
  DeviceObject object;
  std::int64_t value = 0;
};
