#include "corelib/memory/bytes.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "corelib/io/file.h"
#include "corelib/text.h"
#include "corelib/utils.h"

namespace tw::memory {

bool Bytes::equals(const void* bytes, std::uint32_t count) const {
  return count == size() && (count == 0 || std::memcmp(data(), bytes, count) == 0);
}

const std::uint8_t* Bytes::find(std::string_view text, const std::uint8_t* start) const {
  if (!start) start = data();
  if (!lies_in(start, data(), size())) return nullptr;
  const std::uint8_t* const end = data() + size();
  const std::uint8_t* const found = utils::find_text(start, static_cast<std::uint32_t>(end - start), text);
  // find_text() returns `end` when it does not find the text.
  return found == end ? nullptr : found;
}

const std::uint8_t* Bytes::find(const void* bytes, std::uint32_t count, const std::uint8_t* start) const {
  return find(std::string_view(static_cast<const char*>(bytes), count), start);
}

bool Bytes::seek(std::uint32_t offset) {
  if (offset > size()) return false;
  offset_ = offset;
  return true;
}

bool Bytes::setPosition(const std::uint8_t* position) {
  // The cursor may stand behind the last byte, where lies_in() finds no byte.
  if (position == data() + size()) return seekEnd();
  return lies_in(position, data(), size()) && seek(static_cast<std::uint32_t>(position - data()));
}

std::uint32_t Bytes::peek(void* destination, std::uint32_t count) const {
  count = std::min(count, remaining());
  if (count > 0) std::memmove(destination, cursor(), count);
  return count;
}

std::uint32_t Bytes::read(void* destination, std::uint32_t count) {
  count = peek(destination, count);
  offset_ += count;
  return count;
}

bool Bytes::writeTo(const std::shared_ptr<io::IStream>& stream) const {
  return empty() || (stream && stream->write(data(), size()) == size());
}

bool Bytes::load(std::string_view path) {
  const auto file = std::make_shared<io::File>(path, io::File::for_reading);
  return file->isOpen() && readFrom(file);
}

bool Bytes::load(std::wstring_view path) {
  return load(text::wide_to_utf8(path));
}

bool Bytes::save(std::string_view path) const {
  const auto file = std::make_shared<io::File>(path, io::File::for_writing);
  return file->isOpen() && writeTo(file) && file->flush() && file->close();
}

bool Bytes::save(std::wstring_view path) const {
  return save(text::wide_to_utf8(path));
}

bool Bytes::lies_in(const void* position, const std::uint8_t* first, std::size_t count) {
  // Unlike the operator <, std::less may also compare the addresses of unrelated objects.
  const std::less<const void*> before;
  return !before(position, first) && before(position, first + count);
}

std::optional<std::uint32_t> Bytes::rest_of(const std::shared_ptr<io::IStream>& stream) {
  const std::int64_t rest = stream ? stream->remaining() : -1;
  if (rest < 0 || rest > max_size) return std::nullopt;
  return static_cast<std::uint32_t>(rest);
}

}  // namespace tw::memory
