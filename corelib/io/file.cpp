#include "corelib/io/file.h"

#include <algorithm>

#include "corelib/system/platform_windows.h"
#include "corelib/text.h"

namespace tw::io {

using system::platform;

namespace {

/// Reads or writes `count` bytes in pieces of up to 1 MiB, and returns how many bytes were read or written.
/// `move` reads or writes one piece: it gets the address and the size of the piece, and returns how many of
/// its bytes were done. When these are fewer than the piece has, no further piece follows.
template <class Byte, class Move>
std::uint32_t in_pieces(Byte* bytes, std::uint32_t count, Move move) {
  constexpr std::uint32_t largest_piece = 0x100000;
  std::uint32_t done = 0;
  while (done < count) {
    const std::uint32_t wanted = std::min(count - done, largest_piece);
    const std::uint32_t moved = move(bytes + done, wanted);
    done += moved;
    if (moved < wanted) break;
  }
  return done;
}

}  // namespace

bool File::open(std::wstring_view path, std::uint32_t flags) {
  File::close();
  const std::string mode = modeText(flags);
  if (!mode.empty()) file_ = platform().openFile(path, text::ansi_to_wide(mode));
  return file_ != nullptr;
}

bool File::open(std::string_view path, std::uint32_t flags) {
  return File::open(text::ansi_to_wide(path), flags);
}

std::string File::modeText(std::uint32_t flags) {
  if (!(flags & (for_reading | for_writing))) return {};
  std::string mode = "r";
  if (flags & for_writing) {
    // The modes "w" and "w+" remove what the file holds, and "a" and "a+" keep it.
    mode[0] = flags & appending ? 'a' : 'w';
    if (flags & for_reading) mode += '+';
  }
  return mode + (flags & as_text ? 't' : 'b');
}

bool File::close() {
  return !file_ || platform().closeFile(std::move(file_));
}

std::uint32_t File::read(void* destination, std::uint32_t count) {
  if (!file_) return 0;
  return in_pieces(static_cast<char*>(destination), count,
                   [&](char* piece, std::uint32_t size) { return platform().readFile(file_, piece, size); });
}

std::uint32_t File::write(const void* source, std::uint32_t count) {
  if (!file_) return 0;
  return in_pieces(static_cast<const char*>(source), count, [&](const char* piece, std::uint32_t size) {
    return platform().writeFile(file_, piece, size);
  });
}

bool File::seek(std::int64_t offset, int origin) {
  return file_ && platform().seekFile(file_, offset, origin);
}

std::int64_t File::tell() const {
  return file_ ? platform().tellFile(file_) : 0;
}

std::int64_t File::size() {
  // The size is the position of the file's end. So the stream goes to the end, and then back to where it was.
  const std::int64_t position = tell();
  seekEnd();
  const std::int64_t end = tell();
  seek(position, from_begin);
  return end;
}

bool File::flush() {
  return file_ && platform().flushFile(file_);
}

bool File::writeBom(int encoding) {
  if (encoding != bom_utf8 && encoding != bom_utf16le) return false;
  // The bytes of the byte order mark, U+FEFF, in the chosen encoding.
  const std::string_view mark = encoding == bom_utf8 ? "\xEF\xBB\xBF" : "\xFF\xFE";
  return std::ranges::all_of(mark, [&](char byte) { return write(&byte, 1) == 1; });
}

bool File::eof() const {
  return !file_ || platform().isEndOfFile(file_);
}

bool File::times(Time* creation, Time* modification, Time* access) const {
  return platform().getFileTimes(file_, creation, modification, access);
}

bool File::times(std::string_view path, Time* creation, Time* modification, Time* access) {
  return File(path, for_reading).times(creation, modification, access);
}

}  // namespace tw::io
