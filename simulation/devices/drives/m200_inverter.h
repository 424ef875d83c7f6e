#pragma once

#include <cstdint>
#include <string_view>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/inverter.h"

namespace sim {

/// A simulated Unidrive M200 inverter. The base Inverter tells how its motor turns and how tests make it
/// fail. This brand has the digital inputs 1 to 4, one digital output, two analog inputs and one analog
/// output. Its process data 1 and 3 carry nothing until a master maps objects into them. Any thread may call.
///
/// - The motor turns while the control word has the bits "enable", "auto/manual" and "run". With the bit
///   "fwd/rev" it turns in reverse.
/// - The master gives and gets speeds as frequencies, in 0.01 Hz. At the rated frequency the motor has its
///   rated speed.
/// - With a fault or without mains the inverter does not show the bit "healthy".
/// - The master orders the inverter to save its parameters by writing "save" into 0x1010 sub-index 1. The
///   simulated inverter only checks this text. To play an inverter that leaves the bus while it saves, a test
///   calls refuse_with() with this object and Abort::timed_out.
/// - A dictionary may write any sub-index of the objects 0x2001-08, 0x200A and 0x200B, except those that show
///   inputs or states. Objects in these ranges that the inverter does not use read as two zero bytes until
///   they are written. A test that needs a dictionary without any effect can let it write 0x2002
///   sub-index 11.
/// - The object 0x2101 sub-index 14 is one byte long. The program reads the object before it writes it, to
///   find out this length.
class M200Inverter : public Inverter {
 public:
  explicit M200Inverter(int id);

  void set_analog_input(int channel, std::int16_t value) override;
  [[nodiscard]] bool output(int channel) const override;
  [[nodiscard]] std::int16_t analog_output() const override;

  /// Sets the text of the firmware's version. At first it is "V01.04.02.06 CAN".
  void set_version(std::string_view text);
  /// Sets the rated frequency of the motor, in 0.01 Hz, and its rated speed, in 0.1 revolutions per minute.
  /// At first they are 5000 and 28150. If one of them is 0, the motor turns as with 5000 and 20000, which the
  /// program assumes until it has read other values.
  void set_rating(std::int32_t frequency, std::int32_t speed);
  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }

 private:
  [[nodiscard]] double wanted_rpm(const Condition& condition) const override;
  void tell(const Condition& condition, double rpm) override;

  /// Returns the motor's revolutions per minute for a frequency of 0.01 Hz.
  [[nodiscard]] double rpm_per_frequency() const;

  DictionaryName dictionary_name_;
};

}  // namespace sim
