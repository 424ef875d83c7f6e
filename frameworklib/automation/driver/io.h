#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/automation/bus/image.h"
#include "frameworklib/automation/control/flag.h"
#include "platform/threads/shared.h"

/// A reference to the variable that an analog channel is bound to. The variable has 16 bits, with or without
/// a sign.
class TWFanalog {
 public:
  TWFanalog(plat::Shared<std::int16_t>& variable) : signed_(&variable) {}
  TWFanalog(plat::Shared<std::uint16_t>& variable) : unsigned_(&variable) {}

  [[nodiscard]] int Load() const { return signed_ != nullptr ? signed_->load() : unsigned_->load(); }
  /// Stores the low 16 bits of `value` in the variable.
  void Store(std::int64_t value) const {
    if (signed_ != nullptr) {
      *signed_ = static_cast<std::int16_t>(value);
    } else {
      *unsigned_ = static_cast<std::uint16_t>(value);
    }
  }

 private:
  // One of these two pointers is null, depending on whether the variable has a sign.
  plat::Shared<std::int16_t>* signed_ = nullptr;
  plat::Shared<std::uint16_t>* unsigned_ = nullptr;
};

/// A row of the table that names a driver's process data for the monitors. The row is a title, the beginning
/// of a process-data object, or the next bits of that object.
struct TWFio {
  /// The codes of rows that stand for no bits. `title` begins a new group of rows. `rxPdo + n` begins
  /// process-data object n of those that the device sends to the program, and `txPdo + n` object n of those
  /// that the program sends to the device. n counts from 1, so 100 is always a title. An empty row has the
  /// code `end`, and TWFdrv::GetIoList passes over it.
  static constexpr int end = 0, title = 100, rxPdo = 100, txPdo = 110;
  /// One of the codes above, or the number of bits that the row names (1 to 64). The number is negative when
  /// the bits are a number with a sign.
  int code = end;
  /// What the monitors call the row. Bits without a name are not shown. An object without a name is shown
  /// with its number.
  std::string name{};
};

/// The rows of a driver's table that the monitors show: all but the bits without a name. Each row also tells
/// where its bits lie.
struct TWFioList {
  struct Row {
    enum Kind { title, pdo, field };
    Kind kind = title;
    std::string name;  ///< as in the driver's table
    // The next three members have no meaning for a title.
    bool transmitted = false;  ///< true for data that are sent to the device, false for data received from it
    int number = 1;            ///< the number of the process-data object, from 1
    /// The place of the field's bits in the process-data object. A row that begins an object has all bits of
    /// the object here.
    ACC_FIELD bits;
    /// The row's place in the driver's table, where bits without a name count too. `group` is the number of
    /// titles up to this row. `entry` counts the rows of the group, beginning with 1 for its title.
    int group = 0, entry = 1;
  };
  std::vector<Row> rows;
  int groups = 0;        ///< the number of titles
  int longestGroup = 0;  ///< the number of rows in the longest group, with its title
};
