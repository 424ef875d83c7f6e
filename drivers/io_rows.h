#pragma once

#include <string_view>

#include "frameworklib/automation/driver/io.h"

/// The rows of a driver's named I/O as constants, for FieldDriver::DescribeIo. Each field follows the one
/// before it, from bit 0 of its process-data object upwards.
namespace io {

struct Row {
  int code = TWFio::end;
  std::string_view name{};
  int count = 0, first = 1, step = 1;  ///< of a run
};

constexpr Row Title(std::string_view text) {
  return {TWFio::title, text};
}
// The fields that follow lie in the object of that number, from 1. It is shown under `shownNumber`, if given.
constexpr Row Received(int number, std::string_view shownNumber = {}) {
  return {TWFio::rxPdo + number, shownNumber};
}
constexpr Row Sent(int number, std::string_view shownNumber = {}) {
  return {TWFio::txPdo + number, shownNumber};
}

constexpr Row Bit(std::string_view name) {
  return {1, name};
}
constexpr Row Unsigned(int bits, std::string_view name) {
  return {bits, name};
}
constexpr Row Signed(int bits, std::string_view name) {
  return {-bits, name};
}
constexpr Row Skip(int bits) {
  return {bits};
}
/// `count` such fields, with their numbers from `first` on in place of the "{}" in the name.
constexpr Row Run(int count, Row field, int first = 1) {
  return {field.code, field.name, count, first};
}
/// Like Run, but with the numbers from `count` down to 1.
constexpr Row RunDown(int count, Row field) {
  return {field.code, field.name, count, count, -1};
}

}  // namespace io
