#pragma once

#include <optional>

#include "frameworklib/ui/drawing/dc.h"

// Pages choose the colours of their texts, skins those of the grounds. This keeps each readable on the other.

inline constexpr TWFcolour UI_BLACK = UI_RGB(0, 0, 0);
inline constexpr TWFcolour UI_WHITE = UI_RGB(255, 255, 255);

/// The ratio of the lighter to the darker of two colours, as the accessibility guidelines of the web define
/// it: from 1 to 21.
[[nodiscard]] double UI_Contrast(TWFcolour one, TWFcolour other);

/// Whether black stands off it better than white.
[[nodiscard]] bool UI_IsLight(TWFcolour colour);

/// What a text is drawn with.
struct TWFink {
  TWFcolour colour = 0;
  std::optional<TWFcolour> outline = {};
};

/// `colour` with at least that contrast on `ground`. It is made as much darker, or on a dark ground lighter,
/// as that takes; a bright colour such as yellow, which would turn into another one, gets a dark outline.
[[nodiscard]] TWFink UI_ReadableInk(TWFcolour colour, TWFcolour ground, double contrast);
