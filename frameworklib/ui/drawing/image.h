#pragma once

#include <memory>
#include <string_view>

#include "frameworklib/ui/drawing/geometry.h"

class QImage;

/// A picture of 32 bits a pixel with premultiplied alpha. Shared by all who draw it, and never changed.
using TWFimage = std::shared_ptr<const QImage>;

struct TWFimageOptions {
  bool cached = true;     ///< the same name gives the same picture from then on
  bool optional = false;  ///< a missing picture gives null, not an empty one
};

/// Loads the picture of a name: a file without its extension, then in any order "[w,h]" (fitted into that
/// size), "#AARRGGBB" (recoloured); "+" lays further pictures over the first, each at its "(x,y)".
/// Any thread.
[[nodiscard]] TWFimage UI_LoadImage(std::string_view name, TWFimageOptions options = {});

/// 0 by 0 for null.
[[nodiscard]] TWFsize UI_ImageSize(const TWFimage& image);

/// Forgets the cached pictures; who holds one keeps it.
void UI_ClearImageCache();
