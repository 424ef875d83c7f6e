#include "frameworklib/ui/monitors/remote_panel.h"

TWFrpanel::TWFrpanel(int portOffset) {
  constexpr int firstPort = 9200;
  static_cast<void>(Listen("Rpanel", firstPort + portOffset, {.openChannel = true}));
}
