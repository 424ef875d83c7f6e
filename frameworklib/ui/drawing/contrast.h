#pragma once

#include <optional>

#include "frameworklib/ui/drawing/dc.h"

// Pages choose the colours of their texts, and skins the colours of the grounds. These functions keep every
// text readable on its ground.

inline constexpr TWFcolour UI_BLACK = UI_RGB(0, 0, 0);
inline constexpr TWFcolour UI_WHITE = UI_RGB(255, 255, 255);

/// The ratio of the lighter to the darker of two colours, as the accessibility guidelines of the web define
/// it: from 1 to 21.
[[nodiscard]] double UI_Contrast(TWFcolour one, TWFcolour other);

/// Whether black is easier to read on the colour than white.
[[nodiscard]] bool UI_IsLight(TWFcolour colour);

/// What a text is drawn with.
struct TWFink {
  TWFcolour colour = 0;
  std::optional<TWFcolour> outline = {};
};

/// `colour`, made darker or on a dark ground lighter until it has at least `contrast`. A bright colour such
/// as yellow would turn into another one: on a light ground it stays and gets a dark outline.
[[nodiscard]] TWFink UI_ReadableInk(TWFcolour colour, TWFcolour ground, double contrast);
