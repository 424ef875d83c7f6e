#include "frameworklib/ui/drawing/fit_text.h"

#include <algorithm>
#include <optional>

#include "frameworklib/ui/controls/style.h"

namespace {

/// Pixels of a line's height that the letters hardly use. So two lines can overlap by that much, and a
/// caption can be higher than its room by that much.
constexpr int leading = 2;

/// Returns the font to try when a text is too large in `font`. Most fonts are numbered by their size, in
/// steps of UI_FONT_TINY. UI_FONT_DEFAULT has the number 0, and is followed by UI_FONT_SMALL. UI_FONT_BOOT
/// has a higher number than UI_FONT_HUGE and UI_FONT_BIG, although it is smaller in the skins. So after
/// UI_FONT_BOOT these two are tried in vain, and then the smaller fonts.
std::uint32_t NextSmaller(std::uint32_t font) {
  return font == UI_FONT_DEFAULT ? UI_FONT_SMALL : font - UI_FONT_TINY;
}

/// Returns the size in pixels that the caption takes in the selected font.
TWFsize Extent(const TWFdc& dc, const TWFcaption& caption) {
  const TWFsize line = dc.GetTextExtent(caption.line);
  if (caption.above.empty()) return line;
  return {std::max(line.width, dc.GetTextExtent(caption.above).width), 2 * line.height - leading};
}

/// Returns true when `room` is large enough for the caption in the selected font. The caption may be higher
/// than the room by `leading` pixels, because the letters hardly use these.
bool Fits(const TWFdc& dc, const TWFcaption& caption, TWFsize room) {
  const TWFsize size = Extent(dc, caption);
  return size.width <= room.width && size.height - leading <= room.height;
}

/// Breaks the line at a blank, such that both halves fit into `room` and the wider half is as narrow as
/// possible. Returns nothing when no two halves fit.
std::optional<TWFcaption> Broken(const TWFdc& dc, std::string_view line, TWFsize room) {
  std::optional<TWFcaption> best;
  // A blank at the very beginning does not count, because it would leave the upper line empty.
  for (std::size_t at = line.find(' ', 1); at != std::string_view::npos; at = line.find(' ', at + 1)) {
    const TWFcaption two{line.substr(0, at), line.substr(at + 1)};
    if (!Fits(dc, two, room)) continue;
    best = two;
    // From now on the room is only as wide as the wider half. So a later blank is taken only if neither of
    // its halves is wider than that.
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
  // The free pixels beside and below the caption. They are negative when the caption is larger than the room.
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
    // In a larger font a caption that does not fit gets smaller letters at once. Only in the two smallest
    // fonts is it also tried on two lines.
    if (caption.above.empty() && (font == UI_FONT_SMALL || font == UI_FONT_TINY)) {
      if (const auto two = Broken(dc, caption.line, room)) return *two;
    }
    if (font == UI_FONT_TINY) return caption;
  }
}

void UI_DrawCaption(TWFdc& dc, const TWFcaption& caption, const TWFrect& room, unsigned format) {
  const TWFrect place = UI_PlaceCaption(dc, caption, room, format);
  // The lines get the whole width of the room, so that a line that is too wide is cut there. The upper line
  // stands at the top of this rectangle, and the lower or only line at its bottom.
  const TWFrect lines{room.left, place.top, room.right, place.bottom};
  const unsigned side = (format & (DT_CENTER | DT_RIGHT)) | DT_SINGLELINE | DT_END_ELLIPSIS;
  dc.DrawText(caption.above, lines, side);
  dc.DrawText(caption.line, lines, side | DT_BOTTOM);
}
