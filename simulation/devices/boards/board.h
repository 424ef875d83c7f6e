#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <string_view>
#include <vector>

#include "simulation/bus/node.h"

namespace sim {

/// The base of the simulated boards. It gives each board a name, versions, and process data objects of 8
/// bytes. Any thread may call.
///
/// "Inputs" are what the board measures and sends to its master. "Outputs" are what the master sends to the
/// board. The board has lost its master when the node is no longer operational, or when 2.1 s have passed
/// since its cable was pulled (see Node::keeps_orders). All outputs then go to 0.
///
/// Tests also use these functions of Node: go_silent() pulls the cable, raise() sends an emergency (the code
/// 0 withdraws it), get() and set() read and change an object, refuse() makes the master's access to an
/// object fail, and take_writes() returns what the master has written.
///
/// The firmware that a test loads into a board does not tell its version. So a test that expects an update
/// gives the board the new version itself:
///
///     gateway.on_firmware([&](const sim::Firmware&) { board->set_version("0111"); return true; });
class Board : public Node {
 public:
  // These set the texts by which the board tells what it is.
  void set_name(std::string_view name);         ///< object 0x1008
  void set_hardware(std::string_view version);  ///< object 0x1009, which most boards do not have
  /// Sets the version of the firmware, object 0x100A. It has four characters, "0110" at first.
  void set_version(std::string_view version);

  /// A row in a table of the board's objects. It stands for the sub-indexes `first` to `last` of one index.
  /// Each holds a number of `size` bytes, which is `value` at first.
  struct Objects {
    std::uint16_t index = 0;
    std::uint8_t first = 0;
    std::uint8_t last = 0;
    std::size_t size = 0;
    std::uint32_t value = 0;
    Access access = Access::read_write;
  };
  /// The indexes `first` to `last`, in which a dictionary may write every sub-index up to `last_sub_index`.
  struct Range {
    std::uint16_t first = 0;
    std::uint16_t last = 0;
    std::uint8_t last_sub_index = 0xff;
  };
  /// A field of up to 32 bits in a process data object. `number` is the number of this object, 1 to 8.
  /// `first_bit` counts from bit 0 of the object's first byte.
  struct Field {
    int number = 0;
    int first_bit = 0;
    int bits = 1;
    bool is_signed = false;
  };

 protected:
  Board(int id, std::string_view name);

  /// Gives the board all objects that the rows of `table` describe.
  void define_objects(std::span<const Objects> table);
  /// Lets the master write the objects of `range`, as it does when it loads a dictionary into the board.
  /// Objects that the board does not define itself keep what is written, and nothing follows from it.
  void accept_dictionary(const Range& range);
  // These two give the board the process data object `number`, 1 to 8. add_inputs() adds an object that the
  // board sends, and add_outputs() one that the board receives. The CAN identifier is the usual one for the
  // number (see usual_identifiers).
  void add_inputs(int number);
  void add_outputs(int number);
  /// Has `hook` called with the 8 bytes of each message that arrives for the outputs with this number.
  void on_outputs(int number, std::function<void(std::uint64_t)> hook);

  // These change or return one field of the inputs or outputs. They throw std::out_of_range when the field
  // lies outside of its process data object.
  void write_input(const Field& field, std::int64_t value);
  [[nodiscard]] std::int64_t read_input(const Field& field) const;
  [[nodiscard]] std::int64_t read_output(const Field& field) const;

  /// Returns the firmware's version as a number, such as 110 for "0110".
  [[nodiscard]] int version() const;

  /// Sets all outputs to 0 and calls on_master_lost() when the board has lost its master since the last call.
  /// Node::run() calls this about once a millisecond.
  void work() override;
  /// Refuses a master's access to objects that the real board does not have or does not show. Lets the node
  /// decide about all others.
  [[nodiscard]] Abort admit(const Transfer& transfer) override;
  /// Called by work() once the board has lost its master and its outputs are 0. No lock is held.
  virtual void on_master_lost() {}

 private:
  /// Held while write_input() changes one field of the inputs. Taken before the node's own lock, never after
  /// it.
  std::mutex board_mutex_;
  // These two do not change any more once the board is built.
  std::vector<std::uint8_t> output_numbers_;  ///< the numbers of all process data that the board receives
  std::vector<Range> dictionary_;             ///< all ranges that accept_dictionary() was called with
  /// True when the board still had its master at the last call of work(). Only the thread that calls run()
  /// uses this.
  bool kept_orders_ = false;
};

}  // namespace sim
