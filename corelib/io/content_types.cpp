#include "corelib/io/content_types.h"

namespace tw::io {

namespace {

struct ContentType {
  std::string_view extension;
  std::string_view type;
  bool names_the_type = true;  ///< false: no file of that type should be given this extension
};

constexpr ContentType content_types[] = {
    {"css", "text/css"},          //
    {"html", "text/html"},        //
    {"ico", "image/png", false},  //
    {"js", "text/javascript"},    //
    {"ttf", "font/ttf"},          //
    {"woff", "font/woff"},        //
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
    if (known.type == content_type && known.names_the_type) return known.extension;
  }
  return {};
}

}  // namespace tw::io
