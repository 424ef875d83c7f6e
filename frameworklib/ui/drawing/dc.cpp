#include "frameworklib/ui/drawing/dc.h"

#include <QFont>
#include <QFontMetrics>
#include <QImage>
#include <QPainter>
#include <QPolygonF>
#include <QRegion>
#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <functional>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/blur.h"
#include "frameworklib/ui/drawing/derived_pictures.h"
#include "frameworklib/ui/drawing/skin.h"
#include "platform/text.h"

struct TWFdc::Clip {
  QRegion region;
};

namespace {

constexpr auto pixelFormat = QImage::Format_ARGB32_Premultiplied;
/// The width in pixels of a frame's borders, which are not stretched. The frames of the skins are painted
/// for this width.
constexpr int frameBorder = 10;

/// The way in which a picture was made. TheDerivedPictures keeps each picture under a key, which is a list of
/// numbers. The first number is the way, and the way decides what the others mean.
enum Derived : std::int64_t { stretched, frame, rectShadow, alphaShadow, brightnessShadow };
/// Returns the store of the stretched pictures and shadows. They are kept, because controls need the same
/// ones at each drawing.
TWFderivedPictures& TheDerivedPictures() {
  static TWFderivedPictures pictures;
  return pictures;
}

QImage Transparent(int width, int height) {
  QImage picture(std::max(width, 0), std::max(height, 0), pixelFormat);
  picture.fill(Qt::transparent);
  return picture;
}

bool IsEmpty(const TWFimage& image) {
  return !image || image->isNull();
}

bool IsEmpty(const TWFrect& rect) {
  return rect.right <= rect.left || rect.bottom <= rect.top;
}

QImage Stretched(const QImage& picture, int width, int height) {
  return picture.scaled(width, height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

/// A side of a frame is cut into three parts: border, middle and border. This is one of these parts. `from`
/// and `fromSize` are its place and length in the picture of the frame, and `to` and `toSize` are its place
/// and length in the frame that is drawn. All in pixels.
struct Cut {
  int from, fromSize, to, toSize;
};
/// Cuts a side that is `from` pixels long in the picture and is to be drawn `to` pixels long. The borders
/// keep their length, and only the middle is stretched.
std::array<Cut, 3> CutSide(int from, int to) {
  // If the shorter of the two lengths has no room for both borders, only the outer part of each border is
  // drawn. If that length is odd, the far border gets the pixel that is left over.
  const int border = std::min({frameBorder, from / 2, to / 2});
  const int farBorder = std::min({frameBorder, from - border, to - border});
  // Each part is a place and a length in the picture, and then a place and a length in the drawn frame.
  return {{{0, border, 0, border},
           {border, from - border - farBorder, border, to - border - farBorder},
           {from - farBorder, farBorder, to - farBorder, farBorder}}};
}

/// Returns the picture of a frame in a new size, put together from nine pieces. Only the pieces between the
/// four corners are stretched.
QImage StretchedFrame(const QImage& picture, int width, int height) {
  QImage stretched = Transparent(width, height);
  QPainter painter(&stretched);
  painter.setCompositionMode(QPainter::CompositionMode_Source);
  for (const Cut& row : CutSide(picture.height(), height)) {
    for (const Cut& column : CutSide(picture.width(), width)) {
      // If a side of the picture or of the frame has at most 20 pixels, there is no middle piece to draw. A
      // frame that is larger than such a picture keeps a transparent gap there.
      if (row.fromSize <= 0 || row.toSize <= 0 || column.fromSize <= 0 || column.toSize <= 0) continue;
      const QImage piece = picture.copy(column.from, row.from, column.fromSize, row.fromSize);
      painter.drawImage(column.to, row.to, Stretched(piece, column.toSize, row.toSize));
    }
  }
  return stretched;
}

/// Returns how many pixels a shadow reaches beyond its shape at each side. The shadow is blurred three times,
/// and each time it reaches at most `radius` pixels further.
constexpr int ShadowMargin(int radius) {
  return 3 * radius;
}

/// Blurs the alpha of a black shape, so that the shape becomes a soft shadow.
QImage BlurredShadow(QImage shape, int radius) {
  constexpr int alphaByte = 3;  // after blue, green and red
  std::uint8_t* alpha = shape.bits() + alphaByte;
  constexpr int strideIsWidth = 0;
  UI_BlurChannel(alpha, alpha, 0, 0, shape.width(), shape.height(), radius, strideIsWidth);
  return shape;
}

/// Returns the shadow of what the picture shows. The shadow is larger than the picture by ShadowMargin at
/// each side. `mode` tells whether opaque or bright pixels cast the shadow.
QImage ShadowOfShape(const QImage& picture, int radius, TWFdc::ShadowMode mode) {
  constexpr int darkest = 192;    // the alpha of the shadow of an opaque or white pixel, before it is blurred
  constexpr int white = 3 * 255;  // the sum of the red, green and blue of a white pixel
  const int margin = ShadowMargin(radius);
  QImage shape = Transparent(picture.width() + 2 * margin, picture.height() + 2 * margin);
  for (int y = 0; y < picture.height(); ++y) {
    const auto* from = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
    auto* to = reinterpret_cast<QRgb*>(shape.scanLine(y + margin)) + margin;
    std::transform(from, from + picture.width(), to, [&](QRgb pixel) {
      const int alpha = mode == TWFdc::fromAlpha
                            ? darkest * qAlpha(pixel) / 255
                            : darkest * (qRed(pixel) + qGreen(pixel) + qBlue(pixel)) / white;
      return qRgba(0, 0, 0, alpha);
    });
  }
  return BlurredShadow(std::move(shape), radius);
}

/// Returns a number that is made of the pixels, so that it is the same for equal pictures. QImage::cacheKey
/// would not do: controls draw their shapes anew each time, and that key is a new one for each new picture.
std::int64_t ContentKey(const QImage& picture) {
  const std::string_view bytes(reinterpret_cast<const char*>(picture.constBits()),
                               static_cast<std::size_t>(picture.sizeInBytes()));
  return static_cast<std::int64_t>(std::hash<std::string_view>()(bytes));
}

/// Returns the font, or a plain one for null.
const QFont& FontOrPlain(const TWFfont& font) {
  static const TWFfont plain = UI_MakeFont("Arial", 16);
  return font ? *font : *plain;
}

QColor Colour(TWFcolour colour) {
  return {static_cast<int>(colour & 0xFF), static_cast<int>(colour >> 8 & 0xFF),
          static_cast<int>(colour >> 16 & 0xFF)};
}

QPen Pen(const TWFpen& pen) {
  QPen made(Colour(pen.colour), std::max(pen.width, 1), Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin);
  if (pen.dotted) made.setDashPattern({1, 1});  // in widths of the line
  return made;
}

/// Moves `end`, which is an end of a line, half a pixel further from the point beside it. Otherwise the line
/// would stop in the middle of its last pixel.
void Lengthen(QPointF& end, QPointF neighbour) {
  const double length = QLineF(neighbour, end).length();
  if (length > 0) end += (end - neighbour) * (0.5 / length);
}

/// Paints into the picture of a TWFdc, and only where SetClip allows it. `clip` is null when there are no
/// limits.
class Painter : public QPainter {
 public:
  Painter(QImage& picture, const auto& clip) : QPainter(&picture) {
    if (clip) setClipRegion(clip->region);
  }

  /// Selects the colours for a shape that is to fill `rect`. Returns the rectangle to draw: the middle of the
  /// outline runs along its edges, so the outer half of the outline still lies in `rect`.
  QRectF Shape(const TWFrect& rect, const TWFpaint& paint) {
    setRenderHint(Antialiasing);
    QPen outline = paint.outline ? Pen(*paint.outline) : Qt::NoPen;
    // Qt draws lines of exactly one pixel in a quicker way, which leaves corners half drawn. So the line is
    // made a little wider.
    outline.setWidthF(outline.widthF() + 1e-4);
    setPen(outline);
    setBrush(paint.fill ? QBrush(Colour(*paint.fill)) : Qt::NoBrush);
    const double inset = paint.outline ? outline.widthF() / 2 : 0;
    return {QPointF(rect.left + inset, rect.top + inset), QPointF(rect.right - inset, rect.bottom - inset)};
  }
};

}  // namespace

TWFdc::TWFdc(int width, int height) : picture_(std::make_unique<QImage>(Transparent(width, height))) {}

TWFdc::~TWFdc() = default;

TWFimage TWFdc::Copy() const {
  return std::make_shared<const QImage>(picture_->copy());
}

void TWFdc::Clear() {
  picture_->fill(Qt::transparent);
}

void TWFdc::CopyRect(const TWFdc& from, int x, int y, int width, int height) {
  const QRect rect = QRect(x, y, width, height) & picture_->rect() & from.picture_->rect();
  if (rect.isEmpty()) return;
  const std::size_t bytes = sizeof(QRgb) * static_cast<std::size_t>(rect.width());
  const std::size_t left = sizeof(QRgb) * static_cast<std::size_t>(rect.left());
  for (int row = rect.top(); row <= rect.bottom(); ++row) {
    std::memcpy(picture_->scanLine(row) + left, from.picture_->constScanLine(row) + left, bytes);
  }
}

void TWFdc::DrawBitmap(int x, int y, const TWFimage& image, int alpha) {
  if (IsEmpty(image)) return;
  Painter painter(*picture_, clip_);
  // With a negative alpha the image replaces what is there, even by transparent pixels.
  if (alpha < 0)
    painter.setCompositionMode(QPainter::CompositionMode_Source);
  else
    painter.setOpacity((alpha & 0xFF) / 255.0);  // the mask keeps a wrong `alpha` within 0 to 255
  painter.drawImage(x, y, *image);
}

void TWFdc::DrawBitmapStretched(int x, int y, int width, int height, const TWFimage& image, int alpha) {
  if (IsEmpty(image) || width <= 0 || height <= 0) return;
  const TWFimage fitting = TheDerivedPictures().Get({stretched, image->cacheKey(), width, height},
                                                    [&] { return Stretched(*image, width, height); });
  // To DrawBitmap a negative `alpha` would mean that the picture replaces what is there. A stretched picture
  // is always drawn over what is there, so here a negative `alpha` counts as 255.
  DrawBitmap(x, y, fitting, alpha < 0 ? 255 : alpha);
}

void TWFdc::DrawFrameImage(int x, int y, int width, int height, const TWFimage& image, int alpha) {
  if (IsEmpty(image)) return;
  if (width == 0) width = image->width();
  if (height == 0) height = image->height();
  // A picture in its own size need not be stretched, so DrawBitmap does all that is asked for. With a
  // negative `alpha` the picture then replaces what is there.
  if (width == image->width() && height == image->height()) return DrawBitmap(x, y, image, alpha);
  if (width < 0 || height < 0) return;
  const TWFimage fitting = TheDerivedPictures().Get({frame, image->cacheKey(), width, height},
                                                    [&] { return StretchedFrame(*image, width, height); });
  // A stretched picture is always drawn over what is there, so here a negative `alpha` counts as 255.
  DrawBitmap(x, y, fitting, alpha < 0 ? 255 : alpha);
}

void TWFdc::DrawSkinImage(int x, int y, int width, int height, int bevel, bool filled) {
  DrawFrameImage(x, y, width, height, UI_Skin()->bevels.at(bevel)[filled], 255);
}

void TWFdc::DrawButtonImage(int x, int y, int width, int height, int kind, int state) {
  DrawFrameImage(x, y, width, height, UI_Skin()->buttons.at(kind).at(state), 255);
}

void TWFdc::DrawRectImage(int x, int y, int width, int height, int kind, bool filled) {
  constexpr int outside = 3;
  DrawFrameImage(x - outside, y - outside, width + 2 * outside, height + 2 * outside,
                 UI_Skin()->rects.at(kind)[filled], 255);
}

void TWFdc::FillRectAlpha(int x, int y, int width, int height, int red, int green, int blue, int alpha) {
  if (width <= 0 || height <= 0) return;
  Painter(*picture_, clip_)
      .fillRect(x, y, width, height, QColor(red & 0xFF, green & 0xFF, blue & 0xFF, alpha & 0xFF));
}

void TWFdc::DrawLine(TWFpoint from, TWFpoint to, const TWFpen& pen) {
  DrawPolyline(std::array{from, to}, pen);
}

void TWFdc::DrawPolyline(std::span<const TWFpoint> points, const TWFpen& pen) {
  if (points.size() < 2) return;
  QPen stroke = Pen(pen);
  stroke.setJoinStyle(Qt::BevelJoin);  // otherwise a sharp peak of a curve would reach beyond its point
  // To Qt, a point with whole numbers lies at the corner of a pixel. A line of even width is sharp there. A
  // line of odd width is sharp only if it runs through the middles of pixels.
  const bool isOdd = stroke.width() % 2 != 0;
  const double shift = isOdd ? 0.5 : 0;
  QPolygonF line;
  for (const auto& [x, y] : points) line << QPointF(x + shift, y + shift);
  // A line of odd width now ends in the middles of two pixels, and has to cover the whole of them.
  if (isOdd) {
    Lengthen(line.first(), line[1]);
    Lengthen(line.last(), line[line.size() - 2]);
  }

  Painter painter(*picture_, clip_);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(stroke);
  painter.drawPolyline(line);
}

void TWFdc::DrawOutline(const TWFrect& rect, const TWFpen& pen) {
  DrawRoundRect(rect, 0, {.outline = pen});
}

void TWFdc::DrawEllipse(const TWFrect& rect, const TWFpaint& paint) {
  if (IsEmpty(rect)) return;
  Painter painter(*picture_, clip_);
  painter.drawEllipse(painter.Shape(rect, paint));
}

void TWFdc::DrawRoundRect(const TWFrect& rect, double cornerRadius, const TWFpaint& paint) {
  if (IsEmpty(rect)) return;
  Painter painter(*picture_, clip_);
  painter.drawRoundedRect(painter.Shape(rect, paint), cornerRadius, cornerRadius);
}

void TWFdc::DrawShadow(int x, int y, int width, int height, int radius, int direction, int alpha) {
  if (width <= 0 || height <= 0) return;
  const int margin = ShadowMargin(radius);
  // One number of the key holds both the width and the height.
  const std::int64_t size = static_cast<std::int64_t>(width) << 32 | height;
  const TWFimage shadow = TheDerivedPictures().Get({rectShadow, size, radius, alpha}, [&] {
    QImage shape = Transparent(width + 2 * margin, height + 2 * margin);
    QPainter(&shape).fillRect(margin, margin, width, height, QColor(0, 0, 0, alpha & 0xFF));
    return BlurredShadow(std::move(shape), radius);
  });
  // With a negative `direction` the shadow lies exactly behind the rectangle, else `radius` pixels further
  // right and down. Blurring has made the shadow larger by `margin` at each side, so its picture begins
  // that much further left and up.
  const int moved = direction < 0 ? 0 : radius;
  DrawBitmap(x + moved - margin, y + moved - margin, shadow, 255);
}

void TWFdc::DrawBitmapShadow(int x, int y, const TWFimage& image, int radius, int direction,
                             ShadowMode mode) {
  if (IsEmpty(image)) return;
  // Controls draw the same picture anew each time. ContentKey is the same for all these pictures, so the
  // shadow that was made for the first of them is found again.
  const TWFimage shadow =
      TheDerivedPictures().Get({mode == fromAlpha ? alphaShadow : brightnessShadow, ContentKey(*image),
                                image->width(), image->height(), radius},
                               [&] { return ShadowOfShape(*image, radius, mode); });
  // With a negative `direction` the shadow lies exactly behind the picture, else `radius` pixels further
  // right and down. Blurring has made the shadow larger by ShadowMargin at each side, so its picture begins
  // that much further left and up.
  const int moved = direction < 0 ? 0 : radius;
  DrawBitmap(x + moved - ShadowMargin(radius), y + moved - ShadowMargin(radius), shadow, 255);
}

void TWFdc::SelectStyleFont(std::uint32_t style) {
  if (TWFfont font = UI_StyleFont(style)) font_ = std::move(font);
}

void TWFdc::SelectFont(TWFfont font) {
  font_ = std::move(font);
}

void TWFdc::DrawText(std::string_view text, const TWFrect& rect, unsigned format) {
  const int width = rect.right - rect.left, height = rect.bottom - rect.top;
  if (text.empty() || width <= 0 || height <= 0) return;

  const QFont& font = FontOrPlain(font_);
  const QFontMetrics metrics(font);
  const int lineHeight = metrics.height();
  Painter painter(*picture_, clip_);
  painter.setFont(font);
  painter.setPen(Colour(textColour_));

  QString all = QString::fromUtf8(text).remove('\r');
  int y = rect.top;
  // DT_VCENTER and DT_BOTTOM work only together with DT_SINGLELINE. Any other text begins at the top.
  if (format & DT_SINGLELINE) {
    all.replace('\n', ' ');
    if (format & DT_VCENTER)
      y += (height - lineHeight) / 2;
    else if (format & DT_BOTTOM)
      y += height - lineHeight;
  }
  // From the first line on that does not fit into the rectangle, the text is cut off at the rectangle's
  // edges. Before that line nothing is cut off, so letters can reach a little beyond the rectangle.
  bool isClipped = false;
  for (QString line : all.split('\n')) {
    int lineWidth = GetTextExtent(line.toStdString()).width;
    if (lineWidth > width && format & DT_END_ELLIPSIS) {
      line = metrics.elidedText(line, Qt::ElideRight, width);
      lineWidth = metrics.horizontalAdvance(line);
    }
    if (!isClipped && (lineWidth > width || y < rect.top || y + lineHeight > rect.bottom)) {
      painter.setClipRect(rect.left, rect.top, width, height, Qt::IntersectClip);
      isClipped = true;
    }
    int x = rect.left;
    if (format & DT_CENTER)
      x += (width - lineWidth) / 2;
    else if (format & DT_RIGHT)
      x += width - lineWidth;
    painter.drawText(x, y + metrics.ascent(), line);  // Qt wants the y of the base line
    y += lineHeight;
  }
}

void TWFdc::DrawTextBox(std::string_view text, int x, int y, int width, int height, unsigned format) {
  DrawText(text, {x, y, x + width, y + height}, format);
}

void TWFdc::DrawTextF(int x, int y, int width, int height, const char* format, ...) {
  constexpr std::size_t longest = 511;
  // There is room for a few bytes more than `longest`, because plat::cut has to see whether they belong to
  // the last character.
  char text[longest + 4];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (length <= 0) return;
  const std::string_view whole = plat::cut(text, longest);
  const std::string shown = TheApp ? TheApp->Translate(whole).text : std::string(whole);
  DrawTextBox(shown, x, y, width, height, DT_SINGLELINE | DT_VCENTER);
}

TWFsize TWFdc::GetTextExtent(std::string_view text) const {
  for (const Measured& known : measured_) {
    // `measured_` holds the last two texts that were measured, with their sizes. Entries that were never
    // filled have no font, and must not count as known. While the plain font is selected, `font_` is null as
    // well, so each text is measured anew.
    if (font_ && known.font == font_ && known.text == text) return known.size;
  }
  const QFontMetrics metrics(FontOrPlain(font_));
  measured_[1] = std::move(measured_[0]);
  measured_[0] = {
      font_, std::string(text), {metrics.horizontalAdvance(QString::fromUtf8(text)), metrics.height()}};
  return measured_[0].size;
}

void TWFdc::SetClip(int x, int y, int width, int height, ClipMode mode) {
  if (width == 0 || height == 0) {
    clip_.reset();
    return;
  }
  const QRegion rect(x, y, width, height);
  if (mode == set) {
    clip_ = std::make_unique<Clip>(rect);
  } else {
    const QRegion before = clip_ ? clip_->region : QRegion(picture_->rect());
    clip_ = std::make_unique<Clip>(before - rect);
  }
}
