#include "frameworklib/ui/window/press_filter.h"

#include <utility>

#include "platform/clock.h"

namespace {

/// A command that ends within this time drops no presses: the operator can't have seen it begin, decided and
/// pressed again so fast.
constexpr int quickCommandMs = 100;

/// After so many rounds of the event loop all waiting input has been handed out. The first round reads the
/// input devices, and the second one hands out what they have sent.
constexpr int roundsOfQueuedInput = 2;

}  // namespace

void TWFpressFilter::RunCommand(const std::function<void()>& command,
                                const std::function<bool()>& keepsPresses) {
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
  staleBefore_ = plat::ticks_ms();
  roundsLeft_ = roundsOfQueuedInput;
  roundTimer_.start(0, this);  // 0 ms: a tick in each round
}

void TWFpressFilter::timerEvent(QTimerEvent*) {
  if (--roundsLeft_ <= 0) roundTimer_.stop();
}
