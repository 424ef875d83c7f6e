#pragma once

#include <QPainter>
#include <initializer_list>
#include <string_view>

#include "frameworklib/data/skin/palette.h"
#include "frameworklib/data/skin/symbols.h"

/// The picture that is being drawn, and what its drawing needs.
struct Canvas {
  QPainter& painter;
  QRectF area;  ///< what is to be filled: the whole picture, or only a part of it
  const Palette& colours;
  const Symbols& symbols;
};

/// A rectangle with round corners, given by its distances from the edges of the canvas's area. All numbers
/// are pixels.
struct Layer {
  int side;  ///< the distance at the left and at the right
  int top;
  int bottom;
  int radius;
  QRgb colour;
};

/// Draws the layers, each over those before it. A layer replaces what lies below it, so a transparent layer
/// cuts a hole.
void DrawLayers(Canvas& canvas, std::initializer_list<Layer> layers);
/// Fills the shape with the colour.
void DrawShape(Canvas& canvas, const QPainterPath& shape, QRgb colour);

/// Draws a symbol of the icon font in the middle of `place`. Most symbols fill `place`, but a symbol that is
/// small in the font stays smaller.
void DrawSymbol(Canvas& canvas, std::string_view name, const QRectF& place, QRgb colour);

/// Fills `area` with a colour that changes evenly from `top` at the upper edge to `bottom` at the lower edge.
void DrawShade(Canvas& canvas, const QRectF& area, QRgb top, QRgb bottom);

/// Returns `colour` with a part of `other` mixed into it. `part` goes from 0 (only `colour`) to 1 (only
/// `other`).
[[nodiscard]] QRgb Mix(QRgb colour, QRgb other, double part);
