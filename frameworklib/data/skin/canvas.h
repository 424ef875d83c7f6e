#pragma once

#include <QPainter>
#include <initializer_list>
#include <string_view>

#include "frameworklib/data/skin/palette.h"
#include "frameworklib/data/skin/symbols.h"

/// One picture while it is drawn.
struct Canvas {
  QPainter& painter;
  QRectF area;
  const Palette& colours;
  const Symbols& symbols;
};

/// A rectangle with round corners, in pixels from the picture's edges. Layers lie on each other; a
/// transparent one cuts a hole.
struct Layer {
  int side;
  int top;
  int bottom;
  int radius;
  QRgb colour;
};

void DrawLayers(Canvas& canvas, std::initializer_list<Layer> layers);
void DrawShape(Canvas& canvas, const QPainterPath& shape, QRgb colour);

/// The symbol in the middle of `place`, as large as it fits.
void DrawSymbol(Canvas& canvas, std::string_view name, const QRectF& place, QRgb colour);

/// From top to bottom of `area`, opaque.
void DrawShade(Canvas& canvas, const QRectF& area, QRgb top, QRgb bottom);

/// `part` (0 to 1) of `other` in `colour`.
[[nodiscard]] QRgb Mix(QRgb colour, QRgb other, double part);
