#include "app/start_list.h"
#include "corelib/system/message_box.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/ui/dialogs/crash_screen.h"
#include "frameworklib/ui/dialogs/system_message.h"
#include "frameworklib/ui/window/display.h"
#include "platform/processes/program.h"

int main(int argc, char** argv) {
  // A program that has crashed starts again as its own crash screen. Such a process only shows the screen,
  // and ends here.
  if (const auto exitCode = CRASH_RunScreen(argc, argv)) return *exitCode;

  static plat::Event& termination = plat::termination_request();
  // Programs that this one had started before it restarted itself may still run. They are still children of
  // this process. A child that has ended stays in the system's list of processes until its parent has waited
  // for its end, so this process waits for them in the background.
  plat::adopt_children();
  CRASH_SetScreen([](std::span<const char* const> lines) {
    // Whoever has asked the program to end does not want a crash screen that waits for the operator.
    if (!termination.is_set()) CRASH_ShowScreen(lines);
  });
  tw::system::message_box = UI_ShowSystemMessage;  // shows messages of the core library on the panel

  static StartList program(termination);
  const TWFdisplay display;
  program.application.InitInstance();  // ends the process, so `program` and `display` are never destroyed
}
