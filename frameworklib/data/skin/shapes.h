#pragma once

#include <QPainterPath>

// Symbols of this machine that the icon font lacks. Each function returns one shape, in the pixels of the
// picture for which it is made. The comments tell the size of that picture. "Fabric" is the media.

/// Returns a drop that fills `place`.
[[nodiscard]] QPainterPath Drop(const QRectF& place);

/// The direction in which a symbol points, in degrees clockwise from above.
enum class Direction { up = 0, right = 90, down = 180, left = 270 };
/// Returns a triangle. `width` is the length of the side that lies opposite its tip.
[[nodiscard]] QPainterPath Triangle(QPointF centre, double width, Direction direction);
/// Returns a bold arrow that fills a square of `size` pixels.
[[nodiscard]] QPainterPath BoldArrow(QPointF centre, double size, Direction direction);
[[nodiscard]] QPainterPath PlusOrMinus(bool plus, const QRectF& place);
/// Returns the three lines on the handle of a scroll bar, which show that a finger can take it. They run
/// across the direction in which the handle moves.
[[nodiscard]] QPainterPath Grip(const QRectF& place, Qt::Orientation lines);
/// Returns a clock of 14 x 14 pixels, for buttons that have to be held.
[[nodiscard]] QPainterPath ClockMark();

// Symbols of 44 x 44 pixels, for menus and commands: a roll of media, the belt on its way back, a print head
// that drops ink into a tray, and drops of ink.
[[nodiscard]] QPainterPath FabricRoll();
[[nodiscard]] QPainterPath BeltBack();
[[nodiscard]] QPainterPath HeadCleaning();
[[nodiscard]] QPainterPath Inks();

[[nodiscard]] QPainterPath HeadsUp();    ///< a print head that moves up from the media; 32 x 32
[[nodiscard]] QPainterPath HeadsDown();  ///< a print head that moves down to the media; 32 x 32
/// Returns a roll of media with a plus or a minus, for feeding more or less media. 51 x 30 pixels.
[[nodiscard]] QPainterPath Feed(bool more);
[[nodiscard]] QPainterPath FabricEdges();  ///< media between its two selvedges; 36 x 22
/// Returns two arrows that pull the media apart, crossed out: the widener does not grip the media. 40 x 28
/// pixels.
[[nodiscard]] QPainterPath WidenerOpen();
[[nodiscard]] QPainterPath LowInk();  ///< a drop that is nearly empty; 40 x 35

// Symbols of 28 x 28 pixels. The first three tell what the moving roll does: it stands, follows the belt, or
// swings.
[[nodiscard]] QPainterPath RollStop();
[[nodiscard]] QPainterPath RollRun();
[[nodiscard]] QPainterPath RollSwing();
[[nodiscard]] QPainterPath Snowflake();
[[nodiscard]] QPainterPath Earth();  ///< the symbol for electrical earth, in the lower half of the picture

// Symbols of 60 x 60 pixels, for warnings: the media comes to its end, or has a fold.
[[nodiscard]] QPainterPath FabricEnd();
[[nodiscard]] QPainterPath FabricFold();
