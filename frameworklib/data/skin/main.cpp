// Draws the pictures of the skins. The build calls "skin_pictures FOLDER", which writes both skins into
// FOLDER/Skins, and the logo and the icon of the web pages into FOLDER/Http.
//
// "skin_pictures --sheet FILE.png" shows all pictures of the default skin in one file, so that somebody can
// look at them. With a further "--modern" it shows the other skin.

#include <QGuiApplication>
#include <QLoggingCategory>
#include <QPainter>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include "frameworklib/data/skin/pictures.h"

namespace {

namespace fs = std::filesystem;

const fs::path textFont = "/usr/share/fonts/truetype/roboto-fontface/roboto/Roboto-Medium.ttf";

// The table "Fonts.txt" of both skins. Each line names a font for controls, its face, and the height of a
// line of text in pixels. The captions of small lamps are written in TINY. Some of these lamps lie 14 pixels
// below each other, so TINY is 14 pixels high. NONE belongs to controls that show no caption.
constexpr auto fontTable =
    "DEFAULT,RobotoMedium,19\n"
    "TINY,RobotoMedium,14\n"
    "SMALL,RobotoMedium,17\n"
    "MEDIUM,RobotoMedium,23\n"
    "BIG,RobotoMedium,31\n"
    "HUGE,RobotoMedium,44\n"
    "BOOT,RobotoMedium,27\n"
    "NONE,RobotoMedium,19\n";

void Save(const QImage& image, const fs::path& file) {
  if (!image.save(QString::fromStdString(file.string()), "PNG")) {
    throw std::runtime_error("cannot write " + file.string());
  }
}

/// Writes all files of a skin: its pictures, the file of its font, and the table `fontTable`.
void WriteSkin(const fs::path& folder, const Palette& colours, const Symbols& symbols) {
  // The names of many pictures begin with "TWF/", so their files lie in this folder.
  fs::create_directories(folder / "TWF");
  fs::create_directories(folder / "Fonts");
  for (const Picture& picture : Pictures()) {
    Save(Draw(picture, colours, symbols), folder / (std::string(picture.name) + ".png"));
  }
  fs::copy_file(textFont, folder / "Fonts" / textFont.filename(), fs::copy_options::overwrite_existing);
  std::ofstream fonts(folder / "Fonts.txt");
  fonts << fontTable;
  if (!fonts.flush()) throw std::runtime_error("cannot write " + (folder / "Fonts.txt").string());
}

/// Returns one picture with all pictures of a skin and their names. A picture that is too large for its cell
/// is made smaller.
QImage ContactSheet(const Palette& colours, const Symbols& symbols) {
  constexpr QSize cell(160, 130);  // pixels
  constexpr int perRow = 10;
  const int rows = (static_cast<int>(Pictures().size()) + perRow - 1) / perRow;
  QImage sheet(perRow * cell.width(), rows * cell.height(), QImage::Format_ARGB32_Premultiplied);
  sheet.fill(QColor::fromRgba(colours.groundTop));

  QPainter painter(&sheet);
  QFont font("RobotoMedium");
  font.setPixelSize(11);
  painter.setFont(font);
  int index = 0;
  for (const Picture& picture : Pictures()) {
    const QRect place(QPoint(index % perRow * cell.width(), index / perRow * cell.height()), cell);
    // The picture's name stands in the lowest 20 pixels of the cell.
    const QRect room = place.adjusted(8, 6, -8, -20);
    QImage image = Draw(picture, colours, symbols);
    if (image.width() > room.width() || image.height() > room.height()) {
      image = image.scaled(room.size(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    }
    QRect target = image.rect();
    target.moveCenter(room.center());
    painter.drawImage(target, image);
    painter.drawText(place.adjusted(0, 0, 0, -4), Qt::AlignHCenter | Qt::AlignBottom,
                     QString::fromUtf8(picture.name));
    ++index;
  }
  return sheet;
}

}  // namespace

int main(int count, char** arguments) try {
  // The computer that builds the program may have no screen.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  // Without a desktop session Qt would warn in each build that XDG_RUNTIME_DIR is not set.
  QLoggingCategory::setFilterRules("default.warning=false");
  const QGuiApplication application(count, arguments);
  const QStringList given = QGuiApplication::arguments().mid(1);
  const Symbols symbols;

  if (given.size() >= 2 && given[0] == "--sheet") {
    const bool modern = given.contains("--modern");
    Save(ContactSheet(modern ? modernPalette : defaultPalette, symbols), given[1].toStdString());
    return 0;
  }
  if (given.size() != 1) {
    std::fprintf(stderr, "usage: skin_pictures FOLDER | --sheet FILE.png [--modern]\n");
    return 2;
  }
  const fs::path skins = fs::path(given[0].toStdString()) / "Skins";
  WriteSkin(skins / "Default", defaultPalette, symbols);
  WriteSkin(skins / "Modern", modernPalette, symbols);

  const fs::path web = fs::path(given[0].toStdString()) / "Http";
  fs::create_directories(web);
  Save(Draw(WebLogo(), defaultPalette, symbols), web / (std::string(WebLogo().name) + ".png"));
  // Browsers ask for a file "favicon.ico". It may hold a PNG picture, because they look at the content.
  Save(Draw(WebIcon(), defaultPalette, symbols), web / (std::string(WebIcon().name) + ".ico"));
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "skin_pictures: %s\n", error.what());
  return 1;
}
