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

/// Bytes with a cursor that stays between their start and their end: what Block and tw::io::Buffer have in
/// common. One thread at a time.
class Bytes : public Object {
 public:
  static constexpr std::uint32_t max_size = std::numeric_limits<std::uint32_t>::max();

  /// Null while there is no storage.
  [[nodiscard]] virtual const std::uint8_t* data() const = 0;
  [[nodiscard]] virtual std::uint32_t size() const = 0;
  [[nodiscard]] bool empty() const { return size() == 0; }

  [[nodiscard]] bool equals(const void* bytes, std::uint32_t count) const;
  [[nodiscard]] bool equals(const Bytes& other) const { return equals(other.data(), other.size()); }
  /// The first occurrence from `start` on (null: from the first byte). Null when there is none, and when
  /// `start` points at no byte of ours.
  [[nodiscard]] const std::uint8_t* find(std::string_view text, const std::uint8_t* start = nullptr) const;
  [[nodiscard]] const std::uint8_t* find(const void* bytes, std::uint32_t count,
                                         const std::uint8_t* start = nullptr) const;

  [[nodiscard]] const std::uint8_t* cursor() const { return data() + offset_; }
  [[nodiscard]] std::uint32_t offset() const { return offset_; }
  [[nodiscard]] std::uint32_t remaining() const { return size() - offset_; }
  /// A move that would leave the bytes is not made, and answers false.
  bool seek(std::uint32_t offset);
  bool setPosition(const std::uint8_t* position);
  bool skip(std::uint32_t count) { return count <= remaining() && seek(offset_ + count); }
  bool rewind() { return seek(0); }
  bool seekEnd() { return seek(size()); }

  /// Both copy from the cursor on, as many bytes as there are at most, and return how many. read() moves the
  /// cursor behind them.
  std::uint32_t peek(void* destination, std::uint32_t count) const;
  std::uint32_t read(void* destination, std::uint32_t count);

  /// Drops the content and takes the rest of the stream in its place, with the cursor at the start. False
  /// also for a rest of more than `max_size`.
  [[nodiscard]] virtual bool readFrom(const std::shared_ptr<io::IStream>& stream) = 0;
  [[nodiscard]] bool writeTo(const std::shared_ptr<io::IStream>& stream) const;
  /// A file that does not open leaves the content as it is.
  [[nodiscard]] bool load(std::string_view path);
  [[nodiscard]] bool load(std::wstring_view path);
  /// Writes over the file in place. True only when the last byte has reached it.
  [[nodiscard]] bool save(std::string_view path) const;
  [[nodiscard]] bool save(std::wstring_view path) const;

 protected:
  /// Whether `position` points at one of the `count` bytes from `first` on.
  [[nodiscard]] static bool lies_in(const void* position, const std::uint8_t* first, std::size_t count);
  /// None when the rest of the stream is nothing that we could hold.
  [[nodiscard]] static std::optional<std::uint32_t> rest_of(const std::shared_ptr<io::IStream>& stream);

  std::uint32_t offset_ = 0;
};

}  // namespace tw::memory
