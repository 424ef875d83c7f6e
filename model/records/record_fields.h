#pragma once

#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

// The layout of a file's record is one function that names its fields in their order, to a FieldWriter or to
// a FieldReader. Numbers are little-endian and naturally aligned; texts end with a zero inside their field;
// all other bytes are zero.

/// The last bytes of each record whose layout is this program's own.
inline constexpr std::string_view recordMark = "EFW1";

class FieldWriter {
 public:
  explicit FieldWriter(std::size_t recordSize) : bytes_(recordSize, '\0') {}

  template <class T>
  void Number(T value) {
    at_ += -at_ % sizeof value;
    std::memcpy(&bytes_.at(at_), &value, sizeof value);
    at_ += sizeof value;
  }
  /// Cuts what the field has no room for.
  void Text(std::string_view text, std::size_t size);
  void Skip(std::size_t size) { at_ += size; }

  [[nodiscard]] std::string Bytes() const { return bytes_; }
  /// With recordMark at their end.
  [[nodiscard]] std::string MarkedBytes() const;

 private:
  std::string bytes_;
  std::size_t at_ = 0;
};

/// What lies beyond the end of its bytes reads as zero.
class FieldReader {
 public:
  explicit FieldReader(std::string_view bytes) : bytes_(bytes) {}

  template <class T>
  void Number(T& value) {
    at_ += -at_ % sizeof value;
    const std::string_view field = Take(sizeof value);
    value = T{};
    if (field.size() != sizeof value) return;
    if constexpr (std::is_same_v<T, bool>) {
      value = field[0] != 0;
    } else {
      std::memcpy(&value, field.data(), sizeof value);
    }
  }
  void Text(std::string& text, std::size_t size);
  void Skip(std::size_t size) { at_ += size; }

 private:
  [[nodiscard]] std::string_view Take(std::size_t size);

  std::string_view bytes_;
  std::size_t at_ = 0;
};

[[nodiscard]] inline bool IsMarked(std::string_view record) {
  return record.ends_with(recordMark);
}
/// A place in a file where no record was written yet.
[[nodiscard]] inline bool IsBlank(std::string_view record) {
  return !record.empty() && record.find_first_not_of('\0') == record.npos;
}
