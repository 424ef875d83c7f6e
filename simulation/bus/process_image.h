#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace sim {

/// The place of a value of up to 32 bits within the process data that a gateway holds. The machine's program
/// names such a place by a mapping word when it connects a function block with the process data of nodes.
struct ImageField {
  int line = 0;         ///< a CAN line, or ProcessImage::block_line
  bool output = false;  ///< true for data that go to a node, and for the results of a function block
  /// The number of the 32-bit half in which the value lies. Each process data object has two halves, and
  /// those of the whole line are counted in a row.
  std::size_t half = 0;
  unsigned offset = 0;  ///< lowest bit of the value within the half
  unsigned bits = 0;    ///< size of the value
  bool is_signed = false;

  /// Takes a mapping word apart.
  [[nodiscard]] static ImageField from_word(std::uint32_t word);
};

/// Names 64 bits of the process data that a gateway holds: a whole process data object of a node, or a word
/// of a function block, which consists of two values.
struct ImageObject {
  int line = 0;    ///< a CAN line, or ProcessImage::block_line
  int node = 0;    ///< id of the node, or number of the function block from 1
  int number = 0;  ///< 1 to 8 for the process data of a node, 1 to 4 for the words of a block

  friend auto operator<=>(const ImageObject&, const ImageObject&) = default;
};

/// All process data of a gateway: what its nodes have sent, what goes to them, and the inputs and results of
/// its function blocks. `output` chooses between the two directions: it is true for data that go to a node
/// and for the results of a block. The image has no lock, so its owner must guard it.
class ProcessImage {
 public:
  /// The line number that stands for the function blocks in place of a CAN line.
  static constexpr int block_line = 5;
  /// A function block has so many inputs and as many results, of 32 bits each.
  static constexpr int halves_per_block = 8;

  /// Reads or writes a value of up to 32 bits. A signed value keeps its sign.
  [[nodiscard]] std::int32_t read(const ImageField& field) const;
  void write(const ImageField& field, std::int32_t value);

  /// Reads or writes all 64 bits of an object that has a place in the image.
  [[nodiscard]] std::uint64_t read(const ImageObject& object, bool output) const;
  void write(const ImageObject& object, bool output, std::uint64_t value);

  /// Returns true when the image has a place for `object`.
  [[nodiscard]] static bool holds(const ImageObject& object);
  /// Returns the process data object of a node in which `field` lies. Not for the fields of function blocks.
  [[nodiscard]] static ImageObject object_of(const ImageField& field);

  /// Returns the 8 inputs of function block `number`, or its 8 results when `output` is true. Blocks count
  /// from 1.
  [[nodiscard]] std::uint32_t* block(bool output, int number);

  void clear() { std::ranges::fill(halves_, 0u); }

 private:
  // A mapping word has 3 bits for the line, and 10 bits for the half within one direction of a line.
  static constexpr std::size_t lines = 8;
  static constexpr std::size_t halves = 1024;
  static constexpr int objects_per_node = 8;

  /// Returns the number of the object's lower half, as in ImageField::half.
  [[nodiscard]] static std::size_t first_half(const ImageObject& object);

  /// Returns the index of a half in `halves_`.
  [[nodiscard]] static std::size_t position(int line, bool output, std::size_t half);

  /// First all inputs of line 0, then its outputs, then the inputs of line 1 and so on.
  std::vector<std::uint32_t> halves_ = std::vector<std::uint32_t>(lines * 2 * halves);
};

}  // namespace sim
