// The keys and the mouse pointer as a service engineer uses them, for the monitors and the layout editor.
#include <QKeyEvent>
#include <QMouseEvent>
#include <algorithm>

#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// The keys that open and close a monitor each.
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
/// a drag from there changes the control.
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
    // With Shift the control changes its size instead of its place.
    const bool sizes = event.modifiers().testFlag(Qt::ShiftModifier);
    sizes ? editor_.SizeSelected(arrow->dx, arrow->dy) : editor_.MoveSelected(arrow->dx, arrow->dy);
    return true;
  }
  // The keys F1 to F4 open and close windows. A key that is held down repeats, and must not do that again and
  // again.
  if (event.isAutoRepeat()) return false;
  if (key == Qt::Key_F4) {
    editor_.Open();
    return true;
  }
  const auto* const monitor = std::ranges::find(monitorKeys, key, &MonitorKey::key);
  if (monitor == std::end(monitorKeys)) return false;
  TWFmonitors::Toggle(monitor->kind);
  return true;
}

void TWFpanel::mouseMoveEvent(QMouseEvent* event) {
  TWFwnd::mouseMoveEvent(event);
  // A hidden pointer stays hidden.
  if (cursor().shape() == Qt::BlankCursor) return;
  const TWFwidget* const selected = editor_.Selected();
  const QPoint point = event->position().toPoint();
  const Qt::CursorShape shape = CursorFor(selected ? selected->HitEdges(point.x(), point.y()) : 0);
  if (shape != cursor().shape()) setCursor(shape);
}
