#pragma once

#include <QColor>

/// The colours of a skin. The program writes black on all grounds but the start-up page's, and white on the
/// accent. The page is of a middle tone, so that what can be touched stands off it: nearly white, or in the
/// accent while it is on.
struct Palette {
  QRgb groundTop;     ///< page background, a calm shade from top
  QRgb groundBottom;  ///< to bottom
  QRgb face;          ///< buttons
  QRgb unitFace;      ///< second style: units of the machine, and the small buttons that lie on them
  QRgb field;         ///< what holds values: input fields, lists, logs
  QRgb panel;         ///< windows over the page
  QRgb line;          ///< outlines
  QRgb ink;           ///< symbols
  QRgb accent;        ///< what is on or busy
  QRgb touch;         ///< what is under the finger: bright enough to show around a glove
};

constexpr Palette defaultPalette{
    .groundTop = 0xFF9DB6D0,
    .groundBottom = 0xFF8FAAC7,
    .face = 0xFFFFFFFF,
    .unitFace = 0xFFEAF1F9,
    .field = 0xFFFFFFFF,
    .panel = 0xFFDCE6F1,
    .line = 0xFF263B52,
    .ink = 0xFF14263A,
    .accent = 0xFF0A479B,
    .touch = 0xFF6CCBFF,
};

constexpr Palette modernPalette{
    .groundTop = 0xFFB9B4A8,
    .groundBottom = 0xFFAEA99C,
    .face = 0xFFFFFEFA,
    .unitFace = 0xFFF5F1E6,
    .field = 0xFFFFFEFA,
    .panel = 0xFFE9E5DA,
    .line = 0xFF33352F,
    .ink = 0xFF1F2623,
    .accent = 0xFF00574F,
    .touch = 0xFF6FE3C6,
};

// Signals mean the same in every skin.
constexpr QRgb danger = 0xFFC62828;
constexpr QRgb caution = 0xFFFFB300;
constexpr QRgb signalInk = 0xFF1B2732;  ///< on caution
constexpr QRgb black = 0xFF000000;
constexpr QRgb white = 0xFFFFFFFF;
constexpr QRgb transparent = 0x00000000;

// The start-up page and standby are dark.
constexpr QRgb nightTop = 0xFF22303D;
constexpr QRgb nightBottom = 0xFF121A22;
constexpr QRgb nightLine = 0xFF6F8496;

/// What the program recolours is painted in this colour and darker shades of it; each lamp and ink colour
/// then comes out pure. White lights on it stay white.
constexpr QRgb lamp = 0xFFFF5900;

// Pixels. Nothing of a frame's corner or line lies deeper than `frameBorder`: only that much is never
// stretched.
constexpr int frameBorder = 10;
constexpr int gap = 1;  ///< free at the edge of buttons, which touch each other
constexpr int radius = 6;
constexpr int lip = 2;   ///< how far a button stands out
constexpr int ring = 4;  ///< around what is busy
constexpr int windowLine = 2;
