#include "frameworklib/ui/monitors/remote_panel.h"

TWFrpanel::TWFrpanel(int portOffset) {
  constexpr int firstPort = 9200;
  // This class serves no connection (see TWFsocket::Session), so the base closes each one at once. With
  // `openChannel` the log tells of the connections, under the name "Rpanel".
  static_cast<void>(Listen("Rpanel", firstPort + portOffset, {.openChannel = true}));
}
