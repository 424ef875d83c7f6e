#include "corelib/threads/steady_executor.h"

namespace tw::threads {

ISteadyExecutor::~ISteadyExecutor() {
  // The thread uses `scheduler_`, so it has to end before that is destroyed.
  cancel();
  join();
}

void ISteadyExecutor::run() {
  // The loop ends after cancel(), which stops the scheduler, and after stop(), which makes isStopping() true.
  // stop() also stops the scheduler, because that ends a pause at once.
  while (scheduler_.isActive() && !isStopping()) {
    if (!execute()) scheduler_.waitFor(static_cast<std::uint32_t>(getPeriod()));
  }
}

}  // namespace tw::threads
