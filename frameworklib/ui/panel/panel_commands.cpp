// The panel's command thread: what takes long and must not hold up the GUI thread; and what becomes of the
// presses that were made while something did.
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"
#include "platform/clock.h"

namespace {

constexpr int patienceMs = 500;
constexpr int flashPeriodMs = 150;

/// Of the event loop, after which all input that waited has been handed out: the first round reads the
/// devices, the second brings what they said.
constexpr int roundsOfQueuedInput = 2;

// The looks of a widget whose command runs.
constexpr int lookPressed = 1;
constexpr int lookHighlight = 2;

}  // namespace

int TWFpanel::ExecuteAsync(int id, bool fromWidget) {
  UI_Wait(commandEnded_, patienceMs);
  {
    const std::scoped_lock lock(commandLock_);
    if (command_.id != 0) return command_.id;
    command_ = {id, fromWidget, {}};
    if (UI_IsGuiThread()) command_.pages = pages_;
    commandLocksInput_ = fromWidget;
    commandEnded_.reset();
    if (!commandThread_.joinable()) {
      commandThread_ = plat::Thread("Command", plat::Priority::normal, [this] { CommandThread(); });
    }
  }
  commandGiven_.set();
  if (fromWidget) {
    UI_PostOrRun([this, id] {
      if (GetPendingCommand() != id) return;
      Widget(id).busyLook = lookPressed;
      busyTimers_.Start(id, flashPeriodMs);
    });
  }
  SSE_NotifyChannel(sseWidgets);
  return 0;
}

int TWFpanel::GetPendingCommand() const {
  const std::scoped_lock lock(commandLock_);
  return command_.id;
}

void TWFpanel::CommandThread() {
  for (;;) {
    commandGiven_.wait();
    if (endCommandThread_) return;
    Command command;
    {
      const std::scoped_lock lock(commandLock_);
      command = command_;
    }
    TWFlogger::Printf(0, "Start async execution ID:%d.%d", command.id, 0);
    OfferCommand(command.pages, command.id, true, true);
    {
      const std::scoped_lock lock(commandLock_);
      command_ = {};
      commandLocksInput_ = false;
      commandEnded_.set();
    }
    if (command.fromWidget) UI_Post([this, id = command.id] { EndBusyLook(id); });
  }
}

/// A command that still runs is waited for: it uses the panel.
void TWFpanel::EndCommandThread() {
  if (!commandThread_.joinable()) return;
  UI_Wait(commandEnded_, plat::forever);
  endCommandThread_ = true;
  commandGiven_.set();
  commandThread_.join();
  endCommandThread_ = false;
}

void TWFpanel::FlashBusyWidget(int id) {
  TWFwidget& widget = Widget(id);
  if (!widget.listed) return busyTimers_.Stop(id);
  widget.busyLook = widget.busyLook == lookPressed ? lookHighlight : lookPressed;
  widget.Draw();
}

void TWFpanel::EndBusyLook(int id) {
  {
    // The same button may have given its command again meanwhile.
    const std::scoped_lock lock(commandLock_);
    if (command_.id == id && command_.fromWidget) return;
  }
  busyTimers_.Stop(id);
  Widget(id).busyLook = 0;
  Widget(id).Draw();
  RefreshAllPages(-1);
}

// Presses.

void TWFpanel::DropWaitingPresses() {
  pressesCountFrom_ = plat::ticks_ms();
  roundsWithoutPresses_ = roundsOfQueuedInput;
  roundTimer_.start(0, this);
}

void TWFpanel::timerEvent(QTimerEvent*) {
  if (--roundsWithoutPresses_ <= 0) roundTimer_.stop();
}

void TWFpanel::EnableInput(bool enable) {
  machineLocksInput_ = !enable;
}

bool TWFpanel::IsInputEnabled() const {
  return AcceptsInput();
}
