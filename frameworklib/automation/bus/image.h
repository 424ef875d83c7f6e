#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

/// Some bits of process data, counted from bit 0 of byte 0 upwards.
struct ACC_FIELD {
  static constexpr int imageBits = 64;

  int offset = 0;
  int width = 1;
  bool isSigned = false;

  // The n-th bit, byte, word or double word, from 0.
  [[nodiscard]] static constexpr ACC_FIELD Bit(int n) { return {n, 1}; }
  [[nodiscard]] static constexpr ACC_FIELD Byte(int n) { return {8 * n, 8}; }
  [[nodiscard]] static constexpr ACC_FIELD Word(int n) { return {16 * n, 16}; }
  [[nodiscard]] static constexpr ACC_FIELD Dword(int n) { return {32 * n, 32}; }
  [[nodiscard]] constexpr ACC_FIELD Signed() const { return {offset, width, true}; }

  /// Whether the field lies wholly within one image. A field that does not reads 0 and takes no value.
  [[nodiscard]] constexpr bool Fits() const {
    return offset >= 0 && width > 0 && width <= imageBits - offset;
  }
  /// Its bits, in their place.
  [[nodiscard]] constexpr std::uint64_t Mask() const {
    return Fits() ? ~std::uint64_t{0} >> (imageBits - width) << offset : 0;
  }
  /// Its value in `word`.
  [[nodiscard]] constexpr std::int64_t Of(std::uint64_t word) const {
    if (!Fits()) return 0;
    const std::uint64_t atTheTop = word << (imageBits - width - offset);
    const int back = imageBits - width;
    return isSigned ? static_cast<std::int64_t>(atTheTop) >> back
                    : static_cast<std::int64_t>(atTheTop >> back);
  }
  /// `word` with the low bits of `value` in this field.
  [[nodiscard]] constexpr std::uint64_t With(std::uint64_t word, std::int64_t value) const {
    if (!Fits()) return word;
    return (word & ~Mask()) | (static_cast<std::uint64_t>(value) << offset & Mask());
  }
};

/// The eight bytes of one process-data object, or a word that a driver makes up in their likeness. Any thread
/// may read and write; writers of different fields do not disturb each other.
///
///     constexpr ACC_FIELD position = ACC_FIELD::Dword(1).Signed(), run = ACC_FIELD::Bit(3);
///     commands_.Set(run, status_.Get(position) < target);
class ACC_IMAGE {
 public:
  [[nodiscard]] std::int64_t Get(ACC_FIELD field) const { return field.Of(word_); }
  [[nodiscard]] bool IsSet(ACC_FIELD field) const { return Get(field) != 0; }
  /// The field keeps the low bits of `value`.
  void Set(ACC_FIELD field, std::int64_t value) {
    std::uint64_t before = word_;
    for (std::uint64_t after; (after = field.With(before, value)) != before;) {
      if (word_.compare_exchange(before, after)) return;
    }
  }

  // All of it at once: for fields that have to be seen, or to go out, together.
  [[nodiscard]] std::uint64_t Load() const { return word_; }
  void Store(std::uint64_t word) { word_ = word; }

 private:
  plat::Shared<std::uint64_t> word_ = 0;
};
