#include "frameworklib/data/skin/shapes.h"

#include <QLineF>
#include <QPainterPathStroker>
#include <QPolygonF>
#include <QTransform>

namespace {

/// Returns the shape of a line that is drawn with the given width. Its ends and corners are round.
QPainterPath Outline(const QPainterPath& line, double width) {
  QPainterPathStroker stroker;
  stroker.setWidth(width);
  stroker.setCapStyle(Qt::RoundCap);
  stroker.setJoinStyle(Qt::RoundJoin);
  return stroker.createStroke(line).simplified();
}

/// Turns a shape that points up into another direction, around the point 0, 0.
QPainterPath Turned(const QPainterPath& shape, Direction direction) {
  return QTransform().rotate(static_cast<int>(direction)).map(shape);
}

/// Returns the shape of a line through the points.
QPainterPath Line(const QPolygonF& points, double width) {
  QPainterPath line;
  line.addPolygon(points);
  return Outline(line, width);
}

QPainterPath Box(double x, double y, double width, double height, double corner = 0) {
  QPainterPath box;
  box.addRoundedRect(x, y, width, height, corner, corner);
  return box;
}

QPainterPath Disc(QPointF centre, double radius) {
  QPainterPath disc;
  disc.addEllipse(centre, radius, radius);
  return disc;
}

/// Returns an arrow from its tail to its tip. `width` is that of its line, and its head is three times as
/// wide.
QPainterPath Arrow(QPointF tail, QPointF tip, double width) {
  // The arrow is drawn with its tip at 0, 0 and its tail at the right, and then turned and moved into its
  // place. The angle gets a minus, because QLineF counts angles counterclockwise and QTransform clockwise.
  const QLineF back(tip, tail);
  QPainterPath arrow;
  arrow.addPolygon(QPolygonF({{0, 0},
                              {1.7 * width, 1.5 * width},
                              {1.7 * width, 0.5 * width},
                              {back.length(), 0.5 * width},
                              {back.length(), -0.5 * width},
                              {1.7 * width, -0.5 * width},
                              {1.7 * width, -1.5 * width}}));
  arrow.closeSubpath();
  return QTransform().translate(tip.x(), tip.y()).rotate(-back.angle()).map(arrow);
}

/// Returns a roll of media as seen from its end.
QPainterPath Roll(QPointF centre, double radius) {
  return Disc(centre, radius) - Disc(centre, 0.66 * radius) + Disc(centre, 0.4 * radius) -
         Disc(centre, 0.16 * radius);
}

/// Returns a print head as seen from the side, with its nozzles at the bottom.
QPainterPath Head(double x, double y, double width, double height) {
  QPainterPath head =
      Box(x, y, width, 0.65 * height, 2) + Box(x + 0.15 * width, y + 0.5 * height, 0.7 * width, 0.5 * height);
  return head - Box(x + 0.15 * width, y + 0.22 * height, 0.7 * width, 0.14 * height);
}

/// Returns a print head above the media, with an arrow beside it.
QPainterPath Heads(double headTop, QPointF tail, QPointF tip) {
  return Head(1, headTop, 19, 13) + Arrow(tail, tip, 4) + Box(1, 28, 30, 3);
}

}  // namespace

QPainterPath Drop(const QRectF& place) {
  const double width = place.width();
  const double height = place.height();
  const double middle = place.center().x();
  // The lower end is a half circle with its centre at the height `belly`. Two curves join it to the tip.
  const double belly = place.bottom() - width / 2;
  QPainterPath drop({middle, place.top()});
  drop.cubicTo({middle + 0.1 * width, place.top() + 0.2 * height}, {place.right(), belly - 0.25 * height},
               {place.right(), belly});
  drop.arcTo(QRectF(place.left(), place.bottom() - width, width, width), 0, -180);
  drop.cubicTo({place.left(), belly - 0.25 * height}, {middle - 0.1 * width, place.top() + 0.2 * height},
               {middle, place.top()});
  return drop;
}

QPainterPath Triangle(QPointF centre, double width, Direction direction) {
  const double height = 0.7 * width;
  QPainterPath triangle;
  triangle.addPolygon(QPolygonF({{0, -height / 2}, {width / 2, height / 2}, {-width / 2, height / 2}}));
  triangle.closeSubpath();
  return Turned(triangle, direction).translated(centre);
}

QPainterPath BoldArrow(QPointF centre, double size, Direction direction) {
  return Turned(Arrow({0, size / 2}, {0, -size / 2}, size / 3), direction).translated(centre);
}

QPainterPath PlusOrMinus(bool plus, const QRectF& place) {
  const double size = place.width();
  const QPainterPath bar = Box(-size / 2, -size / 7, size, 2 * size / 7, 1);
  return (plus ? bar + QTransform().rotate(90).map(bar) : bar).translated(place.center());
}

QPainterPath Grip(const QRectF& place, Qt::Orientation lines) {
  QPainterPath grip;
  for (int i = 0; i < 3; ++i) {
    grip += lines == Qt::Horizontal ? Box(place.left(), place.top() + 5 * i, place.width(), 2)
                                    : Box(place.left() + 5 * i, place.top(), 2, place.height());
  }
  return grip;
}

QPainterPath ClockMark() {
  return Disc({7, 7}, 7) - Line({{7, 3}, {7, 7.5}, {10, 9.5}}, 1.8);
}

QPainterPath FabricRoll() {
  // The roll, and the media that leaves it.
  return Roll({17, 19}, 16) + Box(17, 31, 26, 4);
}

QPainterPath BeltBack() {
  // The belt around its two rollers, and an arrow above.
  const QPainterPath belt = Box(1, 20, 42, 20, 10) - Box(5, 24, 34, 12, 6);
  return belt + Disc({11, 30}, 3.5) + Disc({33, 30}, 3.5) + Arrow({36, 9}, {7, 9}, 5);
}

QPainterPath HeadCleaning() {
  // A print head, three drops, and the tray.
  return Head(7, 1, 30, 19) + Drop({10, 23, 6, 10}) + Drop({19, 25, 6, 10}) + Drop({28, 23, 6, 10}) +
         (Box(2, 33, 40, 10, 3) - Box(6, 30, 32, 9));
}

QPainterPath Inks() {
  return Drop({13, 0, 18, 24}) + Drop({2, 19, 18, 24}) + Drop({24, 19, 18, 24});
}

QPainterPath HeadsUp() {
  return Heads(1, {26, 25}, {26, 2});
}
QPainterPath HeadsDown() {
  return Heads(12, {26, 2}, {26, 25});
}

QPainterPath Feed(bool more) {
  return Roll({12, 13}, 11) + Box(12, 21, 19, 3) + PlusOrMinus(more, {33, 5, 17, 17});
}

QPainterPath FabricEdges() {
  QPainterPath fabric = Box(0, 0, 5, 22, 1) + Box(31, 0, 5, 22, 1);
  for (int thread = 0; thread < 4; ++thread) fabric += Box(7, 2 + 5.3 * thread, 22, 2);
  return fabric;
}

QPainterPath WidenerOpen() {
  const QPainterPath pull = Arrow({17, 14}, {1, 14}, 5) + Arrow({23, 14}, {39, 14}, 5);
  const QPolygonF across(QList<QPointF>{{9, 26}, {31, 2}});
  // The wider line cuts a gap into the arrows, so that the line across them stands out.
  return pull - Line(across, 7) + Line(across, 3);
}

QPainterPath LowInk() {
  // The outline of a drop, with ink only at the bottom. On the page of the ink supply it takes turns with the
  // picture of a full drop, so both drops have the same size there.
  const QPainterPath drop = Drop({9.5, 6, 21, 28.5});
  const QPainterPath inside = Drop({12.3, 11, 15.4, 21});
  return drop - (inside - Box(9.5, 27.5, 21, 8));
}

QPainterPath RollStop() {
  return Disc({14, 14}, 13) - Box(9, 9, 10, 10);
}
QPainterPath RollRun() {
  return Disc({14, 14}, 13) - Triangle({15, 14}, 14, Direction::right);
}

QPainterPath RollSwing() {
  return Arrow({1, 4}, {27, 4}, 2.7) + Arrow({27, 24}, {1, 24}, 2.7);
}

QPainterPath Snowflake() {
  const QPainterPath arm = Line({{0, 0}, {0, -12}}, 2.4) + Line({{-3.6, -11}, {0, -7.4}, {3.6, -11}}, 2.2);
  QPainterPath flake;
  for (int turn = 0; turn < 360; turn += 60) flake += QTransform().translate(14, 14).rotate(turn).map(arm);
  return flake;
}

QPainterPath Earth() {
  return Box(5, 19, 18, 2.4) + Box(8.5, 22.6, 11, 2.2) + Box(12, 25.8, 4, 2.2);
}

QPainterPath FabricEnd() {
  // The roll, the media that leaves it, dashes where the media is missing, and the belt.
  return Disc({17, 24}, 15) - Disc({17, 24}, 11.5) + Disc({17, 24}, 5) + Box(17, 35.5, 14, 3.5) +
         Box(35, 35.5, 5, 3.5) + Box(44, 35.5, 5, 3.5) + Box(53, 35.5, 5, 3.5) + Box(2, 48, 56, 4);
}

QPainterPath FabricFold() {
  // The media with its fold, drawn as one line, and the belt below.
  QPainterPath web({3, 42});
  web.lineTo(17, 42);
  web.cubicTo({35, 42}, {10, 12}, {30, 12});
  web.cubicTo({50, 12}, {25, 42}, {43, 42});
  web.lineTo(57, 42);
  return Outline(web, 5) + Box(2, 48, 56, 4);
}
