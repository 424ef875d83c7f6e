#include "frameworklib/ui/blur.h"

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

/// One channel, without gaps.
struct Plane {
  Plane(int width, int height)
      : width(width), height(height), values(static_cast<std::size_t>(width) * height) {}
  std::uint8_t* Row(int y) { return values.data() + static_cast<std::size_t>(y) * width; }

  int width, height;
  std::vector<std::uint8_t> values;
};

/// Each value becomes the mean of those up to `radius` rows above and below; beyond an edge its value goes
/// on. Whole rows are added and taken away, which the compiler does many columns at a time.
void BlurColumns(Plane& from, Plane& to, int radius) {
  const int width = from.width, last = from.height - 1;
  const float share = 1.0F / static_cast<float>(2 * radius + 1);
  std::vector<int> sums(width);
  const auto row = [&](int y) { return from.Row(std::clamp(y, 0, last)); };
  for (int y = -radius; y <= radius; ++y) {
    const std::uint8_t* values = row(y);
    for (int x = 0; x < width; ++x) sums[x] += values[x];
  }
  for (int y = 0; y <= last; ++y) {
    std::uint8_t* out = to.Row(y);
    const std::uint8_t* entering = row(y + radius + 1);
    const std::uint8_t* leaving = row(y - radius);
    for (int x = 0; x < width; ++x) {
      out[x] = static_cast<std::uint8_t>(static_cast<float>(sums[x]) * share + 0.5F);
      sums[x] += entering[x] - leaving[x];
    }
  }
}

Plane Transposed(Plane& plane) {
  Plane turned(plane.height, plane.width);
  constexpr int block = 16;
  for (int top = 0; top < plane.height; top += block) {
    for (int left = 0; left < plane.width; left += block) {
      for (int y = top; y < std::min(top + block, plane.height); ++y) {
        for (int x = left; x < std::min(left + block, plane.width); ++x) turned.Row(x)[y] = plane.Row(y)[x];
      }
    }
  }
  return turned;
}

}  // namespace

void UI_BlurChannel(const std::uint8_t* source, std::uint8_t* target, int x, int y, int width, int height,
                    int radius, int stride) {
  if (width <= 0 || height <= 0) return;
  if (stride == 0) stride = width;
  const auto offset = [&](int row) { return 4 * (static_cast<std::ptrdiff_t>(y + row) * stride + x); };

  Plane plane(width, height);
  for (int row = 0; row < height; ++row) {
    const std::uint8_t* values = source + offset(row);
    for (int column = 0; column < width; ++column) plane.Row(row)[column] = values[4 * column];
  }
  // Columns, then rows as columns of the turned picture.
  const std::array<int, 3> radii = BoxRadii(std::max(radius, 0));
  for (int direction = 0; direction < 2; ++direction) {
    Plane other(plane.width, plane.height);
    BlurColumns(plane, other, radii[0]);
    BlurColumns(other, plane, radii[1]);
    BlurColumns(plane, other, radii[2]);
    plane = Transposed(other);
  }
  for (int row = 0; row < height; ++row) {
    std::uint8_t* values = target + offset(row);
    for (int column = 0; column < width; ++column) values[4 * column] = plane.Row(row)[column];
  }
}
