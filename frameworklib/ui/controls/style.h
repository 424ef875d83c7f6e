#pragma once

#include <cstdint>

// The style of a control is one word of 32 bits. It tells the colour of the control's lamp, the font and the
// alignment of its caption, its kind, its look, and how it answers a press.

/// The colour of a lamp, or of the lamp in a button or label: 1 green, 2 red, 3 yellow, 4 blue, 5 grey. With
/// 0 a button or label has no lamp, and a lamp stays unlit.
inline constexpr std::uint32_t UI_LED_COLOUR_MASK = 0x7;

/// The font of the caption. The skin chooses the face and size of each font.
inline constexpr std::uint32_t UI_FONT_MASK = 0x38;
inline constexpr std::uint32_t UI_FONT_DEFAULT = 0x0;
inline constexpr std::uint32_t UI_FONT_TINY = 0x8;
inline constexpr std::uint32_t UI_FONT_SMALL = 0x10;
inline constexpr std::uint32_t UI_FONT_MEDIUM = 0x18;
inline constexpr std::uint32_t UI_FONT_BIG = 0x20;
inline constexpr std::uint32_t UI_FONT_HUGE = 0x28;
inline constexpr std::uint32_t UI_FONT_BOOT = 0x30;
inline constexpr std::uint32_t UI_FONT_NONE = 0x38;  ///< shows no caption

/// Where the caption stands in the control. A caption that is too long takes a smaller font, then a second
/// line, and at last an ellipsis.
inline constexpr std::uint32_t UI_ALIGN_MASK = 0x3C0;
inline constexpr std::uint32_t UI_BOTTOMLEFT = 0x0;
inline constexpr std::uint32_t UI_BOTTOMCENTER = 0x40;
inline constexpr std::uint32_t UI_BOTTOMRIGHT = 0x80;
inline constexpr std::uint32_t UI_LEFT = 0xC0;
inline constexpr std::uint32_t UI_CENTER = 0x100;
inline constexpr std::uint32_t UI_RIGHT = 0x140;
inline constexpr std::uint32_t UI_TOPLEFT = 0x180;
inline constexpr std::uint32_t UI_TOPCENTER = 0x1C0;
inline constexpr std::uint32_t UI_TOPRIGHT = 0x200;
inline constexpr std::uint32_t UI_LEFT_ELLIPSIS = 0x240;  ///< a long caption gets only an ellipsis
inline constexpr std::uint32_t UI_LEFT_FIT = 0x280;       ///< a long caption gets no second line

/// The kind of the control.
inline constexpr std::uint32_t UI_KIND_MASK = 0x1C00;
inline constexpr std::uint32_t UI_LABEL = 0x0000;
inline constexpr std::uint32_t UI_BUTTON = 0x0400;
inline constexpr std::uint32_t UI_EDIT = 0x0800;  ///< a field that shows the value of a parameter
inline constexpr std::uint32_t UI_SCROLLBAR = 0x0C00;
inline constexpr std::uint32_t UI_LED = 0x1000;
inline constexpr std::uint32_t UI_GROUP = 0x1400;  ///< a frame with a title, drawn into the background

// Flags.
/// A smaller lamp, or a field of less height.
inline constexpr std::uint32_t UI_SMALL = 0x2000;
/// A second lamp, which is lit in the state 2. Each touch of such a control changes the value of its
/// parameter: from 0 to 1, from 1 to 2, and from 2 back to 0.
inline constexpr std::uint32_t UI_DOUBLE_LED = 0x4000;
/// The skin's second set of pictures for buttons, fields and group frames.
inline constexpr std::uint32_t UI_ALTERNATE_SKIN = 0x8000;
/// A group frame whose area is filled.
inline constexpr std::uint32_t UI_FILLED = 0x10000;
/// A shadow behind a button, or behind the letters of a label.
inline constexpr std::uint32_t UI_SHADOW = 0x20000;
/// The control lies on the control that is declared before it. So it is drawn after that control, and gets
/// the touches first.
inline constexpr std::uint32_t UI_LINKED = 0x40000;
/// The icon keeps its own colours while the control is on.
inline constexpr std::uint32_t UI_NO_ICON_TINT = 0x80000;
/// The control acts while it is held, so its page is told of the press and of the release.
inline constexpr std::uint32_t UI_MOMENTARY = 0x100000;
/// The access level that an operator needs for the control. See UI_LEVEL.
inline constexpr std::uint32_t UI_LEVEL_MASK = 0xE00000;
inline constexpr int UI_LEVEL_SHIFT = 21;
// UI_ICON_LEFT and UI_ICON_RIGHT set the side at which the icon stands. They do the same for the round lamp
// in a button or label. Without either flag, icon and lamp stand in the middle.
inline constexpr std::uint32_t UI_ICON_LEFT = 0x1000000;
inline constexpr std::uint32_t UI_ICON_RIGHT = 0x2000000;
// The control acts only after it has been held for 3 s. UI_HOLD_TO_SET asks for that while the control's
// value is off, and UI_HOLD_TO_CLEAR while the value is on. A field, or a control without a value, always has
// to be held, whichever of the two flags it has.
inline constexpr std::uint32_t UI_HOLD_TO_SET = 0x4000000;
inline constexpr std::uint32_t UI_HOLD_TO_CLEAR = 0x8000000;
/// The lamp in a button or label is round, and not a bar in its corner.
inline constexpr std::uint32_t UI_LED_ROUND = 0x10000000;
/// The control blinks. In the dark phase a lamp goes out, and a control of any other kind disappears.
inline constexpr std::uint32_t UI_BLINK = 0x20000000;
/// An upright bar as lamp, at the left edge.
inline constexpr std::uint32_t UI_VERTICAL_LED = 0x40000000;
/// A field that gives its command when it is touched, and opens no keyboard.
inline constexpr std::uint32_t UI_READ_ONLY = 0x80000000;

/// Returns the style bits of a control that needs the access level `level`, from 0 to 7.
constexpr std::uint32_t UI_LEVEL(int level) {
  return static_cast<std::uint32_t>(level) << UI_LEVEL_SHIFT;
}
