#pragma once

#include <string_view>

#include "frameworklib/automation/driver/io.h"

/// Functions that make the rows of a driver's named I/O, so that a driver can write this table as a constant.
/// Named I/O means the names under which the monitors show the process data: the inputs and outputs that
/// device and program exchange all the time. FieldDriver::DescribeIo takes the rows. The first field of a
/// process-data object begins at bit 0, and each further field right behind the one before it.
namespace io {

/// One row of a driver's named I/O. In the row of a field, `code` is the field's length in bits, which is
/// negative for a number with a sign. A heading has the code TWFio::title. A row that begins a process-data
/// object has TWFio::rxPdo or TWFio::txPdo, plus the object's number. If `count` is not 0, the row stands for
/// that many fields, whose names differ only in a number. That number begins with `first`, and changes by
/// `step` from field to field.
struct Row {
  int code = TWFio::end;
  std::string_view name{};
  int count = 0, first = 1, step = 1;
};

/// Begins a new section of the named I/O under this heading.
constexpr Row Title(std::string_view text) {
  return {TWFio::title, text};
}
// Received and Sent begin a process-data object, in which the following fields lie. Received stands for an
// object that the device sends to the program, and Sent for one that the program sends to the device. The
// objects of each direction are counted from 1. A device can number its objects otherwise. The monitors then
// show `shownNumber` in place of the number.
constexpr Row Received(int number, std::string_view shownNumber = {}) {
  return {TWFio::rxPdo + number, shownNumber};
}
constexpr Row Sent(int number, std::string_view shownNumber = {}) {
  return {TWFio::txPdo + number, shownNumber};
}

// Each of these functions describes one field: a single bit, or a number that is `bits` long, with or without
// a sign.
constexpr Row Bit(std::string_view name) {
  return {1, name};
}
constexpr Row Unsigned(int bits, std::string_view name) {
  return {bits, name};
}
constexpr Row Signed(int bits, std::string_view name) {
  return {-bits, name};
}
/// Skips bits that have no name.
constexpr Row Skip(int bits) {
  return {bits};
}
/// Describes `count` fields that are like `field` and lie one behind the other. In each name a number stands
/// in place of the "{}", counted from `first` on.
constexpr Row Run(int count, Row field, int first = 1) {
  return {field.code, field.name, count, first};
}
/// Does the same as Run, but the numbers go from `count` down to 1.
constexpr Row RunDown(int count, Row field) {
  return {field.code, field.name, count, count, -1};
}

}  // namespace io
