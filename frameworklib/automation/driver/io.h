#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/automation/bus/image.h"
#include "frameworklib/automation/control/flag.h"
#include "platform/threads/shared.h"

/// Refers to a variable of the machine that an analog channel is bound to: 16 bits, with or without a sign.
class TWFanalog {
 public:
  TWFanalog(plat::Shared<std::int16_t>& variable) : signed_(&variable) {}
  TWFanalog(plat::Shared<std::uint16_t>& variable) : unsigned_(&variable) {}

  [[nodiscard]] int Load() const { return signed_ != nullptr ? signed_->load() : unsigned_->load(); }
  /// The variable keeps the low 16 bits.
  void Store(std::int64_t value) const {
    if (signed_ != nullptr) {
      *signed_ = static_cast<std::int16_t>(value);
    } else {
      *unsigned_ = static_cast<std::uint16_t>(value);
    }
  }

 private:
  plat::Shared<std::int16_t>* signed_ = nullptr;
  plat::Shared<std::uint16_t>* unsigned_ = nullptr;
};

/// A row of a driver's named I/O: a title, the beginning of a process-data object, or a field of some bits.
struct TWFio {
  static constexpr int end = 0, title = 100, rxPdo = 100, txPdo = 110;  ///< rxPdo + n, txPdo + n
  int code = end;      ///< 1 to 99: bits of the field, below 0: the same with a sign
  std::string name{};  ///< empty: bits without a name. An object's name is shown in place of its number
};

/// A driver's named I/O as it is shown: each row with its place, and without the bits that have no name.
struct TWFioList {
  struct Row {
    enum Kind { title, pdo, field };
    Kind kind = title;
    std::string name;  ///< as in the driver's table
    // Without a meaning for a title.
    bool transmitted = false;
    int number = 1;  ///< of the object
    ACC_FIELD bits;  ///< of an object: all
    /// The row's place in the driver's table: how many titles there are up to it, and its place in the group
    /// of the last title, which has place 1.
    int group = 0, entry = 1;
  };
  std::vector<Row> rows;
  int groups = 0;        ///< as many as titles
  int longestGroup = 0;  ///< in rows, with its title
};
