#pragma once

#include "frameworklib/data/skin/canvas.h"

// What the program stretches to any size: it keeps the outer `frameBorder` pixels and repeats the rest, so
// all that is no corner is the same along each line.

enum class ButtonState { disabled, enabled, pressed, highlight, on, onDisabled };

/// States differ by shape too: enabled stands out, pressed is sunken, highlighted has a ring, disabled is
/// flat. What is on is sunken and dark, with a light foot.
void DrawButton(Canvas& canvas, QRgb face, ButtonState state);
void DrawField(Canvas& canvas, QRgb ground, bool enabled);
void DrawGroupFrame(Canvas& canvas, int lineWidth, QRgb ground);
void DrawSunkenPanel(Canvas& canvas, QRgb ground);
/// Opaque up to its edges: a shadow lies under it.
void DrawWindow(Canvas& canvas);
void DrawScrollTrough(Canvas& canvas);
