#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/automation/driver/io.h"

class TWFdrv;

// A driver's named I/O as the panel and the web pages show it, and the forcing of its fields. Any thread.

struct TWFioCell : TWFioList::Row {
  std::int64_t value = 0;
  /// The title, "RX1: 0x…" of an object, or the number in a field.
  std::string text;
  bool isForced = false;

  [[nodiscard]] bool IsBit() const { return kind == field && bits.width == 1; }
};
/// Each group begins with its title, unless the driver's table begins without one.
using TWFioGroup = std::vector<TWFioCell>;

/// Empty for a driver without a device or a table.
[[nodiscard]] std::vector<TWFioGroup> UI_ReadIo(const TWFdrv& driver);

// A force takes effect in the next cycle, and lasts as long as the device. Without buses ("-debug_auto")
// received fields are always forced.
/// Holds the field at its present value, or gives it back to the device or the driver.
void UI_ToggleForce(TWFdrv& driver, const TWFioCell& cell);
/// Gives a forced field the low bits of `value`; another field stays as it is.
void UI_SetForcedValue(TWFdrv& driver, const TWFioCell& cell, std::int64_t value);
/// Inverts a forced field of a single bit.
void UI_InvertForcedValue(TWFdrv& driver, const TWFioCell& cell);
