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
/// Draws the ground of a page while its lower part is covered by the panel of another program, which runs the
/// dryer. The picture shows only the upper part, which ends with a line. Around the symbol that closes the
/// dryer's panel the line rises like the tab of a folder.
void DrawTab(Canvas& canvas);

/// Draws a message box with `symbol` on a ground of `colour` at its left. The program writes the message
/// beside it.
void DrawMessageBox(Canvas& canvas, std::string_view symbol, QRgb colour);

/// Draws the picture of a model for the start-up page: its name, and below that a carriage on its beam, with
/// the media.
void DrawModel(Canvas& canvas, std::string_view name);
/// Draws the sign for an emergency stop: the red button on its yellow plate.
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

/// Draws a round lamp in the colour `lamp`, which the program replaces by the colour that the lamp is to
/// show.
void DrawRoundLamp(Canvas& canvas);
/// Draws a lamp that stands as a small bar in a button or label. The program replaces the colour `lamp` by
/// the colour that the lamp is to show.
void DrawBarLamp(Canvas& canvas);
/// Draws a drop of ink in the colour `lamp`, which the program replaces by the colour of the ink.
void DrawInkDrop(Canvas& canvas);
