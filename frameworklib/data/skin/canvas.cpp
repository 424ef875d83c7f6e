/*
 * Paints single-coloured shapes and shades on a canvas; layers and symbols both end in DrawShape,
 * while DrawShade takes the colour of each pixel row from Mix.
 */
#include "frameworklib/data/skin/canvas.h"

#include <cmath>

void DrawLayers(Canvas& canvas, std::initializer_list<Layer> layers) {
  // Restoring the painter afterwards keeps the Source mode out of the caller's later drawing.
  canvas.painter.save();
  canvas.painter.setCompositionMode(QPainter::CompositionMode_Source);
  for (const Layer& layer : layers) {
    QPainterPath shape;
    shape.addRoundedRect(canvas.area.adjusted(layer.side, layer.top, -layer.side, -layer.bottom),
                         layer.radius, layer.radius);
    DrawShape(canvas, shape, layer.colour);
  }
  canvas.painter.restore();
}

void DrawShape(Canvas& canvas, const QPainterPath& shape, QRgb colour) {
  canvas.painter.fillPath(shape, QColor::fromRgba(colour));
}

void DrawSymbol(Canvas& canvas, std::string_view name, const QRectF& place, QRgb colour) {
  // The shape's origin lands on the centre, so Shape has to build it around 0, 0.
  DrawShape(canvas, canvas.symbols.Shape(name, place.size()).translated(place.center()), colour);
}

void DrawShade(Canvas& canvas, const QRectF& area, QRgb top, QRgb bottom) {
  for (int y = 0; y < area.height(); ++y) {
    // The height is a floating-point number, so 4 rows get the parts 0, 0.25, 0.5 and 0.75.
    canvas.painter.fillRect(QRectF(area.left(), area.top() + y, area.width(), 1),
                            QColor::fromRgba(Mix(top, bottom, y / area.height())));
  }
}

QRgb Mix(QRgb colour, QRgb other, double part) {
  const auto mixed = [part](int from, int to) {
    // From 200 to 100, a part of 0.35 gives 165.
    return static_cast<int>(std::lround(from + (to - from) * part));
  };
  return qRgba(mixed(qRed(colour), qRed(other)), mixed(qGreen(colour), qGreen(other)),
               mixed(qBlue(colour), qBlue(other)), mixed(qAlpha(colour), qAlpha(other)));
}
