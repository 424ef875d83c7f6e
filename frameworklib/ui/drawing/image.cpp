#include "frameworklib/ui/drawing/image.h"

#include <QImage>
#include <QPainter>
#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "frameworklib/core/system.h"
#include "frameworklib/ui/drawing/skin.h"
#include "platform/files/files.h"

namespace {

constexpr auto pixelFormat = QImage::Format_ARGB32_Premultiplied;
/// The largest width and height, in pixels, that the name of a picture can ask for. The name "Lamp[40,30]",
/// for example, asks for 40 x 30 pixels.
constexpr int largestSide = 8192;

/// The cached pictures by their whole names. `age` grows each time the cache is emptied, which happens when
/// another skin is chosen. A thread that has begun to load a picture before that must not put the picture
/// into the cache, because it can come from the old skin.
struct Cache {
  std::mutex lock;
  std::map<std::string, TWFimage, std::less<>> pictures;
  unsigned age = 0;
};
Cache& TheCache() {
  static Cache cache;
  return cache;
}

/// What one part of a picture's name asks for. The part "Lamp[40,30]#FF00FF00", for example, asks for the
/// file "Lamp" in 40 x 30 pixels and in green. A name with '+' has several parts.
struct Request {
  explicit Request(std::string_view name) : file(name.substr(0, name.find_first_of("#(["))) {
    const std::string text(name);
    // Reads the numbers behind the first `mark` in the name. Returns false when there is no such mark, or
    // when numbers are missing behind it.
    const auto read = [&](char mark, const char* format, auto*... values) {
      const std::size_t at = text.find(mark);
      return at != std::string::npos &&
             std::sscanf(text.c_str() + at, format, values...) == sizeof...(values);
    };
    int width = 0, height = 0;
    if (read('[', "[%d,%d", &width, &height)) {
      size = QSize(std::clamp(width, 0, largestSide), std::clamp(height, 0, largestSide));
    }
    int x = 0, y = 0;
    if (read('(', "(%d,%d", &x, &y)) place = QPoint(x, y);
    unsigned a = 0, r = 0, g = 0, b = 0;
    if (read('#', "#%2x%2x%2x%2x", &a, &r, &g, &b)) {
      colour = QColor(static_cast<int>(r), static_cast<int>(g), static_cast<int>(b), static_cast<int>(a));
    }
  }

  std::string file;  ///< without the extension
  std::optional<QSize> size;
  QPoint place;  ///< where a further part is drawn on the picture of the first part
  std::optional<QColor> colour;
};

/// Returns the path of a picture's file. `name` is the name of the file without its extension. Returns an
/// empty text when there is no such file.
std::string FindFile(const std::string& name) {
  if (name.empty()) return {};
  for (const std::string& root : UI_SkinRoots()) {
    // The last of these folders is empty: some pictures lie outside the skins.
    for (const std::string& folder : {UI_SkinFolder(), UI_DefaultSkinFolder(), std::string()}) {
      const std::string path = SYS_JoinPath(SYS_JoinPath(root, folder), name);
      for (const char* extension : {".png", ".jpg", ".tif"}) {
        if (plat::file_exists(path + extension)) return path + extension;
      }
    }
  }
  return {};
}

/// Returns a picture of that size, with `picture` in its middle. `picture` becomes as large as the size
/// allows, and keeps its proportions.
QImage Fitted(const QImage& picture, QSize size) {
  QImage fitted(size, pixelFormat);
  fitted.fill(Qt::transparent);
  if (picture.isNull() || size.isEmpty()) return fitted;

  const double scale = std::min(static_cast<double>(size.width()) / picture.width(),
                                static_cast<double>(size.height()) / picture.height());
  const QSize drawn(static_cast<int>(scale * picture.width()), static_cast<int>(scale * picture.height()));
  if (drawn.isEmpty()) return fitted;
  QPainter painter(&fitted);
  painter.drawImage((size.width() - drawn.width()) / 2, (size.height() - drawn.height()) / 2,
                    picture.scaled(drawn, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
  return fitted;
}

/// Gives the pixels of a picture the hue of one colour and keeps their shading. If the colour has the alpha
/// 0, all pixels get the same colour instead, and the picture keeps only its shape.
class Recolouring {
 public:
  /// Works out the brightness (`value_`), the saturation and the hue of the colour. `sector_` and `fraction_`
  /// together are the hue.
  explicit Recolouring(const QColor& colour) : colour_(colour) {
    const double red = colour.red() / 255.0, green = colour.green() / 255.0, blue = colour.blue() / 255.0;
    value_ = std::max({red, green, blue});
    const double range = value_ - std::min({red, green, blue});
    if (range <= 0) return;  // a grey, which has no hue
    saturation_ = range / value_;
    // The hue goes around the colour circle in six steps: red is at 0, green at 2 and blue at 4.
    double hue = 4 + (red - green) / range;  // right if blue is the largest part; the other cases follow
    if (value_ == red)
      hue = (green - blue) / range;
    else if (value_ == green)
      hue = 2 + (blue - red) / range;
    if (hue < 0) hue += 6;
    sector_ = static_cast<int>(hue) % 6;
    fraction_ = hue - static_cast<int>(hue);
  }

  /// Returns the new colour of a pixel. Its parts are multiplied by its alpha, as those of `pixel` are.
  [[nodiscard]] QRgb operator()(QRgb pixel) const {
    const int alpha = qAlpha(pixel);
    // With the alpha 0 in the new colour, all pixels get the same colour and keep only their own alpha.
    if (colour_.alpha() == 0) {
      return qRgba(alpha * colour_.red() / 255, alpha * colour_.green() / 255, alpha * colour_.blue() / 255,
                   alpha);
    }
    const int newAlpha = alpha * colour_.alpha() / 255;
    // At the soft edge of a shape, a grey can come out lighter than its alpha allows. So no part may be
    // larger than the alpha.
    const auto byte = [&](double part) {
      return std::min(static_cast<int>(part * 255 * colour_.alpha() / 255), newAlpha);
    };
    const auto [red, green, blue] = Shaded(pixel);
    return qRgba(byte(red), byte(green), byte(blue), newAlpha);
  }

 private:
  /// The parts of a colour, from 0 to 1.
  struct Parts {
    double red = 0, green = 0, blue = 0;
  };

  /// Returns the pixel's colour with the new hue. Its brightness and its saturation are multiplied by those
  /// of the new colour.
  [[nodiscard]] Parts Shaded(QRgb pixel) const {
    // The parts of the pixel contain its alpha already. They are multiplied by the alpha once more, on
    // purpose: this makes soft edges a little darker.
    const double scale = qAlpha(pixel) / 255.0 / 255.0;
    const double red = qRed(pixel) * scale, green = qGreen(pixel) * scale, blue = qBlue(pixel) * scale;
    const double highest = std::max({red, green, blue});
    const double lowest = std::min({red, green, blue});
    const double saturation = highest > 0 ? (highest - lowest) / highest * saturation_ : 0;
    // When the pixel or the new colour is a grey, the result is a grey too. It has twice the pixel's average
    // brightness, multiplied by the brightness of the new colour. So the new colour white makes a light grey
    // of the orange in which the skins' lamps and ink drops are painted. No grey gets as light as white.
    if (saturation <= 0) {
      constexpr double lightest = 0.9;
      const double grey = std::min(lightest, 2 * value_ * (red + green + blue) / 3);
      return {grey, grey, grey};
    }
    // The usual way from hue, saturation and value to red, green and blue. `sector_` and `fraction_` together
    // are the hue.
    const double v = value_ * highest;
    const double p = v * (1 - saturation);
    const double q = v * (1 - saturation * fraction_);
    const double t = v * (1 - saturation * (1 - fraction_));
    switch (sector_) {
      case 0:
        return {v, t, p};
      case 1:
        return {q, v, p};
      case 2:
        return {p, v, t};
      case 3:
        return {p, q, v};
      case 4:
        return {t, p, v};
      default:
        return {v, p, q};
    }
  }

  QColor colour_;
  /// The brightness and the saturation of `colour_`, from 0 to 1.
  double value_ = 0, saturation_ = 0;
  /// The hue of `colour_`: the whole steps around the colour circle, from 0 to 5, and the part of the next
  /// step, from 0 to 1.
  int sector_ = 0;
  double fraction_ = 0;
};

void Recolour(QImage& picture, const QColor& colour) {
  const Recolouring recoloured(colour);
  for (int y = 0; y < picture.height(); ++y) {
    auto* row = reinterpret_cast<QRgb*>(picture.scanLine(y));
    std::transform(row, row + picture.width(), row, recoloured);
  }
}

/// Loads a picture, and fits and recolours it as its name asks. When the picture is missing, returns nothing
/// if `optional` is true, and else an empty picture.
std::optional<QImage> Load(const Request& request, bool optional) {
  QImage picture;
  if (const std::string path = FindFile(request.file); !path.empty()) {
    picture.load(QString::fromStdString(plat::host_path(path).string()));
  }
  if (optional && picture.isNull()) return std::nullopt;
  picture.convertTo(pixelFormat);
  if (request.size) picture = Fitted(picture, *request.size);
  if (request.colour) Recolour(picture, *request.colour);
  return picture;
}

/// Loads a picture whose name has several parts: the first part is the ground, and the others are drawn over
/// it.
QImage Compose(std::string_view name) {
  std::optional<QImage> composed;
  while (!name.empty()) {
    const std::string_view part = name.substr(0, name.find('+'));
    name.remove_prefix(std::min(name.size(), part.size() + 1));
    if (part.empty()) continue;
    const Request request(part);
    QImage picture = Load(request, false).value();
    if (!composed) {
      composed = std::move(picture);
    } else if (!composed->isNull()) {  // nothing can be drawn over an empty ground
      QPainter(&*composed).drawImage(request.place, picture);
    }
  }
  return composed.value_or(QImage());
}

}  // namespace

TWFimage UI_LoadImage(std::string_view name, TWFimageOptions options) {
  const bool isComposed = name.find('+') != std::string_view::npos;
  // Composed pictures are cached even if `options` asks for no cache. That concerns no caller so far, because
  // the program asks only for single pictures without the cache.
  const bool useCache = options.cached || isComposed;
  Cache& cache = TheCache();
  unsigned age = 0;
  if (useCache) {
    const std::scoped_lock lock(cache.lock);
    if (const auto found = cache.pictures.find(name); found != cache.pictures.end()) return found->second;
    age = cache.age;
  }

  std::optional<QImage> loaded = isComposed ? Compose(name) : Load(Request(name), options.optional);
  if (!loaded) return nullptr;
  auto picture = std::make_shared<const QImage>(*std::move(loaded));
  if (!useCache) return picture;

  const std::scoped_lock lock(cache.lock);
  // `age` grows each time the cache is emptied. If that has happened meanwhile, this picture may come from
  // the skin that was chosen before, and is not kept.
  if (age != cache.age) return picture;
  // If another thread has loaded the same picture meanwhile, both use the one in the cache.
  return cache.pictures.try_emplace(std::string(name), std::move(picture)).first->second;
}

TWFsize UI_ImageSize(const TWFimage& image) {
  return image ? TWFsize{image->width(), image->height()} : TWFsize{};
}

void UI_ClearImageCache() {
  Cache& cache = TheCache();
  const std::scoped_lock lock(cache.lock);
  cache.pictures.clear();
  ++cache.age;
}
