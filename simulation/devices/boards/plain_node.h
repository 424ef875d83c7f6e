#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "simulation/devices/boards/board.h"

namespace sim {

/// A simulated device that does nothing by itself. It is made from a table. It keeps what the master writes
/// into its objects, sends the inputs that it is given, and shows the outputs that the master has sent. All
/// inputs are 0 at first. Controllers, such as that of a real temperature board, are not simulated, so an
/// output never changes an input. A real board can have latches, which keep a copy of an input on when the
/// signal has gone. Here a latch is an input like any other.
///
/// plain_tables.h has the tables of the devices, with the names of their inputs and outputs. See Board for
/// name, version, written objects and faults. Any thread may call.
///
///     auto heater = std::make_shared<sim::PlainNode>(15, sim::iob231());
///     heater->set_input("T.IN:1", 230);
///     EXPECT_EQ(heater->output("T.SETP:"), 450);
class PlainNode : public Board {
 public:
  /// A field of the process data, with its name. A name with "{}" stands for `count` fields of the same size
  /// that follow each other: "D.IN:{}" with the count 8 stands for "D.IN:1" to "D.IN:8".
  struct Signal {
    std::string name;
    Field field;
    int count = 1;
  };
  /// Describes a kind of device.
  struct Table {
    std::string name;
    std::string hardware{};  ///< the hardware's version; empty when the device does not tell it
    std::vector<Objects> objects{};
    std::vector<Range> dictionary{};  ///< the objects that a dictionary may write
    // The numbers of the process data that the device sends and receives.
    std::vector<int> sent{};
    std::vector<int> received{};
    std::vector<Signal> inputs{};
    std::vector<Signal> outputs{};
    /// Adds hooks to the objects that do more than keep a value. Null when there are none.
    void (*add_hooks)(PlainNode& node) = nullptr;
  };

  /// Makes a device of the kind that `table` describes. `id` is its node number on the bus.
  PlainNode(int id, const Table& table);

  // These set and return a signal by its name. They throw std::out_of_range for a name that the table lacks.
  void set_input(std::string_view name, std::int64_t value);
  [[nodiscard]] std::int64_t input(std::string_view name) const;
  [[nodiscard]] std::int64_t output(std::string_view name) const;

  // These set and return a digital channel by its number. Channel 1 is bit 0 of the first process data.
  void set_input(int channel, bool on);
  [[nodiscard]] bool output(int channel) const;

  /// Shifts the input so that it reads `value` now, as the preset of a position sensor does. From now on the
  /// same shift is added to each value that set_input() gives to this name. Returns the shift, earlier ones
  /// included.
  std::int64_t preset(std::string_view name, std::int64_t value);

 private:
  using Fields = std::map<std::string, Field, std::less<>>;

  /// Returns the fields of all signals by their names. A signal with several fields has an entry for each:
  /// the signal "D.IN:{}" with the count 8 has the entries "D.IN:1" to "D.IN:8".
  [[nodiscard]] static Fields fields_of(const std::vector<Signal>& signals);

  const Fields inputs_;
  const Fields outputs_;
  std::mutex offsets_mutex_;  ///< taken before the locks of board and node, never after them
  std::map<const Field*, std::int64_t> offsets_;  ///< by how much preset() has shifted each input
};

}  // namespace sim
