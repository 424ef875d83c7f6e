#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "drivers/field_driver.h"

/// The dictionary file of a drive or controller. The device notes the name of the file that it was given
/// last, so a start downloads the file only after a change. For the driver's InitDevice:
///
///     if (dictionary_.IsOutdated()) {
///       if (const int result = dictionary_.Download(); result != initReady) return result;
///       SaveParameters();
///     }
class DriveDictionary {
 public:
  /// What all devices of one type have in common.
  struct Kind {
    const char* device = "";  ///< as the log calls it
    /// The objects that hold the file's name one after the other, the first character of each in its highest
    /// byte.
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
