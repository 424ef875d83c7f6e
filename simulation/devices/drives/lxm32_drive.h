#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "simulation/devices/drives/dictionary_name.h"
#include "simulation/devices/drives/drive.h"

namespace sim {

/// A Lexium 32 servo drive; Drive tells how it moves and how it is made to fail. Speeds are in revolutions
/// per minute, ramps in the same per second, positions in the units of 0x3006 (sub-index 7 by 8; 131072 a
/// revolution at first). Any thread may call.
///
/// - While its master wants no power it shows "ready to switch on".
/// - Its position runs over after 32,768 revolutions, from the middle of which it counts.
/// - At a limit switch it stops quickly and waits for a reset, with its power on.
/// - Its own error codes: 0xA302 and 0xA303 at the limit switches, 0xA324 for a homing that finds no switch,
///   0x1300 for cut_torque() and 0x3202 for cut_supply(). These two also show as warnings, 0x400 and 0x2000.
/// - 0x3007 sub-index 1 to 4 say which of the way's switches turn a digital input on, beside set_input(): 21
///   home, 22 positive, 23 negative limit. At first input 1 is the negative limit, 2 the positive, 3 home.
///   A limit switch is normally closed: its input goes off at the limit.
/// - Position register 1 shows as passed from its value upwards, 2 from its value downwards.
/// - A dictionary may write any sub-index of 0x3005-8, 0x300B, 0x3011-13, 0x301B, 0x301E, 0x3022-23, 0x3028,
///   0x302E, 0x303B, 0x605D, 0x6065, 0x6067-68, 0x606D-6E, 0x607D and 0x607F, and in the model M also of
///   0x304F-50 and the motor's 0x305B-60. 0x3012 sub-index 1 does no harm.
/// - The orders of 0x3004 (sub-index 1 saves, 15 and 16 frame a motor dictionary) read as 0 after 150 ms.
/// - 0xA55A in 0x3001 sub-index 29 is a warm start, which does what power_cycle() does.
class Lxm32Drive : public Drive {
 public:
  enum class Model { i, a, m };  ///< only the M has the I/O module
  explicit Lxm32Drive(int id, Model model = Model::i);

  // The wires. Digital channels are 1 to 9, on the I/O module 10 to 13 (inputs) and 10 and 11 (outputs); its
  // analog channels are 11 and 12.
  [[nodiscard]] bool output(int channel) const;
  void set_analog_input(int channel, std::int16_t value);
  [[nodiscard]] std::int16_t analog_output(int channel) const;

  using Drive::set_load_rpm;
  using Drive::torque;

  /// 91200, 124 and 1 at first, which read as "PR912.00 V01.24.01".
  void set_version(std::uint32_t program, std::uint16_t version, std::uint16_t revision);
  /// 15732101 at first, a BMI1002P16A. Its highest current is 1000.
  void set_motor_type(std::uint32_t number);
  /// The bits of 0x301C sub-index 12. While there is one, the status shows a warning.
  void set_warnings(std::uint32_t bits);

  [[nodiscard]] DictionaryName& dictionary_name() { return dictionary_name_; }
  /// The four letters that 0x3001 sub-index 11 wants, the first in the first byte on the bus: "SIMU" at
  /// first. Others are refused, and until it has them since its last start the drive refuses the orders 15
  /// and 16 and a warm start. With an empty code it asks for none.
  void set_access_code(std::string_view letters);
  /// From each save until the next start, 0x301C sub-index 9 reads 0x110E. Off at first.
  void ask_for_restart(bool asks);
  /// The order with this sub-index of 0x3004 never reads as done; 0 for none.
  void hang_in_order(std::uint8_t sub_index);

 private:
  [[nodiscard]] Scale scale() const override;
  [[nodiscard]] std::int32_t home_position() const override;
  [[nodiscard]] std::uint16_t tell_own(const Report& report) override;
  void forget() override;

  void define_parameters();
  void define_process_data();
  void define_orders();
  [[nodiscard]] Abort take_order(std::uint8_t sub_index);
  [[nodiscard]] bool is_open() const;

  const bool has_module_;
  DictionaryName dictionary_name_;
  std::atomic<std::uint32_t> warnings_ = 0;
  std::atomic<std::uint32_t> access_code_ = 0;
  std::atomic<bool> got_access_code_ = false;
  std::atomic<bool> asks_for_restart_ = false;
  std::atomic<std::uint8_t> hanging_order_ = 0;
  std::atomic<std::int64_t> order_done_at_ms_ = 0;
};

}  // namespace sim
