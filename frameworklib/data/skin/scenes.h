#pragma once

#include "frameworklib/data/skin/canvas.h"

// Grounds, message boxes, and the large pictures of the start-up page.

void DrawGround(Canvas& canvas);
void DrawKeyboardGround(Canvas& canvas);
void DrawNight(Canvas& canvas);
void DrawStandby(Canvas& canvas);
/// The head of the page ground with a line below it, which runs around the symbol that closes the panel.
void DrawTab(Canvas& canvas);

/// The message is written right of the symbol.
void DrawMessageBox(Canvas& canvas, std::string_view symbol, QRgb colour);

void DrawModel(Canvas& canvas, std::string_view name);
void DrawEmergencyStop(Canvas& canvas);
/// `symbol` on the larger `plate`, a symbol too.
void DrawSign(Canvas& canvas, std::string_view plate, std::string_view symbol);
void DrawLargeButton(Canvas& canvas, std::string_view symbol);

/// A warning on the page: `symbol`, drawn on 60 x 60 pixels, on a plate as high as the canvas.
void DrawWarning(Canvas& canvas, const QPainterPath& symbol);

void DrawLogo(Canvas& canvas);

/// What the program recolours.
void DrawRoundLamp(Canvas& canvas);
void DrawBarLamp(Canvas& canvas);
void DrawInkDrop(Canvas& canvas);
