#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "frameworklib/automation/driver/driver.h"
#include "platform/threads/shared.h"

/// One axis of a driver, to be looked at: nothing here moves it or changes a setting. It keeps the driver
/// alive, which may be missing: then the axis reads 0.
class AxisView {
 public:
  AxisView() = default;
  AxisView(TWFdrvPtr driver, int index) : driver_(std::move(driver)), index_(index) {}

  explicit operator bool() const { return driver_ != nullptr; }
  [[nodiscard]] const TWFaxis& Words() const;
  const TWFaxis* operator->() const { return &Words(); }
  [[nodiscard]] bool IsBusy() const { return driver_ && driver_->IsBusy(index_); }
  [[nodiscard]] bool IsJogging() const { return driver_ && driver_->IsJogging(index_); }
  [[nodiscard]] bool IsMoving() const { return driver_ && driver_->IsMoving(index_); }
  [[nodiscard]] TWFdrv::Status StatusText() const { return TWFdrv::GetStatusText(driver_.get(), index_); }
  bool GetInfo(std::string_view name, TWFanswer& answer) const {
    return driver_ && driver_->GetInfo(name, {}, answer);
  }
  /// Another axis of the same driver.
  [[nodiscard]] AxisView Sibling(int index) const { return {driver_, index}; }

 private:
  TWFdrvPtr driver_;
  int index_ = 0;
};

struct MachineAxis;
struct MachineDriver;

/// Holds the driver of one role in the machine, and the axis of it that plays the role. A restart of the
/// machine empties and fills the slots while any thread uses them, so a slot hands out nothing but copies:
///
///     if (plotter.YAxis.View().IsJogging()) ...
///
/// Only this folder moves axes; others ask for a motion through the functions of `machine/commands/`. So
/// Axis, Get and Take are of use only to files that include machine/inside/machine_axis.h:
///
///     if (const TWFdrvPtr wiper = plotter.WiperDrv.Get()) wiper->ResetFault();
class DriverSlot {
 public:
  [[nodiscard]] AxisView View() const;
  [[nodiscard]] bool IsSet() const { return static_cast<bool>(View()); }

  void Set(TWFdrvPtr driver, int axis = 0) { content_.set({std::move(driver), axis}); }

  [[nodiscard]] MachineAxis Axis() const;
  /// Null when the machine has no such driver.
  [[nodiscard]] MachineDriver Get() const;
  /// Empties the slot and returns what it held.
  [[nodiscard]] MachineDriver Take();

 private:
  struct Content {
    TWFdrvPtr driver;
    int axis = 0;
  };
  plat::Guarded<Content> content_;
};
