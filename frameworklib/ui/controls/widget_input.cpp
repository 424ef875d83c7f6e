// How a widget answers presses. All functions of this file run on the GUI thread.
#include <algorithm>
#include <utility>

#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/wnd.h"

namespace {

using Reach = TWFwnd::Reach;

constexpr int choiceHeight = 35;  ///< the height of a row in a choice list, in pixels

}  // namespace

void TWFwidget::OnPress(int px, int py) {
  if (id == 0) return;
  if (window->IsBeingEdited()) return window->Editor()->Press(*this, {px, py});
  if (Kind() == UI_SCROLLBAR) return PressScrollBar(px, py);
  // A widget that needs a long press does not act now. The window activates it when it has been held for 3 s.
  // A disabled widget does nothing, and an operator whose access level is too low is asked to log in. Neither
  // needs a long press, so both are left to Activate.
  if (IsEnabled() && IsAccessible() && NeedsLongPress()) {
    window->StartLongPress();
    return ShowPressed(true);
  }
  Activate(false);
}

void TWFwidget::PressUnlessEditing(int px, int py) {
  if (id != 0 && !window->IsBeingEdited()) OnPress(px, py);
}

int TWFwidget::HitEdges(int px, int py) const {
  constexpr int near = 7;  // pixels
  if (px <= x || px >= x + width || py < y || py >= y + height) return 0;
  const int edges = (y + height - py <= near ? bottomEdge : 0) | (py - y <= near ? topEdge : 0) |
                    (x + width - px <= near ? rightEdge : 0) | (px - x <= near ? leftEdge : 0);
  return edges != 0 ? edges : allEdges;
}

bool TWFwidget::NeedsLongPress() const {
  if ((style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) == 0) return false;
  // A field, or a control without a value, is not simply on or off. So each of the two flags counts for it.
  if (Kind() == UI_EDIT || !parameter) return true;
  return (style & (parameter->IsZero() ? UI_HOLD_TO_SET : UI_HOLD_TO_CLEAR)) != 0;
}

void TWFwidget::Activate(bool remote) {
  if (id == 0 || !IsEnabled()) return;
  // An operator who may not use the widget is asked to log in.
  if (!IsAccessible()) return ThePanel->Login(TWFpanelApi::loginAndShow);
  switch (Kind()) {
    case UI_EDIT:
      if (!remote) return EditValue();
      // A remote button, which is a press that another thread has posted, opens no keyboard. It counts as an
      // edit that is already over. So OnValuesChanged is called, and the field's command is given.
      window->OnValuesChanged();
      return window->DispatchCommand({.id = id}, Reach::allPages);
    // A remote button does nothing to a scroll bar or a lamp.
    case UI_SCROLLBAR:
      return remote ? void() : StepScrollBar();
    case UI_LED:
      return remote ? void() : PressButton(false);
    default:
      return PressButton(remote);
  }
}

void TWFwidget::PressButton(bool remote) {
  TWFcommand command{.id = id};
  if (HasChoices() && !remote) {
    const int chosen = UI_ShowPopup(this, GetRawCaption(), *parameter->choices(), nullptr, choiceHeight);
    if (chosen < 1) return;                            // no choice was made
    parameter->SetValue(chosen - 1, /*notify=*/true);  // the list counts from 1, and the parameter from 0
    // The press ended when the list opened, as presses do when a window opens over them. So the button is not
    // shown as pressed, and no release follows.
  } else {
    owesRelease_ = (style & UI_MOMENTARY) != 0;  // tells OnRelease that it has to end this press
    if (owesRelease_) command.cause = TWFcommand::Cause::pressed;
    // A remote button opens no list, so it leaves a value with choices as it is.
    if (parameter && !HasChoices()) ToggleValue();
    ShowPressed(true);
  }
  // The programs that follow the widget are told of the press before the window gets the command. As soon as
  // the window has the command, the release may come, and they must not hear of the release first.
  subscribers.QueueFlag(true);
  if (parameter) window->OnValuesChanged();
  // A remote button can belong to a page that is not shown.
  window->DispatchCommand(command, remote ? Reach::allPages : Reach::shownPages);
}

void TWFwidget::ToggleValue() {
  const int value = parameter->GetInt();
  const bool hasThree = (style & UI_DOUBLE_LED) != 0;
  parameter->SetValue(hasThree ? (value == 0 || value == 1 ? value + 1 : 0) : parameter->IsZero(),
                      /*notify=*/true);
}

void TWFwidget::ShowPressed(bool pressed) {
  const auto lock = Lock();
  *pressed_ = pressed;
  Redraw();
}

void TWFwidget::EditValue() {
  // The operator can't edit this field, so the touch only gives its command.
  if (!parameter || (style & UI_READ_ONLY) != 0) return window->DispatchCommand({.id = id});

  const TWFchoices choices = parameter->choices();
  // With a parameter, UI_ShowPopup returns 1 when the operator has changed the parameter's value.
  const bool changed = choices ? UI_ShowPopup(this, GetRawCaption(), *choices, parameter, choiceHeight) == 1
                               : ThePanel->ShowKeyboard(GetRawCaption(), *parameter, /*password=*/false);
  // The page may have been left meanwhile. RefreshValue then does nothing, unless the new page has the widget
  // too. The command below then goes to the new page.
  RefreshValue();
  if (!changed) return;
  window->OnValuesChanged();
  window->DispatchCommand({.id = id});
}

void TWFwidget::OnRelease(bool remote) {
  if (id == 0) return;
  // The release goes on below, because the widget may have been pressed before the layout editor was opened.
  if (window->IsBeingEdited()) window->Editor()->EndDrag();
  if (Kind() == UI_SCROLLBAR) {
    scrollPart_ = ScrollPart::none;
    return;
  }
  // Only a momentary press has to be ended. Its parameter goes back to 0, whatever the press has made of it.
  const bool endsMomentary = std::exchange(owesRelease_, false);
  if (endsMomentary && parameter) parameter->SetValue(0, /*notify=*/true);
  ShowPressed(false);
  // The release of any other control gives no command, and the programs that follow the control are not told
  // of the release.
  if (!endsMomentary) return;
  // The page that has answered the press must hear of the release, even if the page is not shown now. The
  // page is not shown when the window no longer lists its widget, and it may not be shown when the widget was
  // pressed remotely.
  window->DispatchCommand({.id = id, .cause = TWFcommand::Cause::released},
                          remote || !listed ? Reach::allPages : Reach::shownPages);
  subscribers.QueueFlag(false);
}

TWFwidget::ScrollBar TWFwidget::MeasureScrollBar() const {
  ScrollBar bar{};
  bar.horizontal = width > height;
  bar.length = std::max(width, height);
  bar.thickness = std::min(width, height);
  bar.hiddenRows = std::max(0, rowsTotal - rowsVisible);
  // The thumb moves between the two arrows. Each arrow takes the thickness of the bar, less 3 pixels.
  const int track = bar.length - 2 * bar.thickness + 6;
  // Every hidden row makes the thumb 5 pixels shorter, down to one and a half times the thickness of the bar.
  const std::int64_t length = track - std::int64_t{5} * bar.hiddenRows;
  bar.thumbLength = std::max(bar.thickness * 3 / 2, static_cast<int>(std::max<std::int64_t>(length, 0)));
  bar.room = std::max(0, track - bar.thumbLength);  // how far the thumb can move
  bar.thumbPosition = bar.thickness - 3;
  if (bar.hiddenRows > 0) {
    const std::int64_t position = std::clamp(scrollPosition, 0, bar.hiddenRows);
    bar.thumbPosition += static_cast<int>(bar.room * position / bar.hiddenRows);
  }
  return bar;
}

int TWFwidget::AlongScrollBar(int px, int py) const {
  return width > height ? px - x : py - y;
}

void TWFwidget::PressScrollBar(int px, int py) {
  const ScrollBar bar = MeasureScrollBar();
  if (!IsEnabled() || bar.hiddenRows == 0) return;
  const int point = AlongScrollBar(px, py);
  if (point > bar.length - bar.thickness) {
    scrollPart_ = ScrollPart::forward;
  } else if (point < bar.thickness) {
    scrollPart_ = ScrollPart::back;
  } else if (point < bar.thumbPosition) {
    scrollPart_ = ScrollPart::pageBack;
  } else if (point <= bar.thumbPosition + bar.thumbLength) {
    // From here on OnMouseMove scrolls by how far the pointer is away from this point.
    scrollPart_ = ScrollPart::thumb;
    grabPoint_ = point;
    grabPosition_ = scrollPosition;
    return;
  } else {
    scrollPart_ = ScrollPart::pageForward;
  }
  window->StartRepeat();
  Activate(false);
}

void TWFwidget::StepScrollBar() {
  const int page = pageStep != 0 ? pageStep : rowsVisible;
  switch (scrollPart_) {
    case ScrollPart::back:
      return ScrollTo(scrollPosition - 1);
    case ScrollPart::pageBack:
      return ScrollTo(scrollPosition - page);
    case ScrollPart::pageForward:
      return ScrollTo(scrollPosition + page);
    case ScrollPart::forward:
      return ScrollTo(scrollPosition + 1);
    case ScrollPart::none:
    case ScrollPart::thumb:
      return;
  }
}

void TWFwidget::ScrollTo(int position) {
  position = std::clamp(position, 0, std::max(0, rowsTotal - rowsVisible));
  if (position == scrollPosition) return;
  {
    const auto lock = Lock();
    scrollPosition = position;
    Redraw();
  }
  window->DispatchCommand({.id = id});  // by this the page learns that it has to show the other rows
}

void TWFwidget::OnMouseMove(int px, int py) {
  if (id == 0) return;
  if (window->IsBeingEdited()) return window->Editor()->Drag({px, py});
  if (scrollPart_ != ScrollPart::thumb) return;
  const ScrollBar bar = MeasureScrollBar();
  // `room` is how far the thumb can move, in pixels. It is 0 when all rows are visible by now, or when the
  // bar is too short for its thumb to move. The list then shows its beginning.
  if (bar.room == 0) return ScrollTo(0);
  // Over the distance `room` the list scrolls by all its hidden rows, so each pixel stands for
  // `hiddenRows / room` rows.
  const std::int64_t moved = AlongScrollBar(px, py) - grabPoint_;
  const std::int64_t position = grabPosition_ + moved * bar.hiddenRows / bar.room;
  ScrollTo(static_cast<int>(std::clamp<std::int64_t>(position, 0, bar.hiddenRows)));
}
