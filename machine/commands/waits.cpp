#include "machine/commands/waits.h"

#include <algorithm>

#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/plotter.h"
#include "platform/clock.h"

bool CycleRuns() {
  return ThePlotter->IsRunning();
}

std::optional<std::size_t> WaitForAny(std::initializer_list<plat::Waitable*> items, int ms) {
  if (!UI_IsGuiThread()) return plat::wait_any(items, ms);

  constexpr int sliceMs = 2;
  const std::int64_t end = plat::ticks_ms() + ms;
  while (true) {
    if (const auto ready = plat::wait_any(items, 0)) return ready;
    if (ms >= 0 && plat::ticks_ms() >= end) return std::nullopt;
    UI_Sleep(sliceMs);
  }
}

bool PollUntil(const std::function<bool()>& holds, int stepMs, int limitMs) {
  const std::int64_t end = plat::ticks_ms() + limitMs;
  while (!holds()) {
    if (plat::ticks_ms() >= end) return false;
    if (WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, stepMs)) return false;
  }
  return true;
}

void CTRL_Delay(int milliseconds) {
  constexpr int stepMs = 100;
  UI_Sleep(std::max(milliseconds / stepMs, 1) * stepMs);
}
