// Crashes and shows the crash screen, as the program does.
#include <cstdlib>

#include "frameworklib/core/crash.h"
#include "frameworklib/ui/dialogs/crash_screen.h"

int main(int argc, char** argv) {
  if (const auto code = CRASH_RunScreen(argc, argv)) return *code;
  CRASH_SetScreen(CRASH_ShowScreen);
  CRASH_Install(true, nullptr);
  std::abort();
}
