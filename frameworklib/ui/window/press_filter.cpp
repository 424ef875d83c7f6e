#include "frameworklib/ui/window/press_filter.h"

#include <utility>

#include "platform/clock.h"

namespace {

/// Nobody sees a command begin, decides, and presses again within this time.
constexpr int quickCommandMs = 100;

/// Of the event loop, after which all input that waited has been handed out: the first round reads the
/// devices, the second brings what they said.
constexpr int roundsOfQueuedInput = 2;

}  // namespace

void TWFpressFilter::Time(const std::function<void()>& command) {
  const std::int64_t outer = std::exchange(commandStart_, plat::ticks_ms());
  command();
  DropIfHeldUp();
  commandStart_ = outer;
}

void TWFpressFilter::DropIfHeldUp() {
  const std::int64_t now = plat::ticks_ms();
  if (commandStart_ == 0 || now - commandStart_ < quickCommandMs) return;
  countFrom_ = now;
  roundsLeft_ = roundsOfQueuedInput;
  roundTimer_.start(0, this);
}

void TWFpressFilter::timerEvent(QTimerEvent*) {
  if (--roundsLeft_ <= 0) roundTimer_.stop();
}
