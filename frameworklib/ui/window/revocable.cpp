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

/// What is not for the command that waits has its turn after it.
void Postpone(QObject& receiver, const QEvent& event) {
  UI_Post([to = QPointer(&receiver), later = std::shared_ptr<QEvent>(event.clone())] {
    if (to) QCoreApplication::sendEvent(to, later.get());
  });
}

}  // namespace

TWFrevocable::TWFrevocable(std::initializer_list<int> commands)
    : outer_(std::exchange(innermost, this)), commands_(commands) {}

TWFrevocable::~TWFrevocable() {
  innermost = outer_;
}

TWFrevocable* TWFrevocable::Innermost() {
  return innermost;
}

bool TWFrevocable::TakePointer(TWFpointer event, int x, int y) {
  if (!TWFwnd::ConcernsRunningCommand(event, x, y)) return false;
  scope_.End();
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
      if (isForPanel) TakePointer(isPress ? TWFpointer::down : TWFpointer::up, place.x(), place.y());
      if (!isPress || !isForPanel) Postpone(receiver, event);
      return true;
    }
    case QEvent::MouseMove:
    case QEvent::Wheel:
      return true;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      Postpone(receiver, event);
      return true;
    default:
      return false;
  }
}

void TWFrevocable::TakePosts() {
  if (TWFpanelPosts::Remove(commands_)) scope_.End();
}
