// How the panel hands commands that take long to the command thread, and how their controls look meanwhile.
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

constexpr int flashPeriodMs = 150;

// A control changes between these two looks while its command runs. They are values of TWFwidget::busyLook.
constexpr int lookPressed = 1;
constexpr int lookHighlight = 2;

}  // namespace

/// Hands the command to the command thread, and returns 0 when that thread has taken the command
/// or keeps it for later. Otherwise the command is dropped. The result is then the id of the command that is
/// still running there, or `id` itself when the call was refused.
int TWFpanel::ExecuteAsync(int id, TWFasyncOptions options) {
  // The press or release of a held button is refused. The release could be dropped while another command
  // runs, and the axis would go on.
  if (IsMomentaryCommand(id)) {
    TWFlogger::Printf(0, "Async execution of momentary control ID:%d refused", id);
    return id;
  }

  // With `looksBusy` the command's control flashes, and no control reacts to a touch until the command has
  // ended.
  TWFcommandThread::Job job{.id = id, .locksInput = options.looksBusy, .isKept = options.isKept};
  // A command of the GUI thread is offered first to the pages that are shown now, and then to all pages. Only
  // the GUI thread may read the list of the shown pages without a lock. So a command of any other thread is
  // offered to all pages from the beginning. Whatever the command moves has the mandate of the thread that
  // calls this function.
  job.work = [this, id, pages = UI_IsGuiThread() ? Pages() : std::vector<TWFpage*>(),
              mandate = TWFmandate::Current()] {
    const TWFmandate::Scope scope(mandate);
    OfferCommand(pages, {.id = id, .cause = TWFcommand::Cause::handedOver}, Reach::allPages);
  };
  if (options.looksBusy) job.ended = [this, id] { UI_Post([this, id] { EndBusyLook(id); }); };
  if (const int running = commandThread_.Start(std::move(job))) return running;

  if (options.looksBusy) UI_PostOrRun([this, id] { BeginBusyLook(id); });
  // The web's event stream is told that the panel's controls may have changed.
  SSE_NotifyChannel(sseWidgets);
  return 0;
}

void TWFpanel::BeginBusyLook(int id) {
  // The command may have ended already.
  if (GetPendingCommand() != id) return;
  // This look keeps a control that was touched from looking released at the end of the touch. The timer then
  // lets the control flash.
  Widget(id).busyLook = lookPressed;
  busyTimers_.Start(id, flashPeriodMs);
}

void TWFpanel::FlashBusyWidget(int id) {
  TWFwidget& widget = Widget(id);
  // The widget is no longer listed when the control's page has been left. Nothing is there to flash then.
  if (!widget.listed) return busyTimers_.Stop(id);
  widget.busyLook = widget.busyLook == lookPressed ? lookHighlight : lookPressed;
  widget.Draw();
}

void TWFpanel::EndBusyLook(int id) {
  // The operator may already have given the same command again, and the command thread carries it out now.
  // Then the control goes on flashing. LocksInput tells that the running command lets its control flash.
  if (GetPendingCommand() == id && commandThread_.LocksInput()) return;
  busyTimers_.Stop(id);
  Widget(id).busyLook = 0;
  Widget(id).Draw();
  // The command may have changed what hidden pages show to web clients. The id -1 means that no single
  // control has to be drawn again.
  RefreshAllPages(/*widgetId=*/-1);
}
