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

constexpr int lineHeight = 12;
constexpr int timeWidth = 70;
constexpr int leastChannelWidth = 40;
constexpr int refreshMs = 100;

constexpr int buttonWidth = 150, buttonHeight = 35;
constexpr int buttonStep = 40;
constexpr int buttonMargin = 5;
constexpr int noRow = -1;

constexpr int closingCorner = 64;
constexpr int closingSwipe = 200;
/// Lines from the end of the log at which a bar begins to show that it is near.
constexpr int endsNear = 20;

bool MayUseTools() {
  return TheApp && TheApp->login.get().userLevel >= levelTWAdministrator;
}

void InsertMarker() {
  TWFlogger::Printf(0, "%s", std::string(163, '-').c_str());
}

}  // namespace

class TWFlogwnd::LOGbutton : public QWidget {
 public:
  using Action = void (*)(TWFlogwnd& log);

  /// `row`: of a tool; noRow: at the bottom, for everybody.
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
    // Who was logged in when the button appeared may have gone.
    if (!MayBeUsed()) return log_.UpdateButtons();
    action_(log_);
  }

 private:
  TWFlogwnd& log_;
  const char* caption_;
  Action action_;
};

TWFlogwnd::TWFlogwnd(QWidget& panel, int logWidth)
    : QWidget(&panel), logWidth_(logWidth), font_(UI_MakeFont("Arial", lineHeight, true)) {
  const auto add = [&](int row, const char* caption, LOGbutton::Action action) {
    buttons_.push_back(std::make_unique<LOGbutton>(*this, row, caption, action));
  };
  add(noRow, "Close log", [](TWFlogwnd& log) { log.CloseOverlay(); });
  add(0, "TWFauto Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::automation); });
  add(1, "TWFphase Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::phases); });
  add(2, "IOB204 Monitor", [](TWFlogwnd&) { TWFmonitors::Toggle(TWFmonitors::Kind::gateways); });
  add(4, "Insert marker", [](TWFlogwnd&) { InsertMarker(); });
  setAttribute(Qt::WA_OpaquePaintEvent);
  timers_.Start(0, refreshMs);
  Dock();
  show();
}

TWFlogwnd::~TWFlogwnd() = default;

void TWFlogwnd::Dock() {
  inPage_ = {};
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
  lower();  // below a box or a keyboard that is open over the page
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

/// Takes note of new lines, and moves on to them unless the operator has scrolled away.
void TWFlogwnd::FollowLog() {
  end_ = TWFlogger::Instance().LineCount();
  oldest_ = std::max<std::int64_t>(end_ - TWFlogger::ringSize, 0);
  if (!isScrolled_ && top_ + LinesThatFit() < end_) top_ = end_ - LinesThatFit();
  top_ = std::clamp(top_, oldest_, end_);
}

void TWFlogwnd::OnTimer() {
  const std::int64_t endBefore = end_, topBefore = top_;
  FollowLog();
  if (top_ != topBefore || (end_ != endBefore && top_ + LinesThatFit() + endsNear > endBefore)) update();
}

void TWFlogwnd::ScrollTo(std::int64_t line) {
  constexpr int leastShown = 10;
  line = std::max(std::min(line, end_ - leastShown), oldest_);
  if (line == top_) return;
  top_ = line;
  isScrolled_ = true;
  update();
}

void TWFlogwnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), isEmbedded_ ? QColor(0xF0, 0xF0, 0xF0) : Qt::black);
  painter.setPen(isEmbedded_ ? Qt::black : QColor(0xC0, 0xC0, 0xC0));
  painter.setFont(*font_);
  DrawLines(painter);
  DrawEnds(painter);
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
    if (!logger.ReadLine(static_cast<std::uint32_t>(number), line)) continue;
    draw(0, y, timeWidth, TIME_Format(timeOfDay | timeMillis, line.time, line.millis));
    draw(timeWidth, y, channelWidth_, logger.ChannelName(line.channel));
    draw(textLeft, y, width() - textLeft, line.text);
  }
}

/// Orange bars where the log ends, fading out with the distance.
void TWFlogwnd::DrawEnds(QPainter& painter) {
  constexpr int thickness = 2;
  const auto draw = [&](int y, std::int64_t distance) {
    if (distance >= endsNear) return;
    const int near = endsNear - static_cast<int>(std::max<std::int64_t>(distance, 0));
    painter.fillRect(0, y, width(), thickness, QColor(255 * near / endsNear, 128 * near / endsNear, 0));
  };
  draw(0, top_ - oldest_);
  draw(height() - thickness, end_ - top_ - LinesThatFit());
}

void TWFlogwnd::MeasureChannels() {
  const TWFlogger& logger = TWFlogger::Instance();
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
  if (isDragging_ && !isEmbedded_ && event->pos().x() > RightEdge() - closingCorner &&
      event->pos().y() < closingCorner) {
    return CloseOverlay();
  }
  isDragging_ = false;
  if (top_ + LinesThatFit() >= end_) isScrolled_ = false;
}

void TWFlogwnd::mouseDoubleClickEvent(QMouseEvent*) {
  constexpr int blankLines = 5;
  isAtOldest_ = !isAtOldest_;
  isScrolled_ = isAtOldest_;
  top_ = isAtOldest_ ? oldest_ : std::max(top_, end_ - LinesThatFit() + blankLines);
  update();
}
