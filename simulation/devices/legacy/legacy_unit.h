#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"
#include "simulation/devices/motor.h"

namespace sim {

/// The base of the simulated units MotionUnit and InkUnit, the two PLCs of the legacy machines. A unit works
/// as time passes on plat::clock. Any thread may call.
///
/// Each unit exchanges four process data objects of 8 bytes in each direction with its master. The master
/// also reads the unit's status (0x2510, 40 bytes) and writes its parameter block (0x2500, 100 bytes). The
/// numbers in these two begin with the highest byte. An error shows as the status bit "Error flag" until the
/// master switches the command bit "Reset error" on.
///
/// Process data 1 have the status bits, and process data 2 to 4 the unit's values. The master takes only one
/// message of each object in a cycle of 5 ms, and all others have to wait for the next cycles. So the unit
/// sends its values only every 20 ms, and before each change of the status bits.
///
/// When the unit is no longer operational, or its cable has been pulled for 2.1 s, it clears all command bits
/// and stops.
///
/// Tests also use functions of the base Node: refuse() and refuse_with() make the transfers of status or
/// parameters fail, and take_writes() returns those that a master has tried to write.
class LegacyUnit : public Node {
 public:
  /// Sets the version of the firmware, which is major * 100 + minor. 110 at first.
  void set_version(std::uint16_t version);

  /// Sets "Error flag" with this code and stops whatever the unit moves, until the error is acknowledged.
  void fail(std::uint16_t error_code);
  /// Returns the code of the present error, or 0 while "Error flag" is off.
  [[nodiscard]] std::uint16_t error() const;
  /// Makes the unit ignore "Reset error", so that its error stays.
  void hold_error(bool held);

  /// Returns a bit that the master has sent. The bits count on from one process data object to the next: bit
  /// 0 of process data 2 is bit 64.
  [[nodiscard]] bool command_bit(int bit) const;

 protected:
  /// Process data 1 to 4 of one direction.
  using Image = std::array<std::uint64_t, 4>;
  /// The parameter block, as the master writes it.
  using Block = std::array<std::uint8_t, 100>;
  static constexpr std::uint16_t parameter_object = 0x2500;

  /// `version_offset` is the place in the status where the firmware's version begins.
  LegacyUnit(int id, std::size_t version_offset);

  /// Returns the number that has `size` bytes from `offset` on. Only a number of 4 bytes has a sign.
  [[nodiscard]] static std::int32_t field(const Block& block, std::size_t offset, std::size_t size);

  // Whoever calls one of these functions has to hold state_mutex_.
  /// Does the unit's work for so many milliseconds, and returns what the unit sends now, without "Error
  /// flag". `risen` has the bits of process data 1 that the master has switched on since the last call.
  [[nodiscard]] virtual Image live(int steps, std::uint64_t risen) = 0;
  /// Takes a parameter block that the master has written.
  virtual void take_block(const Block& block) = 0;
  /// Ends the unit's motions.
  virtual void stop() {}
  /// Returns the same as command_bit().
  [[nodiscard]] bool is_commanded(int bit) const;
  /// Returns what the master has sent in process data `number`.
  [[nodiscard]] std::uint64_t commands(int number) const;
  /// Sets "Error flag" with this code, but stops nothing.
  void flag_error(std::uint16_t error_code);
  /// Writes a number of `size` bytes into the status, from `offset` on.
  void put_status(std::size_t offset, std::size_t size, std::uint32_t number);

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  bool error_flag_ = false;
  std::uint16_t last_error_ = 0;  ///< stays when the error is reset

 private:
  void work() final;
  [[nodiscard]] Abort admit(const Transfer& transfer) final;
  /// Notes what has come in process data `channel` + 1.
  void take_commands(std::size_t channel, std::uint64_t bits);

  const std::size_t version_offset_;
  Steps steps_;
  Bytes status_ = Bytes(40);
  Image commands_{};         ///< what the master has sent last
  std::uint64_t risen_ = 0;  ///< the bits of process data 1 that were switched on since the last work()
  /// The present status bits. The next work() sends them, so the values that belong to them go out before.
  std::uint64_t status_bits_ = 0;
  int steps_since_values_ = 0;  ///< the milliseconds since the values were sent
  bool holds_error_ = false;
};

}  // namespace sim
