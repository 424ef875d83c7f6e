#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "frameworklib/automation/driver/driver.h"
#include "platform/threads/shared.h"

/// Lets others look at one axis of a driver, but neither move the axis nor change its settings. The view
/// keeps the driver alive. Without a driver all words of the axis read 0.
class AxisView {
 public:
  AxisView() = default;
  AxisView(TWFdrvPtr driver, int index) : driver_(std::move(driver)), index_(index) {}

  /// True when there is a driver.
  explicit operator bool() const { return driver_ != nullptr; }
  [[nodiscard]] const TWFaxis& Words() const;
  const TWFaxis* operator->() const { return &Words(); }
  [[nodiscard]] bool IsBusy() const { return driver_ && driver_->IsBusy(index_); }
  [[nodiscard]] bool IsJogging() const { return driver_ && driver_->IsJogging(index_); }
  [[nodiscard]] bool IsMoving() const { return driver_ && driver_->IsMoving(index_); }
  [[nodiscard]] TWFdrv::Status StatusText() const { return TWFdrv::GetStatusText(driver_.get(), index_); }
  /// Asks the driver a question that the driver knows by `name`. Returns false when there is no driver, or
  /// when it does not know the question.
  bool GetInfo(std::string_view name, TWFanswer& answer) const {
    return driver_ && driver_->GetInfo(name, {}, answer);
  }
  /// Returns a view of another axis of the same driver.
  [[nodiscard]] AxisView Sibling(int index) const { return {driver_, index}; }

 private:
  TWFdrvPtr driver_;
  int index_ = 0;
};

struct MachineAxis;
struct MachineDriver;

/// Holds the driver that plays one role in the machine, and the number of that driver's axis which the role
/// needs. A restart of the machine empties and fills the slots, even while other threads use the drivers. So
/// whatever a slot hands out keeps its driver alive:
///
///     if (plotter.YAxis.View().IsJogging()) ...
///
/// Only machine control moves axes. Other folders ask for a motion through the functions of
/// `machine/commands/`. So Axis, Get and Take can be used only in files that include
/// machine/inside/machine_axis.h:
///
///     if (const TWFdrvPtr wiper = plotter.WiperDrv.Get()) wiper->ResetFault();
class DriverSlot {
 public:
  [[nodiscard]] AxisView View() const;
  /// True when the machine has a driver for this role.
  [[nodiscard]] bool IsSet() const { return static_cast<bool>(View()); }

  /// Puts a driver into the slot, in place of the former one.
  void Set(TWFdrvPtr driver, int axis = 0) { content_.set({std::move(driver), axis}); }

  /// Returns the axis in a form that can be moved.
  [[nodiscard]] MachineAxis Axis() const;
  /// Returns the driver, or null when the machine has none for this role.
  [[nodiscard]] MachineDriver Get() const;
  /// Empties the slot and returns the driver that was in it.
  [[nodiscard]] MachineDriver Take();

 private:
  struct Content {
    TWFdrvPtr driver;
    int axis = 0;
  };
  plat::Guarded<Content> content_;
};
