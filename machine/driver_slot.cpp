#include "machine/driver_slot.h"

#include <utility>

namespace {

const TWFaxis missingAxis;

}  // namespace

const TWFaxis& MachineAxis::Words() const {
  return driver ? driver->axes[index] : missingAxis;
}

void MachineAxis::Jog(bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) const {
  TWFauto_Jog(noWait, driver, index, on, direction, speed, acc, dec);
}

void MachineAxis::RequestReset() const {
  if (driver) driver->RequestAxisReset(index);
}

TWFdrvPtr DriverSlot::Take() {
  return axis_.with([](MachineAxis& axis) { return std::exchange(axis, {}).driver; });
}
