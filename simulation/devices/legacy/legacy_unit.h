#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"
#include "simulation/devices/motor.h"

namespace sim {

/// The base of the simulated units MotionUnit and InkUnit, the two PLCs of the legacy machines. A unit's time
/// is that of the program's clock (platform/clock.h). Any thread may call.
///
/// The unit and its master, which is the program, send each other process data 1 to 4. Each of them is a
/// message of 8 bytes. The unit sends its status bits in process data 1, and its values in 2 to 4. The master
/// sends command bits and, to the motion unit, the targets of moves. An error shows as the status bit "Error
/// flag" until the master switches the command bit "Reset error" on.
///
/// The master also reads the object "status" of the unit (0x2510, 40 bytes), which tells the version of the
/// firmware among other things, but does not hold the status bits. And it writes parameter blocks into the
/// object 0x2500 (100 bytes). In both objects a number begins with its highest byte.
///
/// In each cycle of 5 ms the master takes only one message of process data 1, one of process data 2, and so
/// on. All others have to wait for the next cycles. So the unit sends its values only every 20 ms, and before
/// each change of the status bits.
///
/// When the unit is no longer operational, or its cable has been pulled for 2.1 s (see Node::keeps_orders),
/// it clears all command bits and stops.
///
/// Tests also use functions of the base Node: refuse() and refuse_with() make the transfers of status or
/// parameters fail, and take_writes() returns those that a master has tried to write.
class LegacyUnit : public Node {
 public:
  /// Sets the version of the firmware, which is major * 100 + minor. At first the version is 110.
  void set_version(std::uint16_t version);

  /// Sets the status bit "Error flag" with this error code, and stops whatever the unit moves. The error
  /// stays until the master resets it.
  void fail(std::uint16_t error_code);
  /// Returns the code of the present error, or 0 while "Error flag" is off.
  [[nodiscard]] std::uint16_t error() const;
  /// Makes the unit ignore "Reset error", so that its error stays, or obey this command again.
  void hold_error(bool held);

  /// Returns a bit that the master has sent. The bits count on from one process data object to the next: bit
  /// 0 of process data 2 is bit 64.
  [[nodiscard]] bool command_bit(int bit) const;

 protected:
  /// The content of process data 1 to 4: either all that the unit sends, or all that it receives.
  using Image = std::array<std::uint64_t, 4>;
  /// The parameter block, as the master writes it.
  using Block = std::array<std::uint8_t, 100>;
  static constexpr std::uint16_t parameter_object = 0x2500;

  /// Sets up the objects and process data that both units have. `version_offset` is the byte of the object
  /// "status" at which the firmware's version begins.
  LegacyUnit(int id, std::size_t version_offset);

  /// Returns the number that `size` bytes of the parameter block hold, from byte `offset` on. Only a number
  /// of 4 bytes has a sign.
  [[nodiscard]] static std::int32_t field(const Block& block, std::size_t offset, std::size_t size);

  // Whoever calls one of these functions has to hold state_mutex_.
  /// Lets the unit work for `steps` milliseconds, and returns the process data that it sends now. The caller
  /// adds the status bit "Error flag". `risen` has the command bits of process data 1 that the master has
  /// switched on since the last call.
  [[nodiscard]] virtual Image live(int steps, std::uint64_t risen) = 0;
  /// Takes a parameter block that the master has written.
  virtual void take_block(const Block& block) = 0;
  /// Ends the unit's motions.
  virtual void stop() {}
  /// Returns a bit that the master has sent. The bits are numbered as for command_bit().
  [[nodiscard]] bool is_commanded(int bit) const;
  /// Returns what the master has sent last in process data `number`, from 1 to 4.
  [[nodiscard]] std::uint64_t commands(int number) const;
  /// Sets the status bit "Error flag" with this error code, but stops nothing.
  void flag_error(std::uint16_t error_code);
  /// Writes a number of `size` bytes into the object "status", from byte `offset` on.
  void put_status(std::size_t offset, std::size_t size, std::uint32_t number);

  /// Locks the unit's state. Whoever also needs the lock of the base Node takes `state_mutex_` first.
  mutable std::mutex state_mutex_;
  bool error_flag_ = false;
  std::uint16_t last_error_ = 0;  ///< the code of the newest error, which stays when the error is reset

 private:
  /// Lets the unit work for the time that has passed since the last call, and updates the process data that
  /// it sends. A unit that has lost its master first drops all commands and stops.
  void work() final;
  [[nodiscard]] Abort admit(const Transfer& transfer) final;
  /// Notes the command bits that the master has sent in process data `channel` + 1.
  void take_commands(std::size_t channel, std::uint64_t bits);

  const std::size_t version_offset_;
  Steps steps_;               ///< counts the milliseconds between two calls of work()
  Bytes status_ = Bytes(40);  ///< what the master gets when it reads the object "status"
  Image commands_{};          ///< what the master has sent last
  std::uint64_t risen_ = 0;   ///< the bits of process data 1 that were switched on since the last work()
  /// The newest status bits. They are sent by the next call of work(), so that the values that belong to them
  /// go out first.
  std::uint64_t status_bits_ = 0;
  int steps_since_values_ = 0;  ///< the milliseconds since the values were sent
  bool holds_error_ = false;    ///< the unit ignores "Reset error"
};

}  // namespace sim
