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

constexpr TWFcolour grey = UI_RGB(150, 150, 150);  ///< the colour of a disabled widget's caption

// How much a picture covers what lies below it, from 0 to 255.
constexpr int opaque = 255;
constexpr int faint = 150;

// The least contrast between a caption and its ground. The accessibility guidelines of the web ask for 4.5 to
// 1. For a disabled widget 3 to 1 counts as enough. Both numbers are a little higher here, because a ground
// can be shaded.
constexpr double readable = 4.7;
constexpr double readableDisabled = 3.3;

/// The format in which TWFdc draws a caption, for each alignment that a widget's style can have.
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
/// The format in which TWFdc draws a column of a caption, for each value of TWFwidget::Column::alignment.
constexpr std::array<unsigned, 3> columnFormats = {DT_LEFT, DT_CENTER, DT_RIGHT};

/// Returns the picture of a lamp in `colour`. Where there is no such colour, returns the lamp in `fallback`,
/// and where that is missing too, the unlit lamp.
template <class Lamps>
const auto& LampOf(const Lamps& lamps, std::int64_t colour, std::uint32_t fallback) {
  const auto exists = [&](std::int64_t c) { return c >= 0 && c < static_cast<std::int64_t>(lamps.size()); };
  return lamps[static_cast<std::size_t>(exists(colour) ? colour : exists(fallback) ? fallback : 0)];
}

/// Returns the colour at that point, on which a text is to be written. Returns white where nothing is drawn.
TWFcolour GroundAt(TWFdc& dc, int x, int y) {
  const QImage& picture = dc.Picture();
  const QRgb pixel = picture.valid(x, y) ? picture.pixel(x, y) : 0;
  return qAlpha(pixel) == 0 ? UI_WHITE : UI_RGB(qRed(pixel), qGreen(pixel), qBlue(pixel));
}

/// Draws copies of the shape, up to `distance` pixels around its place. The caller then draws the shape
/// itself over them in another colour, so the copies become its outline.
void DrawAround(TWFdc& dc, int x, int y, const TWFimage& shape, int distance) {
  for (int dy = -distance; dy <= distance; ++dy) {
    for (int dx = -distance; dx <= distance; ++dx) {
      // The `+ 1` lets the diagonal copies take part at a distance of 1. Without them the outline would be
      // missing at the shape's corners.
      if (dx * dx + dy * dy <= distance * distance + 1) dc.DrawBitmap(x + dx, y + dy, shape, opaque);
    }
  }
}

/// Draws one line of text in the selected font, with its outline if it has one. UI_DrawCaption can draw two
/// lines, so it gets an empty upper line here.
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

/// Returns the icon of that name as a shape in `colour`, even if the name asks for another colour.
TWFimage Tinted(std::string name, TWFcolour colour) {
  // A name can ask for a colour by '#' and two hexadecimal digits each for alpha, red, green and blue.
  // UI_LoadImage takes the first colour in the name, so `colour` goes in before any other. The alpha 00 asks
  // for a shape without shading.
  name.insert(std::min(name.find('#'), name.size()),
              fmt::format("#00{:02X}{:02X}{:02X}", colour & 0xFF, colour >> 8 & 0xFF, colour >> 16));
  return UI_LoadImage(name);
}

bool Overlap(const TWFrect& a, const TWFrect& b) {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

}  // namespace

void TWFwidget::Draw() {
  if (id == 0) return;  // a blank widget, which belongs to no control
  const auto lock = Lock();
  if (IsBuiltOutOfSight()) {
    // Nothing is drawn now, whichever thread asks for it. `stale_` notes that, so a later call such as
    // SetText draws the widget even if it changes nothing.
    stale_ = true;
    // The state of a visible widget follows its parameter all the same, because browsers also read the states
    // of widgets whose page is not shown.
    if (IsShown()) TakeState(state_);
    // While the GUI thread works out of sight, it does not hold the lock all the time. So another thread can
    // come here, with a call for the page on the screen. All pages share one set of widgets, and that page
    // has its own back after the work. So the GUI thread draws the widget then, if there still is a panel.
    if (!UI_IsGuiThread()) {
      UI_Post([shown = id.load()] {
        if (ThePanel) ThePanel->Widget(shown).Draw();
      });
    }
    return;
  }
  if (!listed) return;  // the widget's page is not shown

  // Widgets that lie on one another are drawn together, the lowest first: each of them covers part of those
  // below it. First all of them are wiped. A hidden widget is not painted again, so it disappears.
  const std::vector<TWFwidget*> stack = LinkedStack();
  for (const TWFwidget* widget : stack) {
    window->RestoreBackground(widget->x, widget->y, widget->width, widget->height);
  }
  for (TWFwidget* widget : stack) widget->Paint(window->Composition());
  for (const TWFwidget* widget : stack) window->Present(widget->x, widget->y, widget->width, widget->height);
}

std::vector<TWFwidget*> TWFwidget::LinkedStack() {
  // `linked` leads to the widget that lies on this one, and `below_` to the widget under this one. That
  // widget may have become another control since, so it counts only if its `linked` still leads back here.
  TWFwidget* lowest = this;
  while (lowest->below_ && lowest->below_->listed && lowest->below_->linked == lowest)
    lowest = lowest->below_;

  std::vector<TWFwidget*> stack;
  for (TWFwidget* widget = lowest; widget && widget->listed; widget = widget->linked) {
    // The upper widget learns on which widget it lies. So when the upper widget is drawn next, this function
    // finds the lowest one from there.
    if (widget->linked) widget->linked->below_ = widget;
    // A width or height of 0 would stand for the whole window.
    if (widget->width > 0 && widget->height > 0) stack.push_back(widget);
  }
  return stack;
}

void TWFwidget::Paint(TWFdc& dc) {
  stale_ = false;
  if (!IsShown()) return;
  if (fill_) dc.FillRectAlpha(x, y, width, height, fill_->red, fill_->green, fill_->blue, fill_->alpha);
  TakeState(state_);  // brings the state up to date with the parameter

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
  // Only buttons and labels can look as if they were on. Without a lamp they do so in every state but 0. A
  // button with a lamp does so only in the states above 0, in which the lamp is lit too. A label with a lamp
  // never does, because the lamp alone shows its state. A state can be below 0 when it is the value of a
  // parameter.
  const bool hasLamp = (style & UI_LED_COLOUR_MASK) != 0;
  look.on = hasLamp ? isButton && state_ > 0 : (isLabel || isButton) && state_ != 0;
  // A button that is on has a face of its own (`filled`). But while the button is pressed or busy it has the
  // face for that, which does not show whether the button is on.
  look.filled = look.on && isButton && look.face != TWFlook::pressed && busyLook == 0;
  return look;
}

void TWFwidget::DrawButton(TWFdc& dc, const Look& look) {
  const bool hasFace = Kind() == UI_BUTTON;
  taken_.clear();  // what is drawn before the caption notes here which places the caption has to avoid
  if (hasFace) DrawFace(dc, look);
  // The colour in the middle of the widget counts as its ground.
  const TWFcolour ground = GroundAt(dc, x + width / 2, y + height / 2);

  dc.SetClip(x, y, width, height, TWFdc::set);
  if (hasFace) DrawMark(dc, look, ground);
  if ((style & UI_LED_COLOUR_MASK) != 0) DrawLamps(dc);
  DrawIcon(dc, look, ground);
  TWFink ink = Ink(look, ground);
  // The icon of a label lies under its caption, and may be as dark as the letters. So dark letters get an
  // outline in the colour of the ground.
  if (!hasFace && icon_ && !UI_IsLight(ink.colour)) ink.outline = ground;
  DrawCaption(dc, ink);
  dc.SetClip(0, 0, 0, 0, TWFdc::set);  // from here on the whole picture can be drawn into again
}

void TWFwidget::DrawFace(TWFdc& dc, const Look& look) {
  const int busy = busyLook;
  // While the button's long command runs, the panel changes `busyLook` between 1 and 2, so that the button
  // flashes. 1 stands for the face TWFlook::pressed, and 2 for TWFlook::highlight.
  const int face = busy != 0 ? busy + 2 : static_cast<int>(look.face);
  if (faces_[face]) {
    // LoadStateImages has given the widget a face of its own for each look. While the widget is on, it shows
    // the highlighted one, whatever `face` says.
    const int shown = state_ != 0 ? static_cast<int>(TWFlook::highlight) : face;
    dc.DrawFrameImage(x, y, width, height, faces_[shown], opaque);
  } else if (const TWFimage on = look.filled ? UI_Skin()->buttonsOn[look.enabled] : nullptr) {
    dc.DrawFrameImage(x, y, width, height, on, opaque);
  } else {
    // The skin has a face for each look. A button that is on gets that face too when the skin has no special
    // face for buttons that are on.
    dc.DrawButtonImage(x, y, width, height, (style & UI_ALTERNATE_SKIN) != 0, face);
  }
}

void TWFwidget::DrawMark(TWFdc& dc, const Look& look, TWFcolour ground) {
  const auto skin = UI_Skin();
  const auto draw = [&](const TWFskin::Mark& marks, int inset, int alpha) {
    // The skin has a dark mark for light faces, and a light one for dark faces.
    const TWFimage& mark = marks[!UI_IsLight(ground)];
    const TWFpoint at{width - UI_ImageSize(mark).width - inset, inset};
    TakePlace(at, mark);
    dc.DrawBitmap(x + at.x, y + at.y, mark, alpha);
  };
  // The button shows only one mark, the first that applies: the lock, the mark for its list, or the clock for
  // a long press, which is fainter than the others. A button that is lower than 0.7 cells of the panel's grid
  // shows no lock, and a button with an icon no mark for its list.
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
  // The skin has a picture of the lamp for each colour. The one for the colour 0 is unlit, and also stands
  // for a colour that the skin lacks (the last argument of LampOf).
  if ((style & UI_LED_ROUND) != 0) {
    const auto& lamp = LampOf(skin->roundLeds, state_ > 0 ? colour : 0, 0)[(style & UI_SMALL) != 0];
    const TWFpoint at = TakeIconPlace(lamp);
    return dc.DrawBitmap(x + at.x, y + at.y, lamp, opaque);
  }

  constexpr int leastWidthOfBar = 28;  // pixels
  const bool isUpright = (style & UI_VERTICAL_LED) != 0 || width < leastWidthOfBar;
  const int count = (style & UI_DOUBLE_LED) != 0 ? 2 : 1;
  for (int i = 0; i < count; ++i) {
    // The first lamp is lit in the states 1 and 2, and the second one only in the state 2.
    const TWFimage& lamp = LampOf(isUpright ? skin->verticalLeds : skin->barLeds, state_ > i ? colour : 0, 0);
    const TWFsize size = UI_ImageSize(lamp);
    const TWFpoint at = isUpright ? TWFpoint{4 + i * size.width, 3} : TWFpoint{4, 4 + i * size.height};
    // An upright lamp takes its column down to the lower edge, so the caption stands beside the lamp. A
    // horizontal lamp leaves its lowest 2 pixels to the caption.
    taken_.push_back({at.x, at.y, at.x + size.width, isUpright ? height : at.y + size.height - 2});
    dc.DrawBitmap(x + at.x, y + at.y, lamp, opaque);
  }
}

void TWFwidget::DrawIcon(TWFdc& dc, const Look& look, TWFcolour ground) {
  if (!icon_) return;
  const TWFpoint at = TakeIconPlace(icon_);
  const bool isOnAndDark = look.on && !UI_IsLight(ground);
  // An icon keeps its own colours if its name asks for a colour by a '#', or if the control's style says so.
  const bool keepsColours = iconName_.find('#') != std::string::npos || (style & UI_NO_ICON_TINT) != 0;
  // The icon of a widget that is off is drawn as it is. While the widget is on, the icon stands out:
  // - On a dark ground it turns white, or gets a white outline if it keeps its colours.
  // - On a light ground it takes the skin's accent colour, unless it keeps its colours or the widget is
  //   disabled.
  if (isOnAndDark && keepsColours) DrawAround(dc, x + at.x, y + at.y, Tinted(iconName_, UI_WHITE), 1);

  const bool takesColour = !keepsColours && (isOnAndDark || (look.on && look.enabled));
  // The icon of a disabled widget is faint (`look.alpha`), but not while it stands out from a dark ground.
  dc.DrawBitmap(x + at.x, y + at.y,
                takesColour ? Tinted(iconName_, isOnAndDark ? UI_WHITE : UI_Skin()->accent) : icon_,
                isOnAndDark ? opaque : look.alpha);
}

TWFpoint TWFwidget::TakeIconPlace(const TWFimage& image) {
  constexpr int inset = 8;  // pixels from the edge
  const TWFsize size = UI_ImageSize(image);
  TWFpoint at{(width - size.width) / 2, (height - size.height) / 2};
  if ((style & (UI_ICON_LEFT | UI_ICON_RIGHT)) == 0) return at;

  at.x = inset;
  if ((style & UI_ICON_RIGHT) != 0) {
    // An icon that would touch a mark in the right corner moves to the left of the mark.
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
  // The dark phase of a lamp that blinks looks like the state 0.
  const int state = blinkOff && (style & UI_BLINK) != 0 ? 0 : state_;
  // The state multiplies the colour. So in the state 0 the lamp is unlit, and in the state 2 a lamp of the
  // colour 1 (green) is lit in the colour 2 (red). If the skin lacks the resulting colour, the lamp keeps its
  // own.
  const bool isSmall = size == 13;  // the skin has each round lamp in 17 and in 13 pixels
  const TWFimage lamp = LampOf(UI_Skin()->roundLeds, std::int64_t{colour} * state, colour)[isSmall];
  const TWFcolour ground = GroundAt(dc, x + width / 2, y + height / 2);
  const int top = y + (height - size) / 2;
  const bool isAtRight = (style & lampAtRight) != 0;
  isAtRight ? dc.DrawBitmap(x + width - size - 3, top + 1, lamp, opaque)
            : dc.DrawBitmap(x, top, lamp, opaque);

  if (!ShowsCaption()) return;
  // When the lamp stands at the left, the caption may be as wide as the whole widget, and so reach beyond the
  // widget's right edge. Draw does not wipe that part. So a caption that is to change should fit into the
  // widget.
  const int left = isAtRight ? x : x + size + 3,
            right = isAtRight ? x + width - size - 4 : x + size + width + 2;
  UI_FittingFont(dc, caption_, right - left, style & UI_FONT_MASK);
  DrawLine(dc, caption_, {left, y, right, y + height}, (isAtRight ? DT_RIGHT : DT_LEFT) | DT_VCENTER,
           Ink(look, ground));
}

void TWFwidget::DrawField(TWFdc& dc, const Look& look) {
  const bool isSmall = (style & UI_SMALL) != 0;
  // The field itself takes the lower part of the widget. Its height depends on the panel's grid alone.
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

  // The value of a disabled field has the same ink as any other, because it is still there to be read.
  const TWFcolour ground = GroundAt(dc, x + width / 2, top + fieldHeight / 2);
  TWFink ink = UI_ReadableInk(textColour_.value_or(UI_BLACK), ground, readable);
  // While the field's long command runs, the panel changes `busyLook` between 1 and 2. So the value flashes:
  // black on the usual field, then white on a dark field.
  if (busyLook == 1) ink = {UI_BLACK};
  if (busyLook == 2) {
    constexpr int edge = 2;  // pixels at each edge of the field that are not darkened
    constexpr int dark = 200;
    dc.FillRectAlpha(x + edge, top + edge, width - 2 * edge, fieldHeight - 1 - 2 * edge, 0, 0, 0, dark);
    ink = {UI_WHITE};
  }
  // The texts of a list of choices are translated, and any other value is shown as it is.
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
  // All parts stay 3 pixels away from the edges of the bar, so they are `inner` pixels thick. The arrows are
  // as long as they are thick.
  const int inner = bar.thickness - 6;
  // Draws one part as a button with a picture in the middle. `start` and `length` run along the bar.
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
  const int arrowAlpha = scrolls ? 192 : 128;  // fainter when there is nothing to scroll
  drawPart(3, inner, bar.horizontal ? skin->scrollLeft : skin->scrollUp, arrowAlpha);
  drawPart(bar.length - 3 - inner, inner, bar.horizontal ? skin->scrollRight : skin->scrollDown, arrowAlpha);
}

void TWFwidget::DrawFaceShadow() {
  TWFdc face(width, height);
  face.DrawButtonImage(0, 0, width, height, (style & UI_ALTERNATE_SKIN) != 0,
                       static_cast<int>(TWFlook::enabled));
  const TWFimage shape = face.Copy();
  // The shadow reaches beyond the button. When the button is drawn later, only the button's own rectangle is
  // copied from the background into the composition. So both layers get the shadow now.
  for (TWFdc* layer : {&window->Background(), &window->Composition()}) {
    layer->DrawBitmapShadow(x, y, shape, /*radius=*/10, TWFdc::downRight, TWFdc::fromAlpha);
  }
}

TWFink TWFwidget::Ink(const Look& look, TWFcolour ground) const {
  if (textColour_) return UI_ReadableInk(*textColour_, ground, readable);
  // White is the easiest to read on a dark ground.
  if (!UI_IsLight(ground) && (look.enabled || look.on)) return {UI_WHITE};
  if (!look.enabled) return UI_ReadableInk(grey, ground, readableDisabled);
  return UI_ReadableInk(look.on ? UI_Skin()->accent : UI_BLACK, ground, readable);
}

void TWFwidget::DrawCaption(TWFdc& dc, const TWFink& ink) {
  isCaptionCut_ = false;
  if (!ShowsCaption() || (firstLine_.empty() && caption_.empty())) return;
  // Draws the letters alone, into a picture as large as the widget.
  const auto shape = [&](TWFcolour colour) {
    TWFdc picture(width, height);
    DrawPlainCaption(picture, {}, colour);
    return picture.Copy();
  };
  if (ink.outline) {
    // Large letters get a wider outline.
    DrawAround(dc, x, y, shape(*ink.outline), (style & UI_FONT_MASK) >= UI_FONT_BIG ? 2 : 1);
  } else if (Kind() != UI_BUTTON && (style & UI_SHADOW) != 0) {
    // In a button UI_SHADOW stands for the shadow of the face. In a label the letters have the shadow. Light
    // letters get a soft dark shadow. Such a shadow would run into dark letters, so theirs is light and
    // sharp.
    if (UI_IsLight(ink.colour)) {
      dc.DrawBitmapShadow(x, y, shape(UI_WHITE), 2, TWFdc::downRight, TWFdc::fromBrightness);
    } else {
      dc.DrawBitmap(x + 1, y + 1, shape(UI_WHITE), faint);
    }
  }
  DrawPlainCaption(dc, {x, y}, ink.colour);
}

void TWFwidget::DrawPlainCaption(TWFdc& dc, TWFpoint origin, TWFcolour colour) {
  dc.SelectFont(UI_StyleFont(style));
  dc.SetTextColor(colour);
  if (!columns_.empty()) return DrawColumns(dc, origin);

  const std::uint32_t alignment = style & UI_ALIGN_MASK;
  const std::size_t row = alignment / UI_BOTTOMCENTER;  // the alignments are multiples of UI_BOTTOMCENTER
  // A caption that was set with two lines stands in the middle for UI_CENTER, and in the lower left corner
  // for all other alignments.
  const bool isAligned = row < captionFormats.size() && (firstLine_.empty() || alignment == UI_CENTER);
  const unsigned format = isAligned ? captionFormats[row] : DT_BOTTOM | DT_LEFT;
  const TWFrect room = CaptionRoom(dc, format);

  // A caption that is too long takes a smaller font, and then a second line. But UI_LEFT_FIT allows no second
  // line, and UI_LEFT_ELLIPSIS not even a smaller font. The font for UI_LEFT_FIT leaves at least 10 pixels of
  // the widget's width free. `isCaptionCut_` notes a caption that is too wide even in the smallest font. For
  // UI_LEFT_FIT and UI_LEFT_ELLIPSIS it stays false.
  TWFcaption caption{firstLine_, caption_};
  if (alignment == UI_LEFT_FIT) {
    UI_FittingFont(dc, caption_, std::min(width - 10, room.right - room.left), style & UI_FONT_MASK);
  } else if (alignment != UI_LEFT_ELLIPSIS) {
    // A high caption may reach into the margins at the top and bottom, which `room` leaves out. But it stays
    // off the edges of a button's face.
    const int edges = Kind() == UI_BUTTON ? 6 : 0;  // the upper and lower edge of a face, in pixels
    caption = UI_FitCaption(dc, caption, {room.right - room.left, height - edges}, style & UI_FONT_MASK);
    const TWFrect place = UI_PlaceCaption(dc, caption, room, format);
    isCaptionCut_ = place.right - place.left > room.right - room.left;
  }
  UI_DrawCaption(dc, caption,
                 {origin.x + room.left, origin.y + room.top, origin.x + room.right, origin.y + room.bottom},
                 format);
}

TWFrect TWFwidget::CaptionRoom(const TWFdc& dc, unsigned format) const {
  // A shadow behind the letters needs room too.
  const int margin = std::max(margins_.x, (style & UI_SHADOW) != 0 ? 2 : 0);
  TWFrect room{margin, margins_.y, width - margin, height - margins_.y};
  const auto place = [&] { return UI_PlaceCaption(dc, {firstLine_, caption_}, room, format); };

  // When the caption is too wide, a button gives up some of its margins first. The left margin goes only for
  // a centred caption or the smallest font, so that the captions of buttons below one another begin in line.
  constexpr int narrowMargin = 4;
  const TWFrect whole = place();
  if (Kind() == UI_BUTTON && margin > narrowMargin && whole.right - whole.left > room.right - room.left) {
    room.right = width - narrowMargin;
    if ((format & DT_CENTER) != 0 || (style & UI_FONT_MASK) == UI_FONT_TINY) room.left = narrowMargin;
  }

  // The caption stays clear of the widget's own mark, lamps and icon, as far as these have noted their places
  // in `taken_`, and of the buttons that lie on this widget.
  std::vector<TWFrect> others = taken_;
  for (const TWFwidget* above = linked; above && above->listed; above = above->linked) {
    if (!above->visible_ || above->Kind() != UI_BUTTON) continue;
    others.push_back({above->x - x, above->y - y, above->x - x + above->width, above->y - y + above->height});
  }
  // The caption moves out of the way of each picture or button that one of its lines would touch, and keeps a
  // gap of `space` pixels. `aboveLetters` is the empty part of a line above its letters, in pixels. When less
  // than `narrowest` pixels would be left for the caption, it stays where it is. Each picture or button is
  // looked at once, with the room that those before it have left.
  constexpr int space = 2, narrowest = 12, aboveLetters = 4;
  for (const TWFrect& other : others) {
    // Returns true when one line of the caption would touch `other`. `place` returns the rectangle of the
    // whole caption, and `end` says where the line stands in it: 0 for the top, DT_BOTTOM for the bottom.
    const auto touches = [&](std::string_view line, unsigned end) {
      const TWFrect text = UI_PlaceCaption(dc, {{}, line}, place(), (format & (DT_CENTER | DT_RIGHT)) | end);
      return !line.empty() &&
             Overlap({text.left - space, text.top + aboveLetters, text.right + space, text.bottom - space},
                     other);
    };
    if (!touches(firstLine_, 0) && !touches(caption_, DT_BOTTOM)) continue;
    TWFrect beside = room;
    // The caption takes the side on which there is more room.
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
    // A part for which SetColumns has given no column takes the rest of the widget's width.
    const Column column = i < columns_.size() ? columns_[i] : Column{};
    const int columnWidth = column.width != 0 ? column.width : width - offset;
    // An alignment that does not exist becomes the nearest one.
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
