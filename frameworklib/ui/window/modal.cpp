#include "frameworklib/ui/window/modal.h"

#include <cassert>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/panel.h"

TWFmodal::TWFmodal() : TWFwnd(&TWFpanel::Instance()) {}

bool TWFmodal::MayOpen() {
  if (UI_IsGuiThread()) return true;
  TWFlogger::Printf(0, "Modal window refused: not on the GUI thread");
  assert(UI_IsGuiThread());
  return false;
}

int TWFmodal::Run(TWFatStop atStop) {
  atStop_ = atStop;
  SetReady(true);       // the window is complete, so Present may show it
  Present(0, 0, 0, 0);  // the whole window
  const int answer = RunModal();
  hide();
  // The panel below appears at once, even if the caller now keeps this thread busy.
  parentWidget()->repaint();
  // A stop can have come together with the operator's touch. The answer then does not count.
  return MustClose() ? unanswered : answer;
}

void TWFmodal::OnRefreshTimer() {
  if (MustClose()) return EndModal(unanswered);
  TWFwnd::OnRefreshTimer();
}

void TWFmodal::DrawVeiledScreen(const TWFimage& veil, int blurRadius) {
  // This call copies the screen into the background and blurs the copy. Four zeros as place and size stand
  // for the whole window.
  BlurBackground(/*image=*/nullptr, blurRadius, 0, 0, 0, 0);
  Background().DrawBitmapStretched(0, 0, UI_GetScreenWidth(), UI_GetScreenHeight(), veil, 255);
  // The screen shows the composition layer, so that layer gets a copy of the finished background.
  RestoreBackground(0, 0, 0, 0);
}

void TWFmodal::DrawFloatingSheet(int x, int y, int width, int height) {
  constexpr int blurRadius = 10;
  constexpr int shadowRadius = 5;
  constexpr int shadowAlpha = 128;
  BlurBackground(/*image=*/nullptr, blurRadius, x, y, width, height);
  Background().DrawShadow(x, y, width, height, shadowRadius, TWFdc::downRight, shadowAlpha);
  Background().DrawFrameImage(x, y, width, height, UI_LoadImage("TWF/Floating_ground"), 255);
  // The screen shows the composition layer, so that layer gets a copy of the finished background.
  RestoreBackground(0, 0, 0, 0);
}
