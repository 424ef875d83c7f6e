#include "simulation/bus/process_image.h"

#include <algorithm>

namespace sim {

namespace {

/// Returns a number whose lowest `bits` bits are set.
[[nodiscard]] constexpr std::uint32_t mask_of(unsigned bits) {
  return bits >= 32 ? ~0u : (1u << bits) - 1;
}

}  // namespace

ImageField ImageField::from_word(std::uint32_t word) {
  // The size is a 6-bit number with a sign, so 32 to 63 mean -32 to -1. A negative size stands for a signed
  // value: -16 for a signed value of 16 bits.
  const unsigned size = word >> 16 & 0x3f;
  ImageField field;
  field.line = static_cast<int>(word >> 24 & 7);
  field.output = (word >> 30 & 1) != 0;
  field.half = word & 0x3ff;
  field.offset = word >> 11 & 0x1f;
  field.is_signed = size >= 32;
  // A value lies within one half, which has 32 bits. So a size that would reach beyond the half is cut.
  field.bits = std::min(field.is_signed ? 64 - size : size, 32 - field.offset);
  return field;
}

std::size_t ProcessImage::position(int line, bool output, std::size_t half) {
  return (static_cast<std::size_t>(line) * 2 + (output ? 1 : 0)) * halves + half;
}

std::size_t ProcessImage::first_half(const ImageObject& object) {
  const int objects = object.line == block_line ? halves_per_block / 2 : objects_per_node;
  return static_cast<std::size_t>(((object.node - 1) * objects + object.number - 1) * 2);
}

bool ProcessImage::holds(const ImageObject& object) {
  const int objects = object.line == block_line ? halves_per_block / 2 : objects_per_node;
  // In the addresses of the machine's program, the numbers of nodes and function blocks end at 63.
  return object.line >= 0 && object.line < static_cast<int>(lines) && object.node >= 1 && object.node < 64 &&
         object.number >= 1 && object.number <= objects;
}

ImageObject ProcessImage::object_of(const ImageField& field) {
  const auto object = static_cast<int>(field.half / 2);
  return {field.line, object / objects_per_node + 1, object % objects_per_node + 1};
}

std::int32_t ProcessImage::read(const ImageField& field) const {
  const std::uint32_t mask = mask_of(field.bits);
  std::uint32_t value = halves_[position(field.line, field.output, field.half)] >> field.offset & mask;
  // The highest bit of a signed value is its sign. A value of 0 bits has none.
  const bool negative = field.is_signed && field.bits != 0 && (value >> (field.bits - 1) & 1) != 0;
  // The result has 32 bits. In a negative number all bits above the value itself must be 1.
  if (negative) value |= ~mask;
  return static_cast<std::int32_t>(value);
}

void ProcessImage::write(const ImageField& field, std::int32_t value) {
  std::uint32_t& half = halves_[position(field.line, field.output, field.half)];
  const std::uint32_t mask = mask_of(field.bits) << field.offset;
  half = (half & ~mask) | (static_cast<std::uint32_t>(value) << field.offset & mask);
}

std::uint64_t ProcessImage::read(const ImageObject& object, bool output) const {
  const std::size_t low = position(object.line, output, first_half(object));
  return halves_[low] | std::uint64_t{halves_[low + 1]} << 32;
}

void ProcessImage::write(const ImageObject& object, bool output, std::uint64_t value) {
  const std::size_t low = position(object.line, output, first_half(object));
  halves_[low] = static_cast<std::uint32_t>(value);
  halves_[low + 1] = static_cast<std::uint32_t>(value >> 32);
}

std::uint32_t* ProcessImage::block(bool output, int number) {
  return &halves_[position(block_line, output, first_half({block_line, number, 1}))];
}

}  // namespace sim
