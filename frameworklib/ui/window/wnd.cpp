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

/// The bits that make a pixel opaque.
constexpr QRgb opaque = 0xFF000000;

/// The framework's windows in the order of their opening. The lock is needed because other threads look for
/// the topmost window.
struct WindowStack {
  std::mutex mutex;
  std::vector<TWFwnd*> windows;
};
WindowStack stack;

}  // namespace

TWFwnd::TWFwnd(QWidget* parent) : QWidget(parent), timers_([this](int id) { OnTimer(id); }) {
  // The new window will lie over all others, so their presses end.
  ReleaseAllPresses();
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMouseTracking(true);  // also reports moves without a button, which tell of a lost release
  setFocusPolicy(Qt::StrongFocus);
  // The panel itself is made while ThePanel is still null, and chooses its own size.
  if (ThePanel) ResizeLayers(ThePanel->Design().width, ThePanel->Design().height);
  StartRefreshTimer();

  const std::scoped_lock lock(stack.mutex);
  stack.windows.push_back(this);
}

TWFwnd::~TWFwnd() {
  {
    const std::scoped_lock lock(stack.mutex);
    std::erase(stack.windows, this);
  }
  // On a bare frame buffer Qt hands out all waiting input when it hides a window. If ~QWidget did the hiding,
  // that input would reach a window that is half destroyed. A disabled window ignores the input.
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
  // A window gets its size before it is complete. Until then no other thread changes `shown_`, so the size is
  // read without the lock.
  if (shown_.size() == QSize(width, height)) return;
  const auto drawing = LockDrawing();
  background_ = std::make_unique<TWFdc>(width, height);
  composition_ = std::make_unique<TWFdc>(width, height);
  const std::scoped_lock lock(shownLock_);
  shown_ = {};  // the next Present makes this picture anew, in the new size
  resize(width, height);
}

std::unique_lock<std::recursive_mutex> TWFwnd::LockDrawing() {
  return std::unique_lock(drawingLock_);
}

/// Copies the rectangle of the composition layer into the presented picture, and has the GUI thread repaint
/// it. So the screen can be repainted at any time, even while a thread is drawing into the layers. A width or
/// height of 0 stands for that of the whole window.
void TWFwnd::Present(int x, int y, int width, int height) {
  bool mustPost = false;
  QRect area;
  {
    // Nothing is shown while a page is being built (`ready_` is false), or while the panel works on a page
    // that is not on the screen (WorksOutOfSight). Both are tested under the lock, because the GUI thread may
    // have begun with that while this thread was waiting for the lock.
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
    // The layers can have transparent pixels, but the presented picture has to be opaque.
    for (int row = area.top(); row <= area.bottom(); ++row) {
      const auto* from = reinterpret_cast<const QRgb*>(drawn.constScanLine(row)) + area.left();
      auto* to = reinterpret_cast<QRgb*>(shown_.scanLine(row)) + area.left();
      std::transform(from, from + area.width(), to, [](QRgb pixel) { return pixel | opaque; });
    }
    changed_ |= area;
    // A repaint that is still waiting in the queue will show this change too.
    mustPost = !UI_IsGuiThread() && !std::exchange(repaintPosted_, true);
  }
  if (UI_IsGuiThread()) {
    update(area);
  } else if (mustPost) {
    // The GUI thread also serves this post while it waits for a command, so the operator sees that command's
    // texts.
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
  // `repaint` calls paintEvent, which takes the lock itself, and takes the painted parts out of `changed_`.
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
    // The window can be larger than the presented picture.
    if (!shown.rect().contains(area)) painter.fillRect(area, Qt::black);
    painter.drawImage(area.topLeft(), shown, area);
  }
  // This copy of the picture is dropped under the lock for the sake of the thread sanitizer. Qt counts the
  // copies to know who may free or reuse the pixels, and the sanitizer does not see that count.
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
  constexpr int replacing = -1;  // an alpha with which transparent pixels also replace what was there
  // A picture that has the window's size already is copied as it is. When there is no picture at all,
  // DrawBitmap draws nothing.
  if (!ground || ground->size() == size) return background_->DrawBitmap(0, 0, ground, replacing);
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
  // The window opens over what the screen shows. Before anything was shown, the background stays as it is.
  if (const QImage screen = Screen(this); !screen.isNull())
    picture = screen.convertToFormat(picture.format());
  if (width == 0) width = picture.width();
  if (height == 0) height = picture.height();
  if (radius != 0) {
    QImage source = picture.copy();
    const int stride = static_cast<int>(picture.bytesPerLine() / 4);  // in pixels of 4 bytes
    const auto blur = [&, from = source.bits(), to = picture.bits()](int channel) {
      UI_BlurChannel(from + channel, to + channel, x, y, width, height, radius, stride);
    };
    // Two further threads help with a wide picture. Each thread blurs one of the three colours. The threads
    // are joined at the end of their block.
    constexpr int widestOnOneThread = 1024;  // pixels
    if (picture.width() > widestOnOneThread) {
      const plat::Thread blue("Blur", plat::Priority::normal, [&] { blur(0); });
      const plat::Thread green("Blur", plat::Priority::normal, [&] { blur(1); });
      blur(2);
    } else {
      for (const int channel : {0, 1, 2}) blur(channel);
    }
  }
  background_->DrawBitmap(x, y, image, 255);
  // The screen shows the composition layer, so that layer gets a copy of the new background.
  RestoreBackground(0, 0, 0, 0);
}

QImage TWFwnd::Screen(const TWFwnd* without) {
  const std::scoped_lock lock(stack.mutex);
  // Every window covers the panel, so the topmost one that has shown something is all that can be seen.
  for (const TWFwnd* window : stack.windows | std::views::reverse) {
    if (window == without) continue;
    const std::scoped_lock shownLock(window->shownLock_);
    // The copy gets pixels of its own. If it shared them, the next change of the screen would have to copy
    // them, and the thread sanitizer does not see who frees shared pixels.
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
  // Turns a place on one axis from grid units into pixels.
  const auto place = [](double grid, int cell, int margin, int last, int origin) {
    if (grid == -1) return last;  // where the last control ended
    // A number of `pixels` + n stands for n pixels. `pixels` is a power of two, so the mask leaves n. A
    // smaller number counts cells of the grid.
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
  // Turns a width or height from grid units into pixels.
  const auto size = [](double grid, int cell) {
    // A number of `pixels` + n stands for n pixels. `pixels` is a power of two, so the mask leaves n.
    if (grid >= pixels) return plat::clamp_to_integer<int>(grid) & (pixels - 1);
    // A smaller number counts cells of the grid, and 0 stands for one cell.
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
  // A page may show another page while it is refreshed. The pages of this copy are then no longer shown, so
  // the rest of them is left out.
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
  // Only the GUI thread, which runs this function, changes the list. So the list is read without the lock.
  // The loop walks a copy, which stays as it is even when the list changes.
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
  // TWFwnd's own function makes a new widget. That of the panel would return one that exists already.
  TWFwidget& widget = TWFwnd::MakeWidget(control);
  Enlist(widget, options);
  return widget;
}

void TWFwnd::CreateControls(std::span<const TWFcontrol> table, TWFwidgetOptions options) {
  const bool outOfSight = WorksOutOfSight();
  // The lock is held until all controls are made, so that other threads meet no control without the one that
  // lies on it.
  const auto drawing = LockDrawing();
  TWFwidget* previous = nullptr;
  bool hasFrames = false;
  for (const TWFcontrol& control : table) {
    if (control.IsGroupFrame()) {
      if (outOfSight) continue;
      DrawGroupFrame(control);
      hasFrames = true;
      continue;
    }

    TWFwidget& widget = MakeWidget(control);
    Enlist(widget, options);
    // A linked control lies on the control before it in the table.
    if ((control.style & UI_LINKED) != 0 && previous) previous->linked = &widget;
    // On the screen a widget takes its state from its parameter when it is drawn. A page out of sight is not
    // drawn, but browsers read the states of its widgets all the same.
    if (outOfSight) widget.SyncState();
    previous = &widget;
  }
  // The frames were drawn into the background layer alone, and this copies them into the composition layer.
  if (hasFrames) RestoreBackground(0, 0, 0, 0);
}

/// Draws the frame of a group with its title and lamp into the background. The control's place and size are
/// those of the area inside. The frame lies 13 pixels outside that area, and 11 pixels at its lower edge. The
/// title begins 15 pixels from the area's left edge, and its middle lies 10 pixels above the area. The lamp
/// stands before the title.
void TWFwnd::DrawGroupFrame(const TWFcontrol& control) {
  const auto drawing = LockDrawing();
  const auto [x, y] = ComputePosition(control.x, control.y);
  // The next control begins in the upper left corner of the area if its declared place is -1.
  SetLastPlaced(x, y);
  const auto [width, height] = ComputeSize(control.width, control.height);
  const auto skin = UI_Skin();

  int lampRoom = 0;  // how much further left the gap in the frame begins when there is a lamp, in pixels
  if ((control.style & UI_LED_ROUND) != 0) {
    constexpr int small = 1;  // the smaller of the two pictures of each lamp, 13 pixels high
    const std::size_t colour = control.style & UI_LED_COLOUR_MASK;
    background_->DrawBitmap(x, y - 16, skin->roundLeds[colour < skin->roundLeds.size() ? colour : 0][small],
                            255);
    lampRoom = 12;
  }

  const TWFtranslated title = TheApp->Translate(control.caption);
  const bool titled = !title.text.empty();
  TWFsize text;
  if (titled) {
    // The frame, which is drawn next, must not run through the lamp and the title. Each group with a
    // lamp also has a title.
    background_->SelectStyleFont(control.style);
    background_->SetTextColor(0);  // black
    text = background_->GetTextExtent(title.text);
    background_->SetClip(x + 10 - lampRoom, y - 10 - text.height / 2, text.width + 10 + lampRoom, text.height,
                         TWFdc::cut);
  }
  const auto& rect = skin->rects[(control.style & UI_ALTERNATE_SKIN) != 0][(control.style & UI_FILLED) != 0];
  background_->DrawFrameImage(x - 13, y - 13, width + 26, height + 24, rect, 255);
  if (!titled) return;
  background_->SetClip(0, 0, 0, 0, TWFdc::set);  // the title may be drawn now
  if (title.colour != 0) background_->SetTextColor(title.colour);
  const TWFrect place{x + 10, y - 10 - text.height / 2, x + text.width + 20, y - 10 + text.height / 2};
  background_->DrawText(title.text, place, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
}

// The modal run.

int TWFwnd::RunModal() {
  const QPointer<QWidget> focusBefore = QApplication::focusWidget();
  QEventLoop loop;
  modalLoop_ = &loop;
  // The panel already has a result when the end of the program has been asked for. Nobody would answer this
  // window then.
  TWFpanel& panel = TWFpanel::Instance();
  if (!modalResult_ && panel.modalResult_) modalResult_ = unanswered;
  // Presses that were made during a long command are dropped now: the operator had not seen this window yet.
  panel.PressFilter().DropIfHeldUp();
  show();
  raise();
  setFocus();
  // A window that has its result already would never leave the loop.
  if (!modalResult_) loop.exec();
  modalLoop_ = nullptr;
  ReleasePress();
  // Only a window that lies over the panel gives the focus back. The panel itself has no parent.
  if (focusBefore && parentWidget()) focusBefore->setFocus();
  // EndModal always leaves a result. There is none only when Qt itself has ended the loop. The result is then
  // 0, which stands for TWFpanelApi::sessionEnded in the panel's run, and for the first button in a message
  // box.
  return std::exchange(modalResult_, std::nullopt).value_or(0);
}

void TWFwnd::EndModal(int result) {
  modalResult_ = result;
  if (modalLoop_) modalLoop_->exit();
}

void TWFwnd::keyPressEvent(QKeyEvent* event) {
  // Qt would offer a key that is not accepted to the window below.
  event->accept();
}
