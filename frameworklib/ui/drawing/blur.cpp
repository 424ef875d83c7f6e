#include "frameworklib/ui/drawing/blur.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <vector>

namespace {

/// Radii of three boxes that together come close to a Gaussian of that standard deviation.
std::array<int, 3> BoxRadii(int deviation) {
  const double square = 12.0 * deviation * deviation;
  int lower = static_cast<int>(std::sqrt(square / 3 + 1));
  if (lower % 2 == 0) --lower;
  const int lowerCount =
      static_cast<int>((square - 3.0 * lower * lower - 12.0 * lower - 9) / (-4.0 * lower - 4) + 0.5);
  std::array<int, 3> radii{};
  for (int i = 0; i < 3; ++i) radii[i] = (i < lowerCount ? lower : lower + 2) / 2;
  return radii;
}

/// The boxes of a larger one would not fit into the sums of BlurOnce.
constexpr int largestDeviation = 60;

/// The number of lines that are blurred side by side. `Lanes` holds one value of each: those at the same
/// place.
constexpr int lanes = 64;
using Lanes = std::array<std::uint8_t, lanes>;

/// Each value becomes the mean of those up to `radius` before and after it; beyond an end its value goes on.
///
/// All is done in 16 bits and in short loops of fixed length, which become vector instructions. 16 bits hold
/// the sum of the largest box. Dividing by the box is multiplying by one value's share in 65536ths, and half
/// a box more in the sum rounds the result.
void BlurOnce(const std::vector<Lanes>& from, std::vector<Lanes>& to, int radius) {
  const int last = static_cast<int>(from.size()) - 1;
  const auto at = [&](int place) -> const Lanes& { return from[std::clamp(place, 0, last)]; };
  std::array<std::uint16_t, lanes> sums, shares, means;
  const int box = 2 * radius + 1;
  shares.fill(static_cast<std::uint16_t>((65536 + box - 1) / box));
  sums.fill(static_cast<std::uint16_t>(radius));
  for (int place = -radius; place <= radius; ++place) {
    for (int i = 0; i < lanes; ++i) sums[i] += at(place)[i];
  }
  for (int place = 0; place <= last; ++place) {
    const Lanes entering = at(place + radius + 1), leaving = at(place - radius);
    for (int i = 0; i < lanes; ++i) means[i] = static_cast<std::uint32_t>(sums[i]) * shares[i] >> 16;
    for (int i = 0; i < lanes; ++i) to[place][i] = static_cast<std::uint8_t>(means[i]);
    for (int i = 0; i < lanes; ++i) sums[i] += entering[i] - leaving[i];
  }
}

/// Blurs `count` lines of `length` values each. `along` and `across`: bytes from a value to the next one of
/// its line, and of the line beside it.
void BlurLines(std::uint8_t* values, std::ptrdiff_t along, std::ptrdiff_t across, int length, int count,
               const std::array<int, 3>& radii) {
  std::vector<Lanes> lines(length), blurred(length);
  for (int first = 0; first < count; first += lanes) {
    const int used = std::min(lanes, count - first);
    std::uint8_t* start = values + first * across;
    for (int place = 0; place < length; ++place) {
      for (int i = 0; i < used; ++i) lines[place][i] = start[place * along + i * across];
    }
    for (const int radius : radii) {
      if (radius == 0) continue;
      BlurOnce(lines, blurred, radius);
      lines.swap(blurred);
    }
    for (int place = 0; place < length; ++place) {
      for (int i = 0; i < used; ++i) start[place * along + i * across] = lines[place][i];
    }
  }
}

}  // namespace

void UI_BlurChannel(const std::uint8_t* source, std::uint8_t* target, int x, int y, int width, int height,
                    int radius, int stride) {
  if (width <= 0 || height <= 0) return;
  constexpr std::ptrdiff_t pixel = 4;
  const std::ptrdiff_t row = pixel * (stride == 0 ? width : stride);
  source += y * row + x * pixel;
  target += y * row + x * pixel;
  if (source != target) {
    for (int i = 0; i < height; ++i) {
      for (int j = 0; j < width; ++j) target[i * row + j * pixel] = source[i * row + j * pixel];
    }
  }
  const std::array<int, 3> radii = BoxRadii(std::clamp(radius, 0, largestDeviation));
  BlurLines(target, pixel, row, width, height, radii);
  BlurLines(target, row, pixel, height, width, radii);
}
