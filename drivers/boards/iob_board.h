#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "drivers/field_driver.h"

/// A board of the IOB family: a guarded CANopen node, and its start. That checks the board's name, reads its
/// version, updates its firmware where a package asks for it, and then lets the driver set the board up.
class IobBoard : public FieldDriver {
 public:
  struct Model {
    std::string_view letters;          ///< as packages and the version text name it
    std::string_view deviceName;       ///< what the board's own name begins with; empty: it is not asked
    std::optional<std::uint8_t> code;  ///< for a gateway
    ACC_DEV::Packages packages = ACC_DEV::Packages::newer;
  };

  int InitDevice() final;

 protected:
  /// A version that keeps most boards from being updated.
  static constexpr int pinnedVersion = 999;

  /// `model` outlives the driver.
  IobBoard(const Model& model, std::string_view name, int id, std::string_view address);
  /// Without a device.
  IobBoard(const Model& model, std::string_view name, int id) : FieldDriver(name, id), model_(model) {}

  // The steps of the start.
  /// What the version text calls the board; none when another device has its address.
  [[nodiscard]] virtual std::optional<std::string> Identify();
  [[nodiscard]] virtual bool MayBeUpdated() const { return FirmwareVersion() != pinnedVersion; }
  /// Answers a TWFinitResult.
  [[nodiscard]] virtual int SetUp() = 0;

  /// Empty when it cannot be read.
  [[nodiscard]] std::string ReadDeviceName();
  /// 0 until the start has read it. Any thread.
  [[nodiscard]] int FirmwareVersion() const { return firmwareVersion_; }
  /// Has the board send its process data 1, 2 … whenever they change, but no sooner after the last than
  /// these times, in units of 100 µs.
  void SendInputsOnChange(std::initializer_list<int> inhibitTimes);
  /// Downloads "ConfigFile", if it was given. Answers a TWFinitResult.
  [[nodiscard]] int DownloadConfigFile();

  std::string configFile_;

 private:
  const Model& model_;
  plat::Shared<int> firmwareVersion_ = 0;
};
