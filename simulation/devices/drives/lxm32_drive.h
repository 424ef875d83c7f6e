#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/drive.h"

namespace sim {

/// A simulated Lexium 32 servo drive. The base Drive tells how it moves and how tests make it fail. Speeds
/// are in revolutions per minute, ramps in revolutions per minute and second. The object 0x3006 defines the
/// unit of positions: its sub-index 7 says how many units make up the revolutions in sub-index 8. At first
/// 131072 units are one revolution. Any thread may call.
///
/// - While its master wants no power, the drive shows "ready to switch on".
/// - The position counter covers 32,768 revolutions, half of them below 0. After its highest value comes its
///   lowest one.
/// - At a limit switch the drive stops the motor quickly, keeps the power on and waits for a reset.
/// - The drive has its own error codes: 0xA302 and 0xA303 at the positive and the negative limit switch,
///   0xA324 for a homing that finds no switch, 0xA320 for a blocked motor, 0x1300 for cut_torque() and 0x3202
///   for cut_supply().
/// - The drive also shows a warning: 0x400 while the torque is cut, and 0x2000 while the supply is cut.
/// - The object 0x3007 says to which digital inputs the limit switches and the home switch are wired. Its
///   sub-indexes 1 to 4 stand for the inputs 1 to 4, and hold 21 for the home switch, 22 for the positive and
///   23 for the negative limit switch. At first input 1 has the negative limit switch, input 2 the positive
///   one and input 3 the home switch. Limit switches are normally closed: the input goes off at the limit.
/// - The drive compares its position with the values in two position registers. Register 1 shows as passed
///   while the position is at its value or above, and register 2 while the position is at its value or below.
/// - A dictionary may write any sub-index of the objects 0x3005-8, 0x300B, 0x3011-13, 0x301B, 0x301E,
///   0x3022-23, 0x3028, 0x302E, 0x303B, 0x605D, 0x6065, 0x6067-68, 0x606D-6E, 0x607D and 0x607F, except those
///   that show inputs or states. In the model M it may also write 0x304F-50 and the motor's 0x305B-60. A test
///   that needs a dictionary without any effect can let it write 0x3012 sub-index 1.
/// - The drive carries out an order when a number is written into the object 0x3004. Sub-index 1 saves the
///   parameters. By sub-index 16 the master begins and ends the download of a dictionary for the motor, and
///   by sub-index 15 it then commits this dictionary. After 150 ms an order reads as 0, which means that it
///   has been carried out.
/// - When the master writes 0xA55A into 0x3001 sub-index 29, the drive makes a warm start, which does the
///   same as power_cycle(). The drive refuses that as long as it wants an access code, see set_access_code().
class Lxm32Drive : public Drive {
 public:
  enum class Model { i, a, m };  ///< only the M has the I/O module
  explicit Lxm32Drive(int id, Model model = Model::i);

  // These functions read the drive's outputs and set its analog inputs. The digital channels 1 to 9 are the
  // drive's own. The I/O module has the digital inputs 10 to 13, the digital outputs 10 and 11, and the
  // analog channels 11 and 12 in both directions.
  [[nodiscard]] bool output(int channel) const;
  void set_analog_input(int channel, std::int16_t value);
  [[nodiscard]] std::int16_t analog_output(int channel) const;

  // These functions of the base are public here, because this brand has a torque mode.
  using Drive::set_load_rpm;
  using Drive::torque;

  /// Sets the numbers of the firmware. At first they are 91200, 124 and 1, which the program shows as
  /// "PR912.00 V01.24.01".
  void set_version(std::uint32_t program, std::uint16_t version, std::uint16_t revision);
  /// Sets the number of the motor's type. At first it is 15732101, which stands for a BMI1002P16A.
  void set_motor_type(std::uint32_t number);
  /// Sets the warnings in 0x301C sub-index 12, a bit for each. While there is a warning, bit 7 of the
  /// status is on.
  void set_warnings(std::uint32_t bits);

  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }
  /// Sets the four letters that the drive wants in 0x3001 sub-index 11. The first letter goes first on the
  /// bus. At first they are "SIMU". The drive refuses other letters. Until it has got the right ones since
  /// its last start, it also refuses a warm start, and the orders 15 and 16 in 0x3004, which belong to the
  /// download of a dictionary for the motor. With an empty code it wants no letters.
  void set_access_code(std::string_view letters);
  /// Decides whether the drive asks for a restart after each save. It does so by the warning 0x110E, which
  /// 0x301C sub-index 9 shows until the next start. Off at first.
  void ask_for_restart(bool asks);
  /// Makes the order with this sub-index of 0x3004 never read as carried out. 0 stands for no order.
  void hang_in_order(std::uint8_t sub_index);

 private:
  [[nodiscard]] Scale scale() const override;
  [[nodiscard]] std::int32_t home_position() const override;
  [[nodiscard]] std::uint16_t tell_own(const Report& report) override;
  void forget() override;

  /// Defines the parameters that a master can set, and the objects that show inputs, warnings and other
  /// states.
  void define_parameters();
  /// Defines which objects the process data carry until a master maps others.
  void define_process_data();
  /// Defines the objects by which a master has the drive do something: the orders in 0x3004, the access code
  /// and the warm start.
  void define_orders();
  /// Takes the order with this sub-index of 0x3004. While the drive still wants its access code, refuses the
  /// orders 15 and 16, which belong to the download of a dictionary for the motor. Only the order to save has
  /// an effect in the simulation.
  [[nodiscard]] Abort take_order(std::uint8_t sub_index);
  /// Returns true when the drive wants no access code, or has got it since its last start.
  [[nodiscard]] bool is_open() const;

  const bool has_module_;
  DictionaryName dictionary_name_;
  std::atomic<std::uint32_t> warnings_ = 0;
  std::atomic<std::uint32_t> access_code_ = 0;
  std::atomic<bool> got_access_code_ = false;
  std::atomic<bool> asks_for_restart_ = false;
  std::atomic<std::uint8_t> hanging_order_ = 0;
  std::atomic<std::int64_t> order_done_at_ms_ = 0;  ///< when the last order reads as carried out
};

}  // namespace sim
