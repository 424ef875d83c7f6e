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

/// The simulated soft PLC, which is a PLC program in another process on the panel computer. None of the
/// machine's models has one, so only tests use this class. ELKfw and the PLC meet in six areas of shared
/// memory. This class makes the areas for the PLC's state and log if they are missing, and opens the others
/// once ELKfw has made them. Its destructor removes all six. The PLC starts its field bus when ELKfw tells it
/// which modules there are, and stops the bus when there are none any more. Only one thread may use an object
/// of this class.
///
/// ELKfw also asks whether the service of the PLC's runtime is running. This class is no such service, so a
/// test names a process that stands for the service, by the host setting "service.NAME" (see
/// platform/processes/service.h).
class SoftPlc {
 public:
  /// A module on the PLC's field bus, as ELKfw has described it. The offsets tell where the module's data
  /// begin in the areas for outputs, inputs and configurations.
  struct Module {
    int node = 0;
    std::size_t output_offset = 0, input_offset = 0, config_offset = 0;
    friend bool operator==(const Module&, const Module&) = default;
  };

  SoftPlc() = default;
  ~SoftPlc();
  SoftPlc(const SoftPlc&) = delete;
  SoftPlc& operator=(const SoftPlc&) = delete;

  /// Does the work of one cycle of the PLC, so it has to be called again and again. To ELKfw, a PLC without
  /// these calls looks like one that hangs.
  void scan();

  // The wires to the modules. A module's data are objects of 8 bytes, which count from 1. An input arrives
  // with the next scan. The outputs of a module that ELKfw has not described read 0.
  void set_input(int node, int object, std::uint64_t value) { inputs_[{node, object}] = value; }
  [[nodiscard]] std::uint64_t output(int node, int object) const;

  // What ELKfw has told the PLC, as the last scan has found it. config() returns the first `size` bytes of
  // the module's configuration.
  [[nodiscard]] const std::vector<Module>& modules() const { return modules_; }
  [[nodiscard]] Bytes config(int node, std::size_t size) const;
  // These three tell of switches in ELKfw's command line, which ELKfw only passes on to the PLC. variant() is
  // 17 with "-ibrida" and otherwise 0, is_simulation() is true with "-plc_simulation", and vave_mode() is the
  // number behind "-VAVE=".
  [[nodiscard]] int variant() const;
  [[nodiscard]] bool is_simulation() const;
  [[nodiscard]] int vave_mode() const;
  /// Returns how often ELKfw has shown that it lives, by changing a certain byte.
  [[nodiscard]] int signs_of_life() const { return signs_of_life_; }

  /// Puts a text into the ring of lines that ELKfw copies into its log. There is room for 200 bytes. A text
  /// that fills them has no zero at its end. Returns false while the ring is full, and until scan() has
  /// opened it.
  bool log(std::string_view text);

  std::array<std::uint16_t, 3> version = {1, 0, 0};  ///< the version of the PLC's program

  // What goes wrong.
  std::uint16_t records_version = 7;           ///< the version of the areas' layout; ELKfw expects 7
  std::optional<std::uint16_t> forced_status;  ///< the status that the PLC reports in place of the true one

 private:
  // scan() calls the next three functions in this order, and then copies the inputs.

  /// Opens the areas that are not open yet: those for the PLC's state and log, which it makes if they are
  /// missing, and the area in which ELKfw tells of the modules.
  void attach();
  /// Reads which modules ELKfw has described, and counts its signs of life. Opens the areas for the modules'
  /// data when the first module appears.
  void read_info();
  /// Tells ELKfw the PLC's version and status, and that the PLC lives.
  void write_state();
  /// Returns the module with this node number, or null.
  [[nodiscard]] const Module* find(int node) const;

  plat::SharedMemory state_, log_, config_, info_, outputs_, inputs_area_;
  std::vector<Module> modules_;
  std::map<std::pair<int, int>, std::uint64_t> inputs_;  ///< by node and object
  std::int64_t modules_since_ms_ = 0;                    ///< when ELKfw described the modules
  std::uint8_t program_toggle_ = 0;  ///< the byte by which ELKfw shows that it lives, as read last
  int signs_of_life_ = 0;
  std::size_t log_position_ = 0;  ///< the entry of the ring that gets the next text
};

}  // namespace sim
