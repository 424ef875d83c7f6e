#pragma once

#include <QPainterPath>

// Symbols of this machine that the icon font lacks. Each function returns one shape. The first functions take
// the place or size of the shape. The others draw it for a picture of one size, which the comments tell.
// "Fabric" is the media.

/// Returns a drop that fills `place`.
[[nodiscard]] QPainterPath Drop(const QRectF& place);

/// The direction in which a symbol points: by how many degrees it is turned clockwise from pointing up.
enum class Direction { up = 0, right = 90, down = 180, left = 270 };
/// Returns a triangle. `width` is the length of the side that lies opposite its tip.
[[nodiscard]] QPainterPath Triangle(QPointF centre, double width, Direction direction);
/// Returns a bold arrow that fills a square of `size` pixels.
[[nodiscard]] QPainterPath BoldArrow(QPointF centre, double size, Direction direction);
[[nodiscard]] QPainterPath PlusOrMinus(bool plus, const QRectF& place);
/// Returns the three lines on the handle of a scroll bar, which show that a finger can take the handle.
/// `lines` is the direction of the lines. They run across the direction in which the handle moves, so the
/// handle of an upright bar has level lines.
[[nodiscard]] QPainterPath Grip(const QRectF& place, Qt::Orientation lines);
/// Returns a clock of 14 x 14 pixels, for buttons that have to be held.
[[nodiscard]] QPainterPath ClockMark();

// Symbols of 44 x 44 pixels, for menus and commands: a roll of media, the belt on its way back, a print head
// that drops ink into a tray, and drops of ink.
[[nodiscard]] QPainterPath FabricRoll();
[[nodiscard]] QPainterPath BeltBack();
[[nodiscard]] QPainterPath HeadCleaning();
[[nodiscard]] QPainterPath Inks();

[[nodiscard]] QPainterPath HeadsUp();    ///< a print head that moves up from the media; 32 x 32 pixels
[[nodiscard]] QPainterPath HeadsDown();  ///< a print head that moves down to the media; 32 x 32 pixels
/// Returns a roll of media with a plus or a minus, for feeding more or less media. 51 x 30 pixels.
[[nodiscard]] QPainterPath Feed(bool more);
[[nodiscard]] QPainterPath FabricEdges();  ///< media between its two selvedges; 36 x 22 pixels
/// Returns two arrows that pull the media apart, crossed out: the widener, which spreads the media, does not
/// grip it. 40 x 28 pixels.
[[nodiscard]] QPainterPath WidenerOpen();
[[nodiscard]] QPainterPath LowInk();  ///< a drop that is nearly empty; 40 x 35 pixels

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
