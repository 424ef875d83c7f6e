/*
 * Paints one large image by which a skin can be judged: mock controls at the top and a grid of the
 * table's pictures below. ContactSheet works out the height, creates a Sheet and passes it to one
 * drawing function after another, each of which places its controls at fixed pixel positions.
 * Sheet finds pictures by name, has them drawn anew in the skin's colours and paints them into its
 * own image. All its methods share one painter, so a method that changes opacity or smoothing sets
 * it back. Finish has to come last, because it ends the painting.
 */
#include "frameworklib/data/skin/preview.h"

#include <QPainter>
#include <algorithm>
#include <array>
#include <span>
#include <string>

#include "frameworklib/data/skin/pictures.h"

namespace {

// The rightmost controls, those of DrawLists, end at 1290 + 305 = 1595, so there is hardly any
// room left beside them.
constexpr int sheetWidth = 1600;
// The grid of pictures begins at this height. The lowest controls are the small ink drops, which
// end at 400 + 90 + 28 = 518.
constexpr int controlsHeight = 640;

/// What the sheet shows is drawn by name, as a page does it.
class Sheet {
 public:
  // The sheet keeps references to `colours` and `symbols`, so both have to outlive it.
  Sheet(const Palette& colours, const Symbols& symbols, int height)
      : image_(sheetWidth, height, QImage::Format_ARGB32_Premultiplied),
        painter_(&image_),
        colours_(colours),
        symbols_(symbols) {
    image_.fill(QColor::fromRgba(colours.groundTop));
    painter_.setRenderHint(QPainter::SmoothPixmapTransform);
  }

  QImage Finish() {
    painter_.end();
    return image_;
  }

  // A line break in `text` starts a new line, which DrawLists relies on. Font and pen are set on
  // each call, so nothing carries over from the caption before.
  void Caption(const QRect& place, const QString& text, int size, Qt::Alignment alignment,
               const QColor& colour = Qt::black) {
    QFont font("Liberation Sans");
    font.setPixelSize(size);
    painter_.setFont(font);
    painter_.setPen(colour);
    painter_.drawText(place, static_cast<int>(alignment), text);
  }

  void Image(const QPoint& place, const QImage& image, double strength = 1) {
    painter_.setOpacity(strength);
    painter_.drawImage(place, image);
    // Frame, Picture and Fill draw without setting the opacity, so it has to be 1 again.
    painter_.setOpacity(1);
  }

  void Fill(const QRect& place, QRgb colour) { painter_.fillRect(place, QColor::fromRgba(colour)); }

  // `name` has to match an entry of Pictures() exactly, because the result of the search is used
  // directly.
  [[nodiscard]] QImage Load(std::string_view name) const {
    const auto picture = std::ranges::find(Pictures(), name, &Picture::name);
    return Draw(*picture, colours_, symbols_);
  }

  /// Corners keep their size; edges and centre are stretched.
  void Frame(const QRect& place, std::string_view name) {
    const QImage image = Load(name);
    // Four boundaries enclose three columns or rows. A button picture 40 pixels wide, drawn at x =
    // 10 with a width of 99, is cut at 0, 10, 30 and 40. These go to 10, 20, 99 and 109, so the
    // middle grows from 20 to 79 pixels while the borders keep their 10.
    const int from[] = {0, frameBorder, image.width() - frameBorder, image.width()};
    const int down[] = {0, frameBorder, image.height() - frameBorder, image.height()};
    const int left = place.left();
    const int top = place.top();
    const int toX[] = {left, left + frameBorder, left + place.width() - frameBorder, left + place.width()};
    const int toY[] = {top, top + frameBorder, top + place.height() - frameBorder, top + place.height()};
    painter_.setRenderHint(QPainter::SmoothPixmapTransform, false);
    for (int y = 0; y < 3; ++y) {
      for (int x = 0; x < 3; ++x) {
        // A QRect made from two points includes both of them, hence the - 1.
        const QRect target(QPoint(toX[x], toY[y]), QPoint(toX[x + 1] - 1, toY[y + 1] - 1));
        const QRect source(QPoint(from[x], down[y]), QPoint(from[x + 1] - 1, down[y + 1] - 1));
        // At a height of 20 pixels, which DrawButtons uses, the two borders take up all the room.
        // The middle row would then end one pixel before it begins, and it is left out.
        if (target.isValid()) painter_.drawImage(target, image, source);
      }
    }
    painter_.setRenderHint(QPainter::SmoothPixmapTransform);
  }

  // Shrinks a picture that is too large but never enlarges one. In a place of 144 x 104 pixels, a
  // ground of 800 x 600 becomes 138 x 104. Within the class, `Picture` alone means this method, so
  // the type needs the word `struct`.
  void Picture(const QRect& place, const struct Picture& picture) {
    QImage image = Draw(picture, colours_, symbols_);
    if (image.width() > place.width() || image.height() > place.height()) {
      image = image.scaled(place.size(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    }
    QRect target = image.rect();
    target.moveCenter(place.center());
    painter_.drawImage(target, image);
  }

  void Icon(const QRect& control, const QImage& icon, double strength = 1) {
    QRect place = icon.rect();
    place.moveCenter(control.center());
    Image(place.topLeft(), icon, strength);
  }

 private:
  // The image has to be declared before the painter, because members are created in this order and
  // the painter starts on the image at once.
  QImage image_;
  QPainter painter_;
  const Palette& colours_;
  const Symbols& symbols_;
};

constexpr QRgb lampColours[] = {0xFFD0D0D1, 0xFF00FF00, 0xFFFF0000, 0xFFFFFF00, 0xFF0000FF};
constexpr QRgb roundLampColours[] = {0x80808080, 0xFF00EE00, 0xFFFF0000, 0xFFFFFF00, 0xFF0000FF, 0xFFB0B0B0};
constexpr QRgb inkColours[] = {0xFF404040, 0xFFA0A0A0, 0xFFFF0000, 0xFFFFC000, 0xFF04E904, 0xFF00E6E6,
                               0xFF0000FF, 0xFFD718D7, 0xFFFFFFFF, 0xFFC0C0C0, 0xFFFFFFA0};

// `kind` is the part of a picture's name before the state, so it has to end in an underscore. One
// set is 3 * 99 + 5 * 44 = 517 pixels wide; the second set at 540 therefore clears the first,
// which starts at 10.
void DrawButtons(Sheet& sheet, int left, std::string_view kind) {
  constexpr std::string_view states[] = {"disabled", "enabled", "pressed", "hilight"};
  int top = 10;
  for (const std::string_view state : states) {
    const std::string face = std::string(kind) + std::string(state);
    const bool disabled = state == "disabled";
    const double strength = disabled ? 100.0 / 255 : 1;
    const QColor text = disabled ? QColor(0x96, 0x96, 0x96) : QColor(Qt::black);

    const QRect menu(left, top, 99, 59);
    sheet.Frame(menu, face);
    sheet.Icon(menu, sheet.Load("Icon_Settings"), strength);
    sheet.Image(menu.topLeft() + QPoint(99 - 19, 5), sheet.Load("TWF/Button_clock"), strength / 2);

    const QRect caption = menu.translated(99, 0);
    sheet.Frame(caption, face);
    sheet.Caption(caption, "Cleaning", 18, Qt::AlignCenter, text);
    sheet.Image(caption.topLeft() + QPoint(4, 4),
                Recoloured(sheet.Load("TWF/Button_led"), lampColours[disabled ? 0 : 1]));
    sheet.Image(caption.topLeft() + QPoint(99 - 21, 7), sheet.Load("TWF/Button_lock"), 100.0 / 255);

    const QRect on = caption.translated(99, 0);
    sheet.Frame(on, face);
    // The alpha of 0 makes Recoloured fill the whole symbol with plain blue.
    sheet.Icon(on, disabled ? sheet.Load("Icon_Media") : Recoloured(sheet.Load("Icon_Media"), 0x000000FF),
               strength);

    int x = left + 3 * 99;
    for (const int height : {20, 22, 30, 33, 44}) {
      const QRect small(x, top, 44, height);
      sheet.Frame(small, face);
      sheet.Caption(small, "12%", 13, Qt::AlignCenter, text);
      x += 44;
    }
    top += 59;
  }
}

void DrawUnits(Sheet& sheet, int left, int top) {
  constexpr std::string_view icons[] = {"Icon_Roll_Stop",     "Icon_Warm",      "Icon_Options",
                                        "Icon_Roll_Pendulum", "Icon_Discharge", "icon_selvedge5",
                                        "Icon_Dryer",         "Icon_Cold"};
  for (const std::string_view icon : icons) {
    // The units are one pixel narrower than their step of 150, which leaves a gap between them.
    const QRect unit(left, top, 149, 76);
    sheet.Frame(unit, "TWF/Button2_enabled");
    sheet.Caption(unit.adjusted(7, 0, 0, -6), "Pressure roll", 18, Qt::AlignLeft | Qt::AlignBottom);
    const QRect small(left + 80, top + 3, 65, 38);
    sheet.Frame(small, "TWF/Button2_enabled");
    sheet.Icon(small, sheet.Load(icon));
    if (icon == "Icon_Roll_Pendulum") sheet.Caption(small, "30 %", 11, Qt::AlignCenter);
    left += 150;
  }
}

void DrawFields(Sheet& sheet, int left) {
  int top = 20;
  for (const char* kind : {"TWF/InputField1_", "TWF/InputField2_"}) {
    for (const bool enabled : {true, false}) {
      const QRect field(left, top, 140, 28);
      sheet.Frame(field, std::string(kind) + (enabled ? "enabled" : "disabled"));
      sheet.Caption(field.adjusted(8, 0, 0, 0), "1250 mm", 18, Qt::AlignVCenter,
                    enabled ? QColor(Qt::black) : QColor(0x96, 0x96, 0x96));
      sheet.Frame({left + 150, top, 60, 22}, std::string(kind) + (enabled ? "enabled" : "disabled"));
      top += 36;
    }
  }
  sheet.Frame({left, top, 210, 90}, "TWF/Rect1_empty");
  int x = left + 14;
  for (const QRgb colour : roundLampColours) {
    const QImage lampPicture = Recoloured(sheet.Load("TWF/Led_Round"), colour);
    sheet.Image({x, top + 20}, lampPicture.scaled(17, 17, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    sheet.Image({x, top + 50}, lampPicture.scaled(13, 13, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    x += 30;
  }
}

void DrawLists(Sheet& sheet, int left) {
  sheet.Frame({left, 10, 150, 220}, "TWF/Bevel1_filled");
  sheet.Caption({left + 10, 16, 130, 200}, "2 heads warm up\nInk pressure 1.2 bar", 16, Qt::AlignLeft);
  sheet.Frame({left + 152, 10, 39, 220}, "TWF/Scrollbar_container");
  for (const bool up : {true, false}) {
    const QRect arrow(left + 155, up ? 13 : 194, 33, 33);
    sheet.Frame(arrow, "TWF/Button1_enabled");
    sheet.Icon(arrow, sheet.Load(up ? "TWF/Scrollbar_up" : "TWF/Scrollbar_down"), 192.0 / 255);
  }
  const QRect thumb(left + 155, 60, 33, 58);
  sheet.Frame(thumb, "TWF/Button1_enabled");
  sheet.Icon(thumb, sheet.Load("TWF/Scrollbar_handle"));

  sheet.Frame({left + 200, 10, 105, 145}, "TWF/Popup_frame");
  sheet.Caption({left + 208, 14, 90, 120}, "Speed\n\nSlow\n\nFast", 20, Qt::AlignLeft);
}

void DrawInks(Sheet& sheet, int left, int top) {
  for (const QRgb colour : inkColours) {
    const QImage drop = Recoloured(sheet.Load("Icon_InkDrop"), colour);
    sheet.Image({left, top}, drop);
    sheet.Image({left + 14, top + 90}, drop.scaled(20, 28, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    left += 74;
  }
  for (const char* name : {"Icon_Speed", "Icon_FabricEnd", "Icon_FabricDrop"}) {
    sheet.Image({left, top}, sheet.Load(name));
    // `name` is a plain pointer, so comparing it directly with the literal would compare addresses
    // instead of text.
    if (name == std::string_view("Icon_Speed")) {
      sheet.Caption({left, top, 84, 84}, "60%", 20, Qt::AlignHCenter | Qt::AlignBottom);
    }
    left += 94;
  }
  for (const QRgb colour : {0x00000000U, 0x000000FFU, 0x00FF0000U}) {
    sheet.Image({left, top}, Recoloured(sheet.Load("Icon_Temperature"), colour));
    left += 40;
  }
  sheet.Image({left, top}, Recoloured(sheet.Load("Icon_Humidity"), 0x00FF8000));
}

}  // namespace

// Works on pictures with 32 bits per pixel, such as those from Draw. Hue comes from `colour`,
// while brightness and saturation also depend on each pixel. With opaque red, a pixel of the
// colour `lamp` has a `brightest` of 1 and a `darkest` of 0, so it becomes exactly 255, 0, 0.
QImage Recoloured(const QImage& picture, QRgb colour) {
  const std::array wanted{qRed(colour) / 255.0, qGreen(colour) / 255.0, qBlue(colour) / 255.0};
  const auto [least, value] = std::ranges::minmax(wanted);
  const double strength = qAlpha(colour) / 255.0;

  // The copy shares its data with `picture` until scanLine detaches it, so the original stays
  // unchanged.
  QImage result = picture;
  for (int y = 0; y < result.height(); ++y) {
    for (QRgb& pixel : std::span(reinterpret_cast<QRgb*>(result.scanLine(y)), result.width())) {
      // This case has to come first: the formulas below multiply by `strength` and would make the
      // picture vanish. Here the pixel's own alpha is kept.
      if (strength == 0) {
        pixel = qPremultiply(qRgba(qRed(colour), qGreen(colour), qBlue(colour), qAlpha(pixel)));
        continue;
      }
      const std::array parts{qRed(pixel) / 255.0, qGreen(pixel) / 255.0, qBlue(pixel) / 255.0};
      const auto [darkest, brightest] = std::ranges::minmax(parts);
      // Both the wanted colour and the pixel need a hue. This also rules out a division by zero
      // below, since `value` and `brightest` are then above 0.
      const bool coloured = value > least && brightest > darkest;
      const double saturation = coloured ? (value - least) / value * (brightest - darkest) / brightest : 0;
      // The factor 2 makes up for the low mean of a strong colour. With white wanted, `lamp` has
      // the mean (255 + 89 + 0) / 3 = 114.7 and becomes 229. A white pixel reaches the limit of
      // 0.9 and becomes 229 too.
      const double grey = std::min(0.9, 2 * value * (parts[0] + parts[1] + parts[2]) / 3);

      const auto shade = [&](double part) {
        if (!coloured) return static_cast<int>(grey * strength * 255);
        // `hue` is 1 for the strongest part of the wanted colour and 0 for the weakest, so only
        // the weaker parts are lowered by the saturation.
        const double hue = (part - least) / (value - least);
        return static_cast<int>(value * brightest * (1 - saturation * (1 - hue)) * strength * 255);
      };
      pixel = qRgba(shade(wanted[0]), shade(wanted[1]), shade(wanted[2]),
                    static_cast<int>(qAlpha(pixel) * strength));
    }
  }
  return result;
}

QImage ContactSheet(const Palette& colours, const Symbols& symbols) {
  constexpr QSize cell(160, 130);
  constexpr int perRow = sheetWidth / cell.width();
  // Rounds up, so that a last row that is only partly filled gets its room: 21 pictures would need
  // (21 + 9) / 10 = 3 rows.
  const int rows = (static_cast<int>(Pictures().size()) + perRow - 1) / perRow;

  Sheet sheet(colours, symbols, controlsHeight + rows * cell.height());
  DrawButtons(sheet, 10, "TWF/Button1_");
  DrawButtons(sheet, 540, "TWF/Button2_");
  DrawFields(sheet, 1070);
  DrawLists(sheet, 1290);
  DrawUnits(sheet, 10, 300);
  DrawInks(sheet, 10, 400);

  int index = 0;
  for (const Picture& picture : Pictures()) {
    // Fills the grid row by row. Index 23 lands in column 3 of row 2, at x = 480 and y = 640 + 260
    // = 900.
    const QRect place(QPoint(index % perRow * cell.width(), controlsHeight + index / perRow * cell.height()),
                      cell);
    // The models' pictures have white letters and no ground of their own, so they would hardly
    // show on the light sheet. These cells get a dark ground and a white caption.
    const bool night = picture.name.starts_with("RaraVodere") || picture.name == "Emergency" ||
                       picture.name == "Halt" || picture.name == "SafetyBusBroken";
    if (night) sheet.Fill(place, nightTop);
    // The 20 pixels left free at the bottom hold the caption.
    sheet.Picture(place.adjusted(8, 6, -8, -20), picture);
    const QString name = QString::fromUtf8(picture.name);
    sheet.Caption(place.adjusted(0, 0, 0, -4), name, 11, Qt::AlignHCenter | Qt::AlignBottom,
                  night ? Qt::white : Qt::black);
    ++index;
  }
  return sheet.Finish();
}
