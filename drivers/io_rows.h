#pragma once

#include <string_view>

#include "frameworklib/automation/driver/io.h"

/// Functions that make the rows of a driver's named I/O, so that a driver can write this table as a constant.
/// Named I/O means the names under which the monitors show the process data. FieldDriver::DescribeIo takes
/// the rows. The first field of a process-data object begins at bit 0, and each further field right behind
/// the one before it.
namespace io {

/// One row of the table. For a field `code` is its length in bits, which is negative for a number with a
/// sign. All other rows have one of TWFio's constants as `code`. If `count` is not 0, the row stands for that
/// many fields: a run, in which the numbers in the names go from `first` on in steps of `step`.
struct Row {
  int code = TWFio::end;
  std::string_view name{};
  int count = 0, first = 1, step = 1;
};

/// Begins a new section of the table under this heading.
constexpr Row Title(std::string_view text) {
  return {TWFio::title, text};
}
// These say in which process-data object the following fields lie. The objects of each direction are counted
// from 1: Received means those that the device sends to the program, Sent the others. If `shownNumber` is
// given, the monitors show it in place of the number.
constexpr Row Received(int number, std::string_view shownNumber = {}) {
  return {TWFio::rxPdo + number, shownNumber};
}
constexpr Row Sent(int number, std::string_view shownNumber = {}) {
  return {TWFio::txPdo + number, shownNumber};
}

// These describe one field: a single bit, or a number of that many bits with or without a sign.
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
/// Repeats the field `count` times. In each name a number stands in place of the "{}", counted from `first`
/// on.
constexpr Row Run(int count, Row field, int first = 1) {
  return {field.code, field.name, count, first};
}
/// Does the same as Run, but the numbers go from `count` down to 1.
constexpr Row RunDown(int count, Row field) {
  return {field.code, field.name, count, count, -1};
}

}  // namespace io
