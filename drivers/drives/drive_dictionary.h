#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "drivers/field_driver.h"

/// Keeps the dictionary of a drive or controller up to date. A dictionary is a file with the maker's
/// settings, which the program writes into the device. After each download the program also stores the file's
/// name in the device. So a start downloads the file only when the device holds another name. A driver's
/// InitDevice uses this class as follows:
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
    /// The objects of the device that hold the file's name. Each object holds the next characters of the
    /// name, the first of them in its highest byte.
    std::span<const DeviceObject> nameObjects;
    std::size_t nameLength = 0;  ///< the most characters of a name that the device can hold
    /// What a download writes: all objects of the file, or only those that differ in the device.
    TWFdrv::Download download = TWFdrv::Download::all;
  };
  /// Keeps a reference to `kind`, which therefore has to outlive this object.
  DriveDictionary(FieldDriver& driver, const Kind& kind) : driver_(driver), kind_(kind) {}

  /// Returns true when the device needs a download, because the name that it holds is not the name of `file`.
  /// Then also logs both names. Returns false when `file` is empty.
  [[nodiscard]] bool IsOutdated();
  /// Writes the file into the device, and then stores the file's name there. A failed download leaves the
  /// stored name as it was, so the next start tries again. Returns a TWFinitResult.
  [[nodiscard]] int Download();

  /// Path of the dictionary file, such as "DeviceConfigs/VX3-X-01.ccr". Empty when the device needs none.
  std::string file;

 private:
  /// Returns the name that the device is to hold for `file`: the text from its first '/' to the next '.',
  /// such as "VX3-X-01". A name that is too long for the device is cut. The name is empty when `file` has no
  /// '/'.
  [[nodiscard]] std::string BaseName() const;
  /// Reads from the device the name of the dictionary that was downloaded last. If a part of the name cannot
  /// be read, the name ends before that part.
  [[nodiscard]] std::string ReadName();
  /// Stores the name of `file` in the device, so that the next start finds that the device is up to date.
  void WriteName();

  FieldDriver& driver_;
  const Kind& kind_;
};
