#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace sim {

/// The place of a value of up to 32 bits within the process data that a gateway holds. The machine's program
/// uses such places to connect function blocks, which are small computations that run on the gateway, with
/// the process data of nodes. It names each place by a number of 32 bits, the mapping word.
struct ImageField {
  int line = 0;         ///< a CAN line, or ProcessImage::block_line for function blocks
  bool output = false;  ///< true for data that go to a node, and for the results of a function block
  /// The number of the 32-bit half in which the value lies. Each process data object has 64 bits, so two
  /// halves. The halves are counted from 0 through all objects of the line.
  std::size_t half = 0;
  unsigned offset = 0;  ///< lowest bit of the value within the half
  unsigned bits = 0;    ///< size of the value
  bool is_signed = false;

  /// Returns the place that a mapping word names. The word consists of these bits:
  ///   0 to 9    `half`: which 32 bits of the line's process data hold the value
  ///   11 to 15  `offset`: the value's lowest bit within this half
  ///   16 to 21  `bits` and `is_signed`: the size of the value, negative for a signed value
  ///   24 to 26  `line`
  ///   30        `output`
  [[nodiscard]] static ImageField from_word(std::uint32_t word);
};

/// Names 64 bits of the process data that a gateway holds: a whole process data object of a node, or a word
/// of a function block, which consists of two values.
struct ImageObject {
  int line = 0;    ///< a CAN line, or ProcessImage::block_line for function blocks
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
  /// The number of a function block's inputs, and also that of its results. Each has 32 bits.
  static constexpr int halves_per_block = 8;

  /// Reads or writes a value of up to 32 bits. A signed value keeps its sign.
  [[nodiscard]] std::int32_t read(const ImageField& field) const;
  void write(const ImageField& field, std::int32_t value);

  /// Reads or writes all 64 bits of an object. The image must have a place for the object, as holds() tells.
  [[nodiscard]] std::uint64_t read(const ImageObject& object, bool output) const;
  void write(const ImageObject& object, bool output, std::uint64_t value);

  /// Returns true when the image has a place for `object`.
  [[nodiscard]] static bool holds(const ImageObject& object);
  /// Returns the process data object of a node in which `field` lies. Not for function blocks, each of
  /// which has fewer objects than a node.
  [[nodiscard]] static ImageObject object_of(const ImageField& field);

  /// Returns the 8 inputs of function block `number`, or its 8 results when `output` is true. Blocks count
  /// from 1.
  [[nodiscard]] std::uint32_t* block(bool output, int number);

  void clear() { std::ranges::fill(halves_, 0u); }

 private:
  // A mapping word has 3 bits for the line, and 10 bits for the half within one direction of a line. The
  // image has room for all that these bits can name.
  static constexpr std::size_t lines = 8;
  static constexpr std::size_t halves = 1024;
  static constexpr int objects_per_node = 8;

  /// Returns the number of the object's lower half, as in ImageField::half.
  [[nodiscard]] static std::size_t first_half(const ImageObject& object);

  /// Returns the index of a half in `halves_`.
  [[nodiscard]] static std::size_t position(int line, bool output, std::size_t half);

  /// All halves of the image. It begins with the data that the nodes of line 0 have sent, followed by the
  /// data that go to them. Then the same follows for line 1 and so on. On the line of the function blocks
  /// their inputs come first, and then their results.
  std::vector<std::uint32_t> halves_ = std::vector<std::uint32_t>(lines * 2 * halves);
};

}  // namespace sim
