// How widgets look.
#include <QImage>
#include <algorithm>
#include <array>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/drawing/fit_text.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/wnd.h"

namespace {

constexpr TWFcolour black = UI_RGB(0, 0, 0);
constexpr TWFcolour white = UI_RGB(255, 255, 255);
constexpr TWFcolour grey = UI_RGB(150, 150, 150);
constexpr TWFcolour blue = UI_RGB(0, 0, 255);
constexpr int opaque = 255;
constexpr int faint = 100;

/// By the alignment bits of a style.
constexpr std::array<unsigned, 11> captionFormats = {
    DT_BOTTOM | DT_LEFT,                     // UI_BOTTOMLEFT
    DT_BOTTOM | DT_CENTER,                   // UI_BOTTOMCENTER
    DT_BOTTOM | DT_RIGHT,                    // UI_BOTTOMRIGHT
    DT_VCENTER | DT_LEFT,                    // UI_LEFT
    DT_VCENTER | DT_CENTER,                  // UI_CENTER
    DT_VCENTER | DT_RIGHT,                   // UI_RIGHT
    DT_LEFT,                                 // UI_TOPLEFT
    DT_CENTER,                               // UI_TOPCENTER
    DT_RIGHT,                                // UI_TOPRIGHT
    DT_VCENTER | DT_LEFT | DT_END_ELLIPSIS,  // UI_LEFT_ELLIPSIS
    DT_VCENTER | DT_LEFT,                    // UI_LEFT_FIT
};
constexpr std::array<unsigned, 3> columnFormats = {DT_LEFT, DT_CENTER, DT_RIGHT};

/// The picture of a lamp; `colour` beyond the last one means `fallback`, and unlit where that is none either.
template <class Lamps>
const auto& LampOf(const Lamps& lamps, std::int64_t colour, std::uint32_t fallback) {
  const auto exists = [&](std::int64_t c) { return c >= 0 && c < static_cast<std::int64_t>(lamps.size()); };
  return lamps[static_cast<std::size_t>(exists(colour) ? colour : exists(fallback) ? fallback : 0)];
}

bool IsAlignedLeft(std::uint32_t style) {
  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  return alignment == UI_BOTTOMLEFT || alignment == UI_LEFT || alignment == UI_TOPLEFT;
}

}  // namespace

void TWFwidget::Draw() {
  if (id == 0) return;
  const auto lock = Lock();
  if (IsBuiltOutOfSight()) {
    stale_ = true;
    if (IsShown()) TakeState(state_);
    return;
  }
  if (!listed) return;

  const std::vector<TWFwidget*> stack = LinkedStack();
  for (const TWFwidget* widget : stack) {
    window->RestoreBackground(widget->x, widget->y, widget->width, widget->height);
  }
  for (TWFwidget* widget : stack) widget->Paint(window->Composition());
  for (const TWFwidget* widget : stack) window->Present(widget->x, widget->y, widget->width, widget->height);
}

/// The widgets that lie on one another, this one among them, the lowest first.
std::vector<TWFwidget*> TWFwidget::LinkedStack() {
  TWFwidget* lowest = this;
  while (lowest->below_ && lowest->below_->listed && lowest->below_->linked == lowest)
    lowest = lowest->below_;

  std::vector<TWFwidget*> stack;
  for (TWFwidget* widget = lowest; widget && widget->listed; widget = widget->linked) {
    if (widget->linked) widget->linked->below_ = widget;
    // A size of 0 would mean the whole window.
    if (widget->width > 0 && widget->height > 0) stack.push_back(widget);
  }
  return stack;
}

void TWFwidget::Paint(TWFdc& dc) {
  stale_ = false;
  if (!IsShown()) return;
  if (fill_) dc.FillRectAlpha(x, y, width, height, fill_->red, fill_->green, fill_->blue, fill_->alpha);
  TakeState(state_);

  const Look look = CurrentLook();
  const TWFfont before = dc.Font();
  switch (Kind()) {
    case UI_EDIT:
      DrawField(dc, look);
      break;
    case UI_SCROLLBAR:
      DrawScrollBar(dc, look);
      break;
    case UI_LED:
      DrawLamp(dc, look);
      break;
    default:
      DrawButton(dc, look);
  }
  dc.SelectFont(before);
}

TWFwidget::Look TWFwidget::CurrentLook() const {
  const bool isLabel = Kind() == UI_LABEL;
  Look look{};
  look.face = IsPressed() ? TWFlook::pressed : enabled_ ? TWFlook::enabled : TWFlook::disabled;
  if (!isLabel && !IsAccessible()) look.face = TWFlook::disabled;
  look.enabled = look.face != TWFlook::disabled;
  look.alpha = look.enabled ? opaque : faint;

  const bool hasLamp = (style & UI_LED_COLOUR_MASK) != 0;
  const bool showsOn = (isLabel || Kind() == UI_BUTTON) && !hasLamp && state_ != 0;
  look.text = textColour_.value_or(!look.enabled ? grey : showsOn ? blue : black);
  look.tinted = look.enabled && !hasLamp && state_ != 0 && (style & UI_NO_ICON_TINT) == 0;
  return look;
}

/// A label is a button without a face.
void TWFwidget::DrawButton(TWFdc& dc, const Look& look) {
  int dx = 0, dy = 0;
  mark_ = {};
  if (Kind() == UI_BUTTON) {
    DrawFace(dc, look);
    DrawMark(dc, look);
    if (height < 28) dy = 2;
  }
  if ((style & UI_LED_COLOUR_MASK) != 0) dx = DrawLamps(dc);

  dc.SetClip(x, y, width, height, TWFdc::set);
  DrawIcon(dc, look);
  if (Kind() != UI_BUTTON && (style & UI_SHADOW) != 0) DrawCaptionShadow(dc, dx, dy);
  DrawCaption(dc, x + dx, y + dy, look.text);
  dc.SetClip(0, 0, 0, 0, TWFdc::set);
}

void TWFwidget::DrawFace(TWFdc& dc, const Look& look) {
  const int busy = busyLook;
  const int face = busy != 0 ? busy + 2 : static_cast<int>(look.face);
  if (faces_[face]) {
    const int shown = state_ != 0 ? static_cast<int>(TWFlook::highlight) : face;
    dc.DrawFrameImage(x, y, width, height, faces_[shown], opaque);
  } else {
    dc.DrawButtonImage(x, y, width, height, (style & UI_ALTERNATE_SKIN) != 0, face);
  }
}

/// In the top right corner: why the button does not answer, or how.
void TWFwidget::DrawMark(TWFdc& dc, const Look& look) {
  const auto skin = UI_Skin();
  const auto draw = [&](const TWFimage& mark, int inset, int alpha) {
    if (!mark) return;
    constexpr int space = 3;
    const int left = width - mark->width() - inset;
    mark_ = {left - space, inset, width, inset + mark->height()};
    dc.DrawBitmap(x + left, y + inset, mark, alpha);
  };
  if (!IsAccessible() && height * 10 > ThePanel->Design().cellHeight * 7) {
    draw(skin->markLock, 7, look.alpha);
  } else if (HasChoices() && !icon_) {
    draw(skin->markMenu, 5, look.alpha);
  } else if ((style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0) {
    draw(skin->markClock, 5, look.alpha / 2);
  }
}

/// Returns how far the caption moves to the right.
int TWFwidget::DrawLamps(TWFdc& dc) {
  const auto skin = UI_Skin();
  const std::uint32_t colour = style & UI_LED_COLOUR_MASK;
  if ((style & UI_LED_ROUND) != 0) {
    const auto& lamp = LampOf(skin->roundLeds, state_ > 0 ? colour : 0, 0)[(style & UI_SMALL) != 0];
    DrawAtIconPlace(dc, lamp, opaque);
    return 0;
  }

  const bool isUpright = (style & UI_VERTICAL_LED) != 0 || width < 28;
  const bool hasTwo = (style & UI_DOUBLE_LED) != 0;
  const auto& lamps = isUpright ? skin->verticalLeds : skin->barLeds;
  const int top = y + (isUpright ? 3 : 4);
  dc.DrawBitmap(x + 4, top, LampOf(lamps, state_ > 0 ? colour : 0, 0), opaque);
  if (hasTwo) {
    dc.DrawBitmap(x + (isUpright ? 13 : 4), top + (isUpright ? 0 : 8),
                  LampOf(lamps, state_ > 1 ? colour : 0, 0), opaque);
  }
  if (!isUpright || !IsAlignedLeft(style)) return 0;
  return hasTwo ? 18 : 10;
}

void TWFwidget::DrawIcon(TWFdc& dc, const Look& look) {
  if (!icon_) return;
  DrawAtIconPlace(dc, look.tinted ? UI_LoadImage(iconName_ + "#000000FF") : icon_, look.alpha);
}

void TWFwidget::DrawAtIconPlace(TWFdc& dc, const TWFimage& image, int alpha) const {
  if (!image) return;
  const int free = width - image->width(), top = (height - image->height()) / 2;
  int left = (style & UI_ICON_LEFT) != 0 ? 8 : free / 2;
  if ((style & UI_ICON_RIGHT) != 0) left = top < mark_.bottom ? mark_.left - image->width() : free - 8;
  dc.DrawBitmap(x + left, y + top, image, alpha);
}

void TWFwidget::DrawLamp(TWFdc& dc, const Look& look) {
  const int size = LampSize();
  const std::uint32_t colour = style & UI_LED_COLOUR_MASK;
  const int state = blinkOff && (style & UI_BLINK) != 0 ? 0 : state_;
  const TWFimage lamp = LampOf(UI_Skin()->roundLeds, std::int64_t{colour} * state, colour)[size == 13];
  const int top = y + (height - size) / 2;
  const bool isAtRight = (style & lampAtRight) != 0;
  isAtRight ? dc.DrawBitmap(x + width - size - 3, top + 1, lamp, opaque)
            : dc.DrawBitmap(x, top, lamp, opaque);

  const TWFfont font = Font();
  if (!font) return;
  dc.SelectFont(font);
  dc.SetTextColor(look.text);
  const int left = isAtRight ? x : x + size + 3,
            right = isAtRight ? x + width - size - 4 : x + size + width + 2;
  dc.DrawText(caption_, {left, y - 1, right, y - 1 + height},
              (isAtRight ? DT_RIGHT : DT_LEFT) | DT_VCENTER | DT_SINGLELINE);
}

/// The value in its field at the bottom, the caption above it.
void TWFwidget::DrawField(TWFdc& dc, const Look& look) {
  const bool isSmall = (style & UI_SMALL) != 0;
  const int fieldHeight = isSmall ? ThePanel->Design().cellHeight * 2 / 5 : ThePanel->Design().cellHeight / 2;
  const int bottom = y + height, top = bottom - fieldHeight;
  const auto& fields = UI_Skin()->inputFields[(style & UI_ALTERNATE_SKIN) != 0];
  dc.DrawFrameImage(x, top, width, fieldHeight - 1, fields[look.enabled], opaque);

  dc.SetTextColor(look.text);
  if (const TWFfont font = Font()) {
    dc.SelectFont(font);
    const int captionBottom = top + (isSmall ? 1 : -1);
    dc.DrawText(caption_, {x + 2, captionBottom - 20, x + width, captionBottom},
                DT_LEFT | DT_BOTTOM | DT_SINGLELINE);
  }

  if (busyLook == 1) dc.SetTextColor(black);
  if (busyLook == 2) {
    constexpr int line = 2, dark = 160;
    dc.FillRectAlpha(x + line, top + line, width - 2 * line, fieldHeight - 1 - 2 * line, 0, 0, 0, dark);
    dc.SetTextColor(white);
  }
  const std::string value =
      HasChoices() ? TheApp->Translate(parameter->Format(TWFparm::forDisplay)).text : valueText_;
  UI_FittingFont(dc, value, width - 16, isSmall ? UI_FONT_SMALL : UI_FONT_MEDIUM);
  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  const unsigned side = alignment == UI_RIGHT ? DT_RIGHT : alignment == UI_CENTER ? DT_CENTER : DT_LEFT;
  dc.DrawText(value, {x + 8, top + 1, x + width - 8, bottom}, side | DT_VCENTER | DT_SINGLELINE);
}

void TWFwidget::DrawScrollBar(TWFdc& dc, const Look& look) {
  const auto skin = UI_Skin();
  const ScrollBar bar = MeasureScrollBar();
  const bool scrolls = bar.hiddenRows > 0;
  const int face = static_cast<int>(scrolls && look.enabled ? TWFlook::enabled : TWFlook::disabled);
  const int inner = bar.thickness - 6;
  const auto drawPart = [&](int start, int length, const TWFimage& picture, int alpha) {
    const int left = x + (bar.horizontal ? start : 3), top = y + (bar.horizontal ? 3 : start);
    const int partWidth = bar.horizontal ? length : inner, partHeight = bar.horizontal ? inner : length;
    dc.DrawButtonImage(left, top, partWidth, partHeight, 0, face);
    if (!picture) return;
    dc.DrawBitmap(left + (partWidth - picture->width()) / 2, top + (partHeight - picture->height()) / 2,
                  picture, alpha);
  };

  dc.DrawFrameImage(x, y, width, height, skin->scrollContainer, opaque);
  if (scrolls) {
    drawPart(bar.thumbPosition, bar.thumbLength, bar.horizontal ? skin->scrollHandleH : skin->scrollHandle,
             opaque);
  }
  const int arrowAlpha = scrolls ? 192 : 128;
  drawPart(3, inner, bar.horizontal ? skin->scrollLeft : skin->scrollUp, arrowAlpha);
  drawPart(bar.length - 3 - inner, inner, bar.horizontal ? skin->scrollRight : skin->scrollDown, arrowAlpha);
}

/// The face never changes its outline, so its shadow is drawn once, under all widgets.
void TWFwidget::DrawFaceShadow() {
  TWFdc face(width, height);
  face.DrawButtonImage(0, 0, width, height, (style & UI_ALTERNATE_SKIN) != 0,
                       static_cast<int>(TWFlook::enabled));
  const TWFimage shape = face.Copy();
  for (TWFdc* layer : {&window->Background(), &window->Composition()}) {
    layer->DrawBitmapShadow(x, y, shape, 10, TWFdc::downRight, TWFdc::fromAlpha);
  }
}

void TWFwidget::DrawCaptionShadow(TWFdc& dc, int dx, int dy) {
  if (firstLine_.empty() && caption_.empty()) return;
  TWFdc shape(width, height);
  DrawCaption(shape, dx, dy, white);
  dc.DrawBitmapShadow(x, y, shape.Copy(), 2, TWFdc::downRight, TWFdc::fromBrightness);
}

/// `left` and `top` stand for the widget's own place.
void TWFwidget::DrawCaption(TWFdc& dc, int left, int top, TWFcolour colour) {
  const TWFfont font = Font();
  if (!font) return;
  dc.SelectFont(font);
  dc.SetTextColor(colour);
  if (!columns_.empty()) return DrawColumns(dc, left, top);
  if (!firstLine_.empty()) return DrawTwoLines(dc, left, top);

  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  if (alignment == UI_LEFT_FIT) UI_FittingFont(dc, caption_, width - 10, style & UI_FONT_MASK);
  const std::size_t row = alignment / UI_BOTTOMCENTER;
  const unsigned format = row < captionFormats.size() ? captionFormats[row] : DT_BOTTOM;
  const int right = left + (IsUnderMark(dc, format) ? mark_.left : width - margins_.x);
  dc.DrawText(caption_, {left + margins_.x, top + margins_.y, right, top + height - margins_.y},
              format | DT_SINGLELINE);
}

/// Whether the caption would run into the mark, but has room beside it.
bool TWFwidget::IsUnderMark(const TWFdc& dc, unsigned format) const {
  if (mark_.bottom == 0) return false;
  const TWFsize text = dc.GetTextExtent(caption_);
  const int above = height - 2 * margins_.y - text.height, beside = width - 2 * margins_.x - text.width;
  const int top = margins_.y + ((format & DT_VCENTER) != 0  ? above / 2
                                : (format & DT_BOTTOM) != 0 ? above
                                                            : 0);
  const int left = margins_.x + ((format & DT_CENTER) != 0  ? beside / 2
                                 : (format & DT_RIGHT) != 0 ? beside
                                                            : 0);
  return top < mark_.bottom && left + text.width > mark_.left && margins_.x + text.width <= mark_.left;
}

void TWFwidget::DrawColumns(TWFdc& dc, int left, int top) {
  std::string_view rest = caption_;
  int offset = 0;
  for (std::size_t i = 0;; ++i) {
    const std::size_t end = rest.find('|');
    const Column column = i < columns_.size() ? columns_[i] : Column{};
    const int columnWidth = column.width != 0 ? column.width : width - offset;
    const auto alignment = static_cast<std::size_t>(std::clamp(column.alignment, 0, 2));
    dc.DrawText(rest.substr(0, end),
                {left + margins_.x + offset, top + margins_.y, left - margins_.x + columnWidth + offset,
                 top + height - margins_.y},
                columnFormats[alignment] | DT_VCENTER | DT_SINGLELINE);
    if (end == std::string_view::npos) return;
    rest.remove_prefix(end + 1);
    offset += columnWidth;
  }
}

void TWFwidget::DrawTwoLines(TWFdc& dc, int left, int top) {
  if ((style & UI_ALIGN_MASK) == UI_CENTER) {
    const int line = std::max(dc.GetTextExtent(firstLine_).height, dc.GetTextExtent(caption_).height);
    const int middle = top + height / 2;
    dc.DrawText(firstLine_, {left, middle - line, left + width, middle},
                DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    dc.DrawText(caption_, {left, middle, left + width, middle + line},
                DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    return;
  }
  const int bottom = top + height;
  dc.DrawText(firstLine_, {left + 7, bottom - 36, left + width - 5, bottom - 20}, DT_BOTTOM | DT_SINGLELINE);
  dc.DrawText(caption_, {left + 7, bottom - 22, left + width - 5, bottom - 6}, DT_BOTTOM | DT_SINGLELINE);
}
