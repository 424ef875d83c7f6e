#pragma once

#include <memory>
#include <string_view>

class QImage;

/// A picture of 32 bits a pixel with premultiplied alpha. Shared by all who draw it, and never changed.
using TWFimage = std::shared_ptr<const QImage>;

/// Loads the picture of a name: a file without its extension, then in any order "[w,h]" (fitted into that
/// size), "#AARRGGBB" (recoloured); "+" lays further pictures over the first, each at its "(x,y)".
/// `useCache`: the same name gives the same picture from then on. `optional`: null when there is no such
/// picture; otherwise a missing one is empty and transparent. Any thread.
[[nodiscard]] TWFimage UI_LoadImage(std::string_view name, bool useCache, bool optional);

/// Forgets the cached pictures; who holds one keeps it.
void UI_ClearImageCache();
