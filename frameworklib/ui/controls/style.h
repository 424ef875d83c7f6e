#pragma once

#include <cstdint>

/// The style word of a control: font, alignment, look, kind and how it answers a press.

inline constexpr std::uint32_t UI_LED_COLOUR_MASK =
    0x7;  ///< 0: no lamp; 1 green, 2 red, 3 yellow, 4 blue, 5 grey

inline constexpr std::uint32_t UI_FONT_MASK = 0x38;
inline constexpr std::uint32_t UI_FONT_DEFAULT = 0x0;
inline constexpr std::uint32_t UI_FONT_TINY = 0x8;
inline constexpr std::uint32_t UI_FONT_SMALL = 0x10;
inline constexpr std::uint32_t UI_FONT_MEDIUM = 0x18;
inline constexpr std::uint32_t UI_FONT_BIG = 0x20;
inline constexpr std::uint32_t UI_FONT_HUGE = 0x28;
inline constexpr std::uint32_t UI_FONT_BOOT = 0x30;
inline constexpr std::uint32_t UI_FONT_NONE = 0x38;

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
inline constexpr std::uint32_t UI_LEFT_ELLIPSIS = 0x240;  ///< cut with an ellipsis
inline constexpr std::uint32_t UI_LEFT_FIT = 0x280;       ///< in a smaller font where it does not fit

inline constexpr std::uint32_t UI_KIND_MASK = 0x1C00;
inline constexpr std::uint32_t UI_LABEL = 0x0000;
inline constexpr std::uint32_t UI_BUTTON = 0x0400;
inline constexpr std::uint32_t UI_EDIT = 0x0800;
inline constexpr std::uint32_t UI_SCROLLBAR = 0x0C00;
inline constexpr std::uint32_t UI_LED = 0x1000;
inline constexpr std::uint32_t UI_GROUP = 0x1400;  ///< a frame with a title, drawn into the background

inline constexpr std::uint32_t UI_SMALL = 0x2000;
inline constexpr std::uint32_t UI_DOUBLE_LED = 0x4000;  ///< a second lamp; a bound value walks 0, 1, 2
inline constexpr std::uint32_t UI_ALTERNATE_SKIN = 0x8000;
inline constexpr std::uint32_t UI_FILLED = 0x10000;
inline constexpr std::uint32_t UI_SHADOW = 0x20000;
inline constexpr std::uint32_t UI_LINKED =
    0x40000;  ///< lies on the control declared before it: drawn after that, and hit first
inline constexpr std::uint32_t UI_NO_ICON_TINT = 0x80000;
inline constexpr std::uint32_t UI_MOMENTARY =
    0x100000;  ///< acts while it is held: its page is told of press and release
inline constexpr std::uint32_t UI_LEVEL_MASK = 0xE00000;  ///< the access level it needs
inline constexpr int UI_LEVEL_SHIFT = 21;
inline constexpr std::uint32_t UI_ICON_LEFT = 0x1000000;
inline constexpr std::uint32_t UI_ICON_RIGHT = 0x2000000;
inline constexpr std::uint32_t UI_HOLD_TO_SET = 0x4000000;    ///< switching on takes a press of 3 s
inline constexpr std::uint32_t UI_HOLD_TO_CLEAR = 0x8000000;  ///< switching off takes a press of 3 s
inline constexpr std::uint32_t UI_LED_ROUND = 0x10000000;
inline constexpr std::uint32_t UI_BLINK = 0x20000000;
inline constexpr std::uint32_t UI_VERTICAL_LED = 0x40000000;
inline constexpr std::uint32_t UI_READ_ONLY = 0x80000000;  ///< a field that opens no editor

/// The style bits of a control that needs the access level `level`.
constexpr std::uint32_t UI_LEVEL(int level) {
  return static_cast<std::uint32_t>(level) << UI_LEVEL_SHIFT;
}
