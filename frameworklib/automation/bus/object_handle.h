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
  /// Make a handle on an object. Both do the same: each handle can read and write. `length` is that of the
  /// object in bytes, at most ACC_DEV::longestObject. `variable` must outlive the handle.
  [[nodiscard]] static ACC_DEV_SDO CreateRead(ACC_DEVptr device, int index, int subIndex, int length,
                                              std::span<std::uint8_t> variable = {});
  [[nodiscard]] static ACC_DEV_SDO CreateWrite(ACC_DEVptr device, int index, int subIndex, int length,
                                               std::span<std::uint8_t> variable = {});
  /// Sets the handle up anew. Its pattern is then empty.
  void Init(ACC_DEVptr device, int index, int subIndex, int length, std::span<std::uint8_t> variable = {});
  /// Sets the pattern for ACC_DEV::ReadSdo and WriteSdo. Only the fields that the pattern names are then
  /// copied to or from the variable. A write sends 0 in all bytes behind them.
  void SetPattern(std::string_view pattern) { pattern_ = pattern; }

  // Read and write the object, and return false when that failed. Without an argument they use the bound
  // variable. For a device that is not online they do nothing and return true.
  /// After a failure the destination is as it was.
  bool Read(std::span<std::uint8_t> destination = {}) const;
  bool Write(std::span<const std::uint8_t> source = {}) const;

 private:
  /// Returns true when the object is not too long and the device answers accesses.
  [[nodiscard]] bool CanTransfer() const;
  /// Returns how many bytes are copied between the object and a variable of `size` bytes.
  [[nodiscard]] std::size_t Carried(std::size_t size) const;

  ACC_DEVptr device_;
  int index_ = 0, subIndex_ = 0;
  std::size_t length_ = 0;
  std::span<std::uint8_t> variable_;
  std::string pattern_;
};
