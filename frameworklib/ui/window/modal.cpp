#include "frameworklib/ui/window/modal.h"

#include "frameworklib/ui/panel/panel.h"

TWFmodal::TWFmodal() : TWFwnd(ThePanel) {}

int TWFmodal::Run() {
  SetReady(true);
  Present(0, 0, 0, 0);
  const int answer = RunModal();
  hide();
  ThePanel->repaint();
  return answer;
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
  Background().DrawFrameImage(x, y, width, height, UI_LoadImage("TWF/Floating_ground", true, false), 255);
  RestoreBackground(0, 0, 0, 0);
}
