#include "frameworklib/data/skin/scenes.h"

#include <QFont>
#include <QTransform>

#include "frameworklib/data/skin/frames.h"
#include "frameworklib/data/skin/shapes.h"

namespace {

constexpr double pageHeight = 600;  ///< pixels

QPainterPath RoundBox(const QRectF& place, double corner) {
  QPainterPath box;
  box.addRoundedRect(place, corner, corner);
  return box;
}

/// Returns a square of the given size in the middle of `area`.
QRectF Middle(const QRectF& area, double size) {
  QRectF square(0, 0, size, size);
  square.moveCenter(area.center());
  return square;
}

/// Returns the letters of a text as a shape. `start` is where their base line begins, and `size` is in
/// pixels.
QPainterPath Words(std::string_view text, QPointF start, int size) {
  QFont font("RobotoMedium");  // installed on the computer that builds the program
  font.setPixelSize(size);
  QPainterPath words;
  words.addText(start, font, QString::fromUtf8(text));
  return words;
}

/// Returns a darker shade of the colour `lamp`. `part` goes from 0 (that colour) to 1 (black).
QRgb Shaded(double part) {
  return Mix(lamp, black, part);
}

}  // namespace

void DrawGround(Canvas& canvas) {
  // A canvas that is not as high as a page shows only the upper part of the page's ground.
  QRectF page = canvas.area;
  page.setHeight(pageHeight);
  DrawShade(canvas, page, canvas.colours.groundTop, canvas.colours.groundBottom);
}

void DrawKeyboardGround(Canvas& canvas) {
  constexpr double keysTop = 174;  // pixels; the first row of keys begins a little below it
  DrawGround(canvas);
  const QRgb tray = Mix(canvas.colours.groundBottom, canvas.colours.line, 0.25);
  canvas.painter.fillRect(canvas.area.adjusted(0, keysTop, 0, 0), QColor::fromRgba(tray));
}

void DrawNight(Canvas& canvas) {
  DrawShade(canvas, canvas.area, nightTop, nightBottom);
}

void DrawStandby(Canvas& canvas) {
  DrawNight(canvas);
  DrawSymbol(canvas, "power", Middle(canvas.area, 220), nightLine);
  DrawSymbol(canvas, "cursor-pointer", {430, 340, 90, 90}, white);
}

void DrawTab(Canvas& canvas) {
  constexpr double lineAt = 114;  // pixels from the top
  // The tab lies around the symbol "Tab_Close", which the page shows at 750, 80.
  constexpr QRectF tab(743, 73, 54, 60);
  DrawGround(canvas);

  // The lower end of the tab lies below the line and is not drawn. So the tab is open towards the dryer's
  // panel.
  canvas.painter.save();
  canvas.painter.setClipRect(QRectF(0, 0, canvas.area.width(), lineAt + 1));
  const QPainterPath outline = RoundBox(tab, 8);
  DrawShape(canvas, outline, canvas.colours.face);
  canvas.painter.setPen(QPen(QColor::fromRgba(canvas.colours.line), 2));
  canvas.painter.drawPath(outline);
  canvas.painter.drawLine(QPointF(0, lineAt), QPointF(tab.left(), lineAt));
  canvas.painter.drawLine(QPointF(tab.right(), lineAt), QPointF(canvas.area.right(), lineAt));
  canvas.painter.restore();
}

void DrawMessageBox(Canvas& canvas, std::string_view symbol, QRgb colour) {
  // The program writes the message around the height of 250 pixels. So the middle of the box lies there, and
  // the upper part of the picture stays empty.
  constexpr QRectF window(0, 104, 750, 292);
  constexpr double signWidth = 270;  // pixels; the width of the coloured part at the left
  const QPainterPath outline = RoundBox(window, 10);
  // The sign is the left part of the window, `signWidth` pixels wide.
  QPainterPath sign;
  sign.addRect(window.adjusted(0, 0, signWidth - window.width(), 0));

  DrawShape(canvas, outline, canvas.colours.line);
  const QPainterPath inside = RoundBox(window.adjusted(windowLine, windowLine, -windowLine, -windowLine), 8);
  DrawShape(canvas, inside, canvas.colours.field);
  DrawShape(canvas, inside & sign, colour);
  DrawSymbol(canvas, symbol, Middle(sign.boundingRect(), 170), white);
}

void DrawLogo(Canvas& canvas) {
  DrawShape(canvas, Drop({6, 6, 34, 48}), canvas.colours.accent);
  DrawShape(canvas, Words("ELKfw", {50, 44}, 44), canvas.colours.ink);
}

void DrawModel(Canvas& canvas, std::string_view name) {
  DrawShape(canvas, Words(name, {53, 104}, 60), white);

  // The carriage on its beam, with the media below.
  constexpr QRectF beam(53, 136, 240, 8);
  DrawShape(canvas, RoundBox(beam, 4), nightLine);
  DrawShape(canvas, RoundBox({beam.left() + 150, 126, 46, 34}, 4), white);
  DrawShape(canvas, RoundBox({beam.left(), 172, beam.width(), 4}, 2), Mix(canvas.colours.accent, white, 0.3));
}

void DrawEmergencyStop(Canvas& canvas) {
  const QRectF plate = canvas.area.adjusted(2, 2, -2, -2);
  const auto disc = [&](double inset, QRgb colour) {
    QPainterPath shape;
    shape.addEllipse(plate.adjusted(inset, inset, -inset, -inset));
    DrawShape(canvas, shape, colour);
  };
  disc(0, caution);
  disc(34, Mix(danger, black, 0.45));
  disc(42, danger);
  // Two arrows in a circle, like those on a button that has to be turned to release it.
  DrawSymbol(canvas, "autorenew", Middle(plate, 100), white);
}

void DrawSign(Canvas& canvas, std::string_view plate, std::string_view symbol) {
  DrawSymbol(canvas, plate, canvas.area.adjusted(2, 2, -2, -2), caution);
  DrawSymbol(canvas, symbol, Middle(canvas.area, 0.5 * canvas.area.height()), signalInk);
}

void DrawLargeButton(Canvas& canvas, std::string_view symbol) {
  DrawButton(canvas, canvas.colours.face, ButtonState::enabled);
  DrawSymbol(canvas, symbol, Middle(canvas.area, 0.6 * canvas.area.height()), canvas.colours.accent);
}

void DrawWarning(Canvas& canvas, const QPainterPath& symbol) {
  constexpr double border = 3;
  constexpr double symbolSize = 60;
  const QRectF plate = Middle(canvas.area, canvas.area.height());
  DrawShape(canvas, RoundBox(plate, 9), signalInk);
  DrawShape(canvas, RoundBox(plate.adjusted(border, border, -border, -border), 6), caution);

  const double scale = 0.8 * plate.height() / symbolSize;
  const QPointF corner = plate.center() - QPointF(symbolSize / 2, symbolSize / 2) * scale;
  DrawShape(canvas, QTransform().translate(corner.x(), corner.y()).scale(scale, scale).map(symbol),
            signalInk);
}

void DrawRoundLamp(Canvas& canvas) {
  const auto disc = [&](const QRectF& place, QRgb colour) {
    QPainterPath shape;
    shape.addEllipse(place);
    DrawShape(canvas, shape, colour);
  };
  // A light rim and a dark ring lie around the lamp's colour.
  disc(canvas.area, white);
  disc(canvas.area.adjusted(3, 3, -3, -3), Shaded(0.7));
  disc(canvas.area.adjusted(8, 8, -8, -8), lamp);
  disc({20, 17, 14, 10}, white);  // a reflection of light, in its place on a lamp of 68 x 68 pixels
}

void DrawBarLamp(Canvas& canvas) {
  // The light rim sets a red or blue lamp off from the dark face of a button that is on.
  DrawShape(canvas, RoundBox(canvas.area.adjusted(1, 1, -1, -1), 4), white);
  DrawShape(canvas, RoundBox(canvas.area.adjusted(2, 2, -2, -2), 3), Shaded(0.45));
  DrawShape(canvas, RoundBox(canvas.area.adjusted(3, 3, -3, -3), 2), lamp);
}

void DrawInkDrop(Canvas& canvas) {
  // The upper part stays free, because the program writes the temperature of the ink into the top left
  // corner.
  const QRectF area = canvas.area.adjusted(4, 14, -4, 0);
  DrawShape(canvas, Drop(area.adjusted(1, 0, -1, -1)), Shaded(0.65));
  DrawShape(canvas, Drop(area.adjusted(4, 6, -4, -4)), lamp);
  // A reflection of light near the left edge of the drop.
  const QPainterPath light = Drop(area.adjusted(9, 18, -9, -9)) - Drop(area.adjusted(14, 9, -4, -9));
  DrawShape(canvas, light, white);
}
