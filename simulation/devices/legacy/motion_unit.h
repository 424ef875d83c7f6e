#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "simulation/devices/legacy/legacy_axis.h"
#include "simulation/devices/legacy/legacy_unit.h"

namespace sim {

/// The motion unit of the legacy machines, with its four axes and the wiper; LegacyUnit tells of its version
/// and how it is made to fail. Capping, washer, pressure roll and lamps are only wires here. Any thread may
/// call.
///
/// - A motion begins when its command bit rises, and shows as running for 100 ms at least. None begins while
///   "Error flag" is set without "Warning flag".
/// - X and Y take their speeds from parameter block 1, at 500 counts per second for a level; a homing with
///   level 0 runs at 20. Z runs at 400 counts per second; S at 20,000, while "P.Roll move" is on and until
///   its way ends. All ramps are fixed.
/// - A move shows as over at its anticipation distance from the target. A jog of a referenced X ends at the
///   software limits. "Y Jog Speed +" and "-" change a running jog by 20 levels a second.
/// - The status has the highest speed of the last X motion, in counts per second.
/// - Its own errors: 3 and 22 for a move of X or Z before its homing; 30 for "Emergency"; 38 for a fold while
///   X runs; 39 and 90 when the front cover is open while X or Z runs, 32 for the rear one and Y; and, with
///   100 for X, 200 for Y and 300 for Z added, 1 and 2 at the lower and upper limit switch, 7 before the
///   first parameter block, 8 for a move at speed 0.
class MotionUnit : public LegacyUnit {
 public:
  explicit MotionUnit(int id);

  // The axes, in encoder counts. Each begins at 1000 on an endless way, unreferenced, with its encoder at 0.

  enum class Axis { x, y, z, s };
  using Way = LegacyAxis::Way;
  void set_way(Axis axis, const Way& way);
  /// As at power-on there: unreferenced, with its encoder at 0.
  void put_at(Axis axis, double counts);
  /// On its way: 0 is the edge of the home switch, and what the encoder reads once it is homed.
  [[nodiscard]] double position(Axis axis) const;
  /// Counts per second.
  [[nodiscard]] double speed(Axis axis) const;
  [[nodiscard]] bool is_homing(Axis axis) const;

  // The wiper. It begins down; a stroke takes 500 ms, and a whole cycle, which ends down, 2 s.

  enum class Wiper { down, home, end, moving };
  [[nodiscard]] Wiper wiper() const;
  /// Whether the stroke to the end finishes down, as it does at first.
  void let_wiper_end_down(bool ends_down);

  // The wires, with their bit numbers.

  /// They rest at 0, but for the three that say otherwise.
  enum class Input {
    drives_fault = 2,  ///< "Reset drivers" clears it
    external_stop = 3,
    safety_devices_off = 4,
    fabric_present = 5,  ///< 1 at first
    fold_detected = 6,
    rear_door_open = 7,
    front_door_closed = 10,  ///< "Front door open", which is inverted; 1 at first
    rear_pause = 11,
    pressure_roll_down = 12,  ///< "P.Roll status"
    emergency = 13,
    belt_reverse_button = 15,
    belt_forward_button = 16,
    pressure_roll_button = 17,
    capping_down = 21,  ///< 1 at first
    capping_up = 22,
    capping_up_sensor = 39,
    speed_minus_button = 44,
    unwinder_sensor = 45,
    speed_plus_button = 46,
    pressure_roll_up = 47,
    extraction_sensor = 50,
    thermal_switch = 51,
    extraction_stop = 52,
    fold_abort = 53,
    fold_pause = 54,
  };
  void set_input(Input input, bool on);
  void set_fold_sensors(std::uint16_t abort, std::uint16_t pause);

  /// The bits of the handshakes are read with command_bit().
  enum class Output {
    z_enable = 3,
    capping_enable = 4,
    capping_open = 5,  ///< "Capping Pos"
    widener = 7,
    dryer = 9,
    belt_heater = 10,
    extraction = 11,
    washer = 12,
    pressure_roll = 13,
    reset_error = 16,
    y_keep_position = 19,
    y_enable = 20,
    x_enable = 21,
    wiper_jog = 22,
    pressure_roll_heater = 32,
    wiper_water = 36,
    pressure_roll_forward = 43,
    washer_water_1 = 44,
    reset_drivers = 47,
    stop_brush = 48,
    printing = 49,
    stop_fold_sensors = 50,
    heads_power = 51,
    paper_vacuum = 52,
    pressure_roll_move = 54,
    beeper = 55,
    red_lamp = 56,
    yellow_lamp = 57,
    washer_water_2 = 58,
    antifoam = 59,
    capping_unlock = 60,
    exhauster = 151,
    discharge_bars = 152,
    keep_x_position = 153,
    x_fault_check = 154,
    static_bars = 155,
  };
  [[nodiscard]] bool output(Output output) const;

  /// A field of the last parameter block 1 or 2; none before it has come.
  [[nodiscard]] std::optional<std::int32_t> parameter(int block, std::size_t offset, std::size_t size) const;

  // What goes wrong.

  /// Sets "Error flag" with this code together with "Warning flag": motions go on.
  void warn(std::uint16_t error_code);
  /// It cannot move; its motion goes on showing as running.
  void jam(Axis axis, bool jammed);
  void jam_wiper(bool jammed);
  /// From now on it shows the encoders only as they are at each "Encoder req.".
  void latch_encoders();

  enum class Demand {
    start,            ///< no motion of an axis or the wiper begins
    jog_release,      ///< a jog goes on
    encoder_request,  ///< "Enc.fetch ready" stays off
    encoder_release,  ///< it is always on
  };
  /// The unit does not answer this demand of its master.
  void ignore(Demand demand, bool ignored = true);

 private:
  [[nodiscard]] Image live(int steps, std::uint64_t risen) override;
  void take_block(const Block& block) override;
  void stop() override;

  // These want state_mutex_ held.
  [[nodiscard]] bool ignores(Demand demand) const;
  [[nodiscard]] bool is_on(Input input) const;
  [[nodiscard]] bool may_start() const;
  void stop_with(int error_code);
  [[nodiscard]] double speed_at(std::size_t offset) const;
  void obey(Axis axis, std::uint64_t risen);
  void start_homing(Axis axis);
  void start_move(Axis axis, bool relative);
  void start_jog(Axis axis, bool forward);
  void obey_roll(std::uint64_t risen);
  void obey_wiper(std::uint64_t risen);
  void step();
  void watch(Axis axis);
  void read_encoders();
  [[nodiscard]] Image image() const;
  [[nodiscard]] LegacyAxis& at(Axis axis) { return axes_[static_cast<std::size_t>(axis)]; }
  [[nodiscard]] const LegacyAxis& at(Axis axis) const { return axes_[static_cast<std::size_t>(axis)]; }

  std::array<LegacyAxis, 4> axes_;
  bool latches_encoders_ = false;
  std::array<std::int32_t, 4> encoders_{};  ///< as shown
  std::array<std::optional<Block>, 2> blocks_;
  std::uint64_t inputs_ = 0;
  std::uint16_t fold_abort_ = 0;
  std::uint16_t fold_pause_ = 0;
  bool only_warns_ = false;
  std::uint8_t ignored_ = 0;  ///< a bit for each Demand

  Wiper wiper_ = Wiper::down;
  Wiper wiper_goal_ = Wiper::down;
  int wiper_steps_ = 0;  ///< that its stroke still takes
  bool wiper_ends_down_ = true;
  bool wiper_jammed_ = false;
};

}  // namespace sim
