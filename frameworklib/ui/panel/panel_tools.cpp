// The keys and the mouse pointer as a service engineer uses them, for the monitors and the layout editor.
#include <QKeyEvent>
#include <QMouseEvent>
#include <algorithm>

#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// Each of these keys opens one of the monitors, or closes it again.
constexpr struct MonitorKey {
  int key;
  TWFmonitors::Kind kind;
} monitorKeys[] = {
    {Qt::Key_F1, TWFmonitors::Kind::automation},
    {Qt::Key_F2, TWFmonitors::Kind::phases},
    {Qt::Key_F3, TWFmonitors::Kind::gateways},
};

/// The arrow keys, and the direction in pixels in which they move the control that is selected in the editor.
constexpr struct Arrow {
  int key, dx, dy;
} arrows[] = {{Qt::Key_Left, -1, 0}, {Qt::Key_Right, 1, 0}, {Qt::Key_Up, 0, -1}, {Qt::Key_Down, 0, 1}};

/// Returns the pointer's shape for a place near these edges of a control. The shape tells in which direction
/// a drag from there changes the control. `allEdges` stands for a place further inside, from which a drag
/// moves the whole control.
Qt::CursorShape CursorFor(int edges) {
  using enum TWFwidget::Edge;
  switch (edges) {
    case topEdge:
    case bottomEdge:
      return Qt::SizeVerCursor;
    case leftEdge:
    case rightEdge:
      return Qt::SizeHorCursor;
    case topEdge | leftEdge:
    case bottomEdge | rightEdge:
      return Qt::SizeFDiagCursor;
    case topEdge | rightEdge:
    case bottomEdge | leftEdge:
      return Qt::SizeBDiagCursor;
    case allEdges:
      return Qt::SizeAllCursor;
    default:
      return Qt::ArrowCursor;
  }
}

}  // namespace

bool TWFpanel::ServeToolKey(const QKeyEvent& event) {
  const int key = event.key();
  if (const auto* arrow = std::ranges::find(arrows, key, &Arrow::key); arrow != std::end(arrows)) {
    // An arrow key moves the control that is selected in the layout editor. With Shift it changes the
    // control's size. While no control is selected, or the editor is closed, it does nothing.
    const bool changesSize = event.modifiers().testFlag(Qt::ShiftModifier);
    changesSize ? editor_.SizeSelected(arrow->dx, arrow->dy) : editor_.MoveSelected(arrow->dx, arrow->dy);
    return true;
  }
  // Each of the keys F1 to F4 opens a window, or closes it when it is open. A key that is held down repeats,
  // and must not open and close the window again and again. So a repeat is left to the caller, for whom these
  // keys mean nothing.
  if (event.isAutoRepeat()) return false;
  if (key == Qt::Key_F4) {
    editor_.Open();  // closes the editor when it is open already
    return true;
  }
  const auto* const monitor = std::ranges::find(monitorKeys, key, &MonitorKey::key);
  if (monitor == std::end(monitorKeys)) return false;
  TWFmonitors::Toggle(monitor->kind);
  return true;
}

/// Passes the move on to the window. Over the control that is selected in the layout editor, the pointer's
/// shape also shows how a drag would change the control.
void TWFpanel::mouseMoveEvent(QMouseEvent* event) {
  TWFwnd::mouseMoveEvent(event);
  // In full screen the pointer is usually hidden. It then stays hidden.
  if (cursor().shape() == Qt::BlankCursor) return;
  const TWFwidget* const selected = editor_.Selected();
  const QPoint point = event->position().toPoint();
  const Qt::CursorShape shape = CursorFor(selected ? selected->HitEdges(point.x(), point.y()) : 0);
  if (shape != cursor().shape()) setCursor(shape);
}
