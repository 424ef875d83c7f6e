#pragma once

#include "frameworklib/data/skin/canvas.h"

// The frames of a skin: buttons, fields, panels and windows. The program draws them in any size. It keeps the
// outer `frameBorder` pixels at each side and stretches the rest. So between its corners, each side of a
// frame has to look the same all along.

/// The states of a button for which a skin has pictures. A button that flashes while its command runs
/// changes between `pressed` and `highlight`. `on` is for a button whose function is switched on.
enum class ButtonState { disabled, enabled, pressed, highlight, on, onDisabled };

/// Draws a button. Its states differ in shape too: an enabled button stands out, a pressed button is sunken,
/// a highlighted button has a ring, and a disabled button is flat. A button that is on is sunken and dark,
/// with a light stripe along its lower edge. `face` is the button's colour. It is not used while the button
/// is pressed or on, because these states have colours of their own.
void DrawButton(Canvas& canvas, QRgb face, ButtonState state);
/// Draws the field in which a value stands. `ground` is the colour behind the value.
void DrawField(Canvas& canvas, QRgb ground, bool enabled);
/// Draws a frame around a group of controls. `ground` fills the area inside the frame, and can be
/// transparent. `lineWidth` is in pixels.
void DrawGroupFrame(Canvas& canvas, int lineWidth, QRgb ground);
/// Draws the ground of a list or of a page's part. It looks sunken. With a transparent `ground` only its
/// border is drawn.
void DrawSunkenPanel(Canvas& canvas, QRgb ground);
/// Draws the ground of a window that lies over the page. It is opaque up to its edges. Otherwise the
/// shadow that the program draws under it would shine through there.
void DrawWindow(Canvas& canvas);
/// Draws the ground on which the handle of a scroll bar moves.
void DrawScrollTrough(Canvas& canvas);
