#pragma once

// A slot hands out these types to machine control alone, because they can move an axis. All other code moves
// axes through the commands, which have interlocks, look at the caller's mandate and reset the drive.

#include "machine/driver_slot.h"

/// Moves one axis of a driver, and keeps the driver alive. When there is no driver, the axis reads 0 and
/// ignores requests.
struct MachineAxis {
  /// True when there is a driver.
  explicit operator bool() const { return driver != nullptr; }
  /// Returns the axis's words, only to be read.
  [[nodiscard]] const TWFaxis& Words() const;
  /// Gives access to the axis's words, also to write them. There must be a driver.
  TWFaxis* operator->() const { return &driver->axes[index]; }

  [[nodiscard]] bool IsBusy() const { return driver && driver->IsBusy(index); }
  [[nodiscard]] bool IsJogging() const { return driver && driver->IsJogging(index); }
  [[nodiscard]] bool IsMoving() const { return driver && driver->IsMoving(index); }
  [[nodiscard]] TWFaxisState State() const { return driver ? driver->GetAxisState(index) : axisIdle; }

  /// Begins a jog, or with `on` false ends it, and waits for neither. Speed and ramps that are not given stay
  /// as they are. Begins nothing for a thread whose mandate has ended.
  void Jog(bool on, int direction = keepValue, std::int32_t speed = keepValue, std::int32_t acc = keepValue,
           std::int32_t dec = keepValue) const;
  /// Makes a servo drive stop a motion that turns its motor. The motion then fails. Other devices
  /// ignore this request.
  void HaltMotion() const;

  TWFdrvPtr driver;
  int index = 0;
};

/// A driver as a slot hands it out to machine control. Null when the slot is empty.
struct MachineDriver : TWFdrvPtr {
  explicit MachineDriver(TWFdrvPtr driver) : TWFdrvPtr(std::move(driver)) {}
};
