/*
 * Checks that an empty DriverSlot gives a harmless axis and that a reader never gets a driver
 * paired with another driver's axis number.
 */
#include "machine/driver_slot.h"

#include <gtest/gtest.h>

#include <thread>

#include "machine/inside/machine_axis.h"

TEST(DriverSlot, AnEmptyOneReadsZeroAndTakesNoRequest) {
  const DriverSlot slot;
  const MachineAxis axis = slot.Axis();
  axis.Jog(true);
  axis.HaltMotion();
  EXPECT_FALSE(axis);
  EXPECT_FALSE(axis.IsBusy());
  EXPECT_EQ(axis.Words().position, 0);
}

TEST(DriverSlot, HandsOutADriverWithItsOwnAxisWhileARestartReplacesIt) {
  DriverSlot slot;
  const std::jthread restarts([&](const std::stop_token& stop) {
    for (int axis = 0; !stop.stop_requested(); axis = (axis + 1) % TWFdrv::maxAxes) {
      const auto driver = std::make_shared<TWFdrv>("Drive", 1);
      // Only the driver's own axis holds 7, so a mixed pair would read something else.
      driver->axes[axis].position = 7;
      slot.Set(driver, axis);
      if (axis == 0) (void)slot.Take();
    }
  });
  for (int seen = 0; seen < 1000;) {
    const MachineAxis axis = slot.Axis();
    // Take empties the slot now and then, so an empty axis is expected here and not counted.
    if (!axis) continue;
    ASSERT_EQ(axis->position, 7);
    ++seen;
  }
}
