#include "frameworklib/ui/window/wnd.h"

#include <QApplication>
#include <QEventLoop>
#include <QKeyEvent>
#include <QPaintEvent>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <ranges>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/drawing/blur.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "platform/number.h"
#include "platform/threads/thread.h"

namespace {

/// A pixel without transparency.
constexpr QRgb opaque = 0xFF000000;

/// The framework's windows in the order of their opening. Other threads look for the topmost.
struct WindowStack {
  std::mutex mutex;
  std::vector<TWFwnd*> windows;
};
WindowStack stack;

}  // namespace

TWFwnd::TWFwnd(QWidget* parent) : QWidget(parent), timers_([this](int id) { OnTimer(id); }) {
  ReleaseAllPresses();
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMouseTracking(true);
  setFocusPolicy(Qt::StrongFocus);
  if (ThePanel)
    ResizeLayers(ThePanel->Design().width, ThePanel->Design().height);  // the panel chooses its own size
  StartRefreshTimer();

  const std::scoped_lock lock(stack.mutex);
  stack.windows.push_back(this);
}

TWFwnd::~TWFwnd() {
  {
    const std::scoped_lock lock(stack.mutex);
    std::erase(stack.windows, this);
  }
  // On a bare frame buffer Qt hands out all waiting input when it hides a window. Left to ~QWidget, that
  // would call a window that is gone.
  setEnabled(false);
  hide();
}

std::vector<TWFwnd*> TWFwnd::OpenWindows() {
  const std::scoped_lock lock(stack.mutex);
  return stack.windows;
}

bool TWFwnd::IsOpen(const TWFwnd* window) {
  const std::vector<TWFwnd*> windows = OpenWindows();
  return std::ranges::find(windows, window) != windows.end();
}

// Drawing.

void TWFwnd::ResizeLayers(int width, int height) {
  if (shown_.size() == QSize(width, height)) return;
  const auto drawing = LockDrawing();
  background_ = std::make_unique<TWFdc>(width, height);
  composition_ = std::make_unique<TWFdc>(width, height);
  const std::scoped_lock lock(shownLock_);
  shown_ = {};
  resize(width, height);
}

std::unique_lock<std::recursive_mutex> TWFwnd::LockDrawing() {
  return std::unique_lock(drawingLock_);
}

void TWFwnd::Present(int x, int y, int width, int height) {
  bool mustPost = false;
  QRect area;
  {
    // A page may have begun to be built while this thread waited for the lock.
    const auto drawing = LockDrawing();
    if (!ready_ || WorksOutOfSight()) return;
    const QImage& drawn = composition_->Picture();
    area =
        QRect(x, y, width == 0 ? drawn.width() : width, height == 0 ? drawn.height() : height) & drawn.rect();
    if (area.isEmpty()) return;

    const std::scoped_lock lock(shownLock_);
    if (shown_.isNull()) {
      shown_ = QImage(drawn.size(), QImage::Format_RGB32);
      shown_.fill(Qt::black);
    }
    for (int row = area.top(); row <= area.bottom(); ++row) {
      const auto* from = reinterpret_cast<const QRgb*>(drawn.constScanLine(row)) + area.left();
      auto* to = reinterpret_cast<QRgb*>(shown_.scanLine(row)) + area.left();
      std::transform(from, from + area.width(), to, [](QRgb pixel) { return pixel | opaque; });
    }
    changed_ |= area;
    mustPost = !UI_IsGuiThread() && !std::exchange(repaintPosted_, true);
  }
  if (UI_IsGuiThread()) {
    update(area);
  } else if (mustPost) {
    // A command's texts appear while the GUI thread waits for it.
    UI_PostThroughWaits([this] {
      if (!IsOpen(this)) return;
      const std::scoped_lock lock(shownLock_);
      repaintPosted_ = false;
      update(changed_);
    });
  }
}

void TWFwnd::RedrawRegion(std::span<const TWFrect> region) {
  if (region.empty()) Present(0, 0, 0, 0);
  for (const auto& [left, top, right, bottom] : region) {
    if (right > left && bottom > top) Present(left, top, right - left, bottom - top);
  }
  if (UI_IsGuiThread()) ShowChanges();
}

void TWFwnd::ShowChanges() {
  QRegion changed;
  {
    const std::scoped_lock lock(shownLock_);
    changed = changed_;
  }
  if (!changed.isEmpty()) repaint(changed);
}

void TWFwnd::paintEvent(QPaintEvent* event) {
  QImage shown;
  {
    const std::scoped_lock lock(shownLock_);
    changed_ -= event->region();
    shown = shown_;
  }
  QPainter painter(this);
  for (const QRect& area : event->region()) {
    if (!shown.rect().contains(area)) painter.fillRect(area, Qt::black);
    painter.drawImage(area.topLeft(), shown, area);
  }
  // The copy is dropped under the lock: who frees or reuses the pixels hangs on Qt's count of copies, which
  // the thread sanitizer does not see.
  const std::scoped_lock lock(shownLock_);
  shown = {};
}

void TWFwnd::RestoreBackground(int x, int y, int width, int height) {
  const auto drawing = LockDrawing();
  const QSize size = background_->Picture().size();
  composition_->CopyRect(*background_, x, y, width == 0 ? size.width() : width,
                         height == 0 ? size.height() : height);
}

void TWFwnd::SetBackground(const TWFimage& image) {
  const auto drawing = LockDrawing();
  const TWFimage ground = image ? image : UI_Skin()->background;
  const QSize size = background_->Picture().size();
  if (!ground || ground->size() == size) return background_->DrawBitmap(0, 0, ground, -1);
  background_->Clear();
  background_->DrawBitmapStretched(0, 0, size.width(), size.height(), ground, 255);
}

bool TWFwnd::PushBackground() {
  constexpr std::size_t mostSaved = 5;
  const auto drawing = LockDrawing();
  if (savedBackgrounds_.size() == mostSaved) return false;
  savedBackgrounds_.push_back(std::exchange(background_->Picture(), composition_->Picture().copy()));
  return true;
}

void TWFwnd::PopBackground() {
  const auto drawing = LockDrawing();
  if (savedBackgrounds_.empty()) return;
  background_->Picture() = std::move(savedBackgrounds_.back());
  savedBackgrounds_.pop_back();
}

void TWFwnd::BlurBackground(const TWFimage& image, int radius, int x, int y, int width, int height) {
  const auto drawing = LockDrawing();
  QImage& picture = background_->Picture();
  if (const QImage screen = Screen(this); !screen.isNull())
    picture = screen.convertToFormat(picture.format());
  if (width == 0) width = picture.width();
  if (height == 0) height = picture.height();
  if (radius != 0) {
    QImage source = picture.copy();
    const int stride = static_cast<int>(picture.bytesPerLine() / 4);
    const auto blur = [&, from = source.bits(), to = picture.bits()](int channel) {
      UI_BlurChannel(from + channel, to + channel, x, y, width, height, radius, stride);
    };
    constexpr int widestOnOneThread = 1024;
    if (picture.width() > widestOnOneThread) {
      const plat::Thread blue("Blur", plat::Priority::normal, [&] { blur(0); });
      const plat::Thread green("Blur", plat::Priority::normal, [&] { blur(1); });
      blur(2);
    } else {
      for (const int channel : {0, 1, 2}) blur(channel);
    }
  }
  background_->DrawBitmap(x, y, image, 255);
  RestoreBackground(0, 0, 0, 0);
}

QImage TWFwnd::Screen(const TWFwnd* without) {
  const std::scoped_lock lock(stack.mutex);
  // Every window covers the panel, so the topmost that has shown something is all that there is to see.
  for (const TWFwnd* window : stack.windows | std::views::reverse) {
    if (window == without) continue;
    const std::scoped_lock shownLock(window->shownLock_);
    // A copy with pixels of its own: the next change of the screen would have to copy shared pixels, and the
    // thread sanitizer does not see who frees those.
    if (!window->shown_.isNull()) return window->shown_.copy();
  }
  return {};
}

// Places.

void TWFwnd::SetGrid(int originX, int originY, int cellWidth, int cellHeight) {
  origin_ = {originX, originY};
  cell_ = {cellWidth, cellHeight};
}

void TWFwnd::SetLastPlaced(int x, int y) {
  lastPlaced_ = {x, y};
}

TWFpoint TWFwnd::ComputePosition(double gridX, double gridY) const {
  const auto place = [](double grid, int cell, int margin, int last, int origin) {
    if (grid == -1) return last;
    if (grid >= pixels) return (plat::clamp_to_integer<int>(grid) & (pixels - 1)) + origin;
    return plat::clamp_to_integer<int>(cell * grid + margin) + origin;
  };
  const TWFpanel::Grid& grid = ThePanel->Design();
  return {
      place(gridX, cell_.width == 0 ? grid.cellWidth : cell_.width, grid.marginX, lastPlaced_.x, origin_.x),
      place(gridY, cell_.height == 0 ? grid.cellHeight : cell_.height, grid.marginY, lastPlaced_.y,
            origin_.y)};
}

TWFsize TWFwnd::ComputeSize(double gridWidth, double gridHeight) const {
  const auto size = [](double grid, int cell) {
    if (grid >= pixels) return plat::clamp_to_integer<int>(grid) & (pixels - 1);
    return grid == 0 ? cell : plat::clamp_to_integer<int>(cell * grid);
  };
  const TWFpanel::Grid& grid = ThePanel->Design();
  return {size(gridWidth, cell_.width == 0 ? grid.cellWidth : cell_.width),
          size(gridHeight, cell_.height == 0 ? grid.cellHeight : cell_.height)};
}

// Pages.

void TWFwnd::PushPage(TWFpage& page) {
  const auto drawing = LockDrawing();
  pages_.push_back(&page);
}

void TWFwnd::SetPages(std::vector<TWFpage*> pages) {
  const auto drawing = LockDrawing();
  pages_ = std::move(pages);
}

void TWFwnd::RefreshShownPages(bool timerTick) {
  // A page may show another one from its refresh.
  const std::vector<TWFpage*> pages = pages_;
  for (TWFpage* page : pages) {
    if (pages_ != pages) break;
    page->Refresh(timerTick);
  }
  RefreshFrame(timerTick);
  AfterRefresh();
}

// Widgets.

void TWFwnd::AddWidget(TWFwidget& widget) {
  const auto drawing = LockDrawing();
  if (!widget.listed.exchange(true)) widgets_.push_back(&widget);
}

void TWFwnd::ClearWidgets() {
  const auto drawing = LockDrawing();
  for (TWFwidget* widget : widgets_) widget->listed = false;
  widgets_.clear();
}

TWFwidget* TWFwnd::FindWidget(int id) {
  const auto drawing = LockDrawing();
  const auto found =
      std::ranges::find_if(widgets_, [id](const TWFwidget* widget) { return widget->id == id; });
  return found == widgets_.end() ? nullptr : *found;
}

TWFwidget& TWFwnd::GetWidget(int id) {
  static TWFwidget blank;
  TWFwidget* const widget = FindWidget(id);
  return widget ? *widget : blank;
}

void TWFwnd::RedrawWidgets() {
  for (TWFwidget* widget : std::vector(widgets_)) {
    if (widget->IsVisible()) widget->Draw();
  }
}

TWFwidget& TWFwnd::MakeWidget(const TWFcontrol& control) {
  TWFwidget& widget = *ownWidgets_.emplace_back(std::make_unique<TWFwidget>());
  widget.Create(*this, control);
  return widget;
}

void TWFwnd::Enlist(TWFwidget& widget, TWFwidgetOptions options) {
  AddWidget(widget);
  widget.Show(options.shown);
  if (widget.id == options.presetId) widget.SetState(1);
}

TWFwidget& TWFwnd::NewWidget(const TWFcontrol& control, TWFwidgetOptions options) {
  TWFwidget& widget = TWFwnd::MakeWidget(control);
  Enlist(widget, options);
  return widget;
}

void TWFwnd::CreateControls(std::span<const TWFcontrol> table, TWFwidgetOptions options) {
  const bool outOfSight = WorksOutOfSight();
  // Other threads meet no control without the one that lies on it.
  const auto drawing = LockDrawing();
  TWFwidget* previous = nullptr;
  bool framed = false;
  for (const TWFcontrol& control : table) {
    if (control.IsGroupFrame()) {
      if (outOfSight) continue;
      DrawGroupFrame(control);
      framed = true;
      continue;
    }

    TWFwidget& widget = MakeWidget(control);
    Enlist(widget, options);
    if ((control.style & UI_LINKED) != 0 && previous) previous->linked = &widget;
    if (outOfSight) widget.SyncState();
    previous = &widget;
  }
  if (framed) RestoreBackground(0, 0, 0, 0);
}

void TWFwnd::DrawGroupFrame(const TWFcontrol& control) {
  const auto drawing = LockDrawing();
  const auto [x, y] = ComputePosition(control.x, control.y);
  SetLastPlaced(x, y);
  const auto [width, height] = ComputeSize(control.width, control.height);
  const auto skin = UI_Skin();

  int lamp = 0;
  if ((control.style & UI_LED_ROUND) != 0) {
    constexpr int small = 1;
    const std::size_t colour = control.style & UI_LED_COLOUR_MASK;
    background_->DrawBitmap(x, y - 16, skin->roundLeds[colour < skin->roundLeds.size() ? colour : 0][small],
                            255);
    lamp = 12;
  }

  const TWFtranslated title = TheApp->Translate(control.caption);
  const bool titled = !title.text.empty();
  TWFsize text;
  if (titled) {
    background_->SelectStyleFont(control.style);
    background_->SetTextColor(0);
    text = background_->GetTextExtent(title.text);
    background_->SetClip(x + 10 - lamp, y - 10 - text.height / 2, text.width + 10 + lamp, text.height,
                         TWFdc::cut);
  }
  const auto& rect = skin->rects[(control.style & UI_ALTERNATE_SKIN) != 0][(control.style & UI_FILLED) != 0];
  background_->DrawFrameImage(x - 13, y - 13, width + 26, height + 24, rect, 255);
  if (!titled) return;
  background_->SetClip(0, 0, 0, 0, TWFdc::set);
  if (title.colour != 0) background_->SetTextColor(title.colour);
  const TWFrect place{x + 10, y - 10 - text.height / 2, x + text.width + 20, y - 10 + text.height / 2};
  background_->DrawText(title.text, place, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
}

// The modal run.

int TWFwnd::RunModal() {
  const QPointer<QWidget> focusBefore = QApplication::focusWidget();
  QEventLoop loop;
  modalLoop_ = &loop;
  // The program may have ended before this window opened: then nobody answers it.
  TWFpanel& panel = TWFpanel::Instance();
  if (!modalResult_ && panel.modalResult_) modalResult_ = unanswered;
  panel.PressFilter().DropIfHeldUp();
  show();
  raise();
  setFocus();
  if (!modalResult_) loop.exec();
  modalLoop_ = nullptr;
  ReleasePress();
  if (focusBefore && parentWidget()) focusBefore->setFocus();
  return std::exchange(modalResult_, std::nullopt).value_or(0);
}

void TWFwnd::EndModal(int result) {
  modalResult_ = result;
  if (modalLoop_) modalLoop_->exit();
}

void TWFwnd::keyPressEvent(QKeyEvent* event) {
  // The key is not for the windows below.
  event->accept();
}
