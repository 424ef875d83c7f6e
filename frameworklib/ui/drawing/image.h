#pragma once

#include <memory>
#include <string_view>

#include "frameworklib/ui/drawing/geometry.h"

class QImage;

/// A picture with 32 bits a pixel, whose colours are multiplied by the alpha. All who draw a picture share
/// it, so it is never changed.
using TWFimage = std::shared_ptr<const QImage>;

/// What UI_LoadImage does besides loading.
struct TWFimageOptions {
  bool cached = true;     ///< keeps the picture, and returns it again for the same name
  bool optional = false;  ///< returns null instead of an empty picture when the picture is missing
};

/// Returns the picture with that name. It is looked for in the chosen skin, in the default skin, and outside
/// the skins. The name begins with that of a file, without its extension. More can follow, in any order:
/// "[40,30]" fits the picture into 40 x 30 pixels. "#FFFF0000" gives the picture a colour, with two
/// hexadecimal digits each for alpha, red, green and blue. The picture then keeps its shading, except with
/// the alpha 00, which gives its whole shape the same colour.
///
/// A "+" and a further name lay another picture over the first one. "(10,5)" in the further name says where:
/// 10 pixels to the right and 5 down. Such a composed picture is always cached, and never null. Any thread.
[[nodiscard]] TWFimage UI_LoadImage(std::string_view name, TWFimageOptions options = {});

/// Returns the size of the picture in pixels, or 0 by 0 for null.
[[nodiscard]] TWFsize UI_ImageSize(const TWFimage& image);

/// Forgets the cached pictures, so that UI_LoadImage reads them from their files again. Whoever holds a
/// picture keeps it.
void UI_ClearImageCache();
