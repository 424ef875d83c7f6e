/*
 * Turns a slot's content into views, movable axes and drivers. View, Axis and Get each work on
 * their own copy of the content, so the slot can be emptied or refilled meanwhile.
 */
#include "machine/driver_slot.h"

#include "machine/inside/machine_axis.h"

namespace {

/// The words that an axis without a driver shows.
const TWFaxis missingAxis;

}  // namespace

const TWFaxis& AxisView::Words() const {
  return driver_ ? driver_->axes[index_] : missingAxis;
}

const TWFaxis& MachineAxis::Words() const {
  return driver ? driver->axes[index] : missingAxis;
}

void MachineAxis::Jog(bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) const {
  TWFauto_Jog(noWait, driver, index, on, direction, speed, acc, dec);
}

void MachineAxis::HaltMotion() const {
  if (driver) driver->RequestAxisReset(index);
}

AxisView DriverSlot::View() const {
  Content content = content_.get();
  return {std::move(content.driver), content.axis};
}

MachineAxis DriverSlot::Axis() const {
  Content content = content_.get();
  return {std::move(content.driver), content.axis};
}

MachineDriver DriverSlot::Get() const {
  return MachineDriver(content_.get().driver);
}

MachineDriver DriverSlot::Take() {
  // Fetches the driver and empties the slot in one step under `with`. The axis number goes back to
  // 0 too.
  return MachineDriver(content_.with([](Content& content) { return std::exchange(content, {}).driver; }));
}
