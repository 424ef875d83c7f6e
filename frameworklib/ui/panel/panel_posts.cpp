// What other threads post to the panel.
#include <algorithm>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

constexpr int updateRestart = -2;  ///< ask the operator to restart the machine
constexpr int updateControl = -1;  ///< a control's value changed

/// A press that was confirmed where it came from, as a long press is.
constexpr int pressConfirmed = 2;

}  // namespace

void TWFpanel::ServePosts() {
  while (const auto post = TWFpanelPosts::Take()) {
    switch (post->kind) {
      case TWFpanelPost::Kind::update:
        ServeUpdate(post->wParam, post->lParam);
        break;
      case TWFpanelPost::Kind::error:
        if (post->error) ServeError(*post->error);
        break;
      case TWFpanelPost::Kind::button:
        ServeRemoteButton(post->wParam, post->lParam);
        break;
      case TWFpanelPost::Kind::popupCommand:
        if (TWFwnd* const box = GetTopModalBox()) box->OnCommand(post->wParam, post->lParam, false);
        break;
    }
  }
}

void TWFpanel::ServeUpdate(int command, int parameter) {
  if (command == updateRestart) {
    InfoBox("Please,\nRESTART the machine\n(TURNING OFF)!", {"Ok"});
  } else if (command != updateControl) {
    OnCommand(command, parameter, false);
  } else if (IsControlId(parameter)) {
    Widget(parameter).RefreshValue();
    OnCommand(parameter, 0, false);
  }
}

void TWFpanel::ServeRemoteButton(int id, int press) {
  if (!IsControlId(id)) return;
  TWFwidget& widget = Widget(id);
  if (press <= 0) {
    if (IsHeldRemotely(widget)) return ReleasePress();
    widget.OnRelease(true);
    return;
  }

  if (!AcceptsInput()) return;
  if ((widget.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0 && press != pressConfirmed) {
    const std::uint32_t needed = widget.State() == 0 ? UI_HOLD_TO_SET : UI_HOLD_TO_CLEAR;
    const bool isField = (widget.style & UI_KIND_MASK) == UI_EDIT;
    if ((widget.style & needed) != 0 || isField || !widget.parameter) return;
  }
  widget.RefreshValue();
  HoldRemotely(widget);
  widget.Activate(true);
}

void TWFpanel::ServeError(const TWFerrorEvent& error) {
  // An error that repeats all night is one box.
  const auto hasText = [&](const TWFerrorEvent& other) { return other.text == error.text; };
  if (std::ranges::find(errorTexts_, error.text) != errorTexts_.end()) return;
  if (std::ranges::any_of(waitingErrors_, hasText)) return;

  waitingErrors_.push_back(error);
  // After the errors that were posted already: the same one may be among them again.
  UI_Post([this] { ShowWaitingErrors(); });
}

void TWFpanel::ShowWaitingErrors() {
  while (!waitingErrors_.empty() && modalBoxes_.size() < mostModalBoxes) {
    const TWFerrorEvent next = std::move(waitingErrors_.front());
    waitingErrors_.pop_front();
    errorTexts_.push_back(next.text);
    OnErrorRecord(next);
    std::erase(errorTexts_, next.text);
  }
}
