// The panel's command thread: what takes long and must not hold up the GUI thread.
#include "frameworklib/core/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel.h"

namespace {

constexpr int patienceMs = 500;
constexpr int flashPeriodMs = 150;
constexpr int ssePages = 1;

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
  SSE_NotifyChannel(ssePages);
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
    }
    if (command.fromWidget) UI_Post([this, id = command.id] { EndBusyLook(id); });
    commandEnded_.set();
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
  // The same command may have been given again meanwhile.
  if (GetPendingCommand() == id) return;
  busyTimers_.Stop(id);
  Widget(id).busyLook = 0;
  Widget(id).Draw();
  RefreshAllPages(-1);
}

void TWFpanel::EnableInput(bool enable) {
  machineLocksInput_ = !enable;
}

bool TWFpanel::IsInputEnabled() const {
  return AcceptsInput();
}
