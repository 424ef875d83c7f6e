// How the panel hands commands that take long to the command thread, and how their controls look meanwhile.
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

constexpr int flashPeriodMs = 150;

// While its command runs, a control changes between these two looks. They are values of TWFwidget::busyLook.
constexpr int lookPressed = 1;
constexpr int lookHighlight = 2;

}  // namespace

int TWFpanel::ExecuteAsync(int id, TWFasyncOptions options) {
  if (IsMomentaryCommand(id)) {
    TWFlogger::Printf(0, "Async execution of momentary control ID:%d refused", id);
    return id;
  }

  TWFcommandThread::Job job{.id = id, .locksInput = options.looksBusy};
  // The command is offered first to the pages that are shown now, which only the GUI thread may read, and
  // then to all others. It moves the machine with the mandate of whoever has given it.
  job.work = [this, id, pages = UI_IsGuiThread() ? Pages() : std::vector<TWFpage*>(),
              mandate = TWFmandate::Current()] {
    const TWFmandate::Scope scope(mandate);
    OfferCommand(pages, {.id = id, .cause = TWFcommand::Cause::handedOver}, Reach::allPages);
  };
  if (options.looksBusy) job.ended = [this, id] { UI_Post([this, id] { EndBusyLook(id); }); };
  if (const int running = commandThread_.Start(std::move(job))) return running;

  if (options.looksBusy) UI_PostOrRun([this, id] { BeginBusyLook(id); });
  // Web clients are told that the panel's controls have changed.
  SSE_NotifyChannel(sseWidgets);
  return 0;
}

void TWFpanel::BeginBusyLook(int id) {
  // The command may have ended already.
  if (GetPendingCommand() != id) return;
  Widget(id).busyLook = lookPressed;
  busyTimers_.Start(id, flashPeriodMs);
}

void TWFpanel::FlashBusyWidget(int id) {
  TWFwidget& widget = Widget(id);
  // The page of the control has been left, so there is nothing left to flash.
  if (!widget.listed) return busyTimers_.Stop(id);
  widget.busyLook = widget.busyLook == lookPressed ? lookHighlight : lookPressed;
  widget.Draw();
}

void TWFpanel::EndBusyLook(int id) {
  // The operator may have given the same command again before this was served. Then its control goes on
  // flashing.
  if (GetPendingCommand() == id && commandThread_.LocksInput()) return;
  busyTimers_.Stop(id);
  Widget(id).busyLook = 0;
  Widget(id).Draw();
  // The command may have changed what hidden pages show to web clients.
  RefreshAllPages(-1);
}
