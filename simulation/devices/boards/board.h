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

/// What the boards have in common: a name and versions, and process data of 8 bytes with a fixed layout.
/// Any thread may call.
///
/// From Node come go_silent() for a pulled cable, raise() for an emergency (code 0 withdraws it), get() and
/// set() for an object, refuse() to make one fail, and take_writes() for what the master wrote.
/// All outputs go to 0 when the master stops the node, or 2.1 s after the cable was pulled.
///
/// Firmware says nothing of its version, so whoever expects an update tells the board:
///
///     gateway.on_firmware([&](const sim::Firmware&) { board->set_version("0111"); return true; });
class Board : public Node {
 public:
  void set_name(std::string_view name);         ///< 0x1008
  void set_hardware(std::string_view version);  ///< 0x1009, which most boards do not have
  void set_version(std::string_view version);   ///< 0x100A: four characters, "0110" at first

  /// Sub-indexes `first` to `last` of an object: numbers of `size` bytes.
  struct Objects {
    std::uint16_t index = 0;
    std::uint8_t first = 0;
    std::uint8_t last = 0;
    std::size_t size = 0;
    std::uint32_t value = 0;
    Access access = Access::read_write;
  };
  /// Objects in which a dictionary may write what it likes, each up to that sub-index.
  struct Range {
    std::uint16_t first = 0;
    std::uint16_t last = 0;
    std::uint8_t last_sub_index = 0xff;
  };
  /// Up to 32 bits within process data number 1 to 8, counted from bit 0 of its first byte.
  struct Field {
    int number = 0;
    int first_bit = 0;
    int bits = 1;
    bool is_signed = false;
  };

 protected:
  Board(int id, std::string_view name);

  void define_objects(std::span<const Objects> table);
  void accept_dictionary(const Range& range);
  /// Process data that the board sends, and takes, with the usual identifier of its number.
  void add_inputs(int number);
  void add_outputs(int number);
  /// `hook` gets all 8 bytes of each message that arrives for these outputs.
  void on_outputs(int number, std::function<void(std::uint64_t)> hook);

  // These throw std::out_of_range for a field that lies outside of its process data.
  void write_input(const Field& field, std::int64_t value);
  [[nodiscard]] std::int64_t read_input(const Field& field) const;
  [[nodiscard]] std::int64_t read_output(const Field& field) const;

  /// The firmware's version as a number.
  [[nodiscard]] int version() const;

  void work() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;
  /// Called by work() after the outputs went to 0. No lock is held.
  virtual void on_master_lost() {}

 private:
  std::mutex board_mutex_;                    ///< taken before the node's own lock, never after it
  std::vector<std::uint8_t> output_numbers_;  ///< this and the next are fixed once the board is built
  std::vector<Range> dictionary_;
  bool kept_orders_ = false;  ///< in the last pass; of the thread that calls run()
};

}  // namespace sim
