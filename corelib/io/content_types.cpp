#include "corelib/io/content_types.h"

namespace tw::io {

namespace {

struct ContentType {
  std::string_view extension;
  std::string_view type;
  /// False when files of this type usually have another extension. extension_of() then never returns the
  /// extension of this entry.
  bool is_usual_extension = true;
};

constexpr ContentType content_types[] = {
    {"css", "text/css"},    //
    {"html", "text/html"},  //
    // The program's web icon is a PNG picture, although its name ends in ".ico".
    {"ico", "image/png", false},
    {"js", "text/javascript"},  //
    {"ttf", "font/ttf"},        //
    {"woff", "font/woff"},      //
    {"woff2", "font/woff2"},
};

}  // namespace

std::string_view content_type_of(std::string_view extension) {
  for (const ContentType& known : content_types) {
    if (known.extension == extension) return known.type;
  }
  return {};
}

std::string_view extension_of(std::string_view content_type) {
  for (const ContentType& known : content_types) {
    if (known.type == content_type && known.is_usual_extension) return known.extension;
  }
  return {};
}

}  // namespace tw::io
