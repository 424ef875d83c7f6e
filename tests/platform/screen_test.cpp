/*
 * Checks that xset runs only where DISPLAY is set; its recorded calls are polled, as the command
 * may finish after the function returns.
 */
#include "platform/screen.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/eventually.h"
#include "support/host/system_commands.h"

TEST(Screen, SaverIsSwitchedOffWhereThereIsADesktop) {
  const SystemCommands system({{"xset", "exit 0"}});
  unsetenv("DISPLAY");
  plat::switch_screen_saver_off();
  setenv("DISPLAY", ":7", 1);
  plat::switch_screen_saver_off();
  EXPECT_TRUE(Eventually([&] { return system.calls() == "xset s off -dpms\n"; })) << system.calls();
}
