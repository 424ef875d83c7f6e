#include "frameworklib/ui/monitors/hud_wnd.h"

#include <QBitmap>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QWidget>
#include <algorithm>
#include <optional>
#include <utility>

#include "frameworklib/core/write_filter.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/display.h"
#include "frameworklib/ui/window/timers.h"

namespace {

// All measures are in pixels. A press less than `closeZone` from the left edge of the title bar closes the
// window.
constexpr int titleBarHeight = 16;
constexpr int closeZone = 20;
constexpr int switchHeight = 12;
constexpr double cornerRadius = 7.5;
constexpr TWFcolour titleBarColour = 0x282828;
constexpr double opacity = 240.0 / 255;

constinit std::vector<HUDwnd*> openWindows;

/// Returns the place nearest to `corner` at which the close circle and a piece of the title bar stay on the
/// screen. Otherwise nobody could close the window or drag it back.
QPoint WithinReach(QPoint corner) {
  constexpr QSize reach(100, 20);
  const QRect desktop = QGuiApplication::primaryScreen()->virtualGeometry();
  return {std::clamp(corner.x(), desktop.left(), desktop.right() + 1 - reach.width()),
          std::clamp(corner.y(), desktop.top(), desktop.bottom() + 1 - reach.height())};
}

}  // namespace

/// The window as Qt shows it. It presents the picture that its owner has drawn, and hands presses to the
/// owner.
class HUDwnd::Frame : public QWidget {
 public:
  Frame(HUDwnd& owner, int refreshMs)
      : QWidget(ThePanel ? &TWFpanel::Instance() : nullptr,
                Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint),
        owner_(&owner) {
    setWindowTitle("HUD Debug");
    setAttribute(Qt::WA_ShowWithoutActivating);  // the panel keeps the keyboard
    setAttribute(Qt::WA_OpaquePaintEvent);
    setCursor(Qt::ArrowCursor);
    timers_.Start(0, refreshMs);
  }
  /// Tells the owner that the window is gone, unless the owner has closed it. A panel that is destroyed takes
  /// its windows with it, without a call of Close.
  ~Frame() override {
    if (owner_) owner_->ForgetWindow();
  }

  /// Closes the window. Qt destroys it later, because it may be handling one of its own events just now.
  void Dismiss() {
    owner_ = nullptr;
    timers_.Stop(0);
    hide();
    deleteLater();
  }

  /// Shows this picture from now on. The window gets the picture's size.
  void Show(QImage picture) {
    const bool isNewShape = picture.size() != picture_.size();
    picture_ = std::move(picture);
    if (isNewShape) {
      setFixedSize(picture_.size());
      // The mask gives the window round corners even where the screen can't blend windows. Windows that are
      // only drawn in memory support no mask.
      if (!TWFdisplay::IsInMemory()) setMask(QBitmap::fromImage(picture_.createAlphaMask()));
    }
    update();
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::darkGray);
    painter.drawImage(0, 0, picture_);
  }

  void mousePressEvent(QMouseEvent* event) override {
    if (!owner_ || event->button() != Qt::LeftButton) return;
    const QPoint point = event->position().toPoint();
    anchor_.reset();
    if (!owner_->Press(event->modifiers().testFlag(Qt::ControlModifier), {point.x(), point.y()})) {
      // The press is on a free part of the title bar, by which the window can now be dragged.
      anchor_ = point;
    }
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (anchor_) move(WithinReach(event->globalPosition().toPoint() - *anchor_));
  }
  void mouseReleaseEvent(QMouseEvent*) override { anchor_.reset(); }

  /// After a click this window has the keyboard. Function keys and arrows go on to the panel, because they
  /// are still meant for it. Keys that type a text are dropped.
  void keyPressEvent(QKeyEvent* event) override {
    QWidget* const panel = parentWidget();
    if (!panel || !event->text().isEmpty()) return;
    QCoreApplication::sendEvent(panel->focusWidget() ? panel->focusWidget() : panel, event);
  }

  /// Leaves it to the owner to close the window, because the owner's Close may also have to end something,
  /// such as the graph's thread. The event is ignored, so that Qt does not close the window by itself.
  void closeEvent(QCloseEvent* event) override {
    event->ignore();
    if (owner_) owner_->Close();
  }

 private:
  HUDwnd* owner_;  ///< null once the window is closed
  QImage picture_;
  std::optional<QPoint> anchor_;  ///< the point at which the title bar is held during a drag
  TWFtimers timers_{[this](int) { owner_->Draw(); }};
};

HUDwnd::~HUDwnd() {
  HUDwnd::Close();
}

TWFsize HUDwnd::ScreenSize() {
  const QSize size = QGuiApplication::primaryScreen()->size();
  return {size.width(), size.height()};
}

void HUDwnd::Open(TWFpoint place, TWFsize size, std::string_view title, const Look& look) {
  if (isOpen_) return;
  size_ = size;
  title_ = title;
  titleFormat_ = look.titleFormat;
  if (place.x < 0) place.x += ScreenSize().width - size.width;
  if (place.y < 0) place.y += ScreenSize().height - size.height;
  // The screen of the machine's own computer has no room beside the panel. So the window opens over the
  // panel's top left corner there, whatever `place` says. Only that computer can have a write filter.
  const bool isPanelComputer = WriteFilter_EditionSupported();
  if (isPanelComputer) place = {5, 5};

  // Qt destroys the frame some time after Close, or together with the panel.
  frame_ = std::make_unique<Frame>(*this, look.refreshMs).release();
  isOpen_ = true;
  openWindows.push_back(this);
  // Windows that are only drawn in memory can't be transparent.
  if (!look.isOpaque && !TWFdisplay::IsInMemory()) frame_->setWindowOpacity(opacity);
  frame_->move(WithinReach({place.x, place.y}));
  Draw();
  frame_->show();
}

void HUDwnd::Close() {
  if (!frame_) return;
  // The panel gets the keyboard back from a window that had it after a click.
  const bool hadKeyboard = QGuiApplication::focusWindow() == frame_->windowHandle();
  frame_->Dismiss();
  if (hadKeyboard && frame_->parentWidget()) frame_->parentWidget()->activateWindow();
  ForgetWindow();
}

void HUDwnd::ForgetWindow() {
  frame_ = nullptr;
  isOpen_ = false;
  std::erase(openWindows, this);
}

void HUDwnd::CloseAll() {
  // This works on a copy, because each window that closes leaves the list.
  for (HUDwnd* window : std::vector(openWindows)) window->Close();
}

QWidget* HUDwnd::Window() const {
  return frame_;
}

void HUDwnd::Resize(TWFsize size) {
  size_ = size;
}

bool HUDwnd::Press(bool withControlKey, TWFpoint point) {
  if (point.y >= firstRowTop) {
    OnClick(withControlKey, point);
  } else if (point.x < closeZone) {
    Close();
  } else {
    // `zones_` are the places of the title bar's buttons.
    const auto zone = std::ranges::find_if(
        zones_, [&](const TWFrect& one) { return one.left <= point.x && point.x <= one.right; });
    if (zone == zones_.end()) return false;
    OnTitleButton(static_cast<int>(zone - zones_.begin()));
  }
  Repaint();  // does nothing when the press has closed the window
  return true;
}

void HUDwnd::Repaint() {
  if (!frame_) return;
  Draw();
  frame_->repaint();
}

void HUDwnd::Draw() {
  Update();
  TWFdc dc(size_.width, size_.height);
  // Each part begins with the same font and colour, whatever the part before it has selected.
  const auto selectTitleText = [&] {
    dc.SelectFont(TitleFont());
    dc.SetTextColor(white);
  };
  DrawGround(dc);
  // `zones_` are the places of the title bar's buttons. DrawFrame fills them in again when it draws buttons.
  zones_.clear();
  selectTitleText();
  DrawFrame(dc);
  selectTitleText();
  DrawValues(dc);
  selectTitleText();
  // The title is drawn last, because only now it is known where the buttons begin.
  const int titleEnd = zones_.empty() ? size_.width - closeZone : zones_.front().left;
  dc.DrawText(title_, {closeZone, 1, titleEnd, firstRowTop}, titleFormat_ | DT_END_ELLIPSIS);
  frame_->Show(std::move(dc.Picture()));
}

void HUDwnd::DrawGround(TWFdc& dc) const {
  dc.DrawRoundRect({0, 1, size_.width, size_.height}, cornerRadius, {.fill = grey});
  dc.DrawRoundRect({0, 0, size_.width, titleBarHeight}, cornerRadius, {.fill = titleBarColour});
  // Only the upper corners of the title bar are round, so its lower half is filled once more as a rectangle.
  Fill(dc, {0, titleBarHeight / 2, size_.width, titleBarHeight}, titleBarColour);
  dc.DrawEllipse({5, 2, 16, 13}, {.fill = white, .outline = TWFpen{light}});
}

TWFfont HUDwnd::TitleFont() {
  static const TWFfont font = UI_MakeFont("Arial", rowHeight, true);
  return font;
}

TWFfont HUDwnd::SmallFont() {
  static const TWFfont font = UI_MakeFont("Arial", 10, true);
  return font;
}

void HUDwnd::Fill(TWFdc& dc, const TWFrect& rect, TWFcolour colour) {
  dc.FillRectAlpha(rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, colour & 0xFF,
                   colour >> 8 & 0xFF, colour >> 16 & 0xFF, 255);
}

void HUDwnd::DrawCell(TWFdc& dc, std::string_view text, int left, int right, int row, unsigned format) {
  static const TWFfont smallerFonts[] = {UI_MakeFont("Arial", 12, true), SmallFont()};
  const TWFfont before = dc.Font();
  // Smaller fonts are tried before a text is cut off, because a number that has lost its end would pass for
  // another number. Only a text that is still too wide in the smallest font is cut off. When the caller has
  // selected that font already, no other font is tried.
  for (const TWFfont& font : smallerFonts) {
    if (before == SmallFont() || dc.GetTextExtent(text).width <= right - left) break;
    dc.SelectFont(font);
  }
  dc.DrawText(text, {left, RowTop(row), right, RowTop(row + 1)},
              format | DT_SINGLELINE | DT_VCENTER | DT_END_ELLIPSIS);
  dc.SelectFont(before);
}

int HUDwnd::SwitchWidth(TWFdc& dc, std::string_view label) {
  dc.SelectFont(SmallFont());
  return dc.GetTextExtent(label).width + 8;
}

void HUDwnd::DrawSwitch(TWFdc& dc, const TitleButton& button, TWFpoint corner) {
  const TWFrect box{corner.x, corner.y, corner.x + SwitchWidth(dc, button.label), corner.y + switchHeight};
  button.isLit ? Fill(dc, box, light) : dc.DrawOutline(box, {white});
  dc.SetTextColor(button.isLit ? black : white);
  dc.DrawText(button.label, box, DT_CENTER | DT_SINGLELINE | DT_VCENTER);
  dc.SetTextColor(white);
}

void HUDwnd::DrawTitleButtons(TWFdc& dc, std::span<const TitleButton> buttons) {
  zones_.resize(buttons.size());
  // The last button ends 10 pixels before the window's right edge, and the others stand to the left of it, 2
  // pixels apart.
  int right = size_.width - 10;
  for (std::size_t i = buttons.size(); i-- > 0;) {
    const int left = right - SwitchWidth(dc, buttons[i].label);
    DrawSwitch(dc, buttons[i], {left, 2});
    // A press counts for the button over the whole height of the title bar.
    zones_[i] = {left - 1, 0, right + 1, firstRowTop};
    right = left - 2;
  }
}

void HUDwnd::DrawColumnLines(TWFdc& dc, int columnWidth) const {
  for (int x = columnWidth; x + columnWidth <= size_.width; x += columnWidth) {
    dc.DrawLine({x, firstRowTop + 2}, {x, size_.height - 6}, {light});
  }
}
