#include "frameworklib/ui/drawing/fit_text.h"

#include "frameworklib/ui/controls/style.h"

std::uint32_t UI_FittingFont(TWFdc& dc, std::string_view text, int width, std::uint32_t font) {
  for (;; font -= UI_FONT_TINY) {
    dc.SelectStyleFont(font);
    if (font <= UI_FONT_TINY || dc.GetTextExtent(text).width <= width) return font;
  }
}
