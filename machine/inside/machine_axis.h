#pragma once

// What a slot hands out to machine control alone. Whoever else moves an axis does so through the commands,
// with their interlocks, the caller's mandate and the reset of the drive.

#include "machine/driver_slot.h"

/// One axis of a driver, which it keeps alive. The driver may be missing: then the axis reads 0 and takes no
/// request.
struct MachineAxis {
  explicit operator bool() const { return driver != nullptr; }
  /// The axis's words, to be read.
  [[nodiscard]] const TWFaxis& Words() const;
  /// The axis's words, to be written. The driver must not be missing.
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

struct MachineDriver : TWFdrvPtr {
  explicit MachineDriver(TWFdrvPtr driver) : TWFdrvPtr(std::move(driver)) {}
};
