#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class QFont;

using TWFfont = std::shared_ptr<const QFont>;

/// The font of a style's font bits; null when the skin names none. Any thread.
[[nodiscard]] TWFfont UI_StyleFont(std::uint32_t style);

/// A font whose cell, from the highest to the lowest letter, is `cellHeight` pixels high, or 16 when that is
/// 0. Any thread.
[[nodiscard]] TWFfont UI_MakeFont(std::string_view face, int cellHeight, bool bold = false);

/// A font of one of the font `files`, with an em of `size` pixels; a plain sans-serif one when none of them
/// has that family. Bold for the style "Bold", else regular. GUI thread.
[[nodiscard]] TWFfont UI_CreateSkinFont(std::string_view family, int size, std::string_view style,
                                        std::span<const std::string> files);

/// The paths of the files in the chosen skin's folder "Fonts".
[[nodiscard]] std::vector<std::string> UI_SkinFontFiles();
