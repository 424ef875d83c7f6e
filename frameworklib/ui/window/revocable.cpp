#include "frameworklib/ui/window/revocable.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QWindow>
#include <memory>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/gui_thread.h"

namespace {

TWFrevocable* innermost = nullptr;

/// Returns a function that hands a copy of the event to its receiver, if that still exists. To be posted, so
/// that the event comes after the command that is waiting.
std::function<void()> Delivery(QObject& receiver, const QEvent& event) {
  return [to = QPointer(&receiver), later = std::shared_ptr<QEvent>(event.clone())] {
    if (to) QCoreApplication::sendEvent(to, later.get());
  };
}

}  // namespace

TWFrevocable::TWFrevocable(std::initializer_list<int> commands)
    : outer_(std::exchange(innermost, this)), commands_(commands) {}

TWFrevocable::~TWFrevocable() {
  innermost = outer_;
  // The press was kept until now, because the operator could still come back to the button.
  if (isLetGo_) UI_Post(std::move(release_));
}

bool TWFrevocable::IsAskedAnew() {
  // A touch that was made just now is still waiting in Qt's queue, and would be dropped after the command.
  // This short wait lets it count.
  constexpr int lastLookMs = 20;
  if (wasInterrupted_) UI_Sleep(lastLookMs);
  if (isLetGo_ || isTakenBack_ || !std::exchange(wasInterrupted_, false)) return false;
  // A mandate that TakeBack has ended can't be revived, so a new scope takes its place.
  scope_.emplace(mandate_);
  return true;
}

TWFrevocable* TWFrevocable::Innermost() {
  return innermost;
}

void TWFrevocable::LetGo() {
  isLetGo_ = wasInterrupted_ = true;
  // This serves for a release that no event tells. TakeInput replaces it by the event of a real release.
  release_ = &TWFwnd::ReleaseAllPresses;
  scope_->LetGo(true);
}

void TWFrevocable::PressAnew() {
  isLetGo_ = isTakenBack_ = false;
  scope_->LetGo(false);
}

void TWFrevocable::TakeBack() {
  isTakenBack_ = wasInterrupted_ = true;
  scope_->End();
}

bool TWFrevocable::TakePointer(TWFpointer event, int x, int y, TWFviewer viewer) {
  if (!TWFwnd::ConcernsRunningCommand(event, x, y, viewer)) {
    return event == TWFpointer::down && TakeOther(TWFwnd::ControlAt(x, y));
  }
  if (TWFwnd::IsRunningCommandHeld()) {
    event == TWFpointer::down ? PressAnew() : LetGo();
  } else {
    // Each further touch of an ordinary button changes the operator's mind once more.
    isTakenBack_ ? PressAnew() : TakeBack();
  }
  return true;
}

bool TWFrevocable::TakeOther(int control) {
  if (TWFwnd::IsRunningCommandHeld() || !commands_.contains(control)) {
    return control != 0 && TWFpanel::Instance().OnWait(control);
  }
  TakeBack();
  return true;
}

bool TWFrevocable::TakeInput(QObject& receiver, const QEvent& event) {
  const bool isForPanel = &receiver == TWFpanel::Instance().windowHandle();
  switch (event.type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseButtonRelease: {
      const bool isPress = event.type() != QEvent::MouseButtonRelease;
      const QPoint place = static_cast<const QMouseEvent&>(event).position().toPoint();
      // Qt hands a quick second touch out twice: first as a press, and then as a double click. Only the press
      // counts.
      const bool isUsedUp =
          isForPanel && event.type() != QEvent::MouseButtonDblClick &&
          TakePointer(isPress ? TWFpointer::down : TWFpointer::up, place.x(), place.y(), {});
      // A press on the panel has been answered by now, or is dropped. Only other windows, such as a monitor,
      // get their presses after the command.
      if (isPress && isForPanel) return true;
      if (isUsedUp) {
        // Qt has to see this release too, because it counts the pressed buttons. It gets the event after the
        // command.
        release_ = Delivery(receiver, event);
      } else {
        UI_Post(Delivery(receiver, event));
      }
      return true;
    }
    // Moves and the wheel are dropped during the wait. Keys are handed out after the command.
    case QEvent::MouseMove:
    case QEvent::Wheel:
      return true;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      UI_Post(Delivery(receiver, event));
      return true;
    default:
      return false;
  }
}

void TWFrevocable::LookAround() {
  if (!isLetGo_ && TWFwnd::IsRunningCommandHeld() && !TWFwnd::IsHolderThere()) LetGo();
  // Once the command is taken back, a further key asks for it anew. That key stays posted, and has its turn
  // after the command.
  if (!isTakenBack_ && (TWFpanel::Instance().IsEnding() || TWFpanelPosts::Remove(commands_))) TakeBack();
}
