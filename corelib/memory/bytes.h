#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <string_view>

#include "corelib/object.h"

namespace tw::io {
class IStream;
}

namespace tw::memory {

/// The common base of Block and tw::io::Buffer: a sequence of bytes with a cursor, at which reading begins.
/// The cursor always stands at one of the bytes or right behind the last one. Only one thread at a time may
/// use an object.
class Bytes : public Object {
 public:
  static constexpr std::uint32_t max_size = std::numeric_limits<std::uint32_t>::max();

  /// Returns the address of the first byte, or null while there is no storage.
  [[nodiscard]] virtual const std::uint8_t* data() const = 0;
  [[nodiscard]] virtual std::uint32_t size() const = 0;
  [[nodiscard]] bool empty() const { return size() == 0; }

  [[nodiscard]] bool equals(const void* bytes, std::uint32_t count) const;
  [[nodiscard]] bool equals(const Bytes& other) const { return equals(other.data(), other.size()); }
  /// Searches this object for the given bytes, and returns the first place where they stand. The search
  /// begins at `start`, or at the first byte when `start` is null. Returns null when the bytes are not found,
  /// and when `start` points at no byte of this object.
  [[nodiscard]] const std::uint8_t* find(std::string_view text, const std::uint8_t* start = nullptr) const;
  [[nodiscard]] const std::uint8_t* find(const void* bytes, std::uint32_t count,
                                         const std::uint8_t* start = nullptr) const;

  /// Returns the cursor as an address in the bytes.
  [[nodiscard]] const std::uint8_t* cursor() const { return data() + offset_; }
  [[nodiscard]] std::uint32_t offset() const { return offset_; }
  [[nodiscard]] std::uint32_t remaining() const { return size() - offset_; }
  /// These functions move the cursor. A move that would lead beyond the bytes is refused: the function
  /// returns false, and the cursor stays where it is.
  bool seek(std::uint32_t offset);
  bool setPosition(const std::uint8_t* position);
  bool skip(std::uint32_t count) { return count <= remaining() && seek(offset_ + count); }
  bool rewind() { return seek(0); }
  bool seekEnd() { return seek(size()); }

  /// Both functions copy the `count` bytes from the cursor on to `destination`, or fewer when the end comes
  /// first. They return how many bytes they have copied. read() also moves the cursor behind these bytes.
  std::uint32_t peek(void* destination, std::uint32_t count) const;
  std::uint32_t read(void* destination, std::uint32_t count);

  /// Replaces the content by the rest of the stream and puts the cursor at the start. Returns false on
  /// failure, and also when the rest is longer than `max_size`.
  [[nodiscard]] virtual bool readFrom(const std::shared_ptr<io::IStream>& stream) = 0;
  /// Writes all bytes to the stream, also those before the cursor. Returns true when all were written.
  [[nodiscard]] bool writeTo(const std::shared_ptr<io::IStream>& stream) const;
  /// Replaces the content by that of the file. When the file does not open, the content stays as it is.
  [[nodiscard]] bool load(std::string_view path);
  [[nodiscard]] bool load(std::wstring_view path);
  /// Overwrites the file in place with all bytes, so a power cut meanwhile can damage the file. Returns true
  /// only when the last byte has reached the file.
  [[nodiscard]] bool save(std::string_view path) const;
  [[nodiscard]] bool save(std::wstring_view path) const;

 protected:
  /// Returns true when `position` points at one of the `count` bytes from `first` on.
  [[nodiscard]] static bool lies_in(const void* position, const std::uint8_t* first, std::size_t count);
  /// Returns how many bytes the stream still has. Returns nothing when there is no stream, when its position
  /// lies beyond its end, or when the rest is longer than `max_size`.
  [[nodiscard]] static std::optional<std::uint32_t> rest_of(const std::shared_ptr<io::IStream>& stream);

  std::uint32_t offset_ = 0;  ///< the cursor's distance from the first byte
};

}  // namespace tw::memory
