// Serves on the GUI thread what other threads post to the panel.
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// The value of a remote press that counts at once, even for a control that wants to be held for some
/// seconds. A remote press is one that another thread has posted with TWFapp::PostPanelEvent. With this value
/// that thread confirms that the press is meant. Only the tests post remote presses, and nothing in the
/// program does.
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
        // When no message box is open by now, the command is dropped.
        if (TWFwnd* const box = GetTopModalBox()) box->OnCommand({.id = post->wParam, .param = post->lParam});
        break;
    }
  }
}

void TWFpanel::ServeUpdate(int command, int parameter) {
  if (command == TWFpanelPost::askForRestart) {
    // The start of the machine asks for this when a driver's InitDevice returns initRestartProgram.
    InfoBox("Please,\nRESTART the machine\n(TURNING OFF)!", {"Ok"});
  } else if (command != TWFpanelPost::refreshControl) {
    // Another thread gives a command, for example because a key of the machine was pressed. CarryOut notes
    // which command runs. If it takes long, the presses that are made meanwhile are dropped.
    CarryOut({.id = command, .param = parameter}, [&] { OnCommand({.id = command, .param = parameter}); });
  } else if (IsControlId(parameter)) {
    // `parameter` is the id of a control here. Another program has changed the value that the control shows,
    // which counts as the control's command.
    Widget(parameter).RefreshValue();
    CarryOut({.id = parameter}, [&] { OnCommand({.id = parameter}); });
  }
}

void TWFpanel::ServeRemoteButton(int id, int press) {
  if (!IsControlId(id)) return;
  TWFwidget& widget = Widget(id);
  const bool isRelease = press <= 0;
  if (isRelease) {
    if (IsHeldRemotely(widget)) return ReleasePress();
    // No remote press holds the control. The press was dropped, or it has already ended, for example because
    // its page was left. The control is told of the release all the same, which usually changes nothing. But
    // if a finger holds the control by now, this also ends what the finger has begun.
    widget.OnRelease(/*remote=*/true);
    return;
  }

  // While the panel's input is off, the press is dropped as a touch would be. But it may still stop a motion,
  // which OnWait decides.
  if (!AcceptsInput()) {
    OnWait(id);
    return;
  }
  // A control with UI_HOLD_TO_SET wants to be held for some seconds before it is switched on, and a control
  // with UI_HOLD_TO_CLEAR before it is switched off. A field or a control without a value is neither on nor
  // off, and always wants to be held if it has one of these flags. A remote press that is not confirmed is no
  // such long hold, so it is ignored.
  if ((widget.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0 && press != pressConfirmed) {
    const std::uint32_t holdFlag = widget.State() == 0 ? UI_HOLD_TO_SET : UI_HOLD_TO_CLEAR;
    const bool isField = (widget.style & UI_KIND_MASK) == UI_EDIT;
    const bool wantsHold = (widget.style & holdFlag) != 0 || isField || !widget.parameter;
    if (wantsHold) return;
  }
  // The press may switch the control's value to the other state, so the control reads its present value
  // first.
  widget.RefreshValue();
  // The window has to hold the press before the control gives its command. Otherwise DispatchCommand would
  // take the press for released, and end the movement of a momentary control at once.
  HoldRemotely(widget);
  widget.Activate(/*remote=*/true);
}
