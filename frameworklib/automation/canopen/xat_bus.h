#pragma once

#include <optional>
#include <string_view>

#include "frameworklib/automation/bus/fieldbus.h"
#include "frameworklib/automation/canopen/xat_device.h"

/// The computer's own CAN bus, in the form in which the bus manager (ACC_BUS) uses every kind of bus.
/// ACC_DEV_XAT does the work.
class XAT_BUS : public ACC_FIELDBUS {
 public:
  /// `generation` says which generation of the CANopen library is used. Without a value the program's path
  /// decides (COPLIB_SelectLibrary).
  explicit XAT_BUS(std::optional<int> generation = std::nullopt) : generation_(generation) {}

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override {
    return ACC_DEV_XAT::Create(address);
  }
  /// Returns the result of TryInitBoard, which is true when the board can't be opened.
  [[nodiscard]] bool IsBoardMissing() override { return ACC_DEV_XAT::TryInitBoard(Generation()); }
  [[nodiscard]] bool Connect() override { return ACC_DEV_XAT::ConnectBus(Generation()); }
  void Shutdown() override { ACC_DEV_XAT::ShutdownBus(); }
  void Disconnect() override { ACC_DEV_XAT::CloseBus(); }
  /// Closes the interface board if it is still open. IsBoardMissing leaves the board open, and on a bus
  /// without devices no Disconnect follows.
  void Free() override { ACC_DEV_XAT::CloseBus(); }

 private:
  [[nodiscard]] int Generation() const { return generation_ ? *generation_ : COPLIB_SelectLibrary(); }

  const std::optional<int> generation_;
};
