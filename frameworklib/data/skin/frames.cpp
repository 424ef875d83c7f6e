#include "frameworklib/data/skin/frames.h"

void DrawButton(Canvas& canvas, QRgb face, ButtonState state) {
  const Palette& colours = canvas.colours;
  // All sizes are pixels. `gap` stays free at the button's edges, and `lip` is how far the button stands out
  // or is pushed in. `ring` is the width of the ring around the face of a highlighted button.
  constexpr int inner = gap + 1;  // inside the outline, which is 1 pixel wide
  constexpr int footHeight = 3;
  // Draws a button that is on. `edge` is the colour of its outline and of the shade below its upper edge, and
  // `foot` that of the stripe along its lower edge. Each row is a Layer: its distances from the sides, the
  // top and the bottom, its radius, and its colour.
  const auto drawOn = [&](QRgb edge, QRgb foot, QRgb fill) {
    DrawLayers(canvas, {{gap, gap, gap, radius, edge},
                        {inner, inner + lip, inner, radius - 1, foot},
                        {inner, inner + lip, inner + footHeight, radius - 3, fill}});
  };
  switch (state) {
    case ButtonState::disabled:
      // The colours are nearly those of the page's ground.
      return DrawLayers(canvas, {{gap, gap, gap, radius, Mix(colours.groundTop, colours.line, 0.3)},
                                 {inner, inner, inner, radius - 1, Mix(colours.groundTop, face, 0.35)}});
    case ButtonState::enabled:
      // The outline is thicker at the bottom, so that the button seems to stand out.
      return DrawLayers(
          canvas, {{gap, gap, gap, radius, colours.line}, {inner, inner, inner + lip, radius - 1, face}});
    case ButtonState::pressed:
      // The outline is 2 pixels wide. It is thicker at the top, so that the button seems to be pushed in.
      return DrawLayers(canvas, {{gap, gap, gap, radius, colours.accent},
                                 {gap + 2, gap + 2 + lip, gap + 2, radius - 2, colours.touch}});
    case ButtonState::highlight:
      return DrawLayers(canvas, {{gap, gap, gap, radius, colours.accent},
                                 {gap + ring, gap + ring, gap + ring, radius - ring, face}});
    case ButtonState::on:
      return drawOn(Mix(colours.accent, black, 0.55), colours.touch, colours.accent);
    case ButtonState::onDisabled: {
      const QRgb dull = Mix(Mix(colours.accent, colours.line, 0.5), colours.groundTop, 0.3);
      return drawOn(dull, Mix(dull, white, 0.5), dull);
    }
  }
}

void DrawField(Canvas& canvas, QRgb ground, bool enabled) {
  const Palette& colours = canvas.colours;
  // Each row below is a Layer: its distances from the sides, the top and the bottom, its radius, and its
  // colour.
  if (!enabled) {
    return DrawLayers(canvas, {{1, 0, 0, 3, Mix(colours.groundTop, colours.line, 0.3)},
                               {2, 1, 1, 2, Mix(colours.groundTop, ground, 0.35)}});
  }
  // A darker stripe below the upper edge makes the field look sunken.
  DrawLayers(
      canvas,
      {{1, 0, 0, 3, colours.line}, {2, 1, 1, 2, Mix(ground, colours.line, 0.25)}, {2, 3, 1, 2, ground}});
}

void DrawGroupFrame(Canvas& canvas, int lineWidth, QRgb ground) {
  // The program writes the group's title over the upper line of the frame, and expects this line 3 pixels
  // below the edge of the picture. The other lines lie as far from their edges.
  constexpr int lineAt = 3;
  const int inside = lineAt + lineWidth;
  // Each row is a Layer: its distances from the sides, the top and the bottom, its radius, and its colour.
  // The second layer replaces the first one, so a transparent `ground` leaves the inside of the frame
  // empty.
  DrawLayers(canvas, {{lineAt, lineAt, lineAt, 6, Mix(canvas.colours.line, canvas.colours.groundTop, 0.3)},
                      {inside, inside, inside, 6 - lineWidth, ground}});
}

void DrawSunkenPanel(Canvas& canvas, QRgb ground) {
  const Palette& colours = canvas.colours;
  // A darker stripe below the upper edge makes the panel look sunken. A transparent panel has no such stripe.
  DrawLayers(canvas, {{0, 0, 0, 4, colours.line},
                      {1, 1, 1, 3, qAlpha(ground) ? Mix(ground, colours.line, 0.35) : ground},
                      {1, 3, 1, 3, ground}});
}

void DrawWindow(Canvas& canvas) {
  const Palette& colours = canvas.colours;
  // The second layer shows only as a light line along the upper edge, 1 pixel high.
  DrawLayers(canvas, {{0, 0, 0, 0, colours.line},
                      {windowLine, windowLine, windowLine, 0, Mix(colours.panel, white, 0.7)},
                      {windowLine, windowLine + 1, windowLine, 0, colours.panel}});
}

void DrawScrollTrough(Canvas& canvas) {
  const Palette& colours = canvas.colours;
  DrawLayers(canvas, {{1, 1, 1, 6, Mix(colours.groundTop, colours.line, 0.6)},
                      {2, 2, 2, 5, Mix(colours.groundTop, colours.line, 0.3)}});
}
