#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

/// A field of an ACC_IMAGE: some neighbouring bits of the image's 64. Bit 0 is the lowest bit of the first
/// byte.
struct ACC_FIELD {
  static constexpr int imageBits = 64;

  int offset = 0;  ///< the number of the field's first bit
  int width = 1;   ///< in bits
  bool isSigned = false;

  // Each returns the field of the n-th bit, byte, word (16 bits) or double word (32 bits), counted from 0.
  [[nodiscard]] static constexpr ACC_FIELD Bit(int n) { return {n, 1}; }
  [[nodiscard]] static constexpr ACC_FIELD Byte(int n) { return {8 * n, 8}; }
  [[nodiscard]] static constexpr ACC_FIELD Word(int n) { return {16 * n, 16}; }
  [[nodiscard]] static constexpr ACC_FIELD Dword(int n) { return {32 * n, 32}; }
  /// Returns the same field, whose content is then read as a number with a sign.
  [[nodiscard]] constexpr ACC_FIELD Signed() const { return {offset, width, true}; }

  /// Returns true when the field lies wholly within one image. Any other field reads 0 and takes no value.
  [[nodiscard]] constexpr bool Fits() const {
    return offset >= 0 && width > 0 && width <= imageBits - offset;
  }
  /// Returns a word in which only the bits of this field are set.
  [[nodiscard]] constexpr std::uint64_t Mask() const {
    return Fits() ? ~std::uint64_t{0} >> (imageBits - width) << offset : 0;
  }
  /// Returns the value that this field has in `word`.
  [[nodiscard]] constexpr std::int64_t Of(std::uint64_t word) const {
    if (!Fits()) return 0;
    // The field is shifted up to the top of the word and down again, which removes the other bits on both
    // sides. A signed shift keeps the sign.
    const std::uint64_t atTheTop = word << (imageBits - width - offset);
    const int back = imageBits - width;
    return isSigned ? static_cast<std::int64_t>(atTheTop) >> back
                    : static_cast<std::int64_t>(atTheTop >> back);
  }
  /// Returns `word` after this field has got the low bits of `value`.
  [[nodiscard]] constexpr std::uint64_t With(std::uint64_t word, std::int64_t value) const {
    if (!Fits()) return word;
    return (word & ~Mask()) | (static_cast<std::uint64_t>(value) << offset & Mask());
  }
};

/// The eight bytes of one process-data object, or a word of the same form that a driver makes up. Any thread
/// may read and write the image. Threads that write different fields do not disturb each other.
///
///     constexpr ACC_FIELD position = ACC_FIELD::Dword(1).Signed(), run = ACC_FIELD::Bit(3);
///     commands_.Set(run, status_.Get(position) < target);
class ACC_IMAGE {
 public:
  [[nodiscard]] std::int64_t Get(ACC_FIELD field) const { return field.Of(word_); }
  [[nodiscard]] bool IsSet(ACC_FIELD field) const { return Get(field) != 0; }
  /// Gives the field the low bits of `value`.
  void Set(ACC_FIELD field, std::int64_t value) {
    std::uint64_t before = word_;
    // When another thread has changed the word meanwhile, `before` gets the new word, and the loop begins
    // again. So no change gets lost.
    for (std::uint64_t after; (after = field.With(before, value)) != before;) {
      if (word_.compare_exchange(before, after)) return;
    }
  }

  // These read and write all 64 bits at once, for fields that have to be read or sent together.
  [[nodiscard]] std::uint64_t Load() const { return word_; }
  void Store(std::uint64_t word) { word_ = word; }

 private:
  plat::Shared<std::uint64_t> word_ = 0;
};
