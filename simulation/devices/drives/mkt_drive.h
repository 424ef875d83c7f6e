#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/drive.h"

namespace sim {

/// An MKT servo drive; Drive tells how it moves and how it is made to fail. Positions are in the units of
/// 0x6092 (sub-index 1 by 2; 4096 a revolution at first), speeds in those per second. It has no torque mode,
/// and its process data carry nothing until a master maps them. Any thread may call.
///
/// - While its master wants no power, and at once after a quick stop, it shows "switch on disabled".
/// - fail() with 1 to 32 raises bit 0 to 31 of its alarm word, in an emergency message 0x1000.
/// - Its own error codes: 0xFF08 and 0xFF07 at the positive and negative limit switch, 0xFF00 for a homing
///   that finds no switch, 0x3200 for cut_supply() and 0xFF09 for cut_torque(), the last as soon as the
///   control word asks for voltage. When the torque is given back, it calls that emergency off.
/// - 0x60FD has the way's switches in bits 0 to 2, and set_input() from bit 16 on.
/// - 0x30B1 holds any mark of its master, until power_cycle() brings back the one that was saved.
/// - "save" in 0x1010 sub-index 1 saves, once 0x3045 has been given 2.
/// - 0x306D, the bus termination, is 0 at first. 0x3002 takes a CAN address, but the node keeps its id.
/// - A dictionary may write any object of 0x3014-4A, 0x3057, 0x3068, 0x307D-81, 0x30B0, 0x605A-5D and 0x607E.
///   0x3017 does no harm.
class MktDrive : public Drive {
 public:
  explicit MktDrive(int id);

  /// 0x0102 and 0x0304 at first.
  void set_version(std::uint32_t hardware, std::uint32_t software);
  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }
  /// The cause of an alarm is gone: an emergency message with code 0. The fault stays until it is reset.
  void call_off_emergency();

 private:
  [[nodiscard]] Scale scale() const override;
  [[nodiscard]] std::int32_t home_position() const override;
  [[nodiscard]] std::uint16_t tell_own(const Report& report) override;
  [[nodiscard]] Emergency emergency_of(std::uint16_t error_code) const override;
  void forget() override;

  [[nodiscard]] Abort save(std::uint32_t signature);

  DictionaryName dictionary_name_;
  std::atomic<std::uint16_t> saved_mark_ = 0;
};

}  // namespace sim
