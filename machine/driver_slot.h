#pragma once

#include <cstdint>

#include "frameworklib/automation/driver/driver.h"
#include "platform/threads/shared.h"

/// One axis of a driver, which it keeps alive. The driver may be missing: then the axis reads 0 and takes no
/// request.
struct MachineAxis {
  explicit operator bool() const { return driver != nullptr; }
  /// Its words, to be read.
  [[nodiscard]] const TWFaxis& Words() const;
  /// The same to be written. Only of an axis that is there.
  TWFaxis* operator->() const { return &driver->axes[index]; }

  [[nodiscard]] bool IsBusy() const { return driver && driver->IsBusy(index); }
  [[nodiscard]] bool IsJogging() const { return driver && driver->IsJogging(index); }
  [[nodiscard]] bool IsMoving() const { return driver && driver->IsMoving(index); }
  [[nodiscard]] TWFaxisState State() const { return driver ? driver->GetAxisState(index) : axisIdle; }

  /// Begins nothing for a thread whose mandate has ended.
  void Jog(bool on, int direction = keepValue, std::int32_t speed = keepValue, std::int32_t acc = keepValue,
           std::int32_t dec = keepValue) const;
  void RequestReset() const;

  TWFdrvPtr driver;
  int index = 0;
};

/// Holds the driver of one role in the machine, and the axis of it that plays the role. A restart of the
/// machine empties and fills the slots while any thread uses them, so a slot hands out nothing but copies:
///
///     if (const TWFdrvPtr wiper = plotter.WiperDrv.Get()) wiper->ResetFault();
///     if (plotter.YAxis.Axis().IsJogging()) ...
class DriverSlot {
 public:
  /// Null when the machine has none.
  [[nodiscard]] TWFdrvPtr Get() const { return Axis().driver; }
  [[nodiscard]] MachineAxis Axis() const { return axis_.get(); }
  [[nodiscard]] bool IsSet() const { return Get() != nullptr; }

  void Set(TWFdrvPtr driver, int axis = 0) { axis_.set({std::move(driver), axis}); }
  /// Empties the slot and returns what it held.
  [[nodiscard]] TWFdrvPtr Take();

 private:
  plat::Guarded<MachineAxis> axis_;
};
