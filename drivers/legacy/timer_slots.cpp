#include "drivers/legacy/timer_slots.h"

#include <array>
#include <cstdint>
#include <optional>

#include "platform/clock.h"

namespace {

/// When each timer was started, in ms on plat::ticks_ms(). Empty for a timer that is stopped.
std::array<std::optional<std::int64_t>, legacySlotCount> starts;

[[nodiscard]] bool Exists(int slot) {
  return slot >= 0 && slot < legacySlotCount;
}

}  // namespace

bool LEGACY_TimerElapsed(int milliseconds, int slot) {
  if (!Exists(slot)) return false;
  std::optional<std::int64_t>& start = starts[slot];
  const std::int64_t now = plat::ticks_ms();
  if (!start) {
    start = now;
    return false;
  }
  if (now - *start <= milliseconds) return false;
  start.reset();
  return true;
}

void LEGACY_TimerReset(int slot) {
  if (Exists(slot)) starts[slot].reset();
}
