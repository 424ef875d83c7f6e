#pragma once

#include <QWidget>
#include <cstdint>
#include <memory>
#include <vector>

#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/window/timers.h"

/// Shows the newest lines of the program's log, and follows the log as it grows. The window stands at the
/// right of the panel's pages, lies over them, or is part of a page. Dragging scrolls the lines. A double
/// click jumps to the oldest lines, and the next one back to the newest. The window is a child of the panel's
/// window, and belongs to the GUI thread.
class TWFlogwnd : public QWidget {
 public:
  /// Makes the window with its buttons, and docks it (see Dock). `logWidth` is the window's width in pixels
  /// while it is not part of a page.
  TWFlogwnd(QWidget& panel, int logWidth);
  ~TWFlogwnd() override;

  /// Puts the window at the right of the panel's pages.
  void Dock();
  /// Makes the window part of the page that is shown, at this place in pixels. The page has to call Dock when
  /// it is left.
  void Embed(int x, int y, int width, int height);
  /// Lays the window over the panel. The operator closes it by its button "Close log", by a touch of its top
  /// right corner, or by a swipe to the right.
  void Overlay();
  /// Ends an overlay: the window goes back into the page that holds it, or is docked when no page does. Does
  /// nothing when the window is part of a page now.
  void CloseOverlay();

  /// Shows the buttons that the present operator may use, and hides the others. A window that is part of a
  /// page shows no buttons. To be called after every login and logout.
  void UpdateButtons();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  class LOGbutton;

  /// Moves the window to this place in the panel's window, and goes back to the newest lines. `embedded` is
  /// true when the log window is to be part of a page.
  void Place(const QRect& place, bool embedded);
  /// Returns the x up to which the buttons and the closing corner reach. A window that lies over the panel
  /// can reach beyond the right edge of the screen. So its buttons have to stand within the width of the
  /// panel.
  [[nodiscard]] int RightEdge() const;
  [[nodiscard]] int LinesThatFit() const;
  /// Takes note of new lines in the log, and scrolls on to them unless the operator has scrolled away.
  void FollowLog();
  void OnTimer();
  /// Scrolls until the line with this number is the first in the window, or as far as the log reaches. When
  /// this has moved the lines, the window does not follow the log until the operator scrolls back to the
  /// newest lines.
  void ScrollTo(std::int64_t line);
  /// Draws time, channel and text of each line that is in the window. The name of the channel tells which
  /// part of the program has written the line.
  void DrawLines(QPainter& painter);
  /// Draws a bar at the top when the oldest line is near, and at the bottom when the newest line is near. A
  /// bar is orange, and darker the more lines are left between the window and that end of the log.
  void DrawEnds(QPainter& painter);
  /// Makes the column for the names of the log's channels wide enough, if channels have been added.
  void MeasureChannels();

  const int logWidth_;
  const TWFfont font_;
  std::vector<std::unique_ptr<LOGbutton>> buttons_;
  TWFtimers timers_{[this](int) { OnTimer(); }};

  // The lines have numbers, which begin with 0 at the program's start. The log keeps only the newest lines.
  std::int64_t end_ = 0;     ///< the number that the next new line will get
  std::int64_t oldest_ = 0;  ///< the number of the oldest line that the log still keeps
  std::int64_t top_ = 0;     ///< the number of the first line in the window
  /// True when the operator has scrolled away from the newest lines. The window then does not follow the log.
  bool isScrolled_ = false;
  QRect inPage_;             ///< the window's place in the page that holds it; null without such a page
  bool isEmbedded_ = false;  ///< true while the window is part of a page, and does not lie over the panel
  bool isAtOldest_ = false;  ///< true when the last double click has jumped to the oldest lines

  bool isDragging_ = false;
  QPoint dragStart_;
  std::int64_t topAtDragStart_ = 0;

  /// What TWFlogger::ChannelsChanged returned when `channelWidth_` was last measured. That number grows with
  /// each new channel.
  int channelsMeasured_ = -1;
  int channelWidth_ = 0;  ///< the width of the column with the channels' names, in pixels
};
