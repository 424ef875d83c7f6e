#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "corelib/memory/block.h"
#include "corelib/memory/bytes.h"

namespace tw::io {

/// Bytes that grow as they are written. Storage grows in steps that begin at the granularity and double each
/// time. An operation that needs more than `max_size` fails and changes nothing; one that the heap refuses
/// fails and leaves the buffer cleared. The bytes that an operation is given may lie in the buffer itself.
class Buffer final : public memory::Bytes {
 public:
  static constexpr std::uint32_t default_granularity = 1024;

  Buffer() = default;
  explicit Buffer(std::uint32_t granularity) { init(granularity); }
  /// A copy has the same cursor offset; its steps begin anew.
  Buffer(const Buffer& other) : Bytes() { *this = other; }
  Buffer& operator=(const Buffer& other);
  Buffer(Buffer&& other) noexcept { *this = std::move(other); }
  Buffer& operator=(Buffer&& other) noexcept;
  /// Makes it an empty buffer of that granularity.
  void init(std::uint32_t granularity);

  [[nodiscard]] const std::uint8_t* data() const override { return bytes_.data(); }
  [[nodiscard]] std::uint8_t* data() { return bytes_.data(); }
  [[nodiscard]] std::uint32_t size() const override { return static_cast<std::uint32_t>(bytes_.size()); }
  [[nodiscard]] std::uint32_t capacity() const { return static_cast<std::uint32_t>(bytes_.capacity()); }
  [[nodiscard]] std::uint32_t granularity() const { return granularity_; }
  /// Not checked.
  [[nodiscard]] std::uint8_t operator[](std::uint32_t position) const { return bytes_[position]; }
  [[nodiscard]] std::uint8_t& operator[](std::uint32_t position) { return bytes_[position]; }
  [[nodiscard]] bool operator==(const Buffer& other) const { return equals(other); }
  /// A view of the first bytes, valid until the storage changes.
  [[nodiscard]] memory::Block block(std::uint32_t count = max_size) const;

  /// Makes room for `size` bytes in all, and adds none.
  [[nodiscard]] bool reserve(std::uint64_t size);
  /// Adds zeros until there are `size` bytes; `count` bytes behind the cursor.
  [[nodiscard]] bool ensureSize(std::uint64_t size);
  [[nodiscard]] bool ensureAvailable(std::uint32_t count) {
    return ensureSize(std::uint64_t{offset_} + count);
  }
  /// Both empty the buffer; reset() keeps the storage.
  void clear();
  void reset();
  /// Each keeps its current step.
  void swap(Buffer& other) noexcept;

  /// These return `count`, or 0 when they failed. assign() leaves the cursor at the start, append() where it
  /// was. write() and poke() store at the cursor, over what is there; write() moves it behind the bytes.
  std::uint32_t assign(const void* source, std::uint32_t count);
  std::uint32_t append(const void* source, std::uint32_t count) { return store(size(), source, count); }
  std::uint32_t append(const Buffer& other) { return append(other.data(), other.size()); }
  std::uint32_t write(const void* source, std::uint32_t count);
  std::uint32_t write(const Buffer& other) { return write(other.data(), other.size()); }
  std::uint32_t poke(const void* source, std::uint32_t count) { return store(offset_, source, count); }

  /// Removes at most what is there; the cursor stays with its byte. False for a position beyond the end.
  bool erase(std::uint32_t position, std::uint32_t count);
  /// Removes the bytes before the cursor.
  void compact() { erase(0, offset_); }

  /// A length takes 2 bytes, lowest first; from 65535 on, FF FF and 4 more. A read that fails leaves the
  /// cursor behind what it has read of the length.
  bool writeLength(std::uint32_t length);
  [[nodiscard]] bool readLength(std::uint32_t& length);
  /// A text or a buffer is its length and its bytes; wide text is stored as UTF-8.
  bool writeString(std::string_view text);
  bool writeString(std::wstring_view text);
  [[nodiscard]] bool readString(std::string& text);
  [[nodiscard]] bool readString(std::wstring& text);
  bool writeBuffer(const Buffer& other) { return writeCounted(other.data(), other.size()); }
  [[nodiscard]] bool readBuffer(Buffer& target);
  Buffer& operator<<(std::string_view text);
  Buffer& operator>>(std::string& text);

  [[nodiscard]] bool readFrom(const std::shared_ptr<IStream>& stream) override;

  /// As tw::crypt::CryptManager writes and reads them.
  [[nodiscard]] std::string toHex() const;
  [[nodiscard]] std::string toBase64() const;
  bool fromHex(std::string_view text);
  bool fromBase64(std::string_view text);

 private:
  /// Returns what `use` makes of the bytes, or of a copy where they lie in our storage.
  template <class Use>
  bool withSafeSource(const void* source, std::uint32_t count, Use use);
  std::uint32_t store(std::uint32_t position, const void* source, std::uint32_t count);
  bool writeCounted(const void* source, std::uint32_t count);
  /// The bytes of a text or buffer at the cursor, which moves behind them.
  std::optional<std::string_view> readCounted();

  std::vector<std::uint8_t> bytes_;
  std::uint32_t granularity_ = default_granularity;
  std::uint64_t step_ = default_granularity;
};

}  // namespace tw::io
