#pragma once

#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

// The layout of a file's record is written down once, in a function that names the record's fields in their
// order. Called with a FieldWriter, this function makes the record's bytes; called with a FieldReader, it
// reads them. Numbers are little-endian, and each begins at a multiple of its own size. Texts end with a zero
// inside their field. All other bytes are zero.

/// The last bytes of each record whose layout is this program's own. They tell such a record from a damaged
/// one, or one of another program.
inline constexpr std::string_view recordMark = "EFW1";

/// Makes the bytes of one record, field by field.
class FieldWriter {
 public:
  explicit FieldWriter(std::size_t recordSize) : bytes_(recordSize, '\0') {}

  template <class T>
  void Number(T value) {
    at_ += -at_ % sizeof value;  // on to the next multiple of the number's size
    std::memcpy(&bytes_.at(at_), &value, sizeof value);
    at_ += sizeof value;
  }
  /// Writes a text into a field of `size` bytes, and cuts off what the field has no room for.
  void Text(std::string_view text, std::size_t size);
  /// Leaves the next `size` bytes zero.
  void Skip(std::size_t size) { at_ += size; }

  /// Returns the bytes of the record.
  [[nodiscard]] std::string Bytes() const { return bytes_; }
  /// Returns the bytes of the record, with recordMark as the last ones.
  [[nodiscard]] std::string MarkedBytes() const;

 private:
  std::string bytes_;
  std::size_t at_ = 0;  ///< where the next field begins
};

/// Reads the fields of one record from its bytes. When there are too few bytes, the missing numbers read as 0
/// and the missing texts as empty.
class FieldReader {
 public:
  explicit FieldReader(std::string_view bytes) : bytes_(bytes) {}

  template <class T>
  void Number(T& value) {
    at_ += -at_ % sizeof value;  // on to the next multiple of the number's size
    const std::string_view field = Take(sizeof value);
    value = T{};
    if (field.size() != sizeof value) return;
    // A bool may hold only 0 or 1, but the file's byte may have any value.
    if constexpr (std::is_same_v<T, bool>) {
      value = field[0] != 0;
    } else {
      std::memcpy(&value, field.data(), sizeof value);
    }
  }
  /// Reads a text from a field of `size` bytes.
  void Text(std::string& text, std::size_t size);
  /// Passes over the next `size` bytes.
  void Skip(std::size_t size) { at_ += size; }

 private:
  /// Returns the next `size` bytes and goes on behind them. Returns fewer bytes at the end of the record.
  [[nodiscard]] std::string_view Take(std::size_t size);

  std::string_view bytes_;
  std::size_t at_ = 0;  ///< where the next field begins
};

/// Returns true when the record ends with recordMark.
[[nodiscard]] inline bool IsMarked(std::string_view record) {
  return record.ends_with(recordMark);
}
/// Returns true when all bytes are zero, because no record was written yet in this place of its file.
[[nodiscard]] inline bool IsBlank(std::string_view record) {
  return !record.empty() && record.find_first_not_of('\0') == record.npos;
}
