#pragma once

#include <QWidget>
#include <cstdint>
#include <memory>
#include <vector>

#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/window/timers.h"

/// The newest lines of the program's log, live: beside the panel, laid over it, or inside a page. Dragging
/// scrolls; a double click jumps to the oldest lines and back to the newest. Lives in the panel's window and
/// belongs to the GUI thread.
class TWFlogwnd : public QWidget {
 public:
  /// `logWidth`: of the area to the right of the design.
  TWFlogwnd(QWidget& panel, int logWidth);
  ~TWFlogwnd() override;

  void Dock();                                      ///< to the right of the design
  void Embed(int x, int y, int width, int height);  ///< in a page, which docks it when it is left
  /// Over the panel, until its button, its top right corner or a swipe to the right closes it.
  void Overlay();
  /// Back to the page that holds it, or docked.
  void CloseOverlay();

  /// Shows the tools to those who may use them. To be called after every login and logout.
  void UpdateButtons();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  class LOGbutton;

  void Place(const QRect& place, bool embedded);
  /// Where buttons and the closing corner end: no window is narrower than the design.
  [[nodiscard]] int RightEdge() const;
  [[nodiscard]] int LinesThatFit() const;
  void FollowLog();
  void OnTimer();
  void ScrollTo(std::int64_t line);
  void DrawLines(QPainter& painter);
  void DrawEnds(QPainter& painter);
  void MeasureChannels();

  const int logWidth_;
  const TWFfont font_;
  std::vector<std::unique_ptr<LOGbutton>> buttons_;
  TWFtimers timers_{[this](int) { OnTimer(); }};

  // Lines are numbered from the program's start on; the log keeps the newest of them.
  std::int64_t end_ = 0;     ///< number after the newest line
  std::int64_t oldest_ = 0;  ///< number of the oldest line that is kept
  std::int64_t top_ = 0;     ///< number of the first line shown
  bool isScrolled_ = false;  ///< stays where the operator scrolled to
  QRect inPage_;             ///< where a page holds it; null without one
  bool isEmbedded_ = false;  ///< the log is in that page, not laid over the panel
  bool isAtOldest_ = false;  ///< where the last double click jumped to

  bool isDragging_ = false;
  QPoint dragStart_;
  std::int64_t topAtDragStart_ = 0;

  int channelsMeasured_ = -1;
  int channelWidth_ = 0;
};
