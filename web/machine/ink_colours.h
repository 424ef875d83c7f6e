#pragma once

#include <string>
#include <string_view>

// How the web shows an ink's colour. An unknown code counts as 0, "Unused".

/// "#RRGGBB", with an opacity behind it for the transparent ink; empty for code 0.
[[nodiscard]] std::string WebInkColour(int code);
/// HTML: a drop of that colour, then `gap` and the colour's name.
[[nodiscard]] std::string InkColourLabel(int code, std::string_view gap = "&nbsp;");
