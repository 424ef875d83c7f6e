#pragma once

#include <string>
#include <string_view>

// These functions show the colour of an ink on web pages. `code` is the ink's colour code (model/inks.h). An
// unknown code counts as 0, whose name is "Unused".

/// Returns the colour as "#RRGGBB", or as "#RRGGBBAA" for the transparent ink. Returns an empty text for the
/// code 0.
[[nodiscard]] std::string WebInkColour(int code);
/// Returns HTML that shows a drop in the colour of the ink, followed by `gap` and the name of the colour.
[[nodiscard]] std::string InkColourLabel(int code, std::string_view gap = "&nbsp;");
