#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "frameworklib/automation/bus/device.h"

/// A handle on one object of a device. It can be bound to a variable, which holds the object's content in the
/// program. The variable may be shorter than the object: the object's other bytes are then dropped after a
/// read, and written as 0. Once the handle is set up any thread may use it. A transfer waits for the device,
/// and allocates no memory.
class ACC_DEV_SDO {
 public:
  /// CreateRead and CreateWrite both make a handle on an object, and do the same. Each handle can read and
  /// write, and the two names only tell what the caller means to do with it. `length` is that of the object
  /// in bytes, at most ACC_DEV::longestObject. `variable` must outlive the handle.
  [[nodiscard]] static ACC_DEV_SDO CreateRead(ACC_DEVptr device, int index, int subIndex, int length,
                                              std::span<std::uint8_t> variable = {});
  [[nodiscard]] static ACC_DEV_SDO CreateWrite(ACC_DEVptr device, int index, int subIndex, int length,
                                               std::span<std::uint8_t> variable = {});
  /// Sets the handle up for another object, with the parameters of CreateRead. The handle then has no
  /// pattern.
  void Init(ACC_DEVptr device, int index, int subIndex, int length, std::span<std::uint8_t> variable = {});
  /// Sets a pattern, for a device that sends the highest byte of a number first. The pattern has a digit for
  /// each field of the object, with the field's length in bytes ("442": two fields of 4 bytes, one of 2).
  /// Each transfer then reverses the bytes of each field. Only the fields that the pattern names are copied
  /// to or from the variable. A write sends 0 in all bytes behind them.
  void SetPattern(std::string_view pattern) { pattern_ = pattern; }

  /// Reads the object into `destination`, or into the bound variable when no destination is given. Returns
  /// false when the read has failed. The destination is then as it was. When the device has no bus, as in a
  /// program that runs without buses (ACC_DEV::online is false), the call does nothing and returns true.
  bool Read(std::span<std::uint8_t> destination = {}) const;
  /// Writes `source` into the object, or the bound variable when no source is given. Returns false when the
  /// write has failed. When the device has no bus, as in a program that runs without buses (ACC_DEV::online
  /// is false), the call does nothing and returns true.
  bool Write(std::span<const std::uint8_t> source = {}) const;

 private:
  /// Returns true when the object is not too long and the device is connected.
  [[nodiscard]] bool CanTransfer() const;
  /// Returns how many bytes are copied between the object and a variable of `size` bytes: as many as both
  /// have. If there is a pattern, only the bytes of its fields count.
  [[nodiscard]] std::size_t Carried(std::size_t size) const;

  ACC_DEVptr device_;
  int index_ = 0, subIndex_ = 0;
  std::size_t length_ = 0;
  std::span<std::uint8_t> variable_;
  std::string pattern_;
};
