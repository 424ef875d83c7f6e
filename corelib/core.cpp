#include "corelib/core.h"

#include "corelib/system/iplatform.h"

namespace tw {

using Platform = Singleton<system::PlatformManager>;

bool initialize(int /*flags*/) {
  Platform::create();
  return true;
}

void shutdown() {
  Platform::destroy();
}

const char* version() {
  return "1.1.24";
}

}  // namespace tw
