#include "frameworklib/ui/drawing/fit_text.h"

#include <algorithm>
#include <optional>

#include "frameworklib/ui/controls/style.h"

namespace {

/// Pixels at the top and bottom of a line, together, that letters hardly use. Lines overlap by as much.
constexpr int leading = 2;

std::uint32_t NextSmaller(std::uint32_t font) {
  return font == UI_FONT_DEFAULT ? UI_FONT_SMALL : font - UI_FONT_TINY;
}

TWFsize Extent(const TWFdc& dc, const TWFcaption& caption) {
  const TWFsize line = dc.GetTextExtent(caption.line);
  if (caption.above.empty()) return line;
  return {std::max(line.width, dc.GetTextExtent(caption.above).width), 2 * line.height - leading};
}

bool Fits(const TWFdc& dc, const TWFcaption& caption, TWFsize room) {
  const TWFsize size = Extent(dc, caption);
  return size.width <= room.width && size.height - leading <= room.height;
}

/// The two most even lines that fit.
std::optional<TWFcaption> Broken(const TWFdc& dc, std::string_view line, TWFsize room) {
  std::optional<TWFcaption> best;
  for (std::size_t at = line.find(' ', 1); at != std::string_view::npos; at = line.find(' ', at + 1)) {
    const TWFcaption two{line.substr(0, at), line.substr(at + 1)};
    if (!Fits(dc, two, room)) continue;
    best = two;
    room.width = Extent(dc, two).width;
  }
  return best;
}

}  // namespace

std::uint32_t UI_FittingFont(TWFdc& dc, std::string_view text, int width, std::uint32_t font) {
  for (;; font = NextSmaller(font)) {
    dc.SelectStyleFont(font);
    if (font == UI_FONT_TINY || dc.GetTextExtent(text).width <= width) return font;
  }
}

TWFrect UI_PlaceCaption(const TWFdc& dc, const TWFcaption& caption, const TWFrect& room, unsigned format) {
  const TWFsize size = Extent(dc, caption);
  const int beside = room.right - room.left - size.width, spare = room.bottom - room.top - size.height;
  const bool isCentred = (format & DT_VCENTER) != 0 || spare < 0;
  const int left = room.left + ((format & DT_CENTER) != 0  ? beside / 2
                                : (format & DT_RIGHT) != 0 ? beside
                                                           : 0);
  const int top = room.top + (isCentred ? spare / 2 : (format & DT_BOTTOM) != 0 ? spare : 0);
  return {left, top, left + size.width, top + size.height};
}

TWFcaption UI_FitCaption(TWFdc& dc, const TWFcaption& caption, TWFsize room, std::uint32_t font) {
  for (;; font = NextSmaller(font)) {
    dc.SelectStyleFont(font);
    if (Fits(dc, caption, room)) return caption;
    if (caption.above.empty() && (font == UI_FONT_SMALL || font == UI_FONT_TINY)) {
      if (const auto two = Broken(dc, caption.line, room)) return *two;
    }
    if (font == UI_FONT_TINY) return caption;
  }
}

void UI_DrawCaption(TWFdc& dc, const TWFcaption& caption, const TWFrect& room, unsigned format) {
  const TWFrect place = UI_PlaceCaption(dc, caption, room, format);
  const TWFrect lines{room.left, place.top, room.right, place.bottom};
  const unsigned side = (format & (DT_CENTER | DT_RIGHT)) | DT_SINGLELINE | DT_END_ELLIPSIS;
  dc.DrawText(caption.above, lines, side);
  dc.DrawText(caption.line, lines, side | DT_BOTTOM);
}
