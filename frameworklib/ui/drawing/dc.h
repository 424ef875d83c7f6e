#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/drawing/geometry.h"
#include "frameworklib/ui/drawing/image.h"

/// How TWFdc::DrawText places a text in its rectangle. The values are combined by `|`. Whatever does not fit
/// into the rectangle is cut off. DT_VCENTER and DT_BOTTOM work only together with DT_SINGLELINE. Without
/// DT_SINGLELINE each line feed begins a new line, and the text begins at the top.
inline constexpr unsigned DT_LEFT = 0x0;
inline constexpr unsigned DT_CENTER = 0x1;
inline constexpr unsigned DT_RIGHT = 0x2;
inline constexpr unsigned DT_VCENTER = 0x4;
inline constexpr unsigned DT_BOTTOM = 0x8;
inline constexpr unsigned DT_SINGLELINE = 0x20;
inline constexpr unsigned DT_END_ELLIPSIS = 0x8000;  ///< a line that is too wide ends in an ellipsis

/// A colour with red in the lowest byte, then green, then blue.
using TWFcolour = std::uint32_t;
constexpr TWFcolour UI_RGB(int red, int green, int blue) {
  return static_cast<TWFcolour>(red | green << 8 | blue << 16);
}

/// How a line is drawn.
struct TWFpen {
  TWFcolour colour = 0;
  int width = 1;        ///< pixels
  bool dotted = false;  ///< with dots and gaps as long as the line is wide
};

/// How a closed shape is drawn. Without `fill` the picture inside the shape stays as it is, and without
/// `outline` the shape has no border.
struct TWFpaint {
  std::optional<TWFcolour> fill = {};
  std::optional<TWFpen> outline = {};
};

/// A picture that can be drawn into. Each window has two: its background, and its composition, which is the
/// background with the widgets on it. Further pictures serve to put something together in memory. Texts are
/// in UTF-8, and are drawn without a ground, so that the picture shows between the letters. A null TWFimage
/// draws nothing.
///
/// This class has no lock. Whoever draws into a picture of a window needs the window's drawing lock
/// (`LockDrawing`).
class TWFdc {
 public:
  TWFdc(int width, int height);  ///< begins transparent; the size is in pixels
  ~TWFdc();
  TWFdc(const TWFdc&) = delete;
  TWFdc& operator=(const TWFdc&) = delete;

  [[nodiscard]] QImage& Picture() { return *picture_; }
  /// Returns a copy of what is drawn so far.
  [[nodiscard]] TWFimage Copy() const;
  /// Makes the whole picture transparent. The limits of SetClip don't count here.
  void Clear();
  /// Copies a rectangle of `from`, with its transparency, to the same place in this picture. Nothing is
  /// blended, and the limits of SetClip don't count.
  void CopyRect(const TWFdc& from, int x, int y, int width, int height);

  // Pictures. `alpha` says how much the drawn picture covers what lies below it, from 0 for nothing to 255.
  // Pixels that are transparent in the picture itself cover less. With a negative `alpha` DrawBitmap replaces
  // what is there, even by transparent pixels. DrawFrameImage does the same if the picture already has the
  // size that is asked for. Everywhere else a negative `alpha` counts as 255.
  void DrawBitmap(int x, int y, const TWFimage& image, int alpha);
  void DrawBitmapStretched(int x, int y, int width, int height, const TWFimage& image, int alpha);
  /// Draws the picture of a frame in any size. The picture's corners, 10 x 10 pixels each, keep their size,
  /// and all else is stretched. A width or height of 0 stands for that of the picture.
  void DrawFrameImage(int x, int y, int width, int height, const TWFimage& image, int alpha);
  /// Draws a sunken area of the skin, such as the ground of a list, or only its border when it is not
  /// `filled`. `bevel` chooses the skin's picture: 0 stands for "Bevel1", 1 for "Bevel2" and 2 for "Bevel3".
  void DrawSkinImage(int x, int y, int width, int height, int bevel, bool filled);
  /// Draws the face of a button from the skin. `kind` is 0, or 1 for the skin's second set of buttons.
  /// `state` is the number of a TWFlook, which tells whether the button is disabled, enabled, pressed or
  /// highlighted.
  void DrawButtonImage(int x, int y, int width, int height, int kind, int state);
  /// Draws the skin's frame around a group of controls. The frame reaches three pixels beyond the rectangle
  /// on each side. `kind` is 0, or 1 for the skin's second frame. The area inside the frame stays as it
  /// is unless `filled` is true.
  void DrawRectImage(int x, int y, int width, int height, int kind, bool filled);
  /// Covers the rectangle with a colour. The parts of the colour and its `alpha` go from 0 to 255.
  void FillRectAlpha(int x, int y, int width, int height, int red, int green, int blue, int alpha);

  // Lines and shapes. Their edges are smooth, but level and upright lines stay sharp. A line whose width is
  // odd also covers the pixels of both its end points. A shape with its outline stays inside its rectangle.
  void DrawLine(TWFpoint from, TWFpoint to, const TWFpen& pen);
  /// Draws a line from each point to the next one.
  void DrawPolyline(std::span<const TWFpoint> points, const TWFpen& pen);
  void DrawOutline(const TWFrect& rect, const TWFpen& pen);
  void DrawEllipse(const TWFrect& rect, const TWFpaint& paint);
  void DrawRoundRect(const TWFrect& rect, double cornerRadius, const TWFpaint& paint);

  // Soft black shadows. `radius` says how soft a shadow is: it is the radius of the blur, in pixels. With a
  // negative `direction` the shadow lies exactly behind the shape. With any other it lies `radius` pixels
  // further to the right and down.
  static constexpr int downRight = 135;  ///< a `direction`; any other number from 0 on has the same effect
  /// Draws the shadow of a rectangle. `alpha` says how dark the shadow is, from 0 to 255.
  void DrawShadow(int x, int y, int width, int height, int radius, int direction, int alpha);
  /// Tells which pixels of a picture cast a shadow: those that are not transparent, or those that are bright.
  enum ShadowMode { fromAlpha = 0, fromBrightness = 1 };
  /// Draws the shadow that a picture would cast, but not the picture itself.
  void DrawBitmapShadow(int x, int y, const TWFimage& image, int radius, int direction, ShadowMode mode);

  // Texts.

  /// Selects the skin's font for the style of a control (UI_FONT_DEFAULT and so on). If the skin has no such
  /// font, the font that is selected now stays.
  void SelectStyleFont(std::uint32_t style);
  /// Selects a font. Null stands for a plain one.
  void SelectFont(TWFfont font);
  [[nodiscard]] const TWFfont& Font() const { return font_; }
  void SetTextColor(TWFcolour colour) { textColour_ = colour; }
  // DrawText and DrawTextBox draw the text into a rectangle, in the selected font and colour. `format`
  // combines DT_ constants, such as DT_CENTER.
  void DrawText(std::string_view text, const TWFrect& rect, unsigned format);
  void DrawTextBox(std::string_view text, int x, int y, int width, int height, unsigned format);
  /// Formats the arguments as printf does, translates the pieces of the text that stand in angle brackets,
  /// and draws the text on one line at the left, vertically centred. The text is cut after 511 bytes.
  void DrawTextF(int x, int y, int width, int height, const char* format, ...)
      __attribute__((format(printf, 6, 7)));
  /// Returns the size in pixels that the text takes on one line in the selected font.
  [[nodiscard]] TWFsize GetTextExtent(std::string_view text) const;

  enum ClipMode { set, cut };
  /// Limits where later calls can draw. With the mode `set` they draw only inside the rectangle. With `cut`
  /// they no longer draw inside the rectangle, and the limits from before stay. A width or height of 0 ends
  /// all limits.
  void SetClip(int x, int y, int width, int height, ClipMode mode);

 private:
  /// The part of the picture that can be drawn into. The type is defined in dc.cpp, because it needs Qt and
  /// folders without Qt read this header.
  struct Clip;
  /// A text that was measured, with its font and size.
  struct Measured {
    TWFfont font;
    std::string text;
    TWFsize size;
  };

  std::unique_ptr<QImage> picture_;
  std::unique_ptr<Clip> clip_;  ///< null without limits
  TWFfont font_;
  TWFcolour textColour_ = 0;
  /// The last two texts that GetTextExtent has measured, the newest first. A caption has up to two lines, and
  /// they are measured again and again while the caption is fitted and drawn.
  mutable std::array<Measured, 2> measured_;
};
