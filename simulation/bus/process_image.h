#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace sim {

/// A value of up to 32 bits within the process data that a gateway holds, as its mapping words name it.
struct ImageField {
  int line = 0;
  bool output = false;   ///< data for a node, or a block's result
  std::size_t half = 0;  ///< the 32-bit half of a process data object, counted over the whole line
  unsigned offset = 0;   ///< first bit within the half
  unsigned bits = 0;
  bool is_signed = false;

  [[nodiscard]] static ImageField from_word(std::uint32_t word);
};

/// A process data object of a node (1 to 8), or a word of a function block (1 to 4).
struct ImageObject {
  int line = 0;
  int node = 0;  ///< or the block
  int number = 0;

  friend auto operator<=>(const ImageObject&, const ImageObject&) = default;
};

/// All process data of a gateway: what its nodes sent, what goes to them, and the inputs and results of its
/// function blocks, which are a line of their own. Guarded by whoever owns it.
class ProcessImage {
 public:
  static constexpr int block_line = 5;
  static constexpr int halves_per_block = 8;

  [[nodiscard]] std::int32_t read(const ImageField& field) const;
  void write(const ImageField& field, std::int32_t value);

  [[nodiscard]] std::uint64_t read(const ImageObject& object, bool output) const;
  void write(const ImageObject& object, bool output, std::uint64_t value);

  /// False for one that has no place here.
  [[nodiscard]] static bool holds(const ImageObject& object);
  /// The object that a field of a node's process data belongs to.
  [[nodiscard]] static ImageObject object_of(const ImageField& field);

  /// The first of a block's 8 halves. Blocks count from 1.
  [[nodiscard]] std::uint32_t* block(bool output, int number);

  void clear() { std::ranges::fill(halves_, 0u); }

 private:
  static constexpr std::size_t lines = 8;
  static constexpr std::size_t halves = 1024;
  static constexpr int objects_per_node = 8;

  /// Where the object's first half lies.
  [[nodiscard]] static std::size_t first_half(const ImageObject& object);

  [[nodiscard]] static std::size_t position(int line, bool output, std::size_t half);

  std::vector<std::uint32_t> halves_ = std::vector<std::uint32_t>(lines * 2 * halves);
};

}  // namespace sim
