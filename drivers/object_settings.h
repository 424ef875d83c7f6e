#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "drivers/field_driver.h"

/// Keeps the settings for a device, because they can be given before the device is connected. The driver
/// writes them into the device's objects later. Any thread may call these functions. Write and WriteAll wait
/// for the device, and a failed write raises an error (see FieldDriver::Write).
class ObjectSettings {
 public:
  /// One setting. An object without an `initial` value is only written after somebody has set it. `key` is
  /// the name by which SetConfig sets just this object. It is empty when SetConfig has no such name.
  struct Row {
    DeviceObject object;
    std::optional<std::int64_t> initial{};
    std::string_view key{};
  };
  /// `rows` has to live as long as this object. WriteAll writes the objects in the order of the rows.
  ObjectSettings(FieldDriver& driver, std::span<const Row> rows);

  /// Stores the first of `values` for the object that the setting `name` sets, but writes nothing into the
  /// device yet. Returns false when this value is missing or no whole number, and nothing when no row has
  /// this name.
  std::optional<bool> Configure(std::string_view name, TWFvalues values);

  // The following functions are only for objects that have a row.
  /// Stores the value for the object, and returns true when the object had another value before, or none.
  /// Writes nothing into the device yet.
  bool Set(DeviceObject object, std::int64_t value);
  /// Changes one bit of the stored value. The other bits count as 0 if the object has no value yet.
  void SetBit(DeviceObject object, int bit, bool on);
  /// Returns the stored value, or 0 if the object has none yet.
  [[nodiscard]] std::uint32_t Get(DeviceObject object) const;
  /// Writes the object into the device, unless it has no value yet.
  void Write(DeviceObject object);

  /// Writes all objects that have a value, also after a write has failed.
  void WriteAll();

 private:
  /// Stands for an object that has no value yet. No stored value is below 0, because DeviceObject::Bytes
  /// returns no negative numbers.
  static constexpr std::int64_t unset = -1;
  /// Returns the place of the object's row.
  [[nodiscard]] std::size_t IndexOf(DeviceObject object) const;

  FieldDriver& driver_;
  const std::span<const Row> rows_;
  std::vector<plat::Shared<std::int64_t>> values_;  ///< a value for each row, or `unset`
};
