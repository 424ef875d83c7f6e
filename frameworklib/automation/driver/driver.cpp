#include "frameworklib/automation/driver/driver.h"

TWFdrv::TWFdrv(std::string_view name, int unitId) : name_(name), unitId_(unitId) {}

TWFdrv::~TWFdrv() {
  // Others may still hold the device, whose process data lie in this driver. From here on the device uses
  // memory of its own for them.
  if (device != nullptr) device->LeaveDriver();
}

std::string TWFdrv::ErrorAxisName(int axis) const {
  return axis >= 0 && axis < maxAxes ? axes[axis].name : std::string();
}
