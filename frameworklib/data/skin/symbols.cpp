#include "frameworklib/data/skin/symbols.h"

#include <QFile>
#include <QRegularExpression>
#include <QTransform>
#include <algorithm>
#include <stdexcept>

namespace {

constexpr auto fontFile =
    "/usr/share/fonts/truetype/materialdesignicons-webfont/materialdesignicons-webfont.ttf";
constexpr auto namesFile = "/usr/share/fonts-materialdesignicons-webfont/scss/_variables.scss";

constexpr double fontSize = 480;  ///< pixels; large enough for exact outlines
/// A symbol that takes two thirds of the font's size or more fills its place. A smaller symbol stays smaller.
constexpr double filling = fontSize * 2 / 3;

}  // namespace

Symbols::Symbols() : font_(QString(fontFile), fontSize, QFont::PreferNoHinting) {
  if (!font_.isValid()) throw std::runtime_error(std::string("no icon font: ") + fontFile);

  // The file names each symbol with its character, in lines such as `"printer": F42A,`.
  QFile names(namesFile);
  if (!names.open(QFile::ReadOnly)) throw std::runtime_error(std::string("no symbol names: ") + namesFile);
  static const QRegularExpression entry(R"re("([a-z0-9-]+)": ([0-9A-F]+))re");
  const QString text = QString::fromUtf8(names.readAll());
  for (auto found = entry.globalMatch(text); found.hasNext();) {
    const QRegularExpressionMatch match = found.next();
    characters_[match.captured(1).toStdString()] = match.captured(2).toUInt(nullptr, 16);
  }
}

QPainterPath Symbols::Shape(std::string_view name, QSizeF size) const {
  const auto character = characters_.find(name);
  const QList<quint32> glyphs = character == characters_.end()
                                    ? QList<quint32>()
                                    : font_.glyphIndexesForString(QString::fromUcs4(&character->second, 1));
  // Glyph 0 is what a font shows for a character that it does not have.
  if (glyphs.isEmpty() || glyphs[0] == 0) {
    throw std::runtime_error("the icon font has no symbol \"" + std::string(name) + "\"");
  }

  // The first factor is the same for all symbols, so a symbol that is small in the font stays small. It makes
  // an outline of `filling` pixels as long as the shorter side of `size`. The other two factors keep a large
  // symbol within `size`.
  const QPainterPath outline = font_.pathForGlyph(glyphs[0]);
  const QRectF drawn = outline.boundingRect();
  const double scale = std::min({std::min(size.width(), size.height()) / filling,
                                 size.width() / drawn.width(), size.height() / drawn.height()});
  return QTransform::fromScale(scale, scale).map(outline.translated(-drawn.center()));
}
