#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "frameworklib/automation/bus/device.h"

/// A handle on one object of a device, bound to the variable that holds its content on our side. The variable
/// may be shorter than the object, whose other bytes are then dropped, or sent as 0. Once it is set up any
/// thread may use it; a transfer waits for the device and allocates nothing.
class ACC_DEV_SDO {
 public:
  /// `length`: of the transfer, at most ACC_DEV::longestObject. The variable outlives the handle.
  [[nodiscard]] static ACC_DEV_SDO CreateRead(ACC_DEVptr device, int index, int subIndex, int length,
                                              std::span<std::uint8_t> variable = {});
  [[nodiscard]] static ACC_DEV_SDO CreateWrite(ACC_DEVptr device, int index, int subIndex, int length,
                                               std::span<std::uint8_t> variable = {});
  /// Sets a handle up anew, without a pattern.
  void Init(ACC_DEVptr device, int index, int subIndex, int length, std::span<std::uint8_t> variable = {});
  /// The pattern is one for ACC_DEV::ReadSdo. Only the fields that it names are carried.
  void SetPattern(std::string_view pattern) { pattern_ = pattern; }

  // Without an argument they work on the bound variable. True at once for a device that is not online.
  /// A failure leaves the destination as it was.
  bool Read(std::span<std::uint8_t> destination = {}) const;
  bool Write(std::span<const std::uint8_t> source = {}) const;

 private:
  [[nodiscard]] bool CanTransfer() const;
  /// How many bytes pass between the object and a variable of that size.
  [[nodiscard]] std::size_t Carried(std::size_t size) const;

  ACC_DEVptr device_;
  int index_ = 0, subIndex_ = 0;
  std::size_t length_ = 0;
  std::span<std::uint8_t> variable_;
  std::string pattern_;
};
