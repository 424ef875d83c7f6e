#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "corelib/memory/block.h"
#include "corelib/memory/bytes.h"

namespace tw::io {

/// A sequence of bytes that grows as bytes are written to it. It has a cursor, at which reading and writing
/// go on. The storage grows by whole steps. A step is first as large as the granularity, and doubles each
/// time the storage has grown.
///
/// An operation that needs more than `max_size` bytes (one less than 4 GiB) fails. An operation for which
/// there is no memory fails and leaves the buffer empty. The bytes that are given to an operation may lie in
/// the buffer itself.
class Buffer final : public memory::Bytes {
 public:
  /// The granularity, in bytes, of a buffer for which no other granularity is chosen.
  static constexpr std::uint32_t default_granularity = 1024;

  Buffer() = default;
  explicit Buffer(std::uint32_t granularity) { init(granularity); }
  /// A copy has the same bytes, granularity and position of the cursor as `other`. But the growth steps of
  /// its storage begin anew with the granularity, however large those of `other` already are.
  Buffer(const Buffer& other) : Bytes() { *this = other; }
  Buffer& operator=(const Buffer& other);
  Buffer(Buffer&& other) noexcept { *this = std::move(other); }
  Buffer& operator=(Buffer&& other) noexcept;
  /// Empties the buffer and sets its granularity, in bytes.
  void init(std::uint32_t granularity);

  [[nodiscard]] const std::uint8_t* data() const override { return bytes_.data(); }
  [[nodiscard]] std::uint8_t* data() { return bytes_.data(); }
  [[nodiscard]] std::uint32_t size() const override { return static_cast<std::uint32_t>(bytes_.size()); }
  [[nodiscard]] std::uint32_t capacity() const { return static_cast<std::uint32_t>(bytes_.capacity()); }
  [[nodiscard]] std::uint32_t granularity() const { return granularity_; }
  /// These operators return the byte at `position`. They don't check that the buffer has such a byte.
  [[nodiscard]] std::uint8_t operator[](std::uint32_t position) const { return bytes_[position]; }
  [[nodiscard]] std::uint8_t& operator[](std::uint32_t position) { return bytes_[position]; }
  [[nodiscard]] bool operator==(const Buffer& other) const { return equals(other); }
  /// Returns a view of the first `count` bytes, or of all when there are fewer. The view is valid until the
  /// storage changes.
  [[nodiscard]] memory::Block block(std::uint32_t count = max_size) const;

  /// Makes the storage large enough for `size` bytes in all, but adds no bytes. Returns false when `size` is
  /// larger than `max_size`. When there is no memory, the call empties the buffer and returns false.
  [[nodiscard]] bool reserve(std::uint64_t size);
  /// ensureSize() adds zeros until the buffer has at least `size` bytes. ensureAvailable() adds zeros until
  /// at least `count` bytes lie between the cursor and the end.
  [[nodiscard]] bool ensureSize(std::uint64_t size);
  [[nodiscard]] bool ensureAvailable(std::uint32_t count) {
    return ensureSize(std::uint64_t{offset_} + count);
  }
  /// Both functions remove all bytes. clear() also frees the storage, and reset() keeps it.
  void clear();
  void reset();
  /// Exchanges the bytes, the cursors and the granularities of the two buffers. The size of the next growth
  /// step stays with each buffer. That size only decides how much storage the buffer takes when it grows.
  void swap(Buffer& other) noexcept;

  /// These functions store the `count` bytes from `source` on. The buffer grows when the new bytes reach
  /// beyond its end. The functions return `count`, or 0 when they fail.
  /// - assign() replaces all bytes of the buffer, and leaves the cursor at the start.
  /// - append() adds the new bytes at the end, and leaves the cursor where it was.
  /// - write() overwrites the buffer from the cursor on, and moves the cursor behind the new bytes.
  /// - poke() works as write(), but leaves the cursor where it was.
  std::uint32_t assign(const void* source, std::uint32_t count);
  std::uint32_t append(const void* source, std::uint32_t count) { return store(size(), source, count); }
  std::uint32_t append(const Buffer& other) { return append(other.data(), other.size()); }
  std::uint32_t write(const void* source, std::uint32_t count);
  std::uint32_t write(const Buffer& other) { return write(other.data(), other.size()); }
  std::uint32_t poke(const void* source, std::uint32_t count) { return store(offset_, source, count); }

  /// Removes `count` bytes from `position` on, or all up to the end when there are fewer. The cursor stays at
  /// its byte, or goes to `position` when that byte is removed. Returns false when `position` lies beyond the
  /// end.
  bool erase(std::uint32_t position, std::uint32_t count);
  /// Removes the bytes before the cursor.
  void compact() { erase(0, offset_); }

  /// These functions write and read, at the cursor, the length that stands before a stored text or buffer. A
  /// length below 65535 takes 2 bytes, lowest first. A larger one takes 6 bytes: FF FF and then 4 bytes,
  /// lowest first. When readLength() fails, the cursor stays behind the bytes that were read.
  bool writeLength(std::uint32_t length);
  [[nodiscard]] bool readLength(std::uint32_t& length);
  /// These functions write and read a text or a buffer at the cursor: first its length, then its bytes. Wide
  /// text is stored as UTF-8.
  bool writeString(std::string_view text);
  bool writeString(std::wstring_view text);
  [[nodiscard]] bool readString(std::string& text);
  [[nodiscard]] bool readString(std::wstring& text);
  bool writeBuffer(const Buffer& other) { return writeCounted(other.data(), other.size()); }
  [[nodiscard]] bool readBuffer(Buffer& target);
  /// These operators write and read a text as writeString() and readString() do, but don't tell whether that
  /// has worked. When no text can be read, `text` becomes empty.
  Buffer& operator<<(std::string_view text);
  Buffer& operator>>(std::string& text);

  /// Replaces the bytes by those from the stream's position to its end, and puts the cursor at the start.
  /// Returns false on failure.
  [[nodiscard]] bool readFrom(const std::shared_ptr<IStream>& stream) override;

  /// toHex() and toBase64() return all bytes of the buffer as text. fromHex() and fromBase64() replace the
  /// bytes of the buffer by those that `text` stands for, and skip characters that have no meaning in that
  /// format. They leave the cursor at the start, and return false when there is no memory for the bytes.
  [[nodiscard]] std::string toHex() const;
  [[nodiscard]] std::string toBase64() const;
  bool fromHex(std::string_view text);
  bool fromBase64(std::string_view text);

 private:
  /// Calls `use`, which puts the `count` bytes from `source` into this buffer, and returns its result. `use`
  /// gets the address of the bytes. When they lie in this buffer's own storage, `use` gets the address of a
  /// copy, because it may move or overwrite that storage.
  template <class Use>
  bool withSafeSource(const void* source, std::uint32_t count, Use use);
  /// Overwrites the buffer from `position` on with the `count` bytes from `source`, and lets it grow when
  /// they reach beyond its end. `position` must not lie beyond the end. Returns `count`, or 0 on failure.
  std::uint32_t store(std::uint32_t position, const void* source, std::uint32_t count);
  /// Writes `count` as a length at the cursor, and behind it the `count` bytes from `source` on.
  bool writeCounted(const void* source, std::uint32_t count);
  /// Returns the bytes of the text or buffer that stands at the cursor behind its length, and moves the
  /// cursor behind them. Returns nothing when the buffer does not hold them all.
  std::optional<std::string_view> readCounted();

  std::vector<std::uint8_t> bytes_;
  std::uint32_t granularity_ = default_granularity;
  std::uint64_t step_ = default_granularity;  ///< the present size of a growth step, in bytes
};

}  // namespace tw::io
