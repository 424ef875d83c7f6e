#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "drivers/field_driver.h"

/// Keeps the dictionary of a drive or controller up to date: the file with the maker's settings, which the
/// program writes into the device. The device itself notes the name of the file that it was given last. So a
/// start downloads the file only when the device notes another name. A driver's InitDevice uses this class as
/// follows:
///
///     if (dictionary_.IsOutdated()) {
///       if (const int result = dictionary_.Download(); result != initReady) return result;
///       SaveParameters();
///     }
class DriveDictionary {
 public:
  /// What the dictionaries of all devices of one type have in common.
  struct Kind {
    const char* device = "";  ///< the device's name in the log
    /// The objects of the device in which it notes the file's name. Each object holds the next characters of
    /// the name, the first of them in its highest byte.
    std::span<const DeviceObject> nameObjects;
    std::size_t nameLength = 0;  ///< the most characters of a name that the device notes
    /// What a download writes: all objects of the file, or only those that differ in the device.
    TWFdrv::Download download = TWFdrv::Download::all;
  };
  /// Keeps a reference to `kind`, which therefore has to outlive this object.
  DriveDictionary(FieldDriver& driver, const Kind& kind) : driver_(driver), kind_(kind) {}

  /// Returns true when `file` is set, but the device notes another name, or none. Then also logs both names.
  [[nodiscard]] bool IsOutdated();
  /// Writes the file into the device, and then has the device note the file's name. A failed download leaves
  /// the noted name as it was, so the next start tries again. Returns a TWFinitResult.
  [[nodiscard]] int Download();

  /// Path of the dictionary file, such as "DeviceConfigs/VX3-X-01.ccr". Empty when the device needs none.
  std::string file;

 private:
  /// Returns the name that the device is to note for `file`: the text from its first '/' to the next '.',
  /// such as "VX3-X-01".
  [[nodiscard]] std::string BaseName() const;
  /// Returns the name that the device notes. The name ends where a part of it cannot be read.
  [[nodiscard]] std::string ReadName();
  /// Has the device note the name of `file`.
  void WriteName();

  FieldDriver& driver_;
  const Kind& kind_;
};
