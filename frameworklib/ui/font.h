#pragma once

#include <cstdint>
#include <memory>

class QFont;

using TWFfont = std::shared_ptr<const QFont>;

/// The font of a style's font bits; null when the skin names none. Any thread.
[[nodiscard]] TWFfont UI_StyleFont(std::uint32_t style);
