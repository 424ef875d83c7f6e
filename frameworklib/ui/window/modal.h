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

  /// To be asked before one is made. Off the GUI thread it would hang with the input locked: that is logged
  /// and asserted, and the answer is false.
  [[nodiscard]] static bool MayOpen();

 protected:
  TWFmodal();
  void OnRefreshTimer() override;

  /// The ground of a window that takes the whole panel: the blurred screen behind a veil.
  void DrawVeiledScreen(const TWFimage& veil, int blurRadius);
  /// The ground of a window that takes only a part of the panel: a framed sheet over the blurred screen.
  void DrawFloatingSheet(int x, int y, int width, int height);

 private:
  /// The command that has opened it has no mandate any longer.
  [[nodiscard]] bool MustClose() const { return atStop_ == TWFatStop::closes && !mandate_.Holds(); }

  const TWFmandate mandate_ = TWFmandate::Current();
  TWFatStop atStop_ = TWFatStop::stays;
};
