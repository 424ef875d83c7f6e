/*
 * Plays the operator for tests of the monitor windows: it sends Qt mouse and key events straight
 * to a widget, without a real pointer. Rows and title buttons are found through the window's own
 * layout, so callers name an index instead of pixels. The results are read back from a fresh
 * picture of the window or from the list of open ones.
 */
#pragma once

#include <QApplication>
#include <QImage>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QWidget>

#include "frameworklib/ui/monitors/hud_wnd.h"

// Pointer and keys for the windows over the panel.

inline void SendPointer(QWidget& window, QEvent::Type type, QPoint at, Qt::KeyboardModifiers keys = {}) {
  // Qt reports the buttons still held after the event, so a release carries none, while a move
  // names no button as its cause.
  const bool isHeld = type != QEvent::MouseButtonRelease;
  QMouseEvent event(type, at, window.mapToGlobal(at),
                    type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                    isHeld ? Qt::LeftButton : Qt::NoButton, keys);
  QCoreApplication::sendEvent(&window, &event);
}

inline void Click(QWidget& window, int x, int y, Qt::KeyboardModifiers keys = {}) {
  SendPointer(window, QEvent::MouseButtonPress, {x, y}, keys);
  SendPointer(window, QEvent::MouseButtonRelease, {x, y}, keys);
}

inline void ClickRow(const HUDwnd& hud, int row, int x = 60, Qt::KeyboardModifiers keys = {}) {
  Click(*hud.Window(), x, HUDwnd::RowTop(row) + 7, keys);
}

inline void ClickButton(const HUDwnd& hud, int index) {
  Click(*hud.Window(), hud.TitleButtonZones().at(index).left + 3, 8);
}

inline void SendKey(QWidget& window, int key, const QString& text = {}, Qt::KeyboardModifiers keys = {}) {
  QKeyEvent event(QEvent::KeyPress, key, keys, text);
  QCoreApplication::sendEvent(&window, &event);
}

/// What the window shows once it has looked again.
inline QImage Picture(HUDwnd& hud) {
  hud.Repaint();
  return hud.Window()->grab().toImage();
}

inline bool IsRedAt(HUDwnd& hud, int x, int y) {
  return Picture(hud).pixelColor(x, y) == Qt::red;
}

/// Those on the screen.
inline QWidgetList HudWindows() {
  QWidgetList windows = QApplication::topLevelWidgets();
  // Qt also lists hidden windows and those of the panel, so visibility and title both have to
  // match.
  windows.removeIf([](const QWidget* one) { return !one->isVisible() || one->windowTitle() != "HUD Debug"; });
  return windows;
}
