#pragma once

#include <cstdint>
#include <string_view>

#include "frameworklib/ui/drawing/dc.h"

/// The largest font, from `font` down to UI_FONT_TINY, in which the text is at most `width` pixels wide;
/// UI_FONT_TINY where none is. It is selected in `dc`.
std::uint32_t UI_FittingFont(TWFdc& dc, std::string_view text, int width, std::uint32_t font);
