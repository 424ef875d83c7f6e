#pragma once

#include <cstdint>

/// Names one object of a device. Objects are the device's settings and values, which the program reads and
/// writes one by one. The device finds an object by its index and sub-index. An object holds a number of 1 to
/// 4 bytes, or a text. `length` is in bytes, and for a text it is the longest length.
struct DeviceObject {
  int index = 0, subIndex = 0, length = 0;
  bool isSigned = false;

  /// Returns the same object, marked as one that holds a number with a sign.
  [[nodiscard]] constexpr DeviceObject Signed() const { return {index, subIndex, length, true}; }
  /// Returns the object whose sub-index is higher by `steps`.
  [[nodiscard]] constexpr DeviceObject Next(int steps) const {
    return {index, subIndex + steps, length, isSigned};
  }
  /// Returns the part of `value` that the object can hold, which is the `length` low bytes of `value`.
  [[nodiscard]] constexpr std::uint32_t Bytes(std::int64_t value) const {
    return static_cast<std::uint32_t>(value & ((std::int64_t{1} << 8 * length) - 1));
  }

  friend constexpr bool operator==(const DeviceObject&, const DeviceObject&) = default;
};

/// An object together with the value that it has as far as the driver knows. That is the last value that the
/// driver has read, or has tried to write. FieldDriver::WriteIfChanged compares a new value with this one, so
/// that only changes are written. Before the first write or read `value` is 0, so WriteIfChanged does not
/// write a 0 then, and the device keeps the value that it has.
struct KeptObject {
  DeviceObject object;
  std::int64_t value = 0;
};
