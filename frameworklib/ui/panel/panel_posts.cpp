// What other threads post to the panel.
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// A press that was confirmed where it came from, as a long press is.
constexpr int pressConfirmed = 2;

}  // namespace

void TWFpanel::ServePosts() {
  while (const auto post = TWFpanelPosts::Take()) {
    const TWFmandate::Scope scope(post->mandate);
    switch (post->kind) {
      case TWFpanelPost::Kind::update:
        ServeUpdate(post->wParam, post->lParam);
        break;
      case TWFpanelPost::Kind::error:
        if (post->error) errors_.Add(*post->error);
        break;
      case TWFpanelPost::Kind::button:
        ServeRemoteButton(post->wParam, post->lParam);
        break;
      case TWFpanelPost::Kind::popupCommand:
        if (TWFwnd* const box = GetTopModalBox()) box->OnCommand({.id = post->wParam, .param = post->lParam});
        break;
    }
  }
}

void TWFpanel::ServeUpdate(int command, int parameter) {
  if (command == TWFpanelPost::askForRestart) {
    InfoBox("Please,\nRESTART the machine\n(TURNING OFF)!", {"Ok"});
  } else if (command != TWFpanelPost::refreshControl) {
    CarryOut({.id = command, .param = parameter}, [&] { OnCommand({.id = command, .param = parameter}); });
  } else if (IsControlId(parameter)) {
    Widget(parameter).RefreshValue();
    CarryOut({.id = parameter}, [&] { OnCommand({.id = parameter}); });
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

  if (!AcceptsInput()) {
    OnWait(id);
    return;
  }
  if ((widget.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0 && press != pressConfirmed) {
    const std::uint32_t needed = widget.State() == 0 ? UI_HOLD_TO_SET : UI_HOLD_TO_CLEAR;
    const bool isField = (widget.style & UI_KIND_MASK) == UI_EDIT;
    if ((widget.style & needed) != 0 || isField || !widget.parameter) return;
  }
  widget.RefreshValue();
  HoldRemotely(widget);
  widget.Activate(true);
}
