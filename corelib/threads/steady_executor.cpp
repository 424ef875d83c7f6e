#include "corelib/threads/steady_executor.h"

namespace tw::threads {

ISteadyExecutor::~ISteadyExecutor() {
  // The thread uses `scheduler_`, so it has to end before that is destroyed.
  cancel();
  join();
}

void ISteadyExecutor::run() {
  while (scheduler_.isActive() && !isStopping()) {
    if (!execute()) scheduler_.waitFor(static_cast<std::uint32_t>(getPeriod()));
  }
}

}  // namespace tw::threads
