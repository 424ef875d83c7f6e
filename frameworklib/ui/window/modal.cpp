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
  SetReady(true);
  Present(0, 0, 0, 0);
  const int answer = RunModal();
  hide();
  parentWidget()->repaint();
  // A stop can have come together with the operator's touch. The answer then does not count.
  return MustClose() ? unanswered : answer;
}

void TWFmodal::OnRefreshTimer() {
  if (MustClose()) return EndModal(unanswered);
  TWFwnd::OnRefreshTimer();
}

void TWFmodal::DrawVeiledScreen(const TWFimage& veil, int blurRadius) {
  BlurBackground(nullptr, blurRadius, 0, 0, 0, 0);
  Background().DrawBitmapStretched(0, 0, UI_GetScreenWidth(), UI_GetScreenHeight(), veil, 255);
  RestoreBackground(0, 0, 0, 0);
}

void TWFmodal::DrawFloatingSheet(int x, int y, int width, int height) {
  constexpr int blurRadius = 10;
  constexpr int shadowRadius = 5;
  constexpr int shadowAlpha = 128;
  BlurBackground(nullptr, blurRadius, x, y, width, height);
  Background().DrawShadow(x, y, width, height, shadowRadius, TWFdc::downRight, shadowAlpha);
  Background().DrawFrameImage(x, y, width, height, UI_LoadImage("TWF/Floating_ground"), 255);
  RestoreBackground(0, 0, 0, 0);
}
