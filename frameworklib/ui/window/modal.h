#pragma once

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/wnd.h"

/// A window that covers the panel until the operator has answered it, such as a message box. The constructor
/// of each kind of window draws it over a copy of the screen, and the operator sees nothing of that until Run
/// shows the finished window. GUI thread.
class TWFmodal : public TWFwnd {
 public:
  /// Shows the window, waits until the operator has answered, takes the window off the screen, and returns
  /// the answer. `atStop` tells whether a stop of the machine closes the window. Returns `unanswered` when a
  /// stop or the end of the program has closed the window.
  int Run(TWFatStop atStop = TWFatStop::stays);

  /// Returns true on the GUI thread. To be asked before a modal window is made, because on any other thread
  /// the window would hang and lock the input. On such a thread this function logs that the window is
  /// refused, and returns false. In a debug build it ends the program with an assertion.
  [[nodiscard]] static bool MayOpen();

 protected:
  TWFmodal();
  /// Closes the window after a stop of the machine, if Run was told to do so. Otherwise refreshes the window
  /// as usual.
  void OnRefreshTimer() override;

  /// Draws the background of a window that takes the whole panel: a blurred copy of the screen with the
  /// picture `veil` over it. `blurRadius` is in pixels.
  void DrawVeiledScreen(const TWFimage& veil, int blurRadius);
  /// Draws the background of a window that takes only the given rectangle: a framed sheet with a shadow, over
  /// a copy of the screen that is blurred behind the sheet.
  void DrawFloatingSheet(int x, int y, int width, int height);

 private:
  /// True when a stop of the machine is to close the window, and the command that opened the window may no
  /// longer begin a motion. That is so after a stop, and also when the command never had a mandate.
  [[nodiscard]] bool MustClose() const { return atStop_ == TWFatStop::closes && !mandate_.Holds(); }

  const TWFmandate mandate_ = TWFmandate::Current();
  TWFatStop atStop_ = TWFatStop::stays;
};
