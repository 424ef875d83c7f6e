#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class QFont;

/// A font, which any thread can use, because nobody changes it.
using TWFfont = std::shared_ptr<const QFont>;

/// Returns the skin's font for the style of a control (UI_FONT_DEFAULT and so on), or null when no skin has
/// named a font for it so far. Any thread.
[[nodiscard]] TWFfont UI_StyleFont(std::uint32_t style);

/// Returns a font whose lines, from the highest to the lowest letter, are at most `cellHeight` pixels high. A
/// `cellHeight` of 0 or less stands for 16. Any thread.
[[nodiscard]] TWFfont UI_MakeFont(std::string_view face, int cellHeight, bool bold = false);

/// Returns a font of that family out of the font `files`, or a plain sans-serif font when none of the files
/// has the family. `size` is the font's nominal size (its em), in pixels. The `style` "Bold" gives a bold
/// font, and any other a regular one. GUI thread.
[[nodiscard]] TWFfont UI_CreateSkinFont(std::string_view family, int size, std::string_view style,
                                        std::span<const std::string> files);

/// Returns the paths of the font files of the chosen skin. They lie in its folder "Fonts".
[[nodiscard]] std::vector<std::string> UI_SkinFontFiles();
