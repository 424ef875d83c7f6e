#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

class QFont;

using TWFfont = std::shared_ptr<const QFont>;

/// The font of a style's font bits; null when the skin names none. Any thread.
[[nodiscard]] TWFfont UI_StyleFont(std::uint32_t style);

/// A font whose cell, from the highest to the lowest letter, is that many pixels high; 0: a usual one.
/// Any thread.
[[nodiscard]] TWFfont UI_MakeFont(std::string_view face, int cellHeight, bool bold = false);
