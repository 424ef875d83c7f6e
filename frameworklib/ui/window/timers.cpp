#include "frameworklib/ui/window/timers.h"

#include <QTimerEvent>
#include <algorithm>
#include <chrono>
#include <vector>

#include "platform/clock.h"

void TWFtimers::Start(int id, int periodMs) {
  const std::int64_t period = std::max(periodMs, 1) * plat::ticks_per_ms;
  timers_[id] = {period, plat::ticks() + period};
  Arm();
}

void TWFtimers::Stop(int id) {
  if (timers_.erase(id) != 0) Arm();
}

void TWFtimers::Arm() {
  if (alarm_ != 0) killTimer(std::exchange(alarm_, 0));
  if (timers_.empty()) return;
  const auto first =
      std::ranges::min_element(timers_, {}, [](const auto& entry) { return entry.second.due; });
  // The time is rounded up to whole milliseconds. Otherwise Qt could call before the timer is due.
  const auto wait = std::chrono::ceil<std::chrono::milliseconds>(plat::real_time_until(first->second.due));
  alarm_ = startTimer(wait, Qt::PreciseTimer);
}

void TWFtimers::timerEvent(QTimerEvent*) {
  const std::int64_t now = plat::ticks();
  std::vector<int> ticked;
  for (auto& [id, timer] : timers_) {
    if (timer.due > now) continue;
    // A timer that is late by more than a period ticks once more right after this tick, for all the ticks
    // that it has missed.
    timer.due = std::max(timer.due + timer.period, now + 1);
    ticked.push_back(id);
  }
  // Qt's timer is set before the ticks are handed out. A tick may open a modal window and return only when
  // that is closed, and the timers have to go on meanwhile.
  Arm();
  for (const int id : ticked) {
    // The tick of one timer may have stopped another.
    if (IsRunning(id)) onTick_(id);
  }
}
