#include "frameworklib/automation/control/timers.h"

#include "platform/clock.h"

void IntervalTimer::Start() {
  start_ = plat::ticks();
}

std::int64_t IntervalTimer::ElapsedMs() const {
  return start_ ? (plat::ticks() - *start_) / plat::ticks_per_ms : 0;
}

bool IntervalTimer::Tick(std::int64_t periodMs) {
  if (stopped) return false;
  if (!start_) {
    Start();
    return false;
  }
  const std::int64_t now = plat::ticks();
  if ((now - *start_) / plat::ticks_per_ms < periodMs) return false;
  lastInterval_ = now - *start_;
  start_ = now;
  return true;
}

bool IntervalTimer::TickIfEnabled(bool enabled, std::int64_t periodMs) {
  if (enabled) return Tick(periodMs);
  Reset();
  return false;
}

void DelayTimer::SetOnDelay(int ms) {
  onDelayMs_ = ms;
  offDelayMs_ = 0;
}

void DelayTimer::SetOffDelay(int ms) {
  offDelayMs_ = ms;
  onDelayMs_ = 0;
}

void DelayTimer::Write(int value) {
  const auto byte = static_cast<std::uint8_t>(value);
  // SetOnDelay and SetOffDelay each clear the other's delay, so at most one of the two is above 0. Every new
  // value other than 0 counts as switching on.
  const int delayMs = byte != 0 ? onDelayMs_ : offDelayMs_;
  if (byte != value_ && delayMs != 0) {
    deadline_ = plat::ticks() + delayMs * plat::ticks_per_ms;
    // Until the delay is over, Read returns 1 if the byte is switched off now, and 0 if it is switched on.
    heldOutput_ = byte == 0;
  }
  // Only one direction has a delay. So a byte that is switched back during its delay has its old state again
  // at once. Read has returned this state, as 0 or 1, since the delay began, so `deadline_` can stay.
  value_ = byte;
}

int DelayTimer::Read() const {
  return deadline_ && plat::ticks() < *deadline_ ? heldOutput_ : value_;
}
