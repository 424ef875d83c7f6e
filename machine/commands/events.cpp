#include "machine/commands/events.h"

namespace {

constexpr int mostPasses = 1000;  ///< how many passes can be ready to be printed at the same time

plat::Event errorEvent(plat::Event::Reset::manual);
plat::Event remoteModeEvent(plat::Event::Reset::manual);
plat::Semaphore passSemaphore(mostPasses);
plat::Event rollModeEvent(plat::Event::Reset::manual, true);

}  // namespace

plat::Event& ErrorEvent() {
  return errorEvent;
}

plat::Event& RemoteModeEvent() {
  return remoteModeEvent;
}

plat::Semaphore& ReadySwathes() {
  return passSemaphore;
}

plat::Event& RollModeEvent() {
  return rollModeEvent;
}
