#pragma once

#include <QImage>
#include <span>
#include <string_view>

#include "frameworklib/data/skin/canvas.h"

/// One picture of a skin: its name and size, and the function that draws it.
struct Picture {
  std::string_view name;  ///< as the program asks for it: a path in the skin's folder, without extension
  int width;
  int height;
  void (*draw)(Canvas& canvas);
  bool stretched = false;  ///< true for a frame, which the program stretches to any size
};

/// Returns all pictures that a skin has.
[[nodiscard]] std::span<const Picture> Pictures();

/// Returns the logo that stands above the web pages. It belongs to no skin.
[[nodiscard]] const Picture& WebLogo();
/// Returns the icon that a browser shows beside the titles of the web pages.
[[nodiscard]] const Picture& WebIcon();

/// Draws the picture in the colours of a skin.
[[nodiscard]] QImage Draw(const Picture& picture, const Palette& colours, const Symbols& symbols);
