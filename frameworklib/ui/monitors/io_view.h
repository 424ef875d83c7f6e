#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/automation/driver/io.h"

class TWFdrv;

// These functions read a driver's process data for the panel and the web pages, and force fields of these
// data. A forced field keeps a given value, whatever the device or the driver says.

/// A row of the table that names a driver's process data, with its present value.
struct TWFioCell : TWFioList::Row {
  std::int64_t value = 0;
  /// The row's text: the name of a title, "RX1: 0x…" for a whole object, or a field's value.
  std::string text;
  bool isForced = false;

  /// Returns true for a field that consists of a single bit.
  [[nodiscard]] bool IsBit() const { return kind == field && bits.width == 1; }
};
/// A title with the rows below it. Rows that stand before the first title form a group without a title.
using TWFioGroup = std::vector<TWFioCell>;

/// Returns the driver's process data as they are now. The result is empty for a driver without a device, or
/// without a table that names its process data. Any thread may call.
[[nodiscard]] std::vector<TWFioGroup> UI_ReadIo(const TWFdrv& driver);

// These functions force a field: the field keeps a given value, from the next cycle on. The force ends when
// the field is released, or when the machine is started anew. While the program runs without buses
// ("-debug_auto"), all fields that are received from devices count as forced, and can't be released. Only one
// thread at a time may call these functions.
/// Forces the field to its present value. Releases a field that is forced already, so that the value of the
/// device or driver counts again. Does nothing for a row that is no field, such as a title.
void UI_ToggleForce(TWFdrv& driver, const TWFioCell& cell);
/// Gives a forced field the low bits of `value`. Does nothing for a field that is not forced.
void UI_SetForcedValue(TWFdrv& driver, const TWFioCell& cell, std::int64_t value);
/// Inverts the bits of a forced field. Does nothing for a field that is not forced.
void UI_InvertForcedValue(TWFdrv& driver, const TWFioCell& cell);
