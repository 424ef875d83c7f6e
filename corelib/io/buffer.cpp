#include "corelib/io/buffer.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <new>
#include <utility>

#include "corelib/crypt/crypt_manager.h"
#include "corelib/io/istream.h"
#include "corelib/text.h"

namespace tw::io {

using crypt::CryptManager;

namespace {

/// A length is stored in 2 bytes when it is smaller than this value. Otherwise this value stands in the 2
/// bytes, and the length follows in 4 bytes.
constexpr std::uint16_t long_length_mark = 0xFFFF;

/// Writes the number at the buffer's cursor, lowest byte first.
template <class Number>
bool write_number(Buffer& buffer, Number number) {
  boost::endian::native_to_little_inplace(number);
  return buffer.write(&number, sizeof number) == sizeof number;
}

/// Reads a number that write_number() has written. Returns none when the buffer ends too early.
template <class Number>
std::optional<Number> read_number(Buffer& buffer) {
  Number number = 0;
  if (buffer.read(&number, sizeof number) != sizeof number) return std::nullopt;
  return boost::endian::little_to_native(number);
}

}  // namespace

// Lets `use` store the bytes in this buffer, even when they lie in the buffer itself.
template <class Use>
bool Buffer::withSafeSource(const void* source, std::uint32_t count, Use use) {
  if (!lies_in(source, data(), capacity())) return use(static_cast<const std::uint8_t*>(source));
  // The bytes lie in this buffer's own storage, which `use` may move or overwrite. So `use` gets a copy. With
  // the granularity 1 the copy takes no more storage than its bytes need.
  Buffer copy(/*granularity=*/1);
  if (copy.append(source, count) == count) return use(copy.data());
  // There is no memory for the copy. Each operation that fails for this reason leaves the buffer empty.
  clear();
  return false;
}

Buffer& Buffer::operator=(const Buffer& other) {
  if (this == &other) return *this;
  init(other.granularity_);
  append(other);
  seek(other.offset_);
  return *this;
}

Buffer& Buffer::operator=(Buffer&& other) noexcept {
  if (this == &other) return *this;
  // This buffer is emptied first, and gets the granularity of `other`. So the swap leaves `other` empty, but
  // with the granularity that it had.
  init(other.granularity_);
  swap(other);
  // swap() leaves each buffer the size of its growth steps. Here that size moves too, so the storage of this
  // buffer goes on growing as that of `other` did.
  std::swap(step_, other.step_);
  return *this;
}

void Buffer::init(std::uint32_t granularity) {
  granularity_ = std::max(granularity, 1u);
  clear();
}

memory::Block Buffer::block(std::uint32_t count) const {
  return {data(), std::min(count, size())};
}

bool Buffer::reserve(std::uint64_t size) {
  if (size <= capacity()) return true;
  if (size > max_size) return false;
  // Storage grows by whole steps, and the next step is twice as large. So a buffer that is filled in many
  // small pieces is seldom moved.
  const std::uint64_t steps = (size - capacity() + step_ - 1) / step_;
  try {
    bytes_.reserve(std::min<std::uint64_t>(capacity() + steps * step_, max_size));
  } catch (const std::bad_alloc&) {
    clear();
    return false;
  }
  step_ = std::min<std::uint64_t>(2 * step_, max_size);
  return true;
}

bool Buffer::ensureSize(std::uint64_t size) {
  if (!reserve(size)) return false;
  if (size > bytes_.size()) bytes_.resize(size);
  return true;
}

void Buffer::clear() {
  bytes_ = std::vector<std::uint8_t>();
  offset_ = 0;
  step_ = granularity_;
}

void Buffer::reset() {
  bytes_.clear();
  offset_ = 0;
}

void Buffer::swap(Buffer& other) noexcept {
  bytes_.swap(other.bytes_);
  std::swap(offset_, other.offset_);
  std::swap(granularity_, other.granularity_);
}

std::uint32_t Buffer::assign(const void* source, std::uint32_t count) {
  // The bytes may lie in this buffer, whose storage the assignment below frees. So they are copied first.
  Buffer content(granularity_);
  count = content.append(source, count);
  *this = std::move(content);
  return count;
}

std::uint32_t Buffer::write(const void* source, std::uint32_t count) {
  count = poke(source, count);
  offset_ += count;
  return count;
}

std::uint32_t Buffer::store(std::uint32_t position, const void* source, std::uint32_t count) {
  const std::uint64_t end = std::uint64_t{position} + count;
  if (!source || count == 0 || end > max_size) return 0;
  const bool stored = withSafeSource(source, count, [&](const std::uint8_t* bytes) {
    if (!reserve(end)) return false;
    // `position` lies at the present end or before it. The new bytes overwrite the old ones from `position`
    // on, and new bytes that reach beyond the present end are added.
    const std::uint32_t overwritten = std::min(count, size() - position);
    std::copy_n(bytes, overwritten, bytes_.begin() + position);
    bytes_.insert(bytes_.end(), bytes + overwritten, bytes + count);
    return true;
  });
  return stored ? count : 0;
}

bool Buffer::erase(std::uint32_t position, std::uint32_t count) {
  if (position > size()) return false;
  count = std::min(count, size() - position);
  bytes_.erase(bytes_.begin() + position, bytes_.begin() + position + count);
  // The cursor stays at the same byte. If that byte was removed, the cursor goes to `position`.
  if (offset_ > position) offset_ -= std::min(count, offset_ - position);
  return true;
}

bool Buffer::writeLength(std::uint32_t length) {
  if (length < long_length_mark) return write_number(*this, static_cast<std::uint16_t>(length));
  return write_number(*this, long_length_mark) && write_number(*this, length);
}

bool Buffer::readLength(std::uint32_t& length) {
  std::optional<std::uint32_t> found = read_number<std::uint16_t>(*this);
  if (found == long_length_mark) found = read_number<std::uint32_t>(*this);
  if (found) length = *found;
  return found.has_value();
}

bool Buffer::writeCounted(const void* source, std::uint32_t count) {
  return withSafeSource(source, count, [&](const std::uint8_t* bytes) {
    // Writing the length can overwrite or move the buffer's storage. That does not harm `bytes`, because
    // withSafeSource() has copied them if they lay there.
    return writeLength(count) && write(bytes, count) == count;
  });
}

std::optional<std::string_view> Buffer::readCounted() {
  std::uint32_t length = 0;
  if (!readLength(length) || !skip(length)) return std::nullopt;
  // skip() has moved the cursor behind the bytes.
  return std::string_view(reinterpret_cast<const char*>(cursor() - length), length);
}

bool Buffer::writeString(std::string_view text) {
  return text.size() <= max_size && writeCounted(text.data(), static_cast<std::uint32_t>(text.size()));
}

bool Buffer::writeString(std::wstring_view text) {
  return writeString(text::wide_to_utf8(text));
}

bool Buffer::readString(std::string& text) {
  const auto bytes = readCounted();
  text = bytes.value_or("");
  return bytes.has_value();
}

bool Buffer::readString(std::wstring& text) {
  const auto bytes = readCounted();
  text = text::utf8_to_wide(bytes.value_or(""));
  return bytes.has_value();
}

bool Buffer::readBuffer(Buffer& target) {
  const auto bytes = readCounted();
  return bytes && target.assign(bytes->data(), static_cast<std::uint32_t>(bytes->size())) == bytes->size();
}

Buffer& Buffer::operator<<(std::string_view text) {
  writeString(text);
  return *this;
}

Buffer& Buffer::operator>>(std::string& text) {
  (void)readString(text);
  return *this;
}

bool Buffer::readFrom(const std::shared_ptr<IStream>& stream) {
  clear();
  const auto rest = rest_of(stream);
  return rest && ensureSize(*rest) && (empty() || stream->read(data(), size()) == size());
}

std::string Buffer::toHex() const {
  std::string text;
  CryptManager::instance().toHex(data(), size(), text);
  return text;
}

std::string Buffer::toBase64() const {
  std::string text;
  CryptManager::instance().toBase64(data(), size(), text);
  return text;
}

bool Buffer::fromHex(std::string_view text) {
  return CryptManager::instance().fromHex(text, *this);
}

bool Buffer::fromBase64(std::string_view text) {
  return CryptManager::instance().fromBase64(text, *this);
}

}  // namespace tw::io
