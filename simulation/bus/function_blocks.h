#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "simulation/bus/process_image.h"

namespace sim {

/// The function blocks that run on a gateway. The machine's program creates them, so that the gateway itself
/// computes something in each of its passes, such as the speed of a motor. Each block takes its inputs from
/// the process image, and leaves its results there. The blocks have no lock, so their owner must guard them.
class FunctionBlocks {
 public:
  static constexpr int max_blocks = 32;

  explicit FunctionBlocks(ProcessImage& image) : image_(image) {}

  /// Creates a block. `type` is 1 for a selector, 2 for a difference, 3 for a PID controller and 4 for
  /// expressions. Returns the new block's number, which counts from 1, or 0 when the type is unknown or there
  /// is no room.
  [[nodiscard]] int create(std::int32_t type);
  /// Writes one of the objects by which the machine's program sets up block `number`: its parameters, where
  /// its inputs come from, and its expressions. Returns false when the block does not have the object.
  [[nodiscard]] bool write(int number, std::uint16_t index, std::uint8_t sub_index, std::uint32_t value);
  /// Reads one of the objects that write() can write. Returns nothing when block `number` does not have the
  /// object.
  [[nodiscard]] std::optional<std::uint32_t> read(int number, std::uint16_t index,
                                                  std::uint8_t sub_index) const;
  /// Connects a result of a block with process data for a node. From now on each run() copies the result
  /// there. `source` and `destination` are mapping words. Such a word is a number that names a place in the
  /// process image, see ImageField::from_word().
  void connect(std::uint32_t source, std::uint32_t destination);

  /// Lets all blocks compute once, and copies their results. To be called about every millisecond. Returns
  /// those process data for nodes that the results have changed.
  std::vector<ImageObject> run();
  /// Copies the results into the process data that connect() has named, and returns those process data that
  /// have changed. Also to be called when the machine's program has written process data, because the results
  /// take precedence over what the program writes.
  std::vector<ImageObject> write_outputs();
  /// Removes all blocks and connections.
  void clear();

 private:
  [[nodiscard]] int count() const { return static_cast<int>(blocks_.size()); }

  /// A selector picks one of several values, `delta` takes the difference of two, `pid` is a controller, and
  /// `compute` evaluates expressions.
  enum class Type { selector = 1, delta = 2, pid = 3, compute = 4 };

  struct Block {
    Type type = Type::selector;
    /// The objects by their index. Each has the sub-indexes 1 to 64.
    std::map<std::uint16_t, std::array<std::uint32_t, 64>> objects;
    // The members from here on are only for a controller.
    float integral = 0;           ///< the errors so far, each times the gain `ki`, added up within limits
    float last_error = 0;         ///< difference between set point and value at the last computation
    std::int64_t updated_ms = 0;  ///< time of the last computation, on plat::ticks_ms()
    /// The time on plat::ticks_ms() at which the error became larger than the block's parameters allow; 0
    /// while the error is not larger. The block raises its alert when this has lasted for some time.
    std::int64_t out_of_range_ms = 0;
  };

  // Each of the next four functions computes one type of block. `inputs` and `results` are 8 values each.
  static void select(const std::uint32_t* inputs, std::uint32_t* results);
  static void subtract(const Block& block, const std::uint32_t* inputs, std::uint32_t* results);
  static void control(Block& block, const std::uint32_t* inputs, std::uint32_t* results);
  static void compute(const Block& block, const std::uint32_t* inputs, std::uint32_t* results);

  ProcessImage& image_;
  std::vector<Block> blocks_;
  std::vector<std::pair<ImageField, ImageField>> outputs_;  ///< source and destination of each connect()
};

}  // namespace sim
