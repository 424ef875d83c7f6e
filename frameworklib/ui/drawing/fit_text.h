#pragma once

#include <cstdint>
#include <string_view>

#include "frameworklib/ui/drawing/dc.h"

/// Tries `font` and then smaller and smaller fonts, until the text is at most `width` pixels wide. Selects
/// and returns the font that fits, or UI_FONT_TINY when none does. `font` is a font of a control's style,
/// such as UI_FONT_BIG. The next smaller font after UI_FONT_DEFAULT is UI_FONT_SMALL.
std::uint32_t UI_FittingFont(TWFdc& dc, std::string_view text, int width, std::uint32_t font);

/// A caption of one or two lines.
struct TWFcaption {
  std::string_view above;  ///< the upper line; empty if the caption has one line
  std::string_view line;   ///< the lower line, or the only one
};

/// Returns the rectangle in `room` that the caption takes in the selected font. `format` combines a side
/// (DT_LEFT, DT_CENTER or DT_RIGHT) and a height (DT_VCENTER, DT_BOTTOM or, for the top, neither). A caption
/// that is higher than the room reaches out of it equally far at the top and at the bottom.
[[nodiscard]] TWFrect UI_PlaceCaption(const TWFdc& dc, const TWFcaption& caption, const TWFrect& room,
                                      unsigned format);

/// Tries `font` and then smaller and smaller fonts, until the caption fits into `room`. Selects the font that
/// fits, and returns the caption as it is to be drawn. A single line that does not fit in UI_FONT_SMALL is
/// broken at a blank, if `room` is large enough for the two lines. Otherwise the caption takes UI_FONT_TINY,
/// on one line or two. If it does not fit in that font either, the caption is returned as it was.
[[nodiscard]] TWFcaption UI_FitCaption(TWFdc& dc, const TWFcaption& caption, TWFsize room,
                                       std::uint32_t font);

/// Draws the caption in the selected font, at the place that UI_PlaceCaption returns. A line that is wider
/// than the room ends in an ellipsis.
void UI_DrawCaption(TWFdc& dc, const TWFcaption& caption, const TWFrect& room, unsigned format);
