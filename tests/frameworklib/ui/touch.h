#pragma once

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QKeyEvent>
#include <QPointF>
#include <QWindow>
#include <optional>
#include <string>

#include "answered.h"

// An operator's finger and keys, on the topmost window. GUI thread.

/// In pixels of the panel: the control's middle, or a corner where controls that are linked to it lie on
/// that. One that is not in sight fails the test.
inline std::optional<QPoint> PlaceOfControl(int id) {
  const auto rectOf = [](const TWFwidget& one) { return QRect(one.x, one.y, one.width, one.height); };
  const TWFwidget& widget = TopWindow().GetWidget(id);
  const QRect inner = rectOf(widget).adjusted(2, 2, -2, -2);
  for (const QPoint place : {inner.center(), inner.bottomLeft(), inner.topLeft(), inner.bottomRight()}) {
    bool isFree = widget.IsVisible();
    for (const TWFwidget* above = widget.linked; above; above = above->linked) {
      isFree = isFree && !(above->IsVisible() && rectOf(*above).contains(place));
    }
    if (isFree) return TopWindow().mapTo(&TWFpanel::Instance(), place);
  }
  ADD_FAILURE() << "control " << id << " is not in sight";
  return std::nullopt;
}

/// What the drivers of displays call. Qt exports it without a header, and has no public call that queues an
/// event as they do.
class Q_GUI_EXPORT QWindowSystemInterface {
 public:
  struct AsynchronousDelivery {};
  template <class Delivery>
  static bool handleMouseEvent(QWindow* window, const QPointF& place, const QPointF& onScreen,
                               Qt::MouseButtons held, Qt::MouseButton button, QEvent::Type type,
                               Qt::KeyboardModifiers keys, Qt::MouseEventSource source);
};

/// The event waits in the display's queue, as that of a real pointer does: a panel that waits for the machine
/// leaves it there, unless its command can be taken back.
inline void QueuePointer(QEvent::Type type, QPoint at, Qt::MouseButtons held, Qt::MouseButton button) {
  const TWFpanel& panel = TWFpanel::Instance();
  QWindowSystemInterface::handleMouseEvent<QWindowSystemInterface::AsynchronousDelivery>(
      panel.windowHandle(), at, panel.mapToGlobal(at), held, button, type, Qt::NoModifier,
      Qt::MouseEventNotSynthesized);
}

/// With Enter.
inline void TypeLine(const std::string& line) {
  const auto strike = [](int key, const QString& text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&TopWindow(), &event);
  };
  for (const QChar c : QString::fromStdString(line)) strike(c.unicode(), QString(c));
  if (line.empty()) strike(Qt::Key_Backspace, "");  // Enter waits for a first key
  strike(Qt::Key_Return, "");
}
