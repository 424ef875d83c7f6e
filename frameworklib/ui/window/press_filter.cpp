#include "frameworklib/ui/window/press_filter.h"

#include <utility>

#include "platform/clock.h"

namespace {

/// A command that ends within this time drops no presses. Otherwise the second of two quick touches, as in
/// typing, could be lost.
constexpr int quickCommandMs = 100;

/// The number of rounds of the event loop after which all waiting input has been handed out. The first round
/// reads the input devices, and the second one hands out what they have sent.
constexpr int roundsOfQueuedInput = 2;

}  // namespace

void TWFpressFilter::RunCommand(const std::function<void()>& command,
                                const std::function<bool()>& keepsPresses) {
  const Command outer = std::exchange(command_, {.start = plat::ticks_ms(), .takesTouches = {}});
  command();
  if (!keepsPresses()) DropIfHeldUp();
  command_ = outer;
}

bool TWFpressFilter::IsHeldUp() const {
  return command_.start != 0 && plat::ticks_ms() - command_.start >= quickCommandMs;
}

void TWFpressFilter::DropIfHeldUp() {
  if (!IsHeldUp()) return;
  tookTouches_ = command_.takesTouches;
  // Each press of a remote view tells when it was posted. Those that were posted before this moment are
  // dropped.
  staleBefore_ = plat::ticks_ms();
  // The presses of the panel's own pointer wait in Qt's queue, which Qt's event loop empties within two
  // rounds. Until then each of these presses is dropped. The timer has a period of 0 ms, so it ticks once in
  // each round of the event loop, and timerEvent counts the rounds.
  roundsLeft_ = roundsOfQueuedInput;
  roundTimer_.start(0, this);
}

void TWFpressFilter::timerEvent(QTimerEvent*) {
  if (--roundsLeft_ <= 0) roundTimer_.stop();
}
