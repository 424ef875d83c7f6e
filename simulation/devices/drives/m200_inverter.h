#pragma once

#include <cstdint>
#include <string_view>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/inverter.h"

namespace sim {

/// A Unidrive M200 inverter; Inverter tells how to watch its motor and how it is made to fail. It has inputs
/// 1 to 4, one output and two analog inputs. Its process data 1 and 3 carry nothing until a master maps them.
/// Any thread may call.
///
/// - It turns while the control word has "enable", "auto/manual" and "run", backwards with "fwd/rev".
/// - Speed words are frequencies: the rated one means the rated speed.
/// - With a fault, or without mains, it is not "healthy".
/// - 0x2101 sub-index 14 has one byte. "save" in 0x1010 sub-index 1 saves; refuse_with() Abort::timed_out
///   plays an inverter that leaves the bus for it.
/// - A dictionary may write any sub-index of 0x2001-08, 0x200A and 0x200B; until then each reads as two zero
///   bytes. 0x2002 sub-index 11 does no harm.
class M200Inverter : public Inverter {
 public:
  explicit M200Inverter(int id);

  void set_analog_input(int channel, std::int16_t value) override;
  [[nodiscard]] bool output(int channel) const override;
  [[nodiscard]] std::int16_t analog_output() const override;

  /// "V01.04.02.06 CAN" at first.
  void set_version(std::string_view text);
  /// In 0.01 Hz and 0.1 revolutions per minute: 5000 and 28150 at first. With a 0 among them the motor turns
  /// as with 5000 and 20000.
  void set_rating(std::int32_t frequency, std::int32_t speed);
  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }

 private:
  [[nodiscard]] double wanted_rpm(const Condition& condition) const override;
  void tell(const Condition& condition, double rpm) override;

  [[nodiscard]] double rpm_per_frequency() const;

  DictionaryName dictionary_name_;
};

}  // namespace sim
