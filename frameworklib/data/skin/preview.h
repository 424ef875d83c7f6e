#pragma once

#include <QImage>

#include "frameworklib/data/skin/palette.h"
#include "frameworklib/data/skin/symbols.h"

// Pictures as the panel shows them, to judge a skin by.

/// The picture in another colour: its shading stays, and so does what is grey or white in it. A colour of
/// alpha 0 keeps only the shape.
[[nodiscard]] QImage Recoloured(const QImage& picture, QRgb colour);

/// All pictures with their names, and controls made of them in every state.
[[nodiscard]] QImage ContactSheet(const Palette& colours, const Symbols& symbols);
