#include "frameworklib/ui/window/press_filter.h"

#include <utility>

#include "platform/clock.h"

namespace {

/// Nobody sees a command begin, decides, and presses again within this time.
constexpr int quickCommandMs = 100;

/// After so many rounds of the event loop all input that waited has been handed out: the first round reads
/// the devices, the second brings what they said.
constexpr int roundsOfQueuedInput = 2;

}  // namespace

void TWFpressFilter::Time(const std::function<void()>& command, const std::function<bool()>& keepsPresses) {
  const std::int64_t outer = std::exchange(commandStart_, plat::ticks_ms());
  command();
  if (!keepsPresses()) DropIfHeldUp();
  commandStart_ = outer;
}

bool TWFpressFilter::IsHeldUp() const {
  return commandStart_ != 0 && plat::ticks_ms() - commandStart_ >= quickCommandMs;
}

void TWFpressFilter::DropIfHeldUp() {
  if (!IsHeldUp()) return;
  countFrom_ = plat::ticks_ms();
  roundsLeft_ = roundsOfQueuedInput;
  roundTimer_.start(0, this);
}

void TWFpressFilter::timerEvent(QTimerEvent*) {
  if (--roundsLeft_ <= 0) roundTimer_.stop();
}
