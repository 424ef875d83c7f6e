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

/// How a text lies in its rectangle, which cuts off what does not fit. Without DT_SINGLELINE each line feed
/// starts a new line, and the text begins at the top.
inline constexpr unsigned DT_LEFT = 0x0;
inline constexpr unsigned DT_CENTER = 0x1;
inline constexpr unsigned DT_RIGHT = 0x2;
inline constexpr unsigned DT_VCENTER = 0x4;
inline constexpr unsigned DT_BOTTOM = 0x8;
inline constexpr unsigned DT_SINGLELINE = 0x20;
inline constexpr unsigned DT_END_ELLIPSIS = 0x8000;

/// A colour with red in the lowest byte, then green, then blue.
using TWFcolour = std::uint32_t;
constexpr TWFcolour UI_RGB(int red, int green, int blue) {
  return static_cast<TWFcolour>(red | green << 8 | blue << 16);
}

struct TWFpen {
  TWFcolour colour = 0;
  int width = 1;  ///< pixels
  bool dotted = false;
};

/// How a closed shape is drawn; what is missing is left out.
struct TWFpaint {
  std::optional<TWFcolour> fill = {};
  std::optional<TWFpen> outline = {};
};

/// A picture that can be drawn into: the layers of a window, and pictures that are put together in memory.
/// Texts are UTF-8 and have a transparent ground; a missing picture draws nothing. No lock of its own: a
/// window's layers are drawn under the window's drawing lock.
class TWFdc {
 public:
  TWFdc(int width, int height);  ///< transparent
  ~TWFdc();
  TWFdc(const TWFdc&) = delete;
  TWFdc& operator=(const TWFdc&) = delete;

  [[nodiscard]] QImage& Picture() { return *picture_; }
  /// A copy of what is drawn so far.
  [[nodiscard]] TWFimage Copy() const;
  void Clear();
  /// Copies the rectangle of `from` to the same place, and blends nothing.
  void CopyRect(const TWFdc& from, int x, int y, int width, int height);

  // Pictures. `alpha` 0 to 255 blends the picture as a whole; below 0 DrawBitmap replaces what is there.
  void DrawBitmap(int x, int y, const TWFimage& image, int alpha);
  void DrawBitmapStretched(int x, int y, int width, int height, const TWFimage& image, int alpha);
  /// Stretches the picture, but for its corners of 10 x 10 pixels. Width or height 0: the picture's own.
  void DrawFrameImage(int x, int y, int width, int height, const TWFimage& image, int alpha);
  /// A frame of the skin: bevel 0 to 2.
  void DrawSkinImage(int x, int y, int width, int height, int bevel, bool filled);
  /// A button's face of the skin: kind 0 or 1, state 0 to 4 (see TWFlook).
  void DrawButtonImage(int x, int y, int width, int height, int kind, int state);
  /// A group frame of the skin, kind 0 or 1, three pixels larger than the rectangle on each side.
  void DrawRectImage(int x, int y, int width, int height, int kind, bool filled);
  void FillRectAlpha(int x, int y, int width, int height, int red, int green, int blue, int alpha);

  // Lines and shapes, anti-aliased; what is level or upright stays sharp. A line covers both its ends, and a
  // shape with its outline stays inside its rectangle.
  void DrawLine(TWFpoint from, TWFpoint to, const TWFpen& pen);
  void DrawPolyline(std::span<const TWFpoint> points, const TWFpen& pen);
  void DrawOutline(const TWFrect& rect, const TWFpen& pen);
  void DrawEllipse(const TWFrect& rect, const TWFpaint& paint);
  void DrawRoundRect(const TWFrect& rect, double cornerRadius, const TWFpaint& paint);

  // Soft shadows. `direction` below 0: right behind the shape; else `radius` pixels to the right and down.
  static constexpr int downRight = 135;
  void DrawShadow(int x, int y, int width, int height, int radius, int direction, int alpha);
  enum ShadowMode { fromAlpha = 0, fromBrightness = 1 };
  void DrawBitmapShadow(int x, int y, const TWFimage& image, int radius, int direction, ShadowMode mode);

  // Texts.
  void SelectStyleFont(std::uint32_t style);
  void SelectFont(TWFfont font);
  [[nodiscard]] const TWFfont& Font() const { return font_; }
  void SetTextColor(TWFcolour colour) { textColour_ = colour; }
  void DrawText(std::string_view text, const TWFrect& rect, unsigned format);
  void DrawTextBox(std::string_view text, int x, int y, int width, int height, unsigned format);
  /// Formats as printf does, translates, and draws the text at the left, vertically centred.
  void DrawTextF(int x, int y, int width, int height, const char* format, ...)
      __attribute__((format(printf, 6, 7)));
  [[nodiscard]] TWFsize GetTextExtent(std::string_view text) const;

  /// Limits what is drawn: `set` allows the rectangle alone, `cut` takes it out of what is allowed. Width or
  /// height 0: no limit any more.
  enum ClipMode { set, cut };
  void SetClip(int x, int y, int width, int height, ClipMode mode);

 private:
  struct Clip;
  struct Measured {
    TWFfont font;
    std::string text;
    TWFsize size;
  };

  std::unique_ptr<QImage> picture_;
  std::unique_ptr<Clip> clip_;
  TWFfont font_;
  TWFcolour textColour_ = 0;
  /// The last two texts whose size was asked for, the newest first: while a caption is fitted and drawn, its
  /// lines are measured again and again.
  mutable std::array<Measured, 2> measured_;
};
