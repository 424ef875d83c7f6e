#include "corelib/system/iplatform.h"

#include "corelib/exception.h"
#include "corelib/text.h"

namespace tw::system {

IPlatform::IPlatform(const platform_events_t& events) : events_(events) {
  if (!text::initialize()) throw Exception("text initialization failed");
  if (events_.init_callback && !events_.init_callback()) {
    throw Exception("internal error (init_callback failed)");
  }
}

IPlatform::~IPlatform() {
  if (events_.exit_callback) events_.exit_callback();
  text::cleanup();
}

void IPlatform::notifyThreadStart() const {
  if (events_.thread_start_callback) events_.thread_start_callback();
}

int IPlatform::notifyThreadExit() const {
  return events_.thread_exit_callback ? events_.thread_exit_callback() : 0;
}

}  // namespace tw::system
