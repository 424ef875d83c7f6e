#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/devices/drives/inverter.h"

namespace sim {

/// A simulated ATV312 inverter. The base Inverter tells how its motor turns and how tests make it fail. An
/// ATV312 has the inputs 1 to 6, the relays 1 to 3 as its outputs, and one analog input. Any thread may call.
///
/// - The inverter has the power states of CiA 402. It shows "switch on disabled" while its master wants no
///   power, and without mains. When it is enabled, the motor turns at the speed in the object 0x6042, in
///   revolutions per minute.
/// - While bit 11 of the control word is on, the inverter's terminals command the motor. The motor then turns
///   at the speed in 0x6042 while input 1 is on.
/// - The inverter exchanges process data 1 and 6 with its master, both of them in both directions. So there
///   are four messages. The inverter sends its status word in process data 1. The other three messages carry
///   nothing until a master maps objects into them.
/// - A dictionary may write any sub-index of the objects 0x2000-01, 0x200E, 0x2010, 0x2014, 0x2028-29,
///   0x2032, 0x2036-37, 0x203C-3E, 0x2042-43, 0x2046, 0x204A, 0x2050-5A, 0x2262, 0x6046 and 0x6048-49. Until
///   then each of them reads as two zero bytes. A test that needs a dictionary without any effect can let it
///   write 0x203C sub-index 2.
/// - The master has the parameters saved by writing 0x2037 sub-index 5. Nothing happens here, but
///   take_writes() shows the order.
class Atv312Inverter : public Inverter {
 public:
  explicit Atv312Inverter(int id);

  void set_analog_input(int channel, std::int16_t value) override;
  [[nodiscard]] bool output(int channel) const override;
  [[nodiscard]] std::int16_t analog_output() const override;

  /// Sets the version of the firmware, a digit in each 4 bits. At first it is 0x5154, which the program shows
  /// as "V5.1 IE54".
  void set_version(std::uint16_t nibbles);

 private:
  [[nodiscard]] double wanted_rpm(const Condition& condition) const override;
  void tell(const Condition& condition, double rpm) override;

  /// The relays that the master has switched on, at the places that they have in the object of the digital
  /// wires: relay 1 in bit 8.
  std::atomic<std::uint16_t> relays_ = 0;
};

}  // namespace sim
