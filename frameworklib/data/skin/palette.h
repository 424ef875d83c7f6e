#pragma once

#include <QColor>

/// The colours of a skin. The program writes in black on all grounds except that of the start-up page, and in
/// white on the accent, so the colours have to suit that. The ground of the page has a middle tone. So
/// buttons and fields stand out from it, because they are nearly white. A button that is on has the accent.
struct Palette {
  QRgb groundTop;     ///< the ground of the page at its upper edge
  QRgb groundBottom;  ///< the ground of the page at its lower edge; in between the colour changes evenly
  QRgb face;          ///< the faces of buttons
  QRgb unitFace;      ///< the faces of the second set of buttons, such as those for the units of the machine
  QRgb field;         ///< what holds values: input fields, lists, logs
  QRgb panel;         ///< windows over the page
  QRgb line;          ///< outlines
  QRgb ink;           ///< symbols
  QRgb accent;        ///< what is on or busy
  QRgb touch;         ///< what is under the finger; bright enough to be seen around a glove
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

// Colours of signals. They are the same in every skin.
constexpr QRgb danger = 0xFFC62828;
constexpr QRgb caution = 0xFFFFB300;
constexpr QRgb signalInk = 0xFF1B2732;  ///< the colour of symbols on `caution`
constexpr QRgb black = 0xFF000000;
constexpr QRgb white = 0xFFFFFFFF;
constexpr QRgb transparent = 0x00000000;

// The colours of the start-up page and of the standby page, which are dark.
constexpr QRgb nightTop = 0xFF22303D;
constexpr QRgb nightBottom = 0xFF121A22;
constexpr QRgb nightLine = 0xFF6F8496;

/// The colour in which lamps and ink drops are painted, beside darker shades of it and white. The program
/// recolours these pictures. If it wants a colour with a hue, such as red or green, then exactly the wanted
/// colour stands where `lamp` stood. If it wants white or grey, a somewhat darker grey stands there. The
/// white parts of the pictures, such as a lamp's rim, become grey in both cases, because white has no hue
/// that could be changed.
constexpr QRgb lamp = 0xFFFF5900;

// Sizes in pixels.

/// The outer part of a frame, which the program does not stretch. All lines and corners of a frame have to
/// lie in it.
constexpr int frameBorder = 10;
constexpr int gap = 1;         ///< what a button leaves free at its edges, because buttons touch each other
constexpr int radius = 6;      ///< the radius of a button's corners
constexpr int lip = 2;         ///< how far a button stands out
constexpr int ring = 4;        ///< the width of the ring in a highlighted button
constexpr int windowLine = 2;  ///< the width of a window's outline
