#pragma once

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/wnd.h"

/// A window that covers the panel until the operator has answered it. It is built unseen over what the screen
/// showed, then shown whole. GUI thread.
class TWFmodal : public TWFwnd {
 public:
  /// Shows the finished window, waits for the answer and returns it; `unanswered` when a stop has closed it.
  int Run(TWFatStop atStop = TWFatStop::stays);

  /// Asked before a modal window is made. On any other thread than the GUI thread the window would hang with
  /// the input locked: then the answer is false, which is logged and asserted.
  [[nodiscard]] static bool MayOpen();

 protected:
  TWFmodal();
  void OnRefreshTimer() override;

  /// The ground of a window that takes the whole panel: the blurred screen behind a veil.
  void DrawVeiledScreen(const TWFimage& veil, int blurRadius);
  /// The ground of a window that takes only a part of the panel: a framed sheet over the blurred screen.
  void DrawFloatingSheet(int x, int y, int width, int height);

 private:
  /// True when a stop has ended the mandate of the command that opened the window, and the window is to close
  /// then.
  [[nodiscard]] bool MustClose() const { return atStop_ == TWFatStop::closes && !mandate_.Holds(); }

  const TWFmandate mandate_ = TWFmandate::Current();
  TWFatStop atStop_ = TWFatStop::stays;
};
