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
  // One of the two is null.
  plat::Shared<std::int16_t>* signed_ = nullptr;
  plat::Shared<std::uint16_t>* unsigned_ = nullptr;
};

/// A row of the table that names a driver's process data for the monitors. The row is a title, the beginning
/// of a process-data object, or the next bits of that object.
struct TWFio {
  /// Codes of rows that are no bits. `rxPdo + n` begins the received object number n, from 1, and `txPdo + n`
  /// the sent one.
  static constexpr int end = 0, title = 100, rxPdo = 100, txPdo = 110;
  int code = end;  ///< 1 to 99: that many bits. Below 0: that many bits of a number with a sign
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
    // These three say nothing for a title.
    bool transmitted = false;  ///< to the device; else received from it
    int number = 1;            ///< of the process-data object, from 1
    ACC_FIELD bits;            ///< the field's place in the object; for an object all its bits
    /// The row's place in the driver's table, where bits without a name count too. `group` is the number of
    /// titles up to the row. `entry` counts the rows from the last title on, which has 1.
    int group = 0, entry = 1;
  };
  std::vector<Row> rows;
  int groups = 0;        ///< the number of titles
  int longestGroup = 0;  ///< the most rows that a title has, itself included
};
