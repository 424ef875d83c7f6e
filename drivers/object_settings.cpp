/*
 * Each row's number lies at the row's index in `values_`. Configure and Set change only this
 * number, and Write later passes it to the driver.
 */
#include "drivers/object_settings.h"

#include <algorithm>

#include "platform/text.h"

ObjectSettings::ObjectSettings(FieldDriver& driver, std::span<const Row> rows)
    : driver_(driver), rows_(rows), values_(rows.size()) {
  for (std::size_t i = 0; i < rows.size(); ++i) {
    values_[i] = rows[i].initial ? rows[i].object.Bytes(*rows[i].initial) : unset;
  }
}

std::optional<bool> ObjectSettings::Configure(std::string_view name, TWFvalues values) {
  for (const Row& row : rows_) {
    // Rows without a key are skipped, because an empty name would otherwise match them.
    if (row.key.empty() || !plat::equal_ignoring_case(row.key, name)) continue;
    // `About` adds the setting's name to the values. When the value is missing or wrong, the log can then
    // name the setting.
    const auto value = values.About(row.key, driver_.logChannel).Integer(0);
    if (value) Set(row.object, *value);
    return value.has_value();
  }
  return std::nullopt;
}

std::size_t ObjectSettings::IndexOf(DeviceObject object) const {
  // For an object without a row this is the number of rows, at which `values_.at` throws.
  return std::ranges::find(rows_, object, &Row::object) - rows_.begin();
}

bool ObjectSettings::Set(DeviceObject object, std::int64_t value) {
  // The old number `unset` equals no result of Bytes, so a first value counts as a change.
  return values_.at(IndexOf(object)).exchange(object.Bytes(value)) != object.Bytes(value);
}

void ObjectSettings::SetBit(DeviceObject object, int bit, bool on) {
  Set(object, static_cast<std::int64_t>(ACC_FIELD::Bit(bit).With(Get(object), on)));
}

std::uint32_t ObjectSettings::Get(DeviceObject object) const {
  const std::int64_t value = values_.at(IndexOf(object));
  return value != unset ? object.Bytes(value) : 0;
}

void ObjectSettings::Write(DeviceObject object) {
  // One read serves both the check and the write, since another thread may store a value in
  // between.
  const std::int64_t value = values_.at(IndexOf(object));
  if (value != unset) driver_.Write(object, value);
}

void ObjectSettings::WriteAll() {
  for (const Row& row : rows_) Write(row.object);
}
