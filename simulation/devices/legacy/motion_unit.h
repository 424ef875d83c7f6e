#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "simulation/devices/legacy/legacy_axis.h"
#include "simulation/devices/legacy/legacy_unit.h"

namespace sim {

/// The simulated motion unit of the legacy machines, with its four axes and the wiper. X is the carriage, Y
/// the belt, Z the height of the heads and S the moving roll, which is also called the pressure roll. The
/// base LegacyUnit has the functions that set the unit's version and make it fail. Of the capping, the
/// washer, the lamps and the lowering of the pressure roll, only the inputs and outputs are simulated here.
/// Any thread may call.
///
/// - A motion begins when its command bit is switched on, and shows as running for at least 100 ms. No motion
///   begins while the status bit "Error flag" is on without "Warning flag".
/// - X and Y take their speeds from parameter block 1, in levels of 500 counts per second. If a level for the
///   homing is 0, the homing runs at level 20.
/// - Z runs at 400 counts per second, and S at 20,000. S runs while the command bit "P.Roll move" is on, but
///   not beyond the ends of its way. S swings between them while "P.Roll fwd-rev" is on, and otherwise
///   returns to the lower end.
/// - Parameter block 1 has an anticipation for X and one for Y. A move of these axes already shows as over
///   when the axis is only so far away from its target, so that the master can go on earlier.
/// - A jog of a referenced X ends at the software limits of parameter block 1.
/// - The command bits "Y Jog Speed +" and "Y Jog Speed -" change the speed of a running jog of Y by 20 levels
///   a second.
/// - The unit's object "status" tells the highest speed of the last motion of X, in counts per second.
///
/// The unit stops with an error of its own in these cases, which begin with the error's code:
/// - 3 and 22: a move of X (3) or Z (22) is ordered before the axis has been homed.
/// - 30: "Emergency" comes on, or is on while X, Y, Z or the wiper moves.
/// - 38: the fold sensor "abort" sees a fold while X moves.
/// - 39 and 90: the front cover is open while X (39) or Z (90) moves.
/// - 32: the rear cover is open while Y moves.
/// - 101 and 102, 201 and 202, 301 and 302: X, Y or Z reaches its lower or its upper limit switch.
/// - 107, 207 and 307: a motion of X, Y or Z is ordered before parameter block 1 has come.
/// - 108 and 208: a move of X or Y is ordered with speed 0.
class MotionUnit : public LegacyUnit {
 public:
  explicit MotionUnit(int id);

  // The axes. Places are in encoder counts. At first each axis is at 1000 on a way without ends, has no
  // reference, and its encoder reads 0.

  enum class Axis { x, y, z, s };
  using Way = LegacyAxis::Way;
  void set_way(Axis axis, const Way& way);
  /// Puts the axis at this place of its way. As after the power is switched on, the axis has no reference,
  /// and its encoder reads 0.
  void put_at(Axis axis, double counts);
  /// Returns the place of the axis on its way. Place 0 is the edge of the home switch, where the encoder of a
  /// homed axis reads 0.
  [[nodiscard]] double position(Axis axis) const;
  /// Returns the speed in counts per second.
  [[nodiscard]] double speed(Axis axis) const;
  [[nodiscard]] bool is_homing(Axis axis) const;

  // The wiper of the heads. At first it is down. A stroke to one of its places takes 500 ms. A whole cycle
  // takes 2 s and ends down.

  /// Where the wiper is: down, at its home place, at the far end of its way, or moving between these places.
  /// A wiper that was stopped on its way also counts as `moving`.
  enum class Wiper { down, home, end, moving };
  [[nodiscard]] Wiper wiper() const;
  /// Sets what a stroke to the far end does. With `true`, as at first and on most models, the wiper goes on
  /// from the far end until it is down. With `false` the wiper stays at the far end.
  void let_wiper_end_down(bool ends_down);

  // The inputs and outputs, with the numbers of their bits.

  /// The status bits that the plant and the tests set. All are 0 at first, unless their comment says
  /// otherwise.
  enum class Input {
    drives_fault = 2,  ///< the command "Reset drivers" sets it back to 0
    /// A unit outside the machine runs. The master can be set to pause its job while the unit stands.
    external_unit_runs = 3,
    safety_devices_off = 4,
    fabric_present = 5,  ///< 1 at first
    fold_detected = 6,   ///< a fold is seen, so the master pauses the job
    rear_door_open = 7,
    /// The master's monitors name this bit "Front door open", but it is 1 while the door is closed. 1 at
    /// first.
    front_door_closed = 10,
    rear_pause = 11,          ///< the button "pause" at the machine's rear
    pressure_roll_down = 12,  ///< "P.Roll status" on the master's monitors
    emergency = 13,
    belt_reverse_button = 15,
    belt_forward_button = 16,
    pressure_roll_button = 17,
    capping_down = 21,  ///< 1 at first
    capping_up = 22,
    capping_up_sensor = 39,  ///< the master's monitors call this bit "Capping up", like `capping_up`
    speed_minus_button = 44,
    unwinder_sensor = 45,
    speed_plus_button = 46,
    pressure_roll_up = 47,
    extraction_sensor = 50,
    thermal_switch = 51,
    extraction_stop = 52,
    fold_abort = 53,  ///< the fold sensor "abort" sees a fold, at which the unit stops a moving X
    fold_pause = 54,  ///< the fold sensor "pause" sees a fold, which has no effect in the unit
  };
  void set_input(Input input, bool on);
  /// Sets the raw values of the two fold sensors. The bits `fold_abort` and `fold_pause` don't follow them.
  void set_fold_sensors(std::uint16_t abort, std::uint16_t pause);

  /// The command bits that tests and plant can read by name. command_bit() reads all others, such as those
  /// that begin a motion of X. The comments tell what a bit does on a real machine. Most of these bits have
  /// no effect in the simulated unit.
  enum class Output {
    z_enable = 3,
    capping_enable = 4,
    capping_open = 5,  ///< "Capping Pos" on the master's monitors
    widener = 7,       ///< spreads the media
    dryer = 9,
    belt_heater = 10,
    extraction = 11,  ///< switches the extraction roll on, a roll that the unit drives
    washer = 12,
    pressure_roll = 13,  ///< lowers the pressure roll onto the media
    reset_error = 16,
    y_keep_position = 19,  ///< makes the belt hold its position
    y_enable = 20,
    x_enable = 21,
    wiper_jog = 22,
    pressure_roll_heater = 32,
    wiper_water = 36,
    pressure_roll_pendulum = 43,  ///< "P.Roll fwd-rev" on the monitors: the moving roll swings to and fro
    washer_water_1 = 44,
    reset_drivers = 47,
    stop_brush = 48,  ///< stops the washer's brush
    printing = 49,
    stop_fold_sensors = 50,  ///< "Stop fold sens." on the master's monitors. The master never sets it
    heads_power = 51,
    paper_vacuum = 52,  ///< switches the vacuum on that holds the media
    pressure_roll_move = 54,
    beeper = 55,
    red_lamp = 56,
    yellow_lamp = 57,
    washer_water_2 = 58,
    antifoam = 59,  ///< runs the washer's anti-foam pump
    capping_unlock = 60,
    exhauster = 151,
    discharge_bars = 152,   ///< switches the discharge bar on, an optional part of the electrostatic bars
    keep_x_position = 153,  ///< makes the carriage hold its position
    x_fault_check = 154,    ///< forbids the carriage to begin a move while a drive has a fault
    static_bars = 155,      ///< switches the electrostatic bars on
  };
  [[nodiscard]] bool output(Output output) const;

  /// Returns the number that `size` bytes of parameter block 1 or 2 hold, from byte `offset` on. Returns
  /// nothing as long as the master has not written this block.
  [[nodiscard]] std::optional<std::int32_t> parameter(int block, std::size_t offset, std::size_t size) const;

  // These functions make the unit fail, or behave in other ways that a master has to cope with.

  /// Sets "Error flag" with this code, together with "Warning flag". So the motions go on.
  void warn(std::uint16_t error_code);
  /// Blocks the axis, or frees it again. The motion of a blocked axis goes on showing as running.
  void jam(Axis axis, bool jammed);
  void jam_wiper(bool jammed);
  /// Makes the unit read its encoders only when the master switches the command bit "Encoder req." on. Until
  /// this is called, the unit always shows their present values.
  void latch_encoders();

  /// What a master can demand of the unit. Each comment says what happens when the unit ignores the demand.
  /// The master asks for the encoders by the command bit "Encoder req.", and the unit answers with the status
  /// bit "Enc.fetch ready". This answer goes off when the master takes its request back.
  enum class Demand {
    start,            ///< no motion of an axis or the wiper begins
    jog_release,      ///< a jog goes on when its command bit is switched off
    encoder_request,  ///< "Enc.fetch ready" stays off
    encoder_release,  ///< "Enc.fetch ready" is always on
  };
  /// Makes the unit ignore this demand of its master, or obey it again.
  void ignore(Demand demand, bool ignored = true);

 private:
  /// Moves the axes and the wiper for `steps` milliseconds, and then carries out what the master has ordered.
  /// `risen` has the command bits that the master has switched on since the last call. Returns the process
  /// data that the unit sends now.
  [[nodiscard]] Image live(int steps, std::uint64_t risen) override;
  void take_block(const Block& block) override;
  void stop() override;

  // These functions may only be called with state_mutex_ held.
  [[nodiscard]] bool ignores(Demand demand) const;
  [[nodiscard]] bool is_on(Input input) const;
  /// Returns false while an error keeps motions from beginning, or while a test makes the unit ignore
  /// Demand::start.
  [[nodiscard]] bool may_start() const;
  /// Stops everything, and shows an error with this code.
  void stop_with(int error_code);
  /// Returns the speed at this place of parameter block 1, in counts per second. This block must have come.
  [[nodiscard]] double speed_at(std::size_t offset) const;
  /// Begins the homing, move or jog that the master has ordered for X, Y or Z. `risen` has the command bits
  /// that the master has switched on since the last call. Also ends a jog of this axis when the master has
  /// switched its command bit off.
  void obey(Axis axis, std::uint64_t risen);
  /// Begins a homing of X or Z. Called by obey() only when parameter block 1 has come.
  void start_homing(Axis axis);
  /// Begins a move of X, Y or Z to the target that the master has sent. Stops the unit with an error instead
  /// when X or Z has not been homed, or when the master has given X or Y the speed 0. Called by obey() only
  /// when parameter block 1 has come.
  void start_move(Axis axis, bool relative);
  /// Begins a jog of X, Y or Z. Called by obey() only when parameter block 1 has come.
  void start_jog(Axis axis, bool forward);
  /// Homes, runs or stops the moving roll S, as the command bits demand. `risen` has those that the master
  /// has switched on since the last call.
  void obey_roll(std::uint64_t risen);
  /// Begins a cycle of the wiper, or a stroke to one of its places, when the master has ordered one. `risen`
  /// has the command bits that the master has switched on since the last call.
  void obey_wiper(std::uint64_t risen);
  /// Moves the axes and the wiper on by one millisecond. An emergency, and whatever watch() finds, stops the
  /// unit with an error.
  void step();
  /// Stops the unit with an error if this axis moves in an emergency, with its cover open, over a fold or,
  /// outside a homing, onto a limit switch.
  void watch(Axis axis);
  /// Takes the present positions of the axes as the encoder values that the unit shows.
  void read_encoders();
  /// Returns the process data that the unit sends now: the status bits, the encoder values, and the last
  /// error with the two fold sensors.
  [[nodiscard]] Image image() const;
  [[nodiscard]] LegacyAxis& at(Axis axis) { return axes_[static_cast<std::size_t>(axis)]; }
  [[nodiscard]] const LegacyAxis& at(Axis axis) const { return axes_[static_cast<std::size_t>(axis)]; }

  std::array<LegacyAxis, 4> axes_;
  bool swings_forward_ = true;  ///< the direction of the moving roll S while it swings, at first forward
  bool latches_encoders_ = false;
  std::array<std::int32_t, 4> encoders_{};      ///< the values that the unit shows
  std::array<std::optional<Block>, 2> blocks_;  ///< the parameter blocks 1 and 2, once they have come
  std::uint64_t inputs_ = 0;                    ///< the status bit of each Input that is on
  // The raw values of the two fold sensors.
  std::uint16_t fold_abort_ = 0;
  std::uint16_t fold_pause_ = 0;
  bool only_warns_ = false;   ///< "Warning flag": the present error lets the motions go on
  std::uint8_t ignored_ = 0;  ///< a bit for each Demand, which is set while the unit ignores the demand

  Wiper wiper_ = Wiper::down;
  Wiper wiper_goal_ = Wiper::down;  ///< where the present stroke ends
  int wiper_steps_ = 0;             ///< the milliseconds that the present stroke or cycle still takes
  bool wiper_ends_down_ = true;     ///< a stroke to the far end goes on until the wiper is down
  bool wiper_jammed_ = false;
};

}  // namespace sim
