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

// The numbers of the window's timers.
constexpr int refreshTimer = 667;
constexpr int repeatStartTimer = 669;
constexpr int repeatTimer = 670;
constexpr int longPressTimer = 671;
constexpr int firstUserTimer = 672;
constexpr int lastUserTimer = 703;

constexpr int refreshPeriodMs = 500;
constexpr int repeatStartMs = 400;
constexpr int repeatPeriodMs = 100;
constexpr int holdMs = 3000;       ///< how long a widget that needs a long press must be held
constexpr int longPressMs = 2000;  ///< how long a long press takes when StartTimer is given the period 0

constexpr int doubleClickMs = 200;
constexpr int longPressSlack = 10;  ///< how far the pointer may move during a long press, in pixels

// A swipe to the left lays the log over the panel. It must be longer than `swipeLength`, and stay within
// `swipeHeight` above and below the place of the press. Both are in pixels.
constexpr int swipeLength = 350;
constexpr int swipeHeight = 80;

/// The command that the GUI thread is carrying out. Of commands inside one another this is the innermost.
/// While no command runs, the id is 0.
TWFcommand runningCommand;

/// A remote view counts as gone when it has not asked for a picture for this time.
constexpr int viewerTimeoutMs = 2000;
std::atomic<int> pressingViewer = 0;        ///< the number of the remote view that pressed last
std::atomic<std::int64_t> viewerAsked = 0;  ///< when that view last asked for a picture, in ms

/// Returns true when a press at this place has to be dropped because a long command ran when it was made, or
/// had only just ended. A press of a control that counts later is not dropped if the command had a
/// TWFrevocable, because the TWFrevocable would have kept the same press a moment earlier.
bool IsDroppedAfterCommand(int x, int y) {
  TWFpanel& panel = TWFpanel::Instance();
  if (!panel.PressFilter().TookTouches()) return true;
  const int control = TWFwnd::ControlAt(x, y);
  return control == 0 || !panel.CountsLater(control);
}

}  // namespace

// Whoever has accepted a press gets its release. A window keeps the press in `held_` until ReleasePress, and
// nothing else ends the press. ReleasePress is called by:
//   - the release of the pointer, either the panel's own or that of a remote view;
//   - a move of the panel's own pointer without a button, which tells of a lost release;
//   - the release of a remote button, which is a control that another thread has pressed by its id
//     (HoldRemotely);
//   - the next press;
//   - the constructor of a window, for all other windows, because it opens over them;
//   - the end of a window's modal run;
//   - TWFpanel, before it leaves or rebuilds a page;
//   - UI_Wait, when the GUI thread has to wait for another command than the press's own;
//   - the loss of the input focus, the removal of the pointer's device;
//   - the refresh timer, when the remote view that the press came from is gone;
//   - TWFrevocable, after a command if whoever held its button has let go meanwhile, or is gone.
void TWFwnd::ReleasePress() {
  if (!held_) return;
  // The press is taken out first, so that nothing that the release causes can release it once more.
  const Press held = *std::exchange(held_, std::nullopt);
  disconnect(pointerGone_);  // this press need not end any more when its pointing device is removed
  for (const int timer : {repeatStartTimer, repeatTimer, longPressTimer}) timers_.Stop(timer);

  const TWFmandate::Scope scope(held.mandate);
  if (held.widget) held.widget->OnRelease(held.remoteButton);
  // A remote button is pressed without a pointer and without OnButtonDown, so it gets no OnButtonUp either.
  if (!held.remoteButton) OnButtonUp(/*notOnWidget=*/!held.onWidget, pointer_.x, pointer_.y);
}

void TWFwnd::ReleaseAllPresses() {
  for (TWFwnd* window : OpenWindows()) window->ReleasePress();
}

void TWFwnd::ReleaseForeignPresses() {
  for (TWFwnd* window : OpenWindows()) {
    // While no command runs, `runningCommand.id` is 0, and only a press on a control with the id 0 is kept.
    // Such a control gives no command, so it can't hold an axis.
    const bool isOwn =
        window->held_ && window->held_->widget && window->held_->widget->id == runningCommand.id;
    if (!isOwn) window->ReleasePress();
  }
}

const TWFwnd::Press* TWFwnd::RunningPress() {
  if (!runningCommand.IsPress()) return nullptr;
  for (const TWFwnd* window : OpenWindows()) {
    const std::optional<Press>& held = window->held_;
    if (held && held->widget && held->widget->id == runningCommand.id) return &*held;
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
  // A held button is released wherever the pointer is by now. The release of an ordinary button means
  // nothing.
  if (event == TWFpointer::up) return IsRunningCommandHeld();
  const TWFwidget* const hit = windows.back()->FindHit(x, y);
  return hit && hit->id == runningCommand.id;
}

int TWFwnd::ControlAt(int x, int y) {
  const std::vector<TWFwnd*> windows = OpenWindows();
  const bool isPanelOnTop = !windows.empty() && windows.back() == &TWFpanel::Instance();
  const TWFwidget* const widget = isPanelOnTop ? windows.back()->FindWidgetAt(x, y) : nullptr;
  return widget ? widget->id.load() : 0;
}

bool TWFwnd::IsRunningCommandHeld() {
  return runningCommand.IsPress();
}

bool TWFwnd::IsHolderThere() {
  const Press* const press = RunningPress();
  return press && !press->lostFocus && !IsGone(*press);
}

bool TWFwnd::IsBeingEdited() {
  return Editor() && Editor()->IsActive();
}

void TWFwnd::KeepPressDuring(const std::function<void()>& rebuild) {
  // A remote button gives its command even while the editor is open, so its press has to end with the page.
  // All other presses were released when the editor opened, or are the editor's own.
  if (!held_ || held_->remoteButton) return rebuild();
  // `rebuild` ends the press that is in `held_`. So the press is taken out, and put back afterwards. Its
  // widget still exists then, because the panel keeps its widgets when it leaves a page.
  const std::optional<Press> kept = std::exchange(held_, std::nullopt);
  rebuild();
  if (!held_) held_ = kept;
}

TWFwidget* TWFwnd::HitTest(TWFwidget& widget, int x, int y) const {
  // The linked widget lies on this one, so it is hit first. But it has to belong to what the window shows now
  // (`listed`), and must not be hidden.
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

void TWFwnd::AcceptPress(int x, int y, TWFviewer viewer) {
  ReleasePress();
  TWFpanel& panel = TWFpanel::Instance();
  const bool isDropped = panel.PressFilter().Drops() && IsDroppedAfterCommand(x, y);
  // A press that no widget will get is offered to the panel, which may stop a running feed with it.
  const bool isAnswered = (isDropped || !AcceptsInput()) && panel.OnWait(ControlAt(x, y));
  if (isDropped || isAnswered) return;

  press_ = pointer_ = {x, y};
  // While the input is off, FindHit finds no widget, and the press counts as one beside all widgets.
  TWFwidget* const hit = FindHit(x, y);
  // A press on a scroll bar may drag its thumb, and in the layout editor a press on a widget may drag the
  // widget. So these presses can't become a swipe.
  const bool drags = hit && ((hit->style & UI_KIND_MASK) == UI_SCROLLBAR || IsBeingEdited());
  held_ = Press{.widget = hit, .onWidget = hit != nullptr, .viewer = viewer, .maySwipe = !drags};
  if (hit) {
    const int id = hit->id;
    OnButtonDown(/*kind=*/0, x, y);  // 0: on a widget
    // The window may have ended the press by now.
    if (held_ && held_->widget == hit) hit->OnPress(x, y);
    // The first button of a message box and the keyboard's Enter key both have this id. What the operator
    // has answered or entered may change widgets. So browsers are told at once.
    if (id == TWFmsgbox::firstButton) SSE_NotifyChannel(sseWidgets);
    return;
  }

  const std::int64_t now = plat::ticks_ms();
  const bool isDouble = lastBackgroundPress_ != 0 && now - lastBackgroundPress_ < doubleClickMs;
  // After a double click the next press counts as a first one, however quickly it comes.
  lastBackgroundPress_ = isDouble ? 0 : now;
  // The kind 1 stands for a press beside all widgets.
  isDouble ? OnDoubleClick(/*kind=*/1, x, y) : OnButtonDown(/*kind=*/1, x, y);
}

void TWFwnd::MovePress(int x, int y) {
  if (!held_) return;
  pointer_ = {x, y};
  if (held_->maySwipe && press_.x - x > swipeLength && std::abs(y - press_.y) < swipeHeight) {
    held_->maySwipe = false;
    ThePanel->OverlayLogWindow();
  }
  OnMouseMove(/*notOnWidget=*/!held_->onWidget, x, y);
  if (held_ && held_->widget) held_->widget->OnMouseMove(x, y);
}

void TWFwnd::HoldRemotely(TWFwidget& widget) {
  ReleasePress();
  held_ = Press{.widget = &widget, .onWidget = true, .remoteButton = true};
}

// The events of Qt.

void TWFwnd::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const QPoint place = event->position().toPoint();
  const QPointer<const QPointingDevice> device = event->pointingDevice();
  const TWFmandate::Scope scope{TWFmandate()};  // a touch is a decision, so it takes a new mandate
  AcceptPress(place.x(), place.y(), /*viewer=*/{});
  if (!held_) return;
  // A pointing device that is removed sends no release. It may have gone already, while the press was
  // handled.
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
  // The panel's own pointer, which has no viewer, can't move the press of a remote view.
  if (!held_ || !IsFrom(*held_, /*viewer=*/{})) return;
  // A move without the button tells that its release was lost.
  if ((event->buttons() & Qt::LeftButton) == 0) return ReleasePress();
  const QPoint place = event->position().toPoint();
  MovePress(place.x(), place.y());
}

void TWFwnd::mouseReleaseEvent(QMouseEvent* event) {
  // The panel's own pointer, which has no viewer, can't release the press of a remote view.
  if (event->button() != Qt::LeftButton || !held_ || !IsFrom(*held_, /*viewer=*/{})) return;
  const QPoint place = event->position().toPoint();
  pointer_ = {place.x(), place.y()};
  ReleasePress();
}

bool TWFwnd::event(QEvent* event) {
  if (event->type() == QEvent::WindowDeactivate) {
    // A waiting command that can be taken back learns from `lostFocus` that its button is no longer held.
    for (TWFwnd* window : OpenWindows()) {
      if (window->held_) window->held_->lostFocus = true;
    }
    // The release is posted, because the GUI thread may be waiting for a command. That command's page then
    // gets the release after the command.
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
  // The event is posted twice. The first post is also served while the GUI thread waits for a command, and
  // offers the event to that command, if the operator can take it back. The second post hands the event to
  // the windows. `isServed` keeps the event from being answered twice, whichever post is served first.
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
      TWFpanel& panel = TWFpanel::Instance();
      if (panel.PressFilter().IsStale(posted) && IsDroppedAfterCommand(x, y)) {
        // The panel may still stop a running feed with the dropped press.
        panel.OnWait(TWFwnd::ControlAt(x, y));
        return;
      }
      // From now on this view has to go on asking for pictures, or its press is released.
      pressingViewer = viewer;
      viewerAsked = plat::ticks_ms();
      return windows.back()->AcceptPress(x, y, viewer);
    }
    // A move or release goes to the window that holds the press, as it does with the panel's own pointer.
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
  // The button has to look pressed before its command runs, because the command may take long.
  ShowChanges();
  CarryOut(command, [&] {
    // The command may show another page, and so change `pages_`. This copy stays as it is, so that the
    // release below goes to the same pages as the press.
    const std::vector<TWFpage*> pages = pages_;
    OfferCommand(pages, command, reach);
    // When a command shows another page or opens a box, the press that has given the command is released at
    // once. The command may have started a movement after that release. So the pages are told of the release
    // once more, and end the movement.
    const bool isHeld = held_ && held_->widget && held_->widget->id == command.id;
    if (command.IsPress() && !isHeld) {
      OfferCommand(pages, {.id = command.id, .cause = TWFcommand::Cause::released}, reach);
    }
  });
}

void TWFwnd::CarryOut(const TWFcommand& command, const std::function<void()>& answer) {
  const TWFcommand outer = std::exchange(runningCommand, command);
  // Presses that are made during a release are kept, however long the axis takes to stop: an operator who
  // lets go of an arrow and holds it again at once means it. They are dropped when a window has opened
  // meanwhile, which he had not seen, or when a stop has come.
  const std::size_t windows = OpenWindows().size();
  const TWFmandate mandate;  // the next stop ends it
  const auto keepsPresses = [&] {
    return command.IsRelease() && OpenWindows().size() == windows && mandate.Holds();
  };
  TWFpanel::Instance().PressFilter().RunCommand(answer, keepsPresses);
  runningCommand = outer;
}

bool TWFwnd::IsMomentaryCommand(int id) {
  return UI_IsGuiThread() && runningCommand.id == id &&
         (runningCommand.IsPress() || runningCommand.IsRelease());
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
    userTimerCounts_[id] = static_cast<std::int16_t>(count);  // OnTimer counts down with 16 bits
    timers_.Start(id, periodMs);
  }
  return periodMs;
}

void TWFwnd::StopTimer(int id) {
  timers_.Stop(id);
}

void TWFwnd::OnTimer(int id) {
  // The timers of a press go on with the mandate of that press, and all others take a new one. They must not
  // inherit the thread's mandate, because a modal window's timers run inside the command that opened the
  // window.
  const bool isOfPress = held_ && (id == repeatStartTimer || id == repeatTimer || id == longPressTimer);
  const TWFmandate::Scope scope(isOfPress ? held_->mandate : TWFmandate());
  switch (id) {
    case refreshTimer:
      // When the press came from a remote view that no longer asks for pictures, its release may never come.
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
      // The count wraps round below 0, so a timer that was started with a count of 0 ticks 65,536 times.
      std::int16_t& count = userTimerCounts_[id];
      count = static_cast<std::int16_t>(count - 1);
      if (count == 0) timers_.Stop(id);
      return OnUserTimer(id);
  }
}

void TWFwnd::OnHeld() {
  TWFwidget* const widget = held_ ? held_->widget : nullptr;
  if (widget) {
    widget->Activate(/*remote=*/false);
    // The press has already ended, for example, when the widget has opened a window or shown another page.
    if (!held_ || held_->widget != widget) return;
    // The widget gets its release now and no longer looks pressed, although the pointer is still down. The
    // release of the pointer ends the press later, and the widget is not told of it.
    held_->widget = nullptr;
    widget->OnRelease(/*remote=*/false);
  } else if (std::abs(pointer_.x - press_.x) < longPressSlack &&
             std::abs(pointer_.y - press_.y) < longPressSlack) {
    OnLongPress(/*kind=*/1, press_.x, press_.y);
  }
}

void TWFwnd::OnRefreshTimer() {
  RefreshShownPages(true);
}
