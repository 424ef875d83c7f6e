// Serves on the GUI thread what other threads post to the panel.
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// The value of a remote press whose sender has already made sure that the press is meant. It counts at once,
/// even for a control that wants to be held for some seconds.
constexpr int pressConfirmed = 2;

}  // namespace

void TWFpanel::ServePosts() {
  while (const auto post = TWFpanelPosts::Take()) {
    // Whatever the post begins to move has the mandate of whoever posted it.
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
    // Another program has changed the value that this control shows. That counts as the control's command.
    Widget(parameter).RefreshValue();
    CarryOut({.id = parameter}, [&] { OnCommand({.id = parameter}); });
  }
}

void TWFpanel::ServeRemoteButton(int id, int press) {
  if (!IsControlId(id)) return;
  TWFwidget& widget = Widget(id);
  if (press <= 0) {
    if (IsHeldRemotely(widget)) return ReleasePress();
    // The press may have ended before, for example because its page was left. The control has its release
    // then, and this one changes nothing.
    widget.OnRelease(true);
    return;
  }

  // While the panel's input is off, the press is dropped as a touch would be. But it may still stop a motion,
  // which OnWait decides.
  if (!AcceptsInput()) {
    OnWait(id);
    return;
  }
  // Some controls want to be held for some seconds before they are switched on, or off. They ignore a remote
  // press that is not confirmed. Fields and controls without a value want to be held in either case.
  if ((widget.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0 && press != pressConfirmed) {
    const std::uint32_t needed = widget.State() == 0 ? UI_HOLD_TO_SET : UI_HOLD_TO_CLEAR;
    const bool isField = (widget.style & UI_KIND_MASK) == UI_EDIT;
    if ((widget.style & needed) != 0 || isField || !widget.parameter) return;
  }
  widget.RefreshValue();
  HoldRemotely(widget);
  widget.Activate(true);
}
