#include "frameworklib/data/skin/frames.h"

void DrawButton(Canvas& canvas, QRgb face, ButtonState state) {
  const Palette& colours = canvas.colours;
  constexpr int inner = gap + 1;
  switch (state) {
    case ButtonState::disabled:
      return DrawLayers(canvas, {{gap, gap, gap, radius, Mix(face, colours.line, 0.35)},
                                 {inner, inner, inner, radius - 1, Mix(face, colours.panel, 0.7)}});
    case ButtonState::enabled:
      return DrawLayers(canvas, {{gap, gap, gap, radius, colours.line},
                                 {inner, inner, inner, radius - 1, Mix(face, colours.line, 0.45)},
                                 {inner, inner, inner + 2, radius - 1, Mix(face, white, 0.7)},
                                 {inner, inner + 1, inner + 2, radius - 1, face}});
    case ButtonState::pressed:
      return DrawLayers(canvas, {{gap, gap, gap, radius, colours.accent},
                                 {gap + 2, gap + 2, gap + 2, radius - 2, Mix(face, colours.ink, 0.45)},
                                 {gap + 2, gap + 4, gap + 2, radius - 2, Mix(face, colours.accent, 0.25)}});
    case ButtonState::highlight:
      return DrawLayers(canvas, {{gap, gap, gap, radius, colours.accent},
                                 {gap + ring, gap + ring, gap + ring, radius - ring, Mix(face, white, 0.6)}});
  }
}

void DrawField(Canvas& canvas, QRgb ground, bool enabled) {
  const Palette& colours = canvas.colours;
  if (!enabled) {
    return DrawLayers(canvas, {{0, 0, 0, 4, Mix(colours.groundTop, colours.line, 0.4)},
                               {1, 1, 1, 3, Mix(ground, colours.groundTop, 0.7)}});
  }
  DrawLayers(
      canvas,
      {{0, 0, 0, 4, colours.line}, {1, 1, 1, 3, Mix(ground, colours.line, 0.35)}, {1, 2, 1, 3, ground}});
}

void DrawGroupFrame(Canvas& canvas, int lineWidth, QRgb ground) {
  // The program writes the group's title over the line, which it expects here.
  constexpr int lineAt = 3;
  const int inside = lineAt + lineWidth;
  DrawLayers(canvas, {{lineAt, lineAt, lineAt, 6, canvas.colours.line},
                      {inside, inside, inside, 6 - lineWidth, ground}});
}

void DrawSunkenPanel(Canvas& canvas, QRgb ground) {
  const Palette& colours = canvas.colours;
  DrawLayers(canvas, {{0, 0, 0, 4, colours.line},
                      {1, 1, 1, 3, qAlpha(ground) ? Mix(ground, colours.line, 0.35) : ground},
                      {1, 3, 1, 3, ground}});
}

void DrawWindow(Canvas& canvas) {
  const Palette& colours = canvas.colours;
  DrawLayers(canvas, {{0, 0, 0, 0, colours.line},
                      {windowLine, windowLine, windowLine, 0, Mix(colours.panel, white, 0.7)},
                      {windowLine, windowLine + 1, windowLine, 0, colours.panel}});
}

void DrawScrollTrough(Canvas& canvas) {
  const Palette& colours = canvas.colours;
  DrawLayers(canvas, {{1, 1, 1, 6, Mix(colours.groundTop, colours.line, 0.6)},
                      {2, 2, 2, 5, Mix(colours.groundTop, colours.line, 0.3)}});
}
