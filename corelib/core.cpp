#include "corelib/core.h"

#include "corelib/log/log_manager.h"
#include "corelib/system/platform_windows.h"

namespace tw {

namespace {

using Platform = Singleton<system::PlatformManager>;
using Log = Singleton<log::LogManager>;

/// The flags of the last initialize(). shutdown() learns from them whether there is a log manager to destroy.
int started_with = 0;

}  // namespace

bool initialize(int flags) {
  started_with = flags;
  Platform::create();
  if (flags & with_log_manager) Log::create();
  return true;
}

void shutdown() {
  // The log manager goes first, because its thread uses the platform object.
  if (started_with & with_log_manager) Log::destroy();
  Platform::destroy();
}

const char* version() {
  return "1.1.24";
}

}  // namespace tw
