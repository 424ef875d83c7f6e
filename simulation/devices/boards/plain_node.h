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

/// A device without a life of its own, made from a table: it keeps what is written to its objects, sends the
/// inputs that it is given, all 0 at first, and shows the outputs that it got. Nothing follows from them by
/// itself: no latch, no controller. plain_tables.h has the tables and their names; see Board for name,
/// version, written objects and faults. Any thread may call.
///
///     auto heater = std::make_shared<sim::PlainNode>(15, sim::iob231());
///     heater->set_input("T.IN:1", 230);
///     EXPECT_EQ(heater->output("T.SETP:"), 450);
class PlainNode : public Board {
 public:
  /// A name with "{}" stands for `count` fields in a row, numbered from 1.
  struct Signal {
    std::string name;
    Field field;
    int count = 1;
  };
  struct Table {
    std::string name;
    std::string hardware{};  ///< empty: it tells none
    std::vector<Objects> objects{};
    std::vector<Range> dictionary{};
    std::vector<int> sent{};  ///< the numbers of its process data
    std::vector<int> received{};
    std::vector<Signal> inputs{};
    std::vector<Signal> outputs{};
    void (*add_hooks)(PlainNode& node) = nullptr;  ///< for objects that do more than keep a value
  };

  PlainNode(int id, const Table& table);

  // By name. One that the table lacks throws std::out_of_range.
  void set_input(std::string_view name, std::int64_t value);
  [[nodiscard]] std::int64_t input(std::string_view name) const;
  [[nodiscard]] std::int64_t output(std::string_view name) const;

  // Digital channels by number: channel 1 is bit 0 of the first process data.
  void set_input(int channel, bool on);
  [[nodiscard]] bool output(int channel) const;

  /// The input reads `value` now, and keeps that distance from whatever set_input() gives it from now on.
  /// Returns the distance.
  std::int64_t preset(std::string_view name, std::int64_t value);

 private:
  using Fields = std::map<std::string, Field, std::less<>>;

  [[nodiscard]] static Fields fields_of(const std::vector<Signal>& signals);

  const Fields inputs_;
  const Fields outputs_;
  std::mutex offsets_mutex_;  ///< taken before the locks of board and node, never after them
  std::map<const Field*, std::int64_t> offsets_;
};

}  // namespace sim
