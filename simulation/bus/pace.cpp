#include "simulation/bus/pace.h"

#include <cstdlib>

#include "platform/threads/shared.h"

namespace sim {

namespace {

[[nodiscard]] Pace pace_from_environment() {
  const char* const look = std::getenv("ELKFW_DEVICE_LOOK");
  return pace_of(look != nullptr ? std::atoi(look) : 0);
}

/// The pace of the devices that are made from now on.
plat::Guarded<Pace> present{pace_from_environment()};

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
