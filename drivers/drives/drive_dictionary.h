#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "drivers/field_driver.h"

/// The dictionary file of a drive or controller that notes which one it was given last, so that a start
/// downloads it only after a change. For the driver's InitDevice:
///
///     if (dictionary_.IsOutdated()) {
///       if (const int result = dictionary_.Download(); result != initReady) return result;
///       SaveParameters();
///     }
class DriveDictionary {
 public:
  /// Of one type of device.
  struct Kind {
    const char* device = "";  ///< as the log calls it
    /// They hold the name one after the other, the first character of each in its highest byte.
    std::span<const DeviceObject> nameObjects;
    std::size_t nameLength = 0;  ///< characters that count
    TWFdrv::Download download = TWFdrv::Download::all;
  };
  /// The kind outlives it.
  DriveDictionary(FieldDriver& driver, const Kind& kind) : driver_(driver), kind_(kind) {}

  /// Whether there is a file and the device notes another name, or none that can be read. Logs both then.
  [[nodiscard]] bool IsOutdated();
  /// Writes the file into the device and, after a success, its name. Returns a TWFinitResult.
  [[nodiscard]] int Download();

  std::string file;  ///< empty: none

 private:
  /// What follows the first '/' up to a '.': "VX3-X-01" of "DeviceConfigs/VX3-X-01.ccr".
  [[nodiscard]] std::string BaseName() const;
  [[nodiscard]] std::string ReadName();
  void WriteName();

  FieldDriver& driver_;
  const Kind& kind_;
};
