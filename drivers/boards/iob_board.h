#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "drivers/field_driver.h"

/// The base of the drivers of all IOB boards. These boards are CANopen nodes, and the bus watches each of
/// them by regular questions (guarding). All boards start in the same steps. The driver checks the name that
/// the board tells, if boards of this type have to have a certain name. It reads the firmware version, and
/// updates the board if there is a firmware package that fits. Then it writes the board's settings.
class IobBoard : public FieldDriver {
 public:
  /// What the start has to know of one type of board.
  struct Model {
    std::string_view letters;          ///< the type, as firmware packages and the version text name it
    std::string_view deviceName;       ///< how the board's own name begins; empty: the name is not checked
    std::optional<std::uint8_t> code;  ///< by which a gateway knows the type; most types have one
    ACC_DEV::Packages packages = ACC_DEV::Packages::newer;  ///< the packages that an update takes
  };

  /// Starts the board as described above, and returns a TWFinitResult.
  int InitDevice() final;

 protected:
  /// A board that reports this firmware version keeps its firmware, unless its driver overrides MayBeUpdated.
  static constexpr int pinnedVersion = 999;

  /// `model` has to live as long as the driver.
  IobBoard(const Model& model, std::string_view name, int id, std::string_view address);
  /// Makes a driver that has no board.
  IobBoard(const Model& model, std::string_view name, int id) : FieldDriver(name, id), model_(model) {}

  // The steps of the start, in the order in which they are called.
  /// Returns what the version text calls the board. Returns nothing when the device at this address is
  /// another one, which ends the start.
  [[nodiscard]] virtual std::optional<std::string> Identify();
  /// Returns true when the board may get new firmware. Its version is known by then.
  [[nodiscard]] virtual bool MayBeUpdated() const { return FirmwareVersion() != pinnedVersion; }
  /// Writes the board's settings, and returns a TWFinitResult.
  [[nodiscard]] virtual int SetUp() = 0;

  /// Returns the name that the board tells, or an empty text when the name cannot be read.
  [[nodiscard]] std::string ReadDeviceName();
  /// Returns the number of the board's firmware version, or 0 until the start has read it. Any thread.
  [[nodiscard]] int FirmwareVersion() const { return firmwareVersion_; }
  /// Has the board send its process data whenever they change. `inhibitTimes` has one value for each object
  /// that the board sends, beginning with object 1: the shortest time between two messages, in units of 100
  /// µs.
  void SendInputsOnChange(std::initializer_list<int> inhibitTimes);
  /// Writes the dictionary `configFile_` into the board, and returns a TWFinitResult. Does nothing when there
  /// is no such file name.
  [[nodiscard]] int DownloadConfigFile();

  std::string configFile_;  ///< the setting "ConfigFile" of some boards: the file with the dictionary

 private:
  const Model& model_;
  plat::Shared<int> firmwareVersion_ = 0;
};
