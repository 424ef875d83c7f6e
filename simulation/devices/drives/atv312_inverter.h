#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/devices/drives/inverter.h"

namespace sim {

/// An ATV312 inverter; Inverter tells how to watch its motor and how it is made to fail. It has inputs 1 to
/// 6, relays 1 to 3 as its outputs, and one analog input. Its process data 6 carry nothing until a master
/// maps them. Any thread may call.
///
/// - It has the power states of CiA 402, and shows "switch on disabled" without power or mains. Enabled, it
///   turns at 0x6042, in revolutions per minute.
/// - With bit 11 of the control word the terminals command: it turns at 0x6042 while input 1 is on.
/// - A dictionary may write any sub-index of 0x2000-01, 0x200E, 0x2010, 0x2014, 0x2028-29, 0x2032, 0x2036-37,
///   0x203C-3E, 0x2042-43, 0x2046, 0x204A, 0x2050-5A, 0x2262, 0x6046 and 0x6048-49; until then each reads as
///   two zero bytes. 0x203C sub-index 2 does no harm. A save (0x2037 sub-index 5) shows in take_writes().
class Atv312Inverter : public Inverter {
 public:
  explicit Atv312Inverter(int id);

  void set_analog_input(int channel, std::int16_t value) override;
  [[nodiscard]] bool output(int channel) const override;
  [[nodiscard]] std::int16_t analog_output() const override;

  /// 0x5154 at first, which reads as "V5.1 IE54".
  void set_version(std::uint16_t nibbles);

 private:
  [[nodiscard]] double wanted_rpm(const Condition& condition) const override;
  void tell(const Condition& condition, double rpm) override;

  std::atomic<std::uint16_t> relays_ = 0;  ///< in their bits of the logic word
};

}  // namespace sim
