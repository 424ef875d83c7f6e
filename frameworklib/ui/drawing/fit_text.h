#pragma once

#include <cstdint>
#include <string_view>

#include "frameworklib/ui/drawing/dc.h"

/// Selects in `dc`, and returns, the largest font from `font` down in which the text is at most `width`
/// pixels wide; UI_FONT_TINY where none is small enough. After UI_FONT_DEFAULT comes UI_FONT_SMALL.
std::uint32_t UI_FittingFont(TWFdc& dc, std::string_view text, int width, std::uint32_t font);

/// A caption of one line, or of two.
struct TWFcaption {
  std::string_view above;  ///< empty: there is one line
  std::string_view line;
};

/// Where the caption lies in `room`, in the selected font. `format` is a side (DT_LEFT ...) and a height
/// (DT_BOTTOM ...); a caption that is higher than the room stands out evenly at top and bottom.
[[nodiscard]] TWFrect UI_PlaceCaption(const TWFdc& dc, const TWFcaption& caption, const TWFrect& room,
                                      unsigned format);

/// Selects the largest font, from `font` down, in which the caption fits into `room`. Before one line takes
/// the smallest font it is broken at a blank, where two lines have room. Returns what is to be drawn.
[[nodiscard]] TWFcaption UI_FitCaption(TWFdc& dc, const TWFcaption& caption, TWFsize room,
                                       std::uint32_t font);

/// Draws the caption in the selected font, where UI_PlaceCaption says. A line that is too wide ends in an
/// ellipsis.
void UI_DrawCaption(TWFdc& dc, const TWFcaption& caption, const TWFrect& room, unsigned format);
