#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "drivers/field_driver.h"

/// Settings that a driver keeps until it writes them into objects of its device. Any thread.
class ObjectSettings {
 public:
  struct Row {
    DeviceObject object;
    std::optional<std::int64_t> initial{};  ///< none: not written unless it is set
    std::string_view key{};                 ///< the key of SetConfig that does no more than set the object
  };
  /// The rows outlive it, and are in the order in which they are written.
  ObjectSettings(FieldDriver& driver, std::span<const Row> rows);

  /// None for a key that no row has.
  std::optional<bool> Configure(std::string_view name, TWFvalues values);

  // Only for objects that have a row.
  /// Stores the value, and answers whether the object's bytes have changed.
  bool Set(DeviceObject object, std::int64_t value);
  /// Changes one bit of the object's value, which counts as 0 while it is not set.
  void SetBit(DeviceObject object, int bit, bool on);
  /// 0 while it is not set.
  [[nodiscard]] std::uint32_t Get(DeviceObject object) const;
  void Write(DeviceObject object);

  /// Writes every row that is set, also after a write that failed.
  void WriteAll();

 private:
  static constexpr std::int64_t unset = -1;
  [[nodiscard]] std::size_t IndexOf(DeviceObject object) const;

  FieldDriver& driver_;
  const std::span<const Row> rows_;
  std::vector<plat::Shared<std::int64_t>> values_;  ///< of each row its bytes, or `unset`
};
