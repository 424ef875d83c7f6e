#include "frameworklib/ui/drawing/blur.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <vector>

namespace {

/// Returns the radii of the three boxes whose blurs together come close to a Gaussian blur. `deviation` is
/// the standard deviation of the Gaussian blur, in pixels. A box with the radius r is 2r + 1 pixels wide.
std::array<int, 3> BoxRadii(int deviation) {
  // A box of the width w blurs with the variance (w * w - 1) / 12. Three boxes of one width would have to be
  // sqrt(4 * deviation * deviation + 1) wide, but a width has to be odd. So some boxes take the next lower
  // odd width and the others the next higher one, such that their variances add up as exactly as possible.
  const double twelveVariances = 12.0 * deviation * deviation;
  int lowerWidth = static_cast<int>(std::sqrt(twelveVariances / 3 + 1));
  if (lowerWidth % 2 == 0) --lowerWidth;
  // With n boxes of the lower width w, the variances add up when
  // n * (w * w - 1) + (3 - n) * ((w + 2) * (w + 2) - 1) = twelveVariances. This is solved for n, and rounded.
  const int lowerCount = static_cast<int>(
      (twelveVariances - 3.0 * lowerWidth * lowerWidth - 12.0 * lowerWidth - 9) / (-4.0 * lowerWidth - 4) +
      0.5);
  std::array<int, 3> radii{};
  for (int i = 0; i < 3; ++i) radii[i] = (i < lowerCount ? lowerWidth : lowerWidth + 2) / 2;
  return radii;
}

/// The largest standard deviation that a blur can have. There has to be a limit, because the sums of BlurOnce
/// have only 16 bits. With this limit they fill half of that range at most.
constexpr int largestDeviation = 60;

/// The number of lines that are blurred side by side. `Lanes` holds one value of each of these lines, all
/// from the same place along the line.
constexpr int lanes = 64;
using Lanes = std::array<std::uint8_t, lanes>;

/// Blurs lines with one box: each value becomes the mean of itself and of the values up to `radius` places
/// before and after it. Beyond its ends a line counts as going on with its first or last value. `to` has to
/// be as long as `from`.
///
/// The lines are computed in 16 bits and in short loops of fixed length, because the compiler makes fast
/// vector instructions of such loops.
void BlurOnce(const std::vector<Lanes>& from, std::vector<Lanes>& to, int radius) {
  const int last = static_cast<int>(from.size()) - 1;
  const auto at = [&](int place) -> const Lanes& { return from[std::clamp(place, 0, last)]; };
  std::array<std::uint16_t, lanes> sums, reciprocals, means;
  const int box = 2 * radius + 1;
  // The sums are to be divided by `box`. It is faster to multiply by 65536 / box, rounded up, and to drop the
  // lowest 16 bits. That gives the same mean, or one that differs by 1. Half a box more in each sum rounds
  // the mean to the nearest whole number.
  reciprocals.fill(static_cast<std::uint16_t>((65536 + box - 1) / box));
  sums.fill(static_cast<std::uint16_t>(radius));
  for (int place = -radius; place <= radius; ++place) {
    for (int i = 0; i < lanes; ++i) sums[i] += at(place)[i];
  }
  for (int place = 0; place <= last; ++place) {
    // When the box moves on by one place, one value enters its sum and another one leaves.
    const Lanes entering = at(place + radius + 1), leaving = at(place - radius);
    for (int i = 0; i < lanes; ++i) means[i] = static_cast<std::uint32_t>(sums[i]) * reciprocals[i] >> 16;
    for (int i = 0; i < lanes; ++i) to[place][i] = static_cast<std::uint8_t>(means[i]);
    for (int i = 0; i < lanes; ++i) sums[i] += entering[i] - leaving[i];
  }
}

/// Blurs `count` lines of `length` values each, with one box after the other. `along` is the number of bytes
/// from a value to the next value of the same line, and `across` the number of bytes from a line to the next
/// line.
void BlurLines(std::uint8_t* values, std::ptrdiff_t along, std::ptrdiff_t across, int length, int count,
               const std::array<int, 3>& radii) {
  std::vector<Lanes> lines(length), blurred(length);
  for (int first = 0; first < count; first += lanes) {
    // BlurOnce blurs `lanes` lines side by side. The last group can have fewer lines. Whatever is computed
    // for the lanes that are left over is not copied back.
    const int used = std::min(lanes, count - first);
    std::uint8_t* start = values + first * across;
    for (int place = 0; place < length; ++place) {
      for (int i = 0; i < used; ++i) lines[place][i] = start[place * along + i * across];
    }
    for (const int radius : radii) {
      // A box of one value changes nothing. BlurOnce could not do it, because 65536 / 1 does not fit into its
      // 16 bits.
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
  constexpr std::ptrdiff_t pixel = 4;  // bytes
  const std::ptrdiff_t row = pixel * (stride == 0 ? width : stride);
  source += y * row + x * pixel;
  target += y * row + x * pixel;
  if (source != target) {
    for (int i = 0; i < height; ++i) {
      for (int j = 0; j < width; ++j) target[i * row + j * pixel] = source[i * row + j * pixel];
    }
  }
  const std::array<int, 3> radii = BoxRadii(std::clamp(radius, 0, largestDeviation));
  // The rows are blurred first, and then the columns.
  BlurLines(target, pixel, row, width, height, radii);
  BlurLines(target, row, pixel, height, width, radii);
}
