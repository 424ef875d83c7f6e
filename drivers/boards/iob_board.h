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
    std::string_view letters;  ///< the type as firmware packages name it, such as "IOB183"
    /// The beginning of the name that the board tells at the start, such as "IO183". With an empty text the
    /// name is not checked.
    std::string_view deviceName;
    /// The number by which a gateway knows the type. Without it the gateway takes the board for a plain
    /// CANopen node.
    std::optional<std::uint8_t> code;
    /// Says whether the board is updated only by a newer firmware package, or also by an older one.
    ACC_DEV::Packages packages = ACC_DEV::Packages::newer;
  };

  /// Starts the board: checks its name, updates its firmware when there is a package that fits, and writes
  /// its settings. Returns a TWFinitResult.
  int InitDevice() final;

 protected:
  /// A board that reports this firmware version keeps its firmware, unless its driver overrides MayBeUpdated.
  static constexpr int pinnedVersion = 999;

  /// `model` has to live as long as the driver.
  IobBoard(const Model& model, std::string_view name, int id, std::string_view address);
  /// Makes a driver that has no board. Only the keypad's driver can do without its board, because variables
  /// of the machine can stand in for its keys (IOB238::Create).
  IobBoard(const Model& model, std::string_view name, int id) : FieldDriver(name, id), model_(model) {}

  // The steps of the start, in the order in which they are called.
  /// Returns the board's name for the version text, such as "IOB183". Returns nothing when another device has
  /// this address, or when the board's name cannot be read. The start then fails.
  [[nodiscard]] virtual std::optional<std::string> Identify();
  /// Returns true when the board may get new firmware. The start has read the present version before it calls
  /// this function.
  [[nodiscard]] virtual bool MayBeUpdated() const { return FirmwareVersion() != pinnedVersion; }
  /// Writes the board's settings, and returns a TWFinitResult. A setting that the board refuses raises an
  /// error, but ends the start only when the setting comes from a dictionary.
  [[nodiscard]] virtual int SetUp() = 0;

  /// Returns the name that the board tells, or an empty text when the name cannot be read.
  [[nodiscard]] std::string ReadDeviceName();
  /// Returns the board's firmware version as a number, such as 110, or 0 until the start has read it. Any
  /// thread.
  [[nodiscard]] int FirmwareVersion() const { return firmwareVersion_; }
  /// Makes the board send its process data whenever they change. `inhibitTimes` has one value for each
  /// process-data object that the board sends, from object 1 on. The value is the shortest time between two
  /// messages with this object, in units of 100 µs.
  void SendInputsOnChange(std::initializer_list<int> inhibitTimes);
  /// Writes the dictionary `configFile_` into the board, and returns a TWFinitResult. Does nothing when
  /// `configFile_` is empty.
  [[nodiscard]] int DownloadConfigFile();

  /// The path of the board's dictionary, which some drivers take as the setting "ConfigFile". Empty when
  /// there is none.
  std::string configFile_;

 private:
  const Model& model_;
  plat::Shared<int> firmwareVersion_ = 0;
};
