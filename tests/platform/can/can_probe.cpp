// Takes the exclusive port of the CAN bus at the given path and answers every frame: same data, next
// identifier, and remote frames from the moment on when some were lost.
#include <iostream>

#include "platform/can/port.h"
#include "platform/settings.h"

int main(int, char** arguments) {
  const plat::SettingOverride channel("can", arguments[1]);
  std::string error;
  const auto port = plat::CanPort::open(error);
  if (!port || !port->start()) {
    std::cout << error << std::endl;
    return 1;
  }
  std::cout << "ready" << std::endl;
  bool lost = false;
  while (plat::wait_any({port.get()})) {
    plat::CanFrame frame;
    const plat::CanResult result = port->read(frame);
    if (result == plat::CanResult::empty) continue;
    ++frame.id;
    lost |= result == plat::CanResult::overrun;
    frame.remote = lost;
    if (port->write(frame) != plat::CanResult::done) return 2;
  }
}
