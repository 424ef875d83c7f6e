#include "simulation/bus/pace.h"

#include <cstdlib>

#include "platform/threads/shared.h"

namespace sim {

namespace {

[[nodiscard]] Pace first_pace() {
  const char* const look = std::getenv("ELKFW_DEVICE_LOOK");
  return pace_of(look != nullptr ? std::atoi(look) : 0);
}

plat::Guarded<Pace> present{first_pace()};

}  // namespace

Pace pace() {
  return present.get();
}

void set_pace(const Pace& pace) {
  present.set(pace);
}

bool Looks::is_due() {
  const std::int64_t now = plat::ticks_ms();
  if (now < next_ms_) return false;
  next_ms_ = now + every_ms_;
  return true;
}

}  // namespace sim
