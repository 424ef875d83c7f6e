#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "corelib/memory/block.h"
#include "corelib/memory/bytes.h"

namespace tw::io {

/// A sequence of bytes that grows as bytes are written to it. It has a cursor, at which reading and writing
/// go on. The storage grows in steps: the first step is the granularity, and each further step is twice as
/// large as the one before.
///
/// An operation that needs more than `max_size` bytes fails. An operation for which there is no memory fails
/// and leaves the buffer empty. The bytes that are given to an operation may lie in the buffer itself.
class Buffer final : public memory::Bytes {
 public:
  /// The first step, in bytes, by which the storage of a buffer grows unless another one is chosen.
  static constexpr std::uint32_t default_granularity = 1024;

  Buffer() = default;
  explicit Buffer(std::uint32_t granularity) { init(granularity); }
  /// A copy has the same bytes, granularity and position of the cursor. But its next growth step is the first
  /// one again, however large that of the other buffer is.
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
  /// These operators don't check that there is such a byte.
  [[nodiscard]] std::uint8_t operator[](std::uint32_t position) const { return bytes_[position]; }
  [[nodiscard]] std::uint8_t& operator[](std::uint32_t position) { return bytes_[position]; }
  [[nodiscard]] bool operator==(const Buffer& other) const { return equals(other); }
  /// Returns a view of the first `count` bytes, or of all when there are fewer. The view is valid until the
  /// storage changes.
  [[nodiscard]] memory::Block block(std::uint32_t count = max_size) const;

  /// Provides storage for `size` bytes in all, but adds no bytes.
  [[nodiscard]] bool reserve(std::uint64_t size);
  /// Adds zeros until the buffer has at least `size` bytes. ensureAvailable() does so until there are at
  /// least `count` bytes behind the cursor.
  [[nodiscard]] bool ensureSize(std::uint64_t size);
  [[nodiscard]] bool ensureAvailable(std::uint32_t count) {
    return ensureSize(std::uint64_t{offset_} + count);
  }
  /// Both functions remove all bytes. clear() also frees the storage, and reset() keeps it.
  void clear();
  void reset();
  /// Exchanges the content and the granularity of the two buffers. The size of the next growth step stays
  /// with each buffer.
  void swap(Buffer& other) noexcept;

  /// These functions return `count`, or 0 when they fail.
  /// - assign() replaces all bytes, and leaves the cursor at the start.
  /// - append() adds the bytes at the end, and leaves the cursor where it was.
  /// - write() puts the bytes at the cursor, over those that are there, and moves the cursor behind them.
  /// - poke() does the same, but leaves the cursor where it was.
  std::uint32_t assign(const void* source, std::uint32_t count);
  std::uint32_t append(const void* source, std::uint32_t count) { return store(size(), source, count); }
  std::uint32_t append(const Buffer& other) { return append(other.data(), other.size()); }
  std::uint32_t write(const void* source, std::uint32_t count);
  std::uint32_t write(const Buffer& other) { return write(other.data(), other.size()); }
  std::uint32_t poke(const void* source, std::uint32_t count) { return store(offset_, source, count); }

  /// Removes `count` bytes from `position` on, or all up to the end when there are fewer. The cursor stays at
  /// the same byte. Returns false when `position` lies beyond the end.
  bool erase(std::uint32_t position, std::uint32_t count);
  /// Removes the bytes before the cursor.
  void compact() { erase(0, offset_); }

  /// These functions write and read the length of a text or buffer at the cursor. A length takes 2 bytes,
  /// lowest first. From 65535 on it takes 6 bytes: FF FF and then 4 bytes, lowest first. When readLength()
  /// fails, the cursor stays behind the bytes that were read.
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
  /// These operators call writeString() and readString(), but don't tell whether that has worked. A text that
  /// cannot be read becomes empty.
  Buffer& operator<<(std::string_view text);
  Buffer& operator>>(std::string& text);

  [[nodiscard]] bool readFrom(const std::shared_ptr<IStream>& stream) override;

  /// These functions convert all bytes to text, and replace the bytes by those that a text stands for. They
  /// work as those of tw::crypt::CryptManager.
  [[nodiscard]] std::string toHex() const;
  [[nodiscard]] std::string toBase64() const;
  bool fromHex(std::string_view text);
  bool fromBase64(std::string_view text);

 private:
  /// Calls `use` with the address of the bytes and returns its result. When the bytes lie in this buffer's
  /// own storage, `use` gets a copy of them, because the storage may change meanwhile.
  template <class Use>
  bool withSafeSource(const void* source, std::uint32_t count, Use use);
  /// Puts the bytes at `position`, over those that are there, and lets the buffer grow as necessary.
  /// `position` must not lie beyond the end. Returns `count`, or 0 on failure.
  std::uint32_t store(std::uint32_t position, const void* source, std::uint32_t count);
  /// Writes the length and then the bytes at the cursor.
  bool writeCounted(const void* source, std::uint32_t count);
  /// Returns the bytes of the text or buffer that stands at the cursor behind its length, and moves the
  /// cursor behind them. Returns none when the buffer ends before them.
  std::optional<std::string_view> readCounted();

  std::vector<std::uint8_t> bytes_;
  std::uint32_t granularity_ = default_granularity;
  /// By how many bytes the storage will grow next.
  std::uint64_t step_ = default_granularity;
};

}  // namespace tw::io
