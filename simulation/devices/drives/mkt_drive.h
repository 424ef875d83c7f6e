#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/drive.h"

namespace sim {

/// A simulated MKT servo drive. The base Drive tells how it moves and how tests make it fail. The object
/// 0x6092 defines the unit of positions: its sub-index 1 says how many units make up the revolutions in
/// sub-index 2. At first 4096 units are one revolution. Speeds are in units per second. The drive has no
/// torque mode. Its process data carry nothing until a master maps objects into them. Any thread may call.
///
/// - While its master wants no power, the drive shows "switch on disabled". It also does so after a quick
///   stop, as soon as the motor stands.
/// - The drive has an alarm word of 32 bits. fail() with a code from 1 to 32 raises one of these bits: code 1
///   raises bit 0. The drive sends the word in an emergency message with the code 0x1000.
/// - The drive has its own error codes: 0xFF08 and 0xFF07 at the positive and the negative limit switch,
///   0xFF00 for a homing that finds no switch, 0x8611 for a blocked motor, 0x3200 for cut_supply() and 0xFF09
///   for cut_torque().
/// - While cut_torque() keeps the torque cut, the drive fails as soon as the control word asks for voltage.
/// - The object 0x60FD shows the negative limit switch in bit 0, the positive one in bit 1, and the home
///   switch in bit 2. From bit 16 on it shows the digital inputs of set_input().
/// - The object 0x30B1 keeps a number for the master, which notes there for example that it has homed the
///   drive. power_cycle() brings back the number that was saved last.
/// - The drive saves its parameters when the master writes 2 into 0x3045 and then "save" into 0x1010
///   sub-index 1.
/// - The object 0x306D, the bus termination, is 0 at first. A master can write a CAN address into 0x3002, but
///   the node keeps its id.
/// - A dictionary may write any object of 0x3014-4A, 0x3057, 0x3068, 0x307D-81, 0x30B0, 0x605A-5D and 0x607E.
///   A test that needs a dictionary without any effect can let it write 0x3017.
class MktDrive : public Drive {
 public:
  explicit MktDrive(int id);

  /// Sets the versions in 0x1009 and 0x100A. At first they are 0x0102 and 0x0304.
  void set_version(std::uint32_t hardware, std::uint32_t software);
  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }
  /// Sends an emergency message with the code 0, which tells that the cause of an alarm is gone. The fault
  /// stays until the master resets it.
  void call_off_emergency();

 private:
  [[nodiscard]] Scale scale() const override;
  [[nodiscard]] std::int32_t home_position() const override;
  [[nodiscard]] std::uint16_t tell_own(const Report& report) override;
  [[nodiscard]] Emergency emergency_of(std::uint16_t error_code) const override;
  void forget() override;

  /// Saves the parameters. Refuses to do so when `signature` does not spell "save", or when the master has
  /// not written 2 into 0x3045 before.
  [[nodiscard]] Abort save(std::uint32_t signature);

  DictionaryName dictionary_name_;
  std::atomic<std::uint16_t> saved_mark_ = 0;  ///< what power_cycle() brings back into 0x30B1
};

}  // namespace sim
