#include "platform/screen.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/clock.h"
#include "support/system_commands.h"

TEST(Screen, SaverIsSwitchedOffWhereThereIsADesktop) {
  const SystemCommands system({{"xset", "exit 0"}});
  unsetenv("DISPLAY");
  plat::switch_screen_saver_off();
  setenv("DISPLAY", ":7", 1);
  plat::switch_screen_saver_off();
  for (int ms = 0; ms < 60'000 && system.calls().empty(); ms += 5) plat::sleep_ms(5);
  EXPECT_EQ(system.calls(), "xset s off -dpms\n");
}
