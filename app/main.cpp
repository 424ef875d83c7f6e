#include "app/start_list.h"
#include "corelib/system/message_box.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/ui/dialogs/crash_screen.h"
#include "frameworklib/ui/dialogs/system_message.h"
#include "frameworklib/ui/window/display.h"
#include "platform/processes/program.h"

int main(int argc, char** argv) {
  if (const auto exitCode = CRASH_RunScreen(argc, argv)) return *exitCode;

  static plat::Event& termination = plat::termination_request();
  plat::adopt_children();
  CRASH_SetScreen([](std::span<const char* const> lines) {
    // Whoever has asked the program to end does not want to be asked for a restart.
    if (!termination.is_set()) CRASH_ShowScreen(lines);
  });
  tw::system::message_box = UI_ShowSystemMessage;

  static StartList program(termination);
  const TWFdisplay display;
  program.application.InitInstance();
}
