#include "corelib/io/tagged_value.h"

#include <algorithm>

#include "platform/files/file_stream.h"
#include "platform/text.h"

namespace tw::io {

namespace {

using namespace std::string_view_literals;

/// The characters that end a value.
constexpr std::string_view value_ends = "/\\\"'\r\n\t\0"sv;

/// Reads the next piece of the file and appends it to `bytes`. Returns false when there is nothing more to
/// read, because of the file's end or an error.
bool append_piece(plat::FileStream& file, std::string& bytes) {
  constexpr std::size_t piece = 64 << 10;  // 64 KiB
  const std::size_t kept = bytes.size();
  bytes.resize(kept + piece);
  bytes.resize(kept + file.read(bytes.data() + kept, piece));
  return bytes.size() > kept;
}

}  // namespace

TaggedValue find_tagged_value(std::string_view path, std::string_view tag) {
  const auto file = plat::FileStream::open(path, "rb");
  if (!file) return {TaggedValue::Failure::cannot_open};

  const std::string wanted = plat::lower(tag);
  // Until the tag is found, `window` holds the last part of what was read. After that it holds the value, as
  // far as it was read.
  std::string window;
  bool found = false;
  std::size_t searched = 0;  // how many bytes of the value were already searched for its end
  while (append_piece(*file, window)) {
    if (!found) {
      const std::size_t place = plat::lower(window).find(wanted);
      found = place != std::string::npos;
      // When the tag was found, everything up to its end is removed, and the value is left. Otherwise only
      // the last few bytes are kept, because the tag can begin in this piece and end in the next.
      window.erase(0, found ? place + tag.size() : window.size() - std::min(window.size(), tag.size()));
      if (!found) continue;
    }
    const std::size_t end = window.find_first_of(value_ends, searched);
    if (end != std::string::npos) return {.text = window.substr(0, end)};
    searched = window.size();
  }
  if (!file->at_end()) return {TaggedValue::Failure::cannot_read};
  // At the end of the file the value ends too.
  return {.text = found ? window : ""};
}

}  // namespace tw::io
