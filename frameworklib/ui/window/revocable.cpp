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

/// Returns a function that hands the event out later, after the command that waits.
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
  if (isLetGo_) UI_Post(std::move(release_));
}

bool TWFrevocable::IsAskedAnew() {
  constexpr int lastLookMs = 20;
  if (hasStopped_) UI_Sleep(lastLookMs);  // a touch of just now still waits, and would be dropped
  if (isLetGo_ || isTakenBack_ || !std::exchange(hasStopped_, false)) return false;
  scope_.emplace(mandate_);
  return true;
}

TWFrevocable* TWFrevocable::Innermost() {
  return innermost;
}

void TWFrevocable::LetGo() {
  isLetGo_ = hasStopped_ = true;
  release_ = &TWFwnd::ReleaseAllPresses;
  scope_->LetGo(true);
}

void TWFrevocable::PressAnew() {
  isLetGo_ = isTakenBack_ = false;
  scope_->LetGo(false);
}

void TWFrevocable::TakeBack() {
  isTakenBack_ = hasStopped_ = true;
  scope_->End();
}

bool TWFrevocable::TakePointer(TWFpointer event, int x, int y, TWFviewer viewer) {
  if (!TWFwnd::ConcernsRunningCommand(event, x, y, viewer)) {
    return event == TWFpointer::down && TakeOther(TWFwnd::ControlAt(x, y));
  }
  if (TWFwnd::IsRunningCommandHeld()) {
    event == TWFpointer::down ? PressAnew() : LetGo();
  } else {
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
      // Qt hands a quick second touch out twice, first as a press.
      const bool isUsedUp =
          isForPanel && event.type() != QEvent::MouseButtonDblClick &&
          TakePointer(isPress ? TWFpointer::down : TWFpointer::up, place.x(), place.y(), {});
      if (isPress && isForPanel) return true;
      if (isUsedUp) {
        release_ = Delivery(receiver, event);  // Qt has to see it too: it counts the pressed buttons
      } else {
        UI_Post(Delivery(receiver, event));
      }
      return true;
    }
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
  // Once the command is taken back, a further key asks anew, and has its turn after the command.
  if (!isTakenBack_ && (TWFpanel::Instance().IsEnding() || TWFpanelPosts::Remove(commands_))) TakeBack();
}
