#pragma once

#include <QImage>
#include <span>
#include <string_view>

#include "frameworklib/data/skin/canvas.h"

struct Picture {
  std::string_view name;  ///< as the program asks for it: a path in the skin's folder, without extension
  int width;
  int height;
  void (*draw)(Canvas& canvas);
  bool stretched = false;  ///< a frame: the program draws it in any size
};

/// Every picture of a skin.
[[nodiscard]] std::span<const Picture> Pictures();

/// Stands above the web pages and belongs to no skin.
[[nodiscard]] const Picture& WebLogo();
/// What a browser shows beside the pages' titles.
[[nodiscard]] const Picture& WebIcon();

[[nodiscard]] QImage Draw(const Picture& picture, const Palette& colours, const Symbols& symbols);
