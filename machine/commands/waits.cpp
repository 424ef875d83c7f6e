#include "machine/commands/waits.h"

#include <algorithm>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/plotter.h"
#include "platform/clock.h"

bool CycleRuns() {
  return ThePlotter->IsRunning();
}

std::optional<std::size_t> WaitForAny(std::initializer_list<plat::Waitable*> items, int ms) {
  const bool isGuiThread = UI_IsGuiThread();
  // One plain wait is enough for a thread that has no windows to repaint and no mandate that can be
  // withdrawn.
  if (!isGuiThread && !TWFmandate::Current().CanBeWithdrawn()) return plat::wait_any(items, ms);

  // The threads that come here wait in short slices, and look in between whether their mandate is withdrawn,
  // because no event tells of that. So their wait can last a little longer than `ms`. The GUI thread spends
  // its slices in UI_Sleep, which repaints the windows.
  constexpr int guiSliceMs = 2, sliceMs = 20;
  const std::int64_t end = plat::ticks_ms() + ms;
  while (true) {
    if (const auto ready = plat::wait_any(items, isGuiThread ? 0 : sliceMs)) return ready;
    if ((ms >= 0 && plat::ticks_ms() >= end) || TWFmandate::Current().IsWithdrawn()) return std::nullopt;
    if (isGuiThread) UI_Sleep(guiSliceMs);
  }
}

bool PollUntil(const std::function<bool()>& holds, int stepMs, int limitMs) {
  const std::int64_t end = plat::ticks_ms() + limitMs;
  while (!holds()) {
    if (plat::ticks_ms() >= end || TWFmandate::Current().HasEnded()) return false;
    if (WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, stepMs)) return false;
  }
  return true;
}

bool WaitOut(int ms, plat::Waitable& cancel) {
  constexpr int sliceMs = 50;  // how often the mandate is looked at, because no event tells of its end
  const TWFmandate mandate = TWFmandate::Current();
  const std::int64_t end = plat::ticks_ms() + ms;
  while (mandate.Holds()) {
    const std::int64_t left = std::max<std::int64_t>(end - plat::ticks_ms(), 0);
    const int slice = static_cast<int>(std::min<std::int64_t>(left, sliceMs));
    if (WaitForAny({&cancel, &ThePlotter->StoppedEvent()}, slice)) break;
    if (left <= sliceMs) return mandate.Holds();  // that was the last slice
  }
  return false;
}

void ExchangeLock::lock() {
  // The wait gets a mandate that can't be withdrawn. Otherwise it could end before the lock is free.
  const TWFmandate::Scope scope{TWFmandate()};
  (void)WaitForAny({&isFree_});
}

void CTRL_Delay(int milliseconds) {
  constexpr int stepMs = 100;
  UI_Sleep(std::max(milliseconds / stepMs, 1) * stepMs);
}
