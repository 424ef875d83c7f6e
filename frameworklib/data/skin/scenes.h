#pragma once

#include "frameworklib/data/skin/canvas.h"

// The large pictures of a skin: the grounds of pages, the message boxes, and what the start-up page shows.
// Also the lamps and the ink drop.

/// Draws the ground of a page.
void DrawGround(Canvas& canvas);
/// Draws the ground of the keyboard, with a darker tray under the keys.
void DrawKeyboardGround(Canvas& canvas);
/// Draws the dark ground of the start-up page.
void DrawNight(Canvas& canvas);
/// Draws the standby page, which asks for a touch.
void DrawStandby(Canvas& canvas);
/// Draws the upper part of a page's ground while the dryer's own panel covers the lower part. A line parts
/// both, and runs around the symbol that closes the dryer's panel.
void DrawTab(Canvas& canvas);

/// Draws a message box with `symbol` on a ground of `colour` at its left. The program writes the message
/// beside it.
void DrawMessageBox(Canvas& canvas, std::string_view symbol, QRgb colour);

/// Draws the name of a model above its carriage, beam and media.
void DrawModel(Canvas& canvas, std::string_view name);
/// Draws the sign for an emergency stop.
void DrawEmergencyStop(Canvas& canvas);
/// Draws a warning sign: `symbol` on a `plate`, which is a symbol of the icon font too.
void DrawSign(Canvas& canvas, std::string_view plate, std::string_view symbol);
/// Draws a button with a large symbol.
void DrawLargeButton(Canvas& canvas, std::string_view symbol);

/// Draws a warning for the operator's pages: `symbol` on a yellow plate, which is as high as the canvas.
/// `symbol` has to be drawn for 60 x 60 pixels.
void DrawWarning(Canvas& canvas, const QPainterPath& symbol);

/// Draws the logo of the web pages.
void DrawLogo(Canvas& canvas);

// The program recolours these pictures, so they are drawn in the colour `lamp`.
void DrawRoundLamp(Canvas& canvas);
void DrawBarLamp(Canvas& canvas);
void DrawInkDrop(Canvas& canvas);
