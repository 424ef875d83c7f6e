#pragma once

#include <optional>
#include <string_view>

#include "frameworklib/automation/bus/fieldbus.h"
#include "frameworklib/automation/canopen/xat_device.h"

/// The computer's own CAN bus, as the bus manager drives it.
class XAT_BUS : public ACC_FIELDBUS {
 public:
  /// `generation`: of the CANopen library; none: the one that the program's path asks for.
  explicit XAT_BUS(std::optional<int> generation = std::nullopt) : generation_(generation) {}

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override {
    return ACC_DEV_XAT::Create(address);
  }
  [[nodiscard]] bool IsBoardMissing() override { return ACC_DEV_XAT::TryInitBoard(Generation()); }
  [[nodiscard]] bool Connect() override { return ACC_DEV_XAT::ConnectBus(Generation()); }
  void Shutdown() override { ACC_DEV_XAT::ShutdownBus(); }
  void Disconnect() override { ACC_DEV_XAT::CloseBus(); }
  /// Also closes a board that was only probed, which nobody has disconnected.
  void Free() override { ACC_DEV_XAT::CloseBus(); }

 private:
  [[nodiscard]] int Generation() const { return generation_ ? *generation_ : COPLIB_SelectLibrary(); }

  const std::optional<int> generation_;
};
