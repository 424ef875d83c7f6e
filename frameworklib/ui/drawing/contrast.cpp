#include "frameworklib/ui/drawing/contrast.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

/// Returns the red, green or blue part of the colour for the `index` 0, 1 or 2.
int Channel(TWFcolour colour, int index) {
  return static_cast<int>(colour >> 8 * index & 0xFF);
}

/// Returns how bright the colour is for the eye, from 0 for black to 1 for white.
double Luminance(TWFcolour colour) {
  // The parts of a colour are stored by the curve of the sRGB standard. The table turns them into amounts of
  // light.
  static const std::array<double, 256> linear = [] {
    std::array<double, 256> table{};
    for (std::size_t i = 0; i < table.size(); ++i) {
      const double value = static_cast<double>(i) / 255;
      table[i] = value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    }
    return table;
  }();
  // The eye sees green as the brightest of the three colours, and blue as the darkest.
  return 0.2126 * linear[Channel(colour, 0)] + 0.7152 * linear[Channel(colour, 1)] +
         0.0722 * linear[Channel(colour, 2)];
}

/// Returns `colour` with `percent` of `other` mixed into it.
TWFcolour Mixed(TWFcolour colour, TWFcolour other, int percent) {
  const auto mixed = [&](int i) {
    return (Channel(colour, i) * (100 - percent) + Channel(other, i) * percent) / 100;
  };
  return UI_RGB(mixed(0), mixed(1), mixed(2));
}

}  // namespace

double UI_Contrast(TWFcolour one, TWFcolour other) {
  // The light that any screen reflects, as the accessibility guidelines assume it.
  constexpr double flare = 0.05;
  const double a = Luminance(one) + flare, b = Luminance(other) + flare;
  return std::max(a, b) / std::min(a, b);
}

bool UI_IsLight(TWFcolour colour) {
  return UI_Contrast(colour, UI_BLACK) > UI_Contrast(colour, UI_WHITE);
}

TWFink UI_ReadableInk(TWFcolour colour, TWFcolour ground, double contrast) {
  if (UI_Contrast(colour, ground) >= contrast) return {colour};

  constexpr double bright = 0.4;  // in luminance
  const bool isOnLight = UI_IsLight(ground);
  if (isOnLight && Luminance(colour) > bright) return {colour, UI_BLACK};

  constexpr int step = 4;  // percent
  const TWFcolour utmost = isOnLight ? UI_BLACK : UI_WHITE;
  for (int percent = step; percent < 100; percent += step) {
    const TWFcolour mixed = Mixed(colour, utmost, percent);
    if (UI_Contrast(mixed, ground) >= contrast) return {mixed};
  }
  return {utmost};
}
