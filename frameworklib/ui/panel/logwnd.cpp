#include "frameworklib/ui/panel/logwnd.h"

#include <QFont>
#include <QFontMetrics>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/panel_api.h"

namespace {

// All sizes are in pixels.
constexpr int lineHeight = 12;
constexpr int timeWidth = 70;
constexpr int leastChannelWidth = 40;

constexpr int buttonWidth = 150, buttonHeight = 35;
constexpr int buttonStep = 40;
constexpr int buttonMargin = 5;
/// Stands for the row of the button "Close log". This button stands at the bottom, and everybody may use it.
constexpr int noRow = -1;

// While the log lies over the panel, the operator closes it by a touch in the top right corner, or by a swipe
// to the right. These are the size of that corner and the length of the swipe.
constexpr int closingCorner = 64;
constexpr int closingSwipe = 200;

constexpr int refreshMs = 100;
/// When the log has fewer lines than this above the window, a bar at the top shows that the oldest line is
/// near. A bar at the bottom does the same for the newest line.
constexpr int endsNear = 20;

/// Returns true when the operator's access level allows the buttons for service engineers, which open the
/// monitors and insert a marker.
bool MayUseTools() {
  return TheApp && TheApp->login.get().userLevel >= levelTWAdministrator;
}

/// Writes a line of dashes into the log, so that a service engineer finds this moment again.
void InsertMarker() {
  constexpr std::size_t dashes = 163;  // more than a line of the log can hold, so the whole line is filled
  TWFlogger::Printf(0, "%s", std::string(dashes, '-').c_str());
}

}  // namespace

/// A button of the log window, which is drawn like the rest of the window and acts at the press.
class TWFlogwnd::LOGbutton : public QWidget {
 public:
  using Action = void (*)(TWFlogwnd& log);

  /// `row` is the button's place in the column of the tools, counted from the top. With `noRow` the button
  /// stands at the bottom, and everybody may use it.
  LOGbutton(TWFlogwnd& log, int row, const char* caption, Action action)
      : QWidget(&log), row(row), log_(log), caption_(caption), action_(action) {
    setAttribute(Qt::WA_OpaquePaintEvent);
    resize(buttonWidth, buttonHeight);
  }

  [[nodiscard]] bool MayBeUsed() const { return row == noRow || MayUseTools(); }

  const int row;

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), QColor(0x80, 0x80, 0x80));
    painter.setFont(*log_.font_);
    painter.drawText(rect(), Qt::AlignCenter, caption_);
  }
  void mousePressEvent(QMouseEvent*) override {
    // The operator who was logged in when the button appeared may have logged out since.
    if (!MayBeUsed()) return log_.UpdateButtons();
    action_(log_);
  }

 private:
  TWFlogwnd& log_;
  const char* caption_;
  Action action_;
};

TWFlogwnd::TWFlogwnd(QWidget& panel, int logWidth)
    : QWidget(&panel), logWidth_(logWidth), font_(UI_MakeFont("Arial", lineHeight, /*bold=*/true)) {
  const auto add = [&](int row, const char* caption, LOGbutton::Action action) {
    buttons_.push_back(std::make_unique<LOGbutton>(*this, row, caption, action));
  };
  // The buttons for service engineers stand in rows, counted from the top. "Close log" stands at the bottom.
  add(noRow, "Close log", [](TWFlogwnd& log) { log.CloseOverlay(); });
  add(0, "TWFauto Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::automation); });
  add(1, "TWFphase Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::phases); });
  // IOB204 is the type of the gateways, which connect the machine's CAN lines to the network.
  add(2, "IOB204 Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::gateways); });
  // Row 3 stays empty, which sets the marker apart from the monitors.
  add(4, "Insert marker", [](TWFlogwnd&) { InsertMarker(); });
  setAttribute(Qt::WA_OpaquePaintEvent);  // paintEvent fills the whole window
  timers_.Start(0, refreshMs);            // timer 0 is the only one of this window
  Dock();
  show();
}

TWFlogwnd::~TWFlogwnd() = default;

void TWFlogwnd::Dock() {
  inPage_ = {};
  // The log begins where the panel's pages end. When the panel's window is no wider than the pages, the log
  // is out of sight there.
  Place({UI_GetScreenWidth(), 0, logWidth_, UI_GetScreenHeight()}, false);
}

void TWFlogwnd::Overlay() {
  Place({0, 0, logWidth_, UI_GetScreenHeight()}, false);
  raise();
}

void TWFlogwnd::Embed(int x, int y, int width, int height) {
  inPage_ = {x, y, width, height};
  Place(inPage_, true);
}

void TWFlogwnd::CloseOverlay() {
  if (isEmbedded_) return;
  inPage_.isNull() ? Dock() : Place(inPage_, true);
}

void TWFlogwnd::Place(const QRect& place, bool embedded) {
  isEmbedded_ = embedded;
  isScrolled_ = false;
  isDragging_ = false;
  // A box or a keyboard may be open over the page, and must stay on top of the log. Only Overlay then raises
  // the log above all.
  lower();
  setGeometry(place);
  UpdateButtons();
  FollowLog();
  update();
}

void TWFlogwnd::UpdateButtons() {
  for (const auto& button : buttons_) {
    const int top = button->row == noRow ? height() - buttonStep : buttonMargin + buttonStep * button->row;
    button->move(RightEdge() - buttonWidth - buttonMargin, top);
    button->setVisible(!isEmbedded_ && button->MayBeUsed());
  }
}

int TWFlogwnd::RightEdge() const {
  return std::min(width(), UI_GetScreenWidth());
}

int TWFlogwnd::LinesThatFit() const {
  return height() / lineHeight;
}

void TWFlogwnd::FollowLog() {
  // The lines are numbered from the program's start. `end_` is the number that the next new line will get.
  // `oldest_` is the oldest line that the log still keeps, and `top_` the first line in the window.
  end_ = TWFlogger::Instance().LineCount();
  oldest_ = std::max<std::int64_t>(end_ - TWFlogger::ringSize, 0);
  // Blank lines at the bottom of the window are filled first. Only then does the window scroll.
  if (!isScrolled_ && top_ + LinesThatFit() < end_) top_ = end_ - LinesThatFit();
  // The log drops its oldest lines. A window that shows dropped lines has to move on to those that are left.
  top_ = std::clamp(top_, oldest_, end_);
}

void TWFlogwnd::OnTimer() {
  const std::int64_t endBefore = end_, topBefore = top_;
  FollowLog();
  // The window is painted again when it shows other lines than before. It is also painted when new lines have
  // come and the end of the log was in the window, or so near that the bar at the bottom showed.
  if (top_ != topBefore || (end_ != endBefore && top_ + LinesThatFit() + endsNear > endBefore)) update();
}

void TWFlogwnd::ScrollTo(std::int64_t line) {
  constexpr int leastShown = 10;  // lines that stay in the window when it is scrolled beyond the newest line
  line = std::max(std::min(line, end_ - leastShown), oldest_);
  if (line == top_) return;
  top_ = line;
  isScrolled_ = true;
  update();
}

void TWFlogwnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  // As part of a page the log is black on a light ground. Elsewhere it is grey on black.
  painter.fillRect(rect(), isEmbedded_ ? QColor(0xF0, 0xF0, 0xF0) : Qt::black);
  painter.setPen(isEmbedded_ ? Qt::black : QColor(0xC0, 0xC0, 0xC0));
  painter.setFont(*font_);
  DrawLines(painter);
  DrawEnds(painter);  // bars that tell how near the oldest and the newest line are
}

void TWFlogwnd::DrawLines(QPainter& painter) {
  MeasureChannels();
  const TWFlogger& logger = TWFlogger::Instance();
  const auto draw = [&](int x, int y, int width, const std::string& text) {
    painter.drawText(QRect(x, y, width, lineHeight), Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
                     QString::fromStdString(text));
  };
  const std::int64_t shownEnd = std::min(end_, top_ + LinesThatFit());
  const int textLeft = timeWidth + channelWidth_;
  int y = 0;
  for (std::int64_t number = top_; number < shownEnd; ++number, y += lineHeight) {
    TWFlogLine line;
    // The log may have dropped the line since FollowLog has looked.
    if (!logger.ReadLine(static_cast<std::uint32_t>(number), line)) continue;
    draw(0, y, timeWidth, TIME_Format(timeOfDay | timeMillis, line.time, line.millis));
    draw(timeWidth, y, channelWidth_, logger.ChannelName(line.channel));
    draw(textLeft, y, width() - textLeft, line.text);
  }
}

void TWFlogwnd::DrawEnds(QPainter& painter) {
  constexpr int thickness = 2;
  const auto draw = [&](int y, std::int64_t distance) {
    if (distance >= endsNear) return;
    // The window can reach beyond the newest line. The distance is negative then, and counts as 0.
    const int near = endsNear - static_cast<int>(std::max<std::int64_t>(distance, 0));
    painter.fillRect(0, y, width(), thickness, QColor(255 * near / endsNear, 128 * near / endsNear, 0));
  };
  draw(0, top_ - oldest_);
  draw(height() - thickness, end_ - top_ - LinesThatFit());
}

void TWFlogwnd::MeasureChannels() {
  const TWFlogger& logger = TWFlogger::Instance();
  // ChannelsChanged returns a number that grows with each new channel.
  const int changed = logger.ChannelsChanged();
  if (changed == channelsMeasured_) return;
  channelsMeasured_ = changed;
  const QFontMetrics metrics(*font_);
  channelWidth_ = leastChannelWidth;
  for (int channel = 0; channel < TWFlogger::channelCount; ++channel) {
    const QString name = QString::fromStdString(logger.ChannelName(channel) + " ");
    channelWidth_ = std::max(channelWidth_, metrics.horizontalAdvance(name));
  }
}

void TWFlogwnd::mousePressEvent(QMouseEvent* event) {
  isDragging_ = true;
  dragStart_ = event->pos();
  topAtDragStart_ = top_;
}

void TWFlogwnd::mouseMoveEvent(QMouseEvent* event) {
  if (!isDragging_) return;
  const QPoint moved = event->pos() - dragStart_;
  if (moved.x() > closingSwipe && !isEmbedded_) return CloseOverlay();
  ScrollTo(topAtDragStart_ - moved.y() / lineHeight);
}

void TWFlogwnd::mouseReleaseEvent(QMouseEvent* event) {
  // A log that lies over the panel closes when the operator lets go in its top right corner. A docked log
  // only goes back to its newest lines then. A log that is part of a page (`isEmbedded_`) has no such corner.
  // If a swipe has closed the log already, `isDragging_` is false by now.
  const bool isInClosingCorner = isDragging_ && !isEmbedded_ &&
                                 event->pos().x() > RightEdge() - closingCorner &&
                                 event->pos().y() < closingCorner;
  if (isInClosingCorner) return CloseOverlay();  // this also ends the drag
  isDragging_ = false;
  // Whoever has scrolled back to the newest lines wants to follow the log again.
  if (top_ + LinesThatFit() >= end_) isScrolled_ = false;
}

void TWFlogwnd::mouseDoubleClickEvent(QMouseEvent*) {
  // A double click goes to the oldest lines, and the next one back to the newest. The window follows the log
  // again unless it shows the oldest lines.
  constexpr int blankLines = 5;  // below the newest line, so that the next lines appear without scrolling
  isAtOldest_ = !isAtOldest_;
  isScrolled_ = isAtOldest_;
  // A window that is scrolled even further beyond the newest line stays where it is.
  top_ = isAtOldest_ ? oldest_ : std::max(top_, end_ - LinesThatFit() + blankLines);
  update();
}
