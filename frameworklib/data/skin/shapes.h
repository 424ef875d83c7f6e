#pragma once

#include <QPainterPath>

// Symbols of this machine that the icon font lacks. Each is one shape in the pixels of its picture.

[[nodiscard]] QPainterPath Drop(const QRectF& place);

enum class Direction { up = 0, right = 90, down = 180, left = 270 };  // degrees
/// `width` is that of the side it points away from.
[[nodiscard]] QPainterPath Triangle(QPointF centre, double width, Direction direction);
/// For movements: as bold as a square of `size` allows.
[[nodiscard]] QPainterPath BoldArrow(QPointF centre, double size, Direction direction);
[[nodiscard]] QPainterPath PlusOrMinus(bool plus, const QRectF& place);
/// Lines across the movement, for a finger to hold.
[[nodiscard]] QPainterPath Grip(const QRectF& place, Qt::Orientation lines);
[[nodiscard]] QPainterPath ClockMark();  ///< 14 x 14

// 44 x 44
[[nodiscard]] QPainterPath FabricRoll();
[[nodiscard]] QPainterPath BeltBack();
[[nodiscard]] QPainterPath HeadCleaning();
[[nodiscard]] QPainterPath Inks();

[[nodiscard]] QPainterPath HeadsUp();        ///< 32 x 32
[[nodiscard]] QPainterPath HeadsDown();      ///< 32 x 32
[[nodiscard]] QPainterPath Feed(bool more);  ///< 51 x 30
[[nodiscard]] QPainterPath FabricEdges();    ///< 36 x 22
[[nodiscard]] QPainterPath WidenerOpen();    ///< 40 x 28
[[nodiscard]] QPainterPath LowInk();         ///< 40 x 35

// 28 x 28
[[nodiscard]] QPainterPath RollStop();
[[nodiscard]] QPainterPath RollRun();
[[nodiscard]] QPainterPath RollSwing();
[[nodiscard]] QPainterPath Snowflake();
[[nodiscard]] QPainterPath Earth();  ///< the lower half; a flash has room above

// 60 x 60
[[nodiscard]] QPainterPath FabricEnd();
[[nodiscard]] QPainterPath FabricFold();
