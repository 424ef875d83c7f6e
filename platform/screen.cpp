#include "platform/screen.h"

#include <cstdlib>

#include "platform/processes/process.h"

namespace plat {

void switch_screen_saver_off() {
  // Reading the environment is safe here, because nothing changes it while other threads run.
  if (std::getenv("DISPLAY")) run_detached({"xset", "s", "off", "-dpms"});
}

}  // namespace plat
