#include "frameworklib/ui/window/revocable.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QWindow>
#include <memory>
#include <utility>

#include "frameworklib/core/app.h"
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
    : outer_(std::exchange(innermost, this)), commands_(commands) {
  TWFpanel::Instance().PressFilter().NoteTouchesAreTaken();
}

TWFrevocable::~TWFrevocable() {
  innermost = outer_;
  // The press was kept until now, because the operator could still come back to the button.
  if (isLetGo_) UI_Post(std::move(release_));
  if (keptTouch_) {
    // The panel serves the post when the GUI thread does not wait any more. By then the step that was under
    // way at the touch has come to its end.
    const TWFmandate::Scope scope(keptTouch_->mandate);
    TWFapp::PostPanelUpdate(keptTouch_->control, 0);
  }
}

bool TWFrevocable::IsAskedAnew() {
  // A touch that was made just now is still waiting in Qt's queue, and would be dropped after the command.
  // This short wait lets it count.
  constexpr int lastLookMs = 20;
  if (wasInterrupted_) UI_Sleep(lastLookMs);
  const bool isWanted = !isLetGo_ && !isTakenBack_;
  // There are three cases:
  // - The operator has let go or taken the command back, and has not asked for it again. The result is false.
  // - He has done neither. The preparation has then failed for another reason, and the result is false too.
  // - He has let go or taken the command back, and has then asked for it again. The result is true, but only
  //   once for each such interruption, because `wasInterrupted_` is reset.
  if (!isWanted || !std::exchange(wasInterrupted_, false)) return false;
  // A scope whose mandate TakeBack has withdrawn stays without one. So a new scope gives the thread the
  // mandate with which the command began.
  scope_.emplace(mandate_);
  return true;
}

TWFrevocable* TWFrevocable::Innermost() {
  return innermost;
}

void TWFrevocable::LetGo() {
  // When the operator is back on the button, PressAnew resets `isLetGo_`. But `wasInterrupted_` stays true
  // until IsAskedAnew has returned true.
  isLetGo_ = wasInterrupted_ = true;
  // If the operator does not come back to the button, all presses are released after the command. When his
  // release came as an event of Qt, TakeInput has that event handed out instead.
  release_ = &TWFwnd::ReleaseAllPresses;
  // No further motion begins with the command's mandate until PressAnew is called.
  scope_->LetGo(true);
}

void TWFrevocable::PressAnew() {
  isLetGo_ = isTakenBack_ = false;
  // This undoes LetGo at once. But a mandate that TakeBack has ended is given anew only by IsAskedAnew.
  scope_->LetGo(false);
}

void TWFrevocable::TakeBack() {
  isTakenBack_ = wasInterrupted_ = true;
  scope_->End();
}

bool TWFrevocable::TakePointer(TWFpointer event, int x, int y, TWFviewer viewer) {
  // A touch of another control can still take the command back, or stop a running feed.
  if (!TWFwnd::ConcernsRunningCommand(event, x, y, viewer)) {
    return event == TWFpointer::down && TakeOther(TWFwnd::ControlAt(x, y));
  }
  if (TWFwnd::IsRunningCommandHeld()) {
    // A move of the pointer never concerns the command, so the event is a press or a release.
    if (event == TWFpointer::down) {
      keptTouch_.reset();  // the last touch counts
      PressAnew();
    } else {
      LetGo();
    }
  } else {
    // Only presses come here, because the release of an ordinary button means nothing. The first further
    // press takes the command back, and the next one asks for it again.
    isTakenBack_ ? PressAnew() : TakeBack();
  }
  return true;
}

bool TWFrevocable::TakeOther(int control) {
  // A control's id is also the id of its command. `commands_` are the commands that take this one back. While
  // a media feed is prepared, for example, they are the commands that stop a feed. But the command of a held
  // button is not taken back in this way. It goes on, but begins no further step once the operator lets go of
  // that button.
  const bool isHeld = TWFwnd::IsRunningCommandHeld();
  if (!isHeld && commands_.contains(control)) {
    TakeBack();
    return true;
  }
  if (control == 0) return false;  // a touch beside all controls
  // The touch does not take this command back. But it may be meant to stop a feed that is already running.
  // OnWait then has the feed stopped, and returns true.
  TWFpanel& panel = TWFpanel::Instance();
  if (panel.OnWait(control)) return true;
  if (!panel.CountsLater(control) || !panel.Widget(control).IsEnabled()) return false;
  keptTouch_ = {control, TWFmandate::Current()};
  // The step that is under way arrives, and no next step begins.
  if (isHeld && !isLetGo_) LetGo();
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
      const TWFmandate::Scope scope{TWFmandate()};  // a touch is a decision, so it takes a new mandate
      // Qt hands a quick second touch out twice: first as a press, and then as a double click. Only the press
      // counts.
      const bool isAnswered =
          isForPanel && event.type() != QEvent::MouseButtonDblClick &&
          TakePointer(isPress ? TWFpointer::down : TWFpointer::up, place.x(), place.y(), /*viewer=*/{});
      // A press on the panel has been answered by now, or is dropped. Only other windows, such as a monitor,
      // get their presses after the command.
      if (isPress && isForPanel) return true;
      if (isAnswered) {
        // The operator has let go of the command's own button. Qt has to see this release too, or it would
        // go on taking the button for pressed. So the destructor hands the release out after the command. If
        // the operator is back on the button by then, Qt gets neither the release nor the new press.
        release_ = Delivery(receiver, event);
      } else {
        // Other releases, and presses on other windows, are handed out after the command.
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
  // A key of the machine posts a command to the panel. A posted command that takes this one back has then
  // done its work, so Remove also takes it out of the queue. Once this command is taken back, further posts
  // are left in the queue until it has ended. So the next press of the key can begin a new feed.
  if (!isTakenBack_ && (TWFpanel::Instance().IsEnding() || TWFpanelPosts::Remove(commands_))) TakeBack();
}
