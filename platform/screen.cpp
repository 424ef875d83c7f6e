#include "platform/screen.h"

#include <cstdlib>

#include "platform/processes/process.h"

namespace plat {

void switch_screen_saver_off() {
  // Nothing changes the environment while threads run.
  if (std::getenv("DISPLAY")) run_detached({"xset", "s", "off", "-dpms"});
}

}  // namespace plat
