#pragma once

#include <optional>

#include "frameworklib/ui/drawing/dc.h"

// Pages choose the colours of their texts, and skins choose the colours of the grounds on which the texts
// stand. These functions keep every text readable on its ground.

inline constexpr TWFcolour UI_BLACK = UI_RGB(0, 0, 0);
inline constexpr TWFcolour UI_WHITE = UI_RGB(255, 255, 255);

/// Returns the contrast between two colours, from 1 for equal colours to 21 for black and white. The
/// accessibility guidelines of the web define it as the ratio of the lighter colour's luminance to that of
/// the darker colour.
[[nodiscard]] double UI_Contrast(TWFcolour one, TWFcolour other);

/// Returns true when black is easier to read on the colour than white.
[[nodiscard]] bool UI_IsLight(TWFcolour colour);

/// The colours with which a text is drawn.
struct TWFink {
  TWFcolour colour = 0;
  std::optional<TWFcolour> outline = {};  ///< around each letter, if there is a colour
};

/// Returns `colour` if its contrast with `ground` is at least `contrast`. Otherwise the colour gets darker on
/// a light ground, and lighter on a dark ground, until the contrast is reached or the colour is black or
/// white. A bright colour such as yellow would look like another colour if it got darker. So on a light
/// ground it stays as it is and gets a black outline.
[[nodiscard]] TWFink UI_ReadableInk(TWFcolour colour, TWFcolour ground, double contrast);
