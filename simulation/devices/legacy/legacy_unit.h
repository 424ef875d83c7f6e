#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"
#include "simulation/devices/motor.h"

namespace sim {

/// What MotionUnit and InkUnit have in common: four process data objects of 8 bytes in each direction, the
/// status (0x2510, 40 bytes) and the parameter block (0x2500, 100 bytes), both with the highest byte first,
/// and an "Error flag" that the rise of "Reset error" clears. It follows plat::clock. Any thread may call.
///
/// Its master takes one message of each kind in a cycle, so the unit sends its values (process data 2 to 4)
/// only every 20 ms, and before each change of its status bits. A unit that is not operational, or silent,
/// clears all command bits. From Node, refuse() and refuse_with() make transfers of status or parameters
/// fail, and take_writes() lists those that were tried.
class LegacyUnit : public Node {
 public:
  /// Major * 100 + minor; 110 at first.
  void set_version(std::uint16_t version);

  /// Sets "Error flag" with this code and stops whatever the unit moves, until the error is acknowledged.
  void fail(std::uint16_t error_code);
  /// 0 while "Error flag" is clear.
  [[nodiscard]] std::uint16_t error() const;
  /// "Reset error" is not answered.
  void hold_error(bool held);

  /// A bit of all that the master sends: bit 0 of process data 2 is 64.
  [[nodiscard]] bool command_bit(int bit) const;

 protected:
  /// Process data 1 to 4.
  using Image = std::array<std::uint64_t, 4>;
  using Block = std::array<std::uint8_t, 100>;
  static constexpr std::uint16_t parameter_object = 0x2500;

  LegacyUnit(int id, std::size_t version_offset);

  /// The number of `size` bytes at `offset`; one of 4 bytes has a sign.
  [[nodiscard]] static std::int32_t field(const Block& block, std::size_t offset, std::size_t size);

  // These want state_mutex_ held.
  /// Does the unit's work for so many steps, and returns what it has to tell, but for "Error flag". `risen`
  /// has the bits of process data 1 that were set since the last call.
  [[nodiscard]] virtual Image live(int steps, std::uint64_t risen) = 0;
  virtual void take_block(const Block& block) = 0;
  /// Ends the unit's motions.
  virtual void stop() {}
  [[nodiscard]] bool is_commanded(int bit) const;
  [[nodiscard]] std::uint64_t commands(int number) const;
  void flag_error(std::uint16_t error_code);
  void put_status(std::size_t offset, std::size_t size, std::uint32_t number);

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  bool error_flag_ = false;
  std::uint16_t last_error_ = 0;

 private:
  void work() final;
  [[nodiscard]] Abort admit(const Transfer& transfer) final;
  void take_commands(std::size_t channel, std::uint64_t bits);

  const std::size_t version_offset_;
  Steps steps_;
  Bytes status_ = Bytes(40);
  Image commands_{};
  std::uint64_t risen_ = 0;
  std::uint64_t status_bits_ = 0;  ///< go out in the next pass, behind the values that belong to them
  int steps_since_values_ = 0;
  bool holds_error_ = false;
};

}  // namespace sim
