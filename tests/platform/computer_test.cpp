/*
 * Checks that restart and power-off call systemctl only when the panel_computer setting is on; a
 * substitute command records the calls, so the computer running the test stays up.
 */
#include "platform/computer.h"

#include <gtest/gtest.h>

#include "platform/settings.h"
#include "support/host/system_commands.h"

TEST(Computer, IsSwitchedOffOnlyWhereItIsThePanelComputer) {
  const SystemCommands system({{"systemctl", "exit 0"}});
  EXPECT_FALSE(plat::restart_computer());
  EXPECT_FALSE(plat::power_off_computer());
  EXPECT_EQ(system.calls(), "");

  const plat::SettingOverride panel("panel_computer", "on");
  EXPECT_TRUE(plat::restart_computer());
  EXPECT_TRUE(plat::power_off_computer());
  EXPECT_EQ(system.calls(), "systemctl reboot\nsystemctl poweroff\n");
}
