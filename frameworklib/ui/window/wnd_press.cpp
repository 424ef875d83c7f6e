// Presses, commands and timers of a window.
#include <QApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QPointingDevice>
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/dialogs/msgbox.h"
#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/revocable.h"
#include "frameworklib/ui/window/wnd.h"
#include "platform/clock.h"

namespace {

constexpr int refreshTimer = 667;
constexpr int repeatStartTimer = 669;
constexpr int repeatTimer = 670;
constexpr int longPressTimer = 671;
constexpr int firstUserTimer = 672;
constexpr int lastUserTimer = 703;

constexpr int refreshPeriodMs = 500;
constexpr int repeatStartMs = 400;
constexpr int repeatPeriodMs = 100;
constexpr int holdMs = 3000;
constexpr int longPressMs = 2000;

constexpr int doubleClickMs = 200;
constexpr int longPressSlack = 10;  ///< pixels

/// A swipe to the left lays the log over the panel.
constexpr int swipeLength = 350;
constexpr int swipeHeight = 80;

/// The innermost command that the GUI thread is dispatching.
TWFcommand dispatched;

/// A remote view that asks for no picture for so long is gone.
constexpr int viewerTimeoutMs = 2000;
std::atomic<int> pressingViewer = 0;        ///< the remote view that pressed last
std::atomic<std::int64_t> viewerAsked = 0;  ///< ms; when that view last asked for a picture

}  // namespace

// The release guarantee. A press that a window accepts is kept in held_ until ReleasePress, and nothing else
// ends it. ReleasePress is called by:
//   - the release of the pointer, and a move without a button, which tells of a lost release;
//   - the next press;
//   - the constructor of a window, for all others: it opens over them;
//   - the end of a window's modal run;
//   - TWFpanel, before it leaves or rebuilds a page;
//   - UI_Wait, when another command than the press's own makes the GUI thread wait;
//   - the loss of the input focus, the removal of the pointer's device;
//   - the refresh timer, when the remote view that the press came from is gone;
//   - TWFrevocable, after a command during which whoever held its button has let go or is gone.
void TWFwnd::ReleasePress() {
  if (!held_) return;
  const Press held = *std::exchange(held_, std::nullopt);
  disconnect(pointerGone_);
  for (const int timer : {repeatStartTimer, repeatTimer, longPressTimer}) timers_.Stop(timer);

  const TWFmandate::Scope scope(held.mandate);
  if (held.widget) held.widget->OnRelease(held.remoteButton);
  if (!held.remoteButton) OnButtonUp(!held.onWidget, pointer_.x, pointer_.y);
}

void TWFwnd::ReleaseAllPresses() {
  for (TWFwnd* window : OpenWindows()) window->ReleasePress();
}

void TWFwnd::ReleaseForeignPresses() {
  for (TWFwnd* window : OpenWindows()) {
    const bool isOwn = window->held_ && window->held_->widget && window->held_->widget->id == dispatched.id;
    if (!isOwn) window->ReleasePress();
  }
}

const TWFwnd::Press* TWFwnd::RunningPress() {
  if (!dispatched.IsPress()) return nullptr;
  for (const TWFwnd* window : OpenWindows()) {
    const std::optional<Press>& held = window->held_;
    if (held && held->widget && held->widget->id == dispatched.id) return &*held;
  }
  return nullptr;
}

bool TWFwnd::ConcernsRunningCommand(TWFpointer event, int x, int y, TWFviewer viewer) {
  const std::vector<TWFwnd*> windows = OpenWindows();
  if (windows.empty() || event == TWFpointer::move) return false;
  if (IsRunningCommandHeld()) {
    const Press* const press = RunningPress();
    if (!press || !IsFrom(*press, viewer)) return false;
  }
  if (event == TWFpointer::up) return IsRunningCommandHeld();
  const TWFwidget* const hit = windows.back()->FindHit(x, y);
  return hit && hit->id == dispatched.id;
}

int TWFwnd::ControlAt(int x, int y) {
  const std::vector<TWFwnd*> windows = OpenWindows();
  const bool isPanelOnTop = !windows.empty() && windows.back() == &TWFpanel::Instance();
  const TWFwidget* const widget = isPanelOnTop ? windows.back()->FindWidgetAt(x, y) : nullptr;
  return widget ? widget->id.load() : 0;
}

bool TWFwnd::IsRunningCommandHeld() {
  return dispatched.IsPress();
}

bool TWFwnd::IsHolderThere() {
  const Press* const press = RunningPress();
  return press && !press->lostFocus && !IsGone(*press);
}

bool TWFwnd::IsBeingEdited() {
  return Editor() && Editor()->IsActive();
}

void TWFwnd::KeepPressDuring(const std::function<void()>& rebuild) {
  // Opening the editor has released every press from before, but a remote button still acts, so its press
  // ends with the page.
  if (!held_ || held_->remoteButton) return rebuild();
  const std::optional<Press> kept = std::exchange(held_, std::nullopt);
  rebuild();
  if (!held_) held_ = kept;
}

TWFwidget* TWFwnd::HitTest(TWFwidget& widget, int x, int y) const {
  if (widget.linked && widget.linked->listed && widget.linked->IsVisible()) {
    if (TWFwidget* const hit = HitTest(*widget.linked, x, y)) return hit;
  }
  const bool inside =
      widget.x < x && x < widget.x + widget.width && widget.y < y && y < widget.y + widget.height;
  return inside ? &widget : nullptr;
}

TWFwidget* TWFwnd::FindWidgetAt(int x, int y) const {
  for (TWFwidget* widget : widgets_) {
    if (!widget->IsVisible()) continue;
    if (TWFwidget* const hit = HitTest(*widget, x, y)) return hit;
  }
  return nullptr;
}

/// With the mandate of the calling thread.
void TWFwnd::AcceptPress(int x, int y, TWFviewer viewer) {
  ReleasePress();
  TWFpanel& panel = TWFpanel::Instance();
  const bool isDropped = panel.PressFilter().Drops();
  const bool isUsedUp = (isDropped || !AcceptsInput()) && panel.OnWait(ControlAt(x, y));
  if (isDropped || isUsedUp) return;

  press_ = pointer_ = {x, y};
  TWFwidget* const hit = FindHit(x, y);
  const bool drags = hit && ((hit->style & UI_KIND_MASK) == UI_SCROLLBAR || IsBeingEdited());
  held_ = Press{.widget = hit, .onWidget = hit != nullptr, .viewer = viewer, .maySwipe = !drags};
  if (hit) {
    const int id = hit->id;
    OnButtonDown(0, x, y);
    if (held_ && held_->widget == hit) hit->OnPress(x, y);
    if (id == TWFmsgbox::firstButton) SSE_NotifyChannel(sseWidgets);
    return;
  }

  const std::int64_t now = plat::ticks_ms();
  const bool isDouble = lastBackgroundPress_ != 0 && now - lastBackgroundPress_ < doubleClickMs;
  lastBackgroundPress_ = isDouble ? 0 : now;
  isDouble ? OnDoubleClick(1, x, y) : OnButtonDown(1, x, y);
}

void TWFwnd::MovePress(int x, int y) {
  if (!held_) return;
  pointer_ = {x, y};
  if (held_->maySwipe && press_.x - x > swipeLength && std::abs(y - press_.y) < swipeHeight) {
    held_->maySwipe = false;
    ThePanel->OverlayLogWindow();
  }
  OnMouseMove(!held_->onWidget, x, y);
  if (held_ && held_->widget) held_->widget->OnMouseMove(x, y);
}

void TWFwnd::HoldRemotely(TWFwidget& widget) {
  ReleasePress();
  held_ = Press{.widget = &widget, .onWidget = true, .remoteButton = true};
}

// What Qt tells.

void TWFwnd::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const QPoint place = event->position().toPoint();
  const QPointer<const QPointingDevice> device = event->pointingDevice();
  const TWFmandate::Scope scope{TWFmandate()};
  AcceptPress(place.x(), place.y(), {});
  if (!held_) return;
  if (!device) return ReleasePress();
  pointerGone_ = connect(device, &QObject::destroyed, this, &TWFwnd::ReleasePress);
}

bool TWFwnd::IsFrom(const Press& press, TWFviewer viewer) {
  return !press.remoteButton && press.viewer == viewer;
}

bool TWFwnd::IsGone(const Press& press) {
  return press.viewer && plat::ticks_ms() - viewerAsked > viewerTimeoutMs;
}

void TWFwnd::mouseMoveEvent(QMouseEvent* event) {
  if (!held_ || !IsFrom(*held_, {})) return;
  if ((event->buttons() & Qt::LeftButton) == 0) return ReleasePress();
  const QPoint place = event->position().toPoint();
  MovePress(place.x(), place.y());
}

void TWFwnd::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton || !held_ || !IsFrom(*held_, {})) return;
  const QPoint place = event->position().toPoint();
  pointer_ = {place.x(), place.y()};
  ReleasePress();
}

bool TWFwnd::event(QEvent* event) {
  if (event->type() == QEvent::WindowDeactivate) {
    for (TWFwnd* window : OpenWindows()) {
      if (window->held_) window->held_->lostFocus = true;
    }
    // Posted: a command may be waiting, and its page is told when that has ended.
    UI_Post(&TWFwnd::ReleaseAllPresses);
  }
  return QWidget::event(event);
}

// The remote view.

TWFimage UI_CopyTopWindow(int viewer) {
  if (viewer == pressingViewer) viewerAsked = plat::ticks_ms();
  const QImage screen = TWFwnd::Screen(nullptr);
  return screen.isNull() ? nullptr : std::make_shared<const QImage>(screen);
}

void UI_PostToTopWindow(TWFpointer event, int x, int y, int viewer) {
  // Whichever comes first: a touch during a command's wait may be meant for that.
  const auto isServed = std::make_shared<bool>(false);
  UI_PostThroughWaits([=] {
    TWFrevocable* const command = TWFrevocable::Innermost();
    if (command && !*isServed) *isServed = command->TakePointer(event, x, y, viewer);
  });
  UI_Post([event, x, y, viewer, isServed, posted = plat::ticks_ms()] {
    if (std::exchange(*isServed, true)) return;
    const std::vector<TWFwnd*> windows = TWFwnd::OpenWindows();
    if (event == TWFpointer::down) {
      if (windows.empty()) return;
      if (TWFpanel& panel = TWFpanel::Instance(); panel.PressFilter().IsStale(posted)) {
        panel.OnWait(TWFwnd::ControlAt(x, y));
        return;
      }
      pressingViewer = viewer;
      viewerAsked = plat::ticks_ms();
      return windows.back()->AcceptPress(x, y, viewer);
    }
    // To the window that holds the press, as with a pointer.
    const auto holder = std::ranges::find_if(windows, [=](const TWFwnd* window) {
      return window->held_ && TWFwnd::IsFrom(*window->held_, viewer);
    });
    if (holder == windows.end()) return;
    if (event == TWFpointer::move) return (*holder)->MovePress(x, y);
    (*holder)->pointer_ = {x, y};
    (*holder)->ReleasePress();
  });
}

// Commands.

void TWFwnd::DispatchCommand(const TWFcommand& command, Reach reach) {
  // The button looks pressed before its command runs, however long that takes.
  ShowChanges();
  CarryOut(command, [&] {
    const std::vector<TWFpage*> pages = pages_;
    OfferCommand(pages, command, reach);
    // A press that shows a page or opens a box is released inside its own command, which may have started
    // its movement after that.
    const bool isHeld = held_ && held_->widget && held_->widget->id == command.id;
    if (command.IsPress() && !isHeld) {
      OfferCommand(pages, {.id = command.id, .cause = TWFcommand::Cause::released}, reach);
    }
  });
}

void TWFwnd::CarryOut(const TWFcommand& command, const std::function<void()>& answer) {
  const TWFcommand outer = std::exchange(dispatched, command);
  // Whoever lets go of an arrow and holds it again at once means it, however long the axis takes to stop: so
  // presses made during a release are kept. They are dropped when a window has opened meanwhile, which he had
  // not seen, or when a stop has come.
  const std::size_t windows = OpenWindows().size();
  const TWFmandate mandate;
  const auto keepsPresses = [&] {
    return command.IsRelease() && OpenWindows().size() == windows && mandate.Holds();
  };
  TWFpanel::Instance().PressFilter().Time(answer, keepsPresses);
  dispatched = outer;
}

bool TWFwnd::IsMomentaryCommand(int id) {
  return UI_IsGuiThread() && dispatched.id == id && (dispatched.IsPress() || dispatched.IsRelease());
}

void TWFwnd::OfferCommand(const std::vector<TWFpage*>& pages, const TWFcommand& command, Reach reach) {
  const auto accepts = [&](TWFpage* page) { return page->OnCommand(command); };
  if (std::ranges::any_of(pages, accepts)) return;
  if (reach == Reach::allPages && std::ranges::any_of(TWFpage::All(), accepts)) return;
  OnCommand(command);
}

// Timers.

void TWFwnd::StartRefreshTimer() {
  timers_.Start(refreshTimer, refreshPeriodMs);
}

void TWFwnd::StartRepeat() {
  timers_.Start(repeatStartTimer, repeatStartMs);
}

void TWFwnd::StartLongPress() {
  timers_.Start(longPressTimer, holdMs);
}

int TWFwnd::StartTimer(int id, int periodMs, int count) {
  if (id == longPressTimer) {
    timers_.Start(id, periodMs == 0 ? longPressMs : periodMs);
  } else if (id >= firstUserTimer && id <= lastUserTimer) {
    userTimerCounts_[id] = static_cast<std::int16_t>(count);
    timers_.Start(id, periodMs);
  }
  return periodMs;
}

void TWFwnd::StopTimer(int id) {
  timers_.Stop(id);
}

void TWFwnd::OnTimer(int id) {
  // A modal window's timers run inside the command that opened it, and must not inherit its mandate.
  const bool isOfPress = held_ && (id == repeatStartTimer || id == repeatTimer || id == longPressTimer);
  const TWFmandate::Scope scope(isOfPress ? held_->mandate : TWFmandate());
  switch (id) {
    case refreshTimer:
      if (held_ && IsGone(*held_)) ReleasePress();
      return OnRefreshTimer();
    case repeatStartTimer:
      timers_.Stop(id);
      timers_.Start(repeatTimer, repeatPeriodMs);
      [[fallthrough]];
    case repeatTimer:
      if (held_ && held_->widget) held_->widget->OnRepeat();
      return;
    case longPressTimer:
      timers_.Stop(id);
      return OnHeld();
    default:
      // A timer that was started with a count of 0 ticks 65,536 times.
      std::int16_t& count = userTimerCounts_[id];
      count = static_cast<std::int16_t>(count - 1);
      if (count == 0) timers_.Stop(id);
      return OnUserTimer(id);
  }
}

void TWFwnd::OnHeld() {
  TWFwidget* const widget = held_ ? held_->widget : nullptr;
  if (widget) {
    widget->Activate(false);
    if (!held_ || held_->widget != widget) return;
    held_->widget = nullptr;  // this was its release; the pointer's is still to come
    widget->OnRelease(false);
  } else if (std::abs(pointer_.x - press_.x) < longPressSlack &&
             std::abs(pointer_.y - press_.y) < longPressSlack) {
    OnLongPress(1, press_.x, press_.y);
  }
}

void TWFwnd::OnRefreshTimer() {
  RefreshShownPages(true);
}
