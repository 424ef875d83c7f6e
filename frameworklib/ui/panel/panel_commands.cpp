// The panel's long commands, and how their widgets look meanwhile.
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

constexpr int flashPeriodMs = 150;

// The looks of a widget whose command runs.
constexpr int lookPressed = 1;
constexpr int lookHighlight = 2;

}  // namespace

int TWFpanel::ExecuteAsync(int id, TWFasyncOptions options) {
  if (IsMomentaryCommand(id)) {
    TWFlogger::Printf(0, "Async execution of momentary control ID:%d refused", id);
    return id;
  }

  TWFcommandThread::Job job{.id = id, .locksInput = options.looksBusy};
  job.work = [this, id, pages = UI_IsGuiThread() ? Pages() : std::vector<TWFpage*>(),
              mandate = TWFmandate::Current()] {
    const TWFmandate::Scope scope(mandate);
    OfferCommand(pages, {.id = id, .cause = TWFcommand::Cause::handedOver}, Reach::allPages);
  };
  if (options.looksBusy) job.ended = [this, id] { UI_Post([this, id] { EndBusyLook(id); }); };
  if (const int running = commandThread_.Start(std::move(job))) return running;

  if (options.looksBusy) UI_PostOrRun([this, id] { BeginBusyLook(id); });
  SSE_NotifyChannel(sseWidgets);
  return 0;
}

void TWFpanel::BeginBusyLook(int id) {
  if (GetPendingCommand() != id) return;
  Widget(id).busyLook = lookPressed;
  busyTimers_.Start(id, flashPeriodMs);
}

void TWFpanel::FlashBusyWidget(int id) {
  TWFwidget& widget = Widget(id);
  if (!widget.listed) return busyTimers_.Stop(id);
  widget.busyLook = widget.busyLook == lookPressed ? lookHighlight : lookPressed;
  widget.Draw();
}

void TWFpanel::EndBusyLook(int id) {
  // The same button may have given its command again meanwhile.
  if (GetPendingCommand() == id && commandThread_.LocksInput()) return;
  busyTimers_.Stop(id);
  Widget(id).busyLook = 0;
  Widget(id).Draw();
  RefreshAllPages(-1);
}
