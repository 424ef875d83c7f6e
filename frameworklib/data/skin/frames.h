#pragma once

#include "frameworklib/data/skin/canvas.h"

// The frames of a skin: buttons, fields, panels and windows. The program draws them in any size. It keeps the
// outer `frameBorder` pixels at each side and stretches the rest. So between its corners, each side of a
// frame has to look the same all along.

enum class ButtonState { disabled, enabled, pressed, highlight, on, onDisabled };

/// Draws a button. Its states differ in shape too: an enabled button stands out, a pressed button is sunken,
/// a highlighted button has a ring, and a disabled button is flat. A button that is on is sunken and dark,
/// with a light stripe along its lower edge.
void DrawButton(Canvas& canvas, QRgb face, ButtonState state);
/// Draws a field for a value.
void DrawField(Canvas& canvas, QRgb ground, bool enabled);
/// Draws a frame around a group of controls.
void DrawGroupFrame(Canvas& canvas, int lineWidth, QRgb ground);
/// Draws the ground of a list or of a page's part. It looks sunken. With a transparent `ground` only its
/// border is drawn.
void DrawSunkenPanel(Canvas& canvas, QRgb ground);
/// Draws the ground of a window that lies over the page. It is opaque up to its edges, because the program
/// draws a shadow under it.
void DrawWindow(Canvas& canvas);
/// Draws the ground on which the handle of a scroll bar moves.
void DrawScrollTrough(Canvas& canvas);
