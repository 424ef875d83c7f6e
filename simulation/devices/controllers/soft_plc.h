#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/processes/shared_memory.h"
#include "simulation/bus/node.h"

namespace sim {

/// The program of a soft PLC, as the machine's program meets it in shared memory. It makes the two areas that
/// it alone fills, finds the others when they are there, and removes all six at its end. It starts its field
/// bus when it is told its modules, and stops it when there are none. For one thread.
///
/// The machine's program also asks whether the runtime's service runs, which is for a host setting to say.
class SoftPlc {
 public:
  /// What the machine's program has told of a module.
  struct Module {
    int node = 0;
    std::size_t output_offset = 0, input_offset = 0, config_offset = 0;
    friend bool operator==(const Module&, const Module&) = default;
  };

  SoftPlc() = default;
  ~SoftPlc();
  SoftPlc(const SoftPlc&) = delete;
  SoftPlc& operator=(const SoftPlc&) = delete;

  /// One pass of the PLC's cycle. A PLC that nobody scans hangs.
  void scan();

  // The wires. Objects count from 1; a module that it was not told of reads 0.
  void set_input(int node, int object, std::uint64_t value) { inputs_[{node, object}] = value; }
  [[nodiscard]] std::uint64_t output(int node, int object) const;

  // What the machine's program has told it, as of the last scan.
  [[nodiscard]] const std::vector<Module>& modules() const { return modules_; }
  [[nodiscard]] Bytes config(int node, std::size_t size) const;
  [[nodiscard]] int variant() const;
  [[nodiscard]] bool is_simulation() const;
  [[nodiscard]] int vave_mode() const;
  /// How often it has seen the program's toggle change.
  [[nodiscard]] int signs_of_life() const { return signs_of_life_; }

  /// Puts a text into the ring for the program's log; one of 200 bytes has no end there. False while the
  /// ring is full.
  bool log(std::string_view text);

  std::array<std::uint16_t, 3> version = {1, 0, 0};

  // What goes wrong.
  std::uint16_t records_version = 7;
  std::optional<std::uint16_t> forced_status;  ///< reported in place of the true one

 private:
  void attach();
  void read_info();
  void write_state();
  [[nodiscard]] const Module* find(int node) const;

  plat::SharedMemory state_, log_, config_, info_, outputs_, inputs_area_;
  std::vector<Module> modules_;
  std::map<std::pair<int, int>, std::uint64_t> inputs_;  ///< by node and object
  std::int64_t modules_since_ms_ = 0;
  std::uint8_t program_toggle_ = 0;
  int signs_of_life_ = 0;
  std::size_t log_position_ = 0;
};

}  // namespace sim
