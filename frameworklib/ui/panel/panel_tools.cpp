// Keys and pointer of the service engineer: the monitors and the layout editor.
#include <QKeyEvent>
#include <QMouseEvent>
#include <algorithm>

#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

constexpr struct MonitorKey {
  int key;
  TWFmonitors::Kind kind;
} monitorKeys[] = {
    {Qt::Key_F1, TWFmonitors::Kind::automation},
    {Qt::Key_F2, TWFmonitors::Kind::phases},
    {Qt::Key_F3, TWFmonitors::Kind::gateways},
};

constexpr struct Arrow {
  int key, dx, dy;
} arrows[] = {{Qt::Key_Left, -1, 0}, {Qt::Key_Right, 1, 0}, {Qt::Key_Up, 0, -1}, {Qt::Key_Down, 0, 1}};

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
    const bool sizes = event.modifiers().testFlag(Qt::ShiftModifier);
    sizes ? editor_.SizeSelected(arrow->dx, arrow->dy) : editor_.MoveSelected(arrow->dx, arrow->dy);
    return true;
  }
  if (event.isAutoRepeat()) return false;  // a window would flicker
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
  if (cursor().shape() == Qt::BlankCursor) return;
  const TWFwidget* const selected = editor_.Selected();
  const QPoint point = event->position().toPoint();
  const Qt::CursorShape shape = CursorFor(selected ? selected->HitEdges(point.x(), point.y()) : 0);
  if (shape != cursor().shape()) setCursor(shape);
}
