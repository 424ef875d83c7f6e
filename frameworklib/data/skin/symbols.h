#pragma once

#include <QPainterPath>
#include <QRawFont>
#include <QSizeF>
#include <map>
#include <string>
#include <string_view>

/// The symbols of the icon font, by their names. Needs a QGuiApplication.
class Symbols {
 public:
  /// Throws std::runtime_error when the font or its list of names is missing.
  Symbols();

  /// Returns the symbol as one shape, whose middle is at 0, 0. Most symbols fill `size`, but a symbol that is
  /// small in the font stays smaller here too. Throws std::runtime_error when the font has no such symbol.
  [[nodiscard]] QPainterPath Shape(std::string_view name, QSizeF size) const;

 private:
  QRawFont font_;
  /// The characters that stand for the symbols in the font, by the names of the symbols.
  std::map<std::string, char32_t, std::less<>> characters_;
};
