// How widgets look.
#include <fmt/format.h>

#include <QImage>
#include <algorithm>
#include <array>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/drawing/contrast.h"
#include "frameworklib/ui/drawing/fit_text.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/wnd.h"

namespace {

constexpr TWFcolour grey = UI_RGB(150, 150, 150);
constexpr int opaque = 255;
constexpr int faint = 150;

// Contrasts: 4.5 and 3 to 1, and a little for grounds that are shaded.
constexpr double readable = 4.7;
constexpr double readableDisabled = 3.3;

/// By the alignment bits of a style.
constexpr std::array<unsigned, 11> captionFormats = {
    DT_BOTTOM | DT_LEFT,     // UI_BOTTOMLEFT
    DT_BOTTOM | DT_CENTER,   // UI_BOTTOMCENTER
    DT_BOTTOM | DT_RIGHT,    // UI_BOTTOMRIGHT
    DT_VCENTER | DT_LEFT,    // UI_LEFT
    DT_VCENTER | DT_CENTER,  // UI_CENTER
    DT_VCENTER | DT_RIGHT,   // UI_RIGHT
    DT_LEFT,                 // UI_TOPLEFT
    DT_CENTER,               // UI_TOPCENTER
    DT_RIGHT,                // UI_TOPRIGHT
    DT_VCENTER | DT_LEFT,    // UI_LEFT_ELLIPSIS
    DT_VCENTER | DT_LEFT,    // UI_LEFT_FIT
};
constexpr std::array<unsigned, 3> columnFormats = {DT_LEFT, DT_CENTER, DT_RIGHT};

/// The picture of a lamp in `colour`; where there is no such colour, in `fallback`, or else unlit.
template <class Lamps>
const auto& LampOf(const Lamps& lamps, std::int64_t colour, std::uint32_t fallback) {
  const auto exists = [&](std::int64_t c) { return c >= 0 && c < static_cast<std::int64_t>(lamps.size()); };
  return lamps[static_cast<std::size_t>(exists(colour) ? colour : exists(fallback) ? fallback : 0)];
}

/// What a text at that point stands on; white where nothing is drawn.
TWFcolour GroundAt(TWFdc& dc, int x, int y) {
  const QImage& picture = dc.Picture();
  const QRgb pixel = picture.valid(x, y) ? picture.pixel(x, y) : 0;
  return qAlpha(pixel) == 0 ? UI_WHITE : UI_RGB(qRed(pixel), qGreen(pixel), qBlue(pixel));
}

/// Draws the shape again and again, up to `distance` pixels around its place: the outline of what is drawn
/// there next.
void DrawAround(TWFdc& dc, int x, int y, const TWFimage& shape, int distance) {
  for (int dy = -distance; dy <= distance; ++dy) {
    for (int dx = -distance; dx <= distance; ++dx) {
      if (dx * dx + dy * dy <= distance * distance + 1) dc.DrawBitmap(x + dx, y + dy, shape, opaque);
    }
  }
}

/// Draws one line of text in the selected font.
void DrawLine(TWFdc& dc, std::string_view text, const TWFrect& room, unsigned format, const TWFink& ink) {
  if (ink.outline) {
    TWFdc shape(room.right - room.left, room.bottom - room.top);
    shape.SelectFont(dc.Font());
    shape.SetTextColor(*ink.outline);
    UI_DrawCaption(shape, {{}, text}, {0, 0, room.right - room.left, room.bottom - room.top}, format);
    DrawAround(dc, room.left, room.top, shape.Copy(), 1);
  }
  dc.SetTextColor(ink.colour);
  UI_DrawCaption(dc, {{}, text}, room, format);
}

/// The shape of a picture in `colour`, whatever colour its name asks for.
TWFimage Tinted(std::string name, TWFcolour colour) {
  // Of two colours in a name the first holds.
  name.insert(std::min(name.find('#'), name.size()),
              fmt::format("#00{:02X}{:02X}{:02X}", colour & 0xFF, colour >> 8 & 0xFF, colour >> 16));
  return UI_LoadImage(name);
}

bool Overlap(const TWFrect& a, const TWFrect& b) {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

}  // namespace

void TWFwidget::Draw() {
  if (id == 0) return;
  const auto lock = Lock();
  if (IsBuiltOutOfSight()) {
    stale_ = true;
    if (IsShown()) TakeState(state_);
    // Another thread means the widget that is shown, which the GUI thread draws later. The panel may be gone
    // by then.
    if (!UI_IsGuiThread()) {
      UI_Post([shown = id.load()] {
        if (ThePanel) ThePanel->Widget(shown).Draw();
      });
    }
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
  if (const UIeditor* editor = window->Editor()) editor->Decorate(dc, *this);
}

TWFwidget::Look TWFwidget::CurrentLook() const {
  const bool isLabel = Kind() == UI_LABEL;
  Look look{};
  look.face = IsPressed() ? TWFlook::pressed : enabled_ ? TWFlook::enabled : TWFlook::disabled;
  if (!isLabel && !IsAccessible()) look.face = TWFlook::disabled;
  look.enabled = look.face != TWFlook::disabled;
  look.alpha = look.enabled ? opaque : faint;

  const bool isButton = Kind() == UI_BUTTON;
  look.on = (style & UI_LED_COLOUR_MASK) == 0 ? (isLabel || isButton) && state_ != 0 : isButton && state_ > 0;
  look.filled = look.on && isButton && look.face != TWFlook::pressed && busyLook == 0;
  return look;
}

/// A label is a button without a face.
void TWFwidget::DrawButton(TWFdc& dc, const Look& look) {
  const bool hasFace = Kind() == UI_BUTTON;
  taken_.clear();
  if (hasFace) DrawFace(dc, look);
  const TWFcolour ground = GroundAt(dc, x + width / 2, y + height / 2);

  dc.SetClip(x, y, width, height, TWFdc::set);
  if (hasFace) DrawMark(dc, look, ground);
  if ((style & UI_LED_COLOUR_MASK) != 0) DrawLamps(dc);
  DrawIcon(dc, look, ground);
  TWFink ink = Ink(look, ground);
  // The icon of a label lies under its caption, and may be as dark.
  if (!hasFace && icon_ && !UI_IsLight(ink.colour)) ink.outline = ground;
  DrawCaption(dc, ink);
  dc.SetClip(0, 0, 0, 0, TWFdc::set);
}

void TWFwidget::DrawFace(TWFdc& dc, const Look& look) {
  const int busy = busyLook;
  const int face = busy != 0 ? busy + 2 : static_cast<int>(look.face);
  if (faces_[face]) {
    const int shown = state_ != 0 ? static_cast<int>(TWFlook::highlight) : face;
    dc.DrawFrameImage(x, y, width, height, faces_[shown], opaque);
  } else if (const TWFimage on = look.filled ? UI_Skin()->buttonsOn[look.enabled] : nullptr) {
    dc.DrawFrameImage(x, y, width, height, on, opaque);
  } else {
    dc.DrawButtonImage(x, y, width, height, (style & UI_ALTERNATE_SKIN) != 0, face);
  }
}

/// Draws a mark in the top right corner: the button is locked, opens a list, or wants a long press.
void TWFwidget::DrawMark(TWFdc& dc, const Look& look, TWFcolour ground) {
  const auto skin = UI_Skin();
  const auto draw = [&](const TWFskin::Mark& marks, int inset, int alpha) {
    const TWFimage& mark = marks[!UI_IsLight(ground)];
    const TWFpoint at{width - UI_ImageSize(mark).width - inset, inset};
    TakePlace(at, mark);
    dc.DrawBitmap(x + at.x, y + at.y, mark, alpha);
  };
  if (!IsAccessible() && height * 10 > ThePanel->Design().cellHeight * 7) {
    draw(skin->markLock, 7, look.alpha);
  } else if (HasChoices() && !icon_) {
    draw(skin->markMenu, 5, look.alpha);
  } else if ((style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) != 0) {
    draw(skin->markClock, 5, look.alpha / 2);
  }
}

void TWFwidget::DrawLamps(TWFdc& dc) {
  const auto skin = UI_Skin();
  const std::uint32_t colour = style & UI_LED_COLOUR_MASK;
  if ((style & UI_LED_ROUND) != 0) {
    const auto& lamp = LampOf(skin->roundLeds, state_ > 0 ? colour : 0, 0)[(style & UI_SMALL) != 0];
    const TWFpoint at = TakeIconPlace(lamp);
    return dc.DrawBitmap(x + at.x, y + at.y, lamp, opaque);
  }

  const bool isUpright = (style & UI_VERTICAL_LED) != 0 || width < 28;
  const int count = (style & UI_DOUBLE_LED) != 0 ? 2 : 1;
  for (int i = 0; i < count; ++i) {
    const TWFimage& lamp = LampOf(isUpright ? skin->verticalLeds : skin->barLeds, state_ > i ? colour : 0, 0);
    const TWFsize size = UI_ImageSize(lamp);
    const TWFpoint at = isUpright ? TWFpoint{4 + i * size.width, 3} : TWFpoint{4, 4 + i * size.height};
    // An upright lamp is a column of its own.
    taken_.push_back({at.x, at.y, at.x + size.width, isUpright ? height : at.y + size.height - 2});
    dc.DrawBitmap(x + at.x, y + at.y, lamp, opaque);
  }
}

/// The icon of a widget that is on has the colour of its caption, unless its own colours mean something.
void TWFwidget::DrawIcon(TWFdc& dc, const Look& look, TWFcolour ground) {
  if (!icon_) return;
  const TWFpoint at = TakeIconPlace(icon_);
  const bool isOnDark = look.on && !UI_IsLight(ground);
  const bool keepsColours = iconName_.find('#') != std::string::npos || (style & UI_NO_ICON_TINT) != 0;
  if (isOnDark && keepsColours) DrawAround(dc, x + at.x, y + at.y, Tinted(iconName_, UI_WHITE), 1);

  const bool takesColour = !keepsColours && (isOnDark || (look.on && look.enabled));
  dc.DrawBitmap(x + at.x, y + at.y,
                takesColour ? Tinted(iconName_, isOnDark ? UI_WHITE : UI_Skin()->accent) : icon_,
                isOnDark ? opaque : look.alpha);
}

/// An icon in the middle is the ground of the caption; one at a side takes room from it.
TWFpoint TWFwidget::TakeIconPlace(const TWFimage& image) {
  constexpr int inset = 8;
  const TWFsize size = UI_ImageSize(image);
  TWFpoint at{(width - size.width) / 2, (height - size.height) / 2};
  if ((style & (UI_ICON_LEFT | UI_ICON_RIGHT)) == 0) return at;

  at.x = inset;
  if ((style & UI_ICON_RIGHT) != 0) {
    at.x = width - size.width - inset;
    for (const TWFrect& other : taken_) {
      if (other.left > width / 2 && at.y < other.bottom) at.x = other.left - size.width - 2;
    }
  }
  TakePlace(at, image);
  return at;
}

void TWFwidget::TakePlace(TWFpoint at, const TWFimage& image) {
  const TWFsize size = UI_ImageSize(image);
  if (size.width > 0) taken_.push_back({at.x, at.y, at.x + size.width, at.y + size.height});
}

void TWFwidget::DrawLamp(TWFdc& dc, const Look& look) {
  const int size = LampSize();
  const std::uint32_t colour = style & UI_LED_COLOUR_MASK;
  const int state = blinkOff && (style & UI_BLINK) != 0 ? 0 : state_;
  const TWFimage lamp = LampOf(UI_Skin()->roundLeds, std::int64_t{colour} * state, colour)[size == 13];
  const TWFcolour ground = GroundAt(dc, x + width / 2, y + height / 2);
  const int top = y + (height - size) / 2;
  const bool isAtRight = (style & lampAtRight) != 0;
  isAtRight ? dc.DrawBitmap(x + width - size - 3, top + 1, lamp, opaque)
            : dc.DrawBitmap(x, top, lamp, opaque);

  if (!ShowsCaption()) return;
  const int left = isAtRight ? x : x + size + 3,
            right = isAtRight ? x + width - size - 4 : x + size + width + 2;
  UI_FittingFont(dc, caption_, right - left, style & UI_FONT_MASK);
  DrawLine(dc, caption_, {left, y, right, y + height}, (isAtRight ? DT_RIGHT : DT_LEFT) | DT_VCENTER,
           Ink(look, ground));
}

/// The value in its field at the bottom, the caption above it.
void TWFwidget::DrawField(TWFdc& dc, const Look& look) {
  const bool isSmall = (style & UI_SMALL) != 0;
  const int fieldHeight = isSmall ? ThePanel->Design().cellHeight * 2 / 5 : ThePanel->Design().cellHeight / 2;
  const int bottom = y + height, top = bottom - fieldHeight;
  if (ShowsCaption()) {
    UI_FittingFont(dc, caption_, width - 2, style & UI_FONT_MASK);
    const int lineHeight = dc.GetTextExtent(caption_).height;
    DrawLine(dc, caption_, {x + 2, top + 1 - lineHeight, x + width, top + 1}, DT_LEFT,
             Ink(look, GroundAt(dc, x + width / 2, top)));
  }
  const TWFimage field = UI_Skin()->inputFields[(style & UI_ALTERNATE_SKIN) != 0][look.enabled];
  dc.DrawFrameImage(x, top, width, fieldHeight - 1, field, opaque);

  // A disabled field has the same ink, as its value is still there to be read.
  const TWFcolour ground = GroundAt(dc, x + width / 2, top + fieldHeight / 2);
  TWFink ink = UI_ReadableInk(textColour_.value_or(UI_BLACK), ground, readable);
  if (busyLook == 1) ink = {UI_BLACK};
  if (busyLook == 2) {
    constexpr int line = 2, dark = 200;
    dc.FillRectAlpha(x + line, top + line, width - 2 * line, fieldHeight - 1 - 2 * line, 0, 0, 0, dark);
    ink = {UI_WHITE};
  }
  const std::string value =
      HasChoices() ? TheApp->Translate(parameter->Format(TWFparm::forDisplay)).text : valueText_;
  UI_FittingFont(dc, value, width - 16, isSmall ? UI_FONT_SMALL : UI_FONT_MEDIUM);
  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  const unsigned side = alignment == UI_RIGHT ? DT_RIGHT : alignment == UI_CENTER ? DT_CENTER : DT_LEFT;
  DrawLine(dc, value, {x + 8, top + 1, x + width - 8, bottom}, side | DT_VCENTER, ink);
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

TWFink TWFwidget::Ink(const Look& look, TWFcolour ground) const {
  if (textColour_) return UI_ReadableInk(*textColour_, ground, readable);
  if (!UI_IsLight(ground) && (look.enabled || look.on)) return {UI_WHITE};
  if (!look.enabled) return UI_ReadableInk(grey, ground, readableDisabled);
  return UI_ReadableInk(look.on ? UI_Skin()->accent : UI_BLACK, ground, readable);
}

void TWFwidget::DrawCaption(TWFdc& dc, const TWFink& ink) {
  isCaptionCut_ = false;
  if (!ShowsCaption() || (firstLine_.empty() && caption_.empty())) return;
  const auto shape = [&](TWFcolour colour) {
    TWFdc picture(width, height);
    DrawPlainCaption(picture, {}, colour);
    return picture.Copy();
  };
  if (ink.outline) {
    DrawAround(dc, x, y, shape(*ink.outline), (style & UI_FONT_MASK) >= UI_FONT_BIG ? 2 : 1);
  } else if (Kind() != UI_BUTTON && (style & UI_SHADOW) != 0) {
    // A dark blur would run into dark letters, so their shadow is light and sharp.
    if (UI_IsLight(ink.colour)) {
      dc.DrawBitmapShadow(x, y, shape(UI_WHITE), 2, TWFdc::downRight, TWFdc::fromBrightness);
    } else {
      dc.DrawBitmap(x + 1, y + 1, shape(UI_WHITE), faint);
    }
  }
  DrawPlainCaption(dc, {x, y}, ink.colour);
}

/// `origin`: where the widget's top left corner lies in `dc`.
void TWFwidget::DrawPlainCaption(TWFdc& dc, TWFpoint origin, TWFcolour colour) {
  dc.SelectFont(UI_StyleFont(style));
  dc.SetTextColor(colour);
  if (!columns_.empty()) return DrawColumns(dc, origin);

  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  const std::size_t row = alignment / UI_BOTTOMCENTER;
  const bool isAligned = row < captionFormats.size() && (firstLine_.empty() || alignment == UI_CENTER);
  const unsigned format = isAligned ? captionFormats[row] : DT_BOTTOM | DT_LEFT;
  const TWFrect room = CaptionRoom(dc, format);

  TWFcaption caption{firstLine_, caption_};
  if (alignment == UI_LEFT_FIT) {
    UI_FittingFont(dc, caption_, std::min(width - 10, room.right - room.left), style & UI_FONT_MASK);
  } else if (alignment != UI_LEFT_ELLIPSIS) {
    const int edges = Kind() == UI_BUTTON ? 6 : 0;
    caption = UI_FitCaption(dc, caption, {room.right - room.left, height - edges}, style & UI_FONT_MASK);
    const TWFrect place = UI_PlaceCaption(dc, caption, room, format);
    isCaptionCut_ = place.right - place.left > room.right - room.left;
  }
  UI_DrawCaption(dc, caption,
                 {origin.x + room.left, origin.y + room.top, origin.x + room.right, origin.y + room.bottom},
                 format);
}

/// The room for the caption: inside the margins, and beside whatever it would run into in its own font.
TWFrect TWFwidget::CaptionRoom(const TWFdc& dc, unsigned format) const {
  // Outline and shadow need room too.
  const int margin = std::max(margins_.x, (style & UI_SHADOW) != 0 ? 2 : 0);
  TWFrect room{margin, margins_.y, width - margin, height - margins_.y};
  const auto place = [&] { return UI_PlaceCaption(dc, {firstLine_, caption_}, room, format); };

  // A button gives up some of its margins before its caption gives way; the left one last, to stay in line.
  constexpr int narrowMargin = 4;
  const TWFrect whole = place();
  if (Kind() == UI_BUTTON && margin > narrowMargin && whole.right - whole.left > room.right - room.left) {
    room.right = width - narrowMargin;
    if ((format & DT_CENTER) != 0 || (style & UI_FONT_MASK) == UI_FONT_TINY) room.left = narrowMargin;
  }

  std::vector<TWFrect> others = taken_;
  for (const TWFwidget* above = linked; above && above->listed; above = above->linked) {
    if (!above->visible_ || above->Kind() != UI_BUTTON) continue;
    others.push_back({above->x - x, above->y - y, above->x - x + above->width, above->y - y + above->height});
  }
  constexpr int space = 2, narrowest = 12, aboveLetters = 4;
  for (const TWFrect& other : others) {
    const auto touches = [&](std::string_view line, unsigned end) {
      const TWFrect text = UI_PlaceCaption(dc, {{}, line}, place(), (format & (DT_CENTER | DT_RIGHT)) | end);
      return !line.empty() &&
             Overlap({text.left - space, text.top + aboveLetters, text.right + space, text.bottom - space},
                     other);
    };
    if (!touches(firstLine_, 0) && !touches(caption_, DT_BOTTOM)) continue;
    TWFrect beside = room;
    if (other.left + other.right < width) {
      beside.left = std::max(room.left, other.right + space);
    } else {
      beside.right = std::min(room.right, other.left - space);
    }
    if (beside.right - beside.left >= narrowest) room = beside;
  }
  return room;
}

void TWFwidget::DrawColumns(TWFdc& dc, TWFpoint origin) {
  std::string_view rest = caption_;
  int offset = 0;
  for (std::size_t i = 0;; ++i) {
    const std::size_t end = rest.find('|');
    const Column column = i < columns_.size() ? columns_[i] : Column{};
    const int columnWidth = column.width != 0 ? column.width : width - offset;
    const auto alignment = static_cast<std::size_t>(std::clamp(column.alignment, 0, 2));
    const TWFrect room{origin.x + margins_.x + offset, origin.y + margins_.y,
                       origin.x - margins_.x + columnWidth + offset, origin.y + height - margins_.y};
    UI_FittingFont(dc, rest.substr(0, end), room.right - room.left, style & UI_FONT_MASK);
    UI_DrawCaption(dc, {{}, rest.substr(0, end)}, room, columnFormats[alignment] | DT_VCENTER);
    if (end == std::string_view::npos) return;
    rest.remove_prefix(end + 1);
    offset += columnWidth;
  }
}
