#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "simulation/bus/process_image.h"

namespace sim {

/// The function blocks that run on a gateway: each takes its inputs from the process image, computes, and
/// leaves its results there. Guarded by whoever owns it.
class FunctionBlocks {
 public:
  static constexpr int max_blocks = 32;

  explicit FunctionBlocks(ProcessImage& image) : image_(image) {}

  /// Returns the new block's number, from 1; 0 for an unknown type or when there is no room.
  [[nodiscard]] int create(std::int32_t type);
  /// Writes one of a block's objects: parameters, input mapping, expressions.
  [[nodiscard]] bool write(int number, std::uint16_t index, std::uint8_t sub_index, std::uint32_t value);
  [[nodiscard]] std::optional<std::uint32_t> read(int number, std::uint16_t index,
                                                  std::uint8_t sub_index) const;
  /// Copies a result into process data for a node from now on.
  void connect(std::uint32_t source, std::uint32_t destination);

  /// One pass over all blocks, about every millisecond. Returns the process data for nodes that it changed.
  std::vector<ImageObject> run();
  /// Puts the results where connect() wants them. Called as well when the machine's program has written
  /// there: the results count more.
  std::vector<ImageObject> write_outputs();
  void clear();

 private:
  [[nodiscard]] int count() const { return static_cast<int>(blocks_.size()); }

  enum class Type { selector = 1, delta = 2, pid = 3, compute = 4 };

  struct Block {
    Type type = Type::selector;
    std::map<std::uint16_t, std::array<std::uint32_t, 64>> objects;
    float integral = 0;
    float last_error = 0;
    std::int64_t updated_ms = 0;       ///< on plat::ticks_ms()
    std::int64_t out_of_range_ms = 0;  ///< since when, 0: not
  };

  static void select(const std::uint32_t* inputs, std::uint32_t* results);
  static void subtract(const Block& block, const std::uint32_t* inputs, std::uint32_t* results);
  static void control(Block& block, const std::uint32_t* inputs, std::uint32_t* results);
  static void compute(const Block& block, const std::uint32_t* inputs, std::uint32_t* results);

  ProcessImage& image_;
  std::vector<Block> blocks_;
  std::vector<std::pair<ImageField, ImageField>> outputs_;  ///< source, destination
};

}  // namespace sim
