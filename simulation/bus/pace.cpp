#include "simulation/bus/pace.h"

#include "platform/threads/shared.h"

namespace sim {

namespace {

plat::Guarded<Pace> present{quick};

}  // namespace

Pace pace() {
  return present.get();
}

void set_pace(const Pace& pace) {
  present.set(pace);
}

}  // namespace sim
