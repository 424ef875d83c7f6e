#pragma once

#include <QPainterPath>
#include <QRawFont>
#include <QSizeF>
#include <map>
#include <string>
#include <string_view>

/// The symbols of the icon font, by name. Needs a QGuiApplication.
class Symbols {
 public:
  /// Throws std::runtime_error when the font or its list of names is missing.
  Symbols();

  /// The symbol as one shape, centred at 0, 0. Most fill `size`, slight ones stay smaller. Throws
  /// std::runtime_error when the font has no such symbol.
  [[nodiscard]] QPainterPath Shape(std::string_view name, QSizeF size) const;

 private:
  QRawFont font_;
  std::map<std::string, char32_t, std::less<>> characters_;
};
