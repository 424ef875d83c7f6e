#pragma once

#include <QColor>

/// The colours of a skin. The program writes black, blue, grey, yellow and white text on all grounds but the
/// start-up page's, so they are light, and darker than white.
struct Palette {
  QRgb groundTop;     ///< page background, a calm shade from top
  QRgb groundBottom;  ///< to bottom
  QRgb face;          ///< buttons
  QRgb unitFace;      ///< second style: units of the machine, and the small buttons that lie on them
  QRgb field;         ///< what holds values: input fields, lists, logs
  QRgb panel;         ///< windows over the page
  QRgb line;          ///< outlines
  QRgb ink;           ///< symbols
  QRgb accent;        ///< what is touched, busy or offered
};

constexpr Palette defaultPalette{
    .groundTop = 0xFFC9D2DA,
    .groundBottom = 0xFFBCC7D1,
    .face = 0xFFE0E6EB,
    .unitFace = 0xFFB0BFCC,
    .field = 0xFFEFF3F6,
    .panel = 0xFFDCE3E9,
    .line = 0xFF43535F,
    .ink = 0xFF1B2732,
    .accent = 0xFF0A5CAD,
};

constexpr Palette modernPalette{
    .groundTop = 0xFFDDDFDD,
    .groundBottom = 0xFFD2D5D2,
    .face = 0xFFECEDEB,
    .unitFace = 0xFFB9C2BD,
    .field = 0xFFF4F5F3,
    .panel = 0xFFE6E8E5,
    .line = 0xFF6B7570,
    .ink = 0xFF26302C,
    .accent = 0xFF00796B,
};

// Signals mean the same in every skin.
constexpr QRgb danger = 0xFFC62828;
constexpr QRgb caution = 0xFFFFB300;
constexpr QRgb signalInk = 0xFF1B2732;  ///< on caution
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
constexpr int radius = 5;
constexpr int ring = 3;  ///< around what is pressed or busy
constexpr int windowLine = 2;
