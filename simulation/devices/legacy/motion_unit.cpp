#include "simulation/devices/legacy/motion_unit.h"

#include <algorithm>
#include <cmath>

#include "simulation/devices/bits.h"

namespace sim {

namespace {

using Axis = MotionUnit::Axis;
using Motion = LegacyAxis::Motion;

constexpr int none = -1;  ///< stands for a bit or an error that an axis does not have

/// The bits by which the master commands an axis and the unit answers, and the errors of this axis.
struct Handshake {
  /// Command bits: a homing, an absolute and a relative move, and a jog in both directions.
  int home, absolute, relative, forward, reverse;
  /// Status bits.
  int homing, moving, jogging, referenced, home_switch, min_switch, max_switch;
  /// Error codes. `not_homed` and `cover_open` are whole codes. To `first_error` the unit adds the
  /// number of an error that several axes have, such as `at_min_switch`.
  int first_error, not_homed, cover_open;
};
// clang-format off
constexpr Handshake handshakes[] = {
    // X
    {.home = 29, .absolute = 27, .relative = 26, .forward = 15, .reverse = 14,
     .homing = 27, .moving = 29, .jogging = 24, .referenced = 9,
     .home_switch = 40, .min_switch = 48, .max_switch = 49,
     .first_error = 100, .not_homed = 3, .cover_open = 39},
    // Y
    {.home = none, .absolute = 25, .relative = 24, .forward = 31, .reverse = 30,
     .homing = none, .moving = 28, .jogging = 23, .referenced = none,
     .home_switch = none, .min_switch = none, .max_switch = none,
     .first_error = 200, .not_homed = none, .cover_open = 32},
    // Z
    {.home = 0, .absolute = 63, .relative = none, .forward = 2, .reverse = 1,
     .homing = 18, .moving = 20, .jogging = 19, .referenced = 8,
     .home_switch = 41, .min_switch = 42, .max_switch = 43,
     .first_error = 300, .not_homed = 22, .cover_open = 90},
};
// clang-format on
/// The axes with a handshake. The moving roll, S, has commands of its own.
constexpr Axis commanded_axes[] = {Axis::x, Axis::y, Axis::z};

[[nodiscard]] const Handshake& handshake_of(Axis axis) {
  return handshakes[static_cast<std::size_t>(axis)];
}

/// Command bits that belong to no Handshake and are no Output.
enum CommandBit {
  x_backwards = 6,  ///< a move of X takes `x_backward_speed`
  y_jog_slower = 17,
  y_jog_faster = 18,
  encoder_request = 23,  ///< makes the unit read its encoders
  wiper_to_down = 37,
  wiper_to_end = 38,
  wiper_to_home = 39,
  s_home = 45,  ///< homes the moving roll
  wiper_cycle = 61,
};
/// Status bits that belong to no Handshake and are no Input.
enum StatusBit {
  encoders_ready = 14,  ///< the answer to `encoder_request`
  no_parameters = 25,   ///< parameter block 1 has not come yet
  executing = 27,       ///< the wiper moves. X shows its homing in the same bit
  wiper_at_end = 55,
  wiper_at_home = 56,
  warning_flag = 57,
  wiper_is_down = 59,
  s_jogging = 63,
};

/// The bytes at which these values begin in parameter block 1. Places and distances have 4 bytes, and speeds
/// have 2.
enum Field : std::size_t {
  z_target = 16,
  y_anticipation = 20,
  x_anticipation = 24,
  x_max = 28,
  x_min = 32,
  x_forward_speed = 48,
  y_speed = 50,
  x_jog_speed = 56,
  y_jog_speed = 58,
  x_search_speed = 64,
  x_leave_speed = 66,
  x_backward_speed = 68,
};
// The bytes at which these values begin in the unit's object "status".
constexpr std::size_t x_speed_offset = 4;
constexpr std::size_t version_offset = 18;

// Error codes.
constexpr int emergency_pressed = 30;
constexpr int fold_under_carriage = 38;
// The errors that several axes have. The `first_error` of the axis is added to them.
constexpr int at_min_switch = 1;
constexpr int at_max_switch = 2;
constexpr int parameters_not_set = 7;
constexpr int invalid_parameter = 8;

// Speeds in counts per second.
constexpr double speed_level = 500;
constexpr double usual_homing_speed = 20 * speed_level;
constexpr double z_speed = 400;
constexpr double s_speed = 20'000;
/// By how much "Y Jog Speed +" and "-" change the speed in each millisecond.
constexpr double jog_change_per_step = 20 * speed_level * Steps::seconds;

// The wiper's times in ms.
constexpr int wiper_stroke_steps = 500;
constexpr int wiper_cycle_steps = 2000;

/// Returns true when `word` has this bit. No word has the bit `none`.
[[nodiscard]] bool has(std::uint64_t word, int bit) {
  return bit != none && has_bit(word, bit);
}

/// Returns a word with only this bit when `on`. The bit `none` is left out.
[[nodiscard]] std::uint64_t shown(int bit, bool on) {
  return bit == none ? 0 : bit_if(bit, on);
}

/// Returns two numbers as one process data object, with the first number in the lower half.
[[nodiscard]] std::uint64_t pair_of(std::int32_t first, std::int32_t second) {
  return static_cast<std::uint32_t>(first) | std::uint64_t{static_cast<std::uint32_t>(second)} << 32;
}

}  // namespace

MotionUnit::MotionUnit(int id) : LegacyUnit(id, version_offset) {
  for (LegacyAxis& axis : axes_) axis.put_at(1000);
  for (const Input input : {Input::fabric_present, Input::front_door_closed, Input::capping_down})
    set_input(input, true);
}

// These functions are for the plant and the tests.

void MotionUnit::set_way(Axis axis, const Way& way) {
  const std::scoped_lock lock(state_mutex_);
  at(axis).way = way;
}

void MotionUnit::put_at(Axis axis, double counts) {
  const std::scoped_lock lock(state_mutex_);
  at(axis).put_at(counts);
}

double MotionUnit::position(Axis axis) const {
  const std::scoped_lock lock(state_mutex_);
  return at(axis).motor.position;
}

double MotionUnit::speed(Axis axis) const {
  const std::scoped_lock lock(state_mutex_);
  return at(axis).motor.speed;
}

bool MotionUnit::is_homing(Axis axis) const {
  const std::scoped_lock lock(state_mutex_);
  return at(axis).motion() == Motion::homing;
}

MotionUnit::Wiper MotionUnit::wiper() const {
  const std::scoped_lock lock(state_mutex_);
  return wiper_;
}

void MotionUnit::let_wiper_end_down(bool ends_down) {
  const std::scoped_lock lock(state_mutex_);
  wiper_ends_down_ = ends_down;
}

void MotionUnit::set_input(Input input, bool on) {
  const std::scoped_lock lock(state_mutex_);
  // The beginning of an emergency stops the unit with an error at once, even if nothing moves.
  if (input == Input::emergency && on && !is_on(input)) stop_with(emergency_pressed);
  set_bit(inputs_, static_cast<int>(input), on);
}

void MotionUnit::set_fold_sensors(std::uint16_t abort, std::uint16_t pause) {
  const std::scoped_lock lock(state_mutex_);
  fold_abort_ = abort;
  fold_pause_ = pause;
}

bool MotionUnit::output(Output output) const {
  return command_bit(static_cast<int>(output));
}

std::optional<std::int32_t> MotionUnit::parameter(int block, std::size_t offset, std::size_t size) const {
  const std::scoped_lock lock(state_mutex_);
  const std::optional<Block>& taken = blocks_.at(static_cast<std::size_t>(block - 1));
  return taken ? std::optional(field(*taken, offset, size)) : std::nullopt;
}

void MotionUnit::warn(std::uint16_t error_code) {
  const std::scoped_lock lock(state_mutex_);
  flag_error(error_code);
  only_warns_ = true;
}

void MotionUnit::jam(Axis axis, bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  at(axis).motor.jammed = jammed;
}

void MotionUnit::jam_wiper(bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  wiper_jammed_ = jammed;
}

void MotionUnit::latch_encoders() {
  const std::scoped_lock lock(state_mutex_);
  latches_encoders_ = true;
}

void MotionUnit::ignore(Demand demand, bool ignored) {
  const std::scoped_lock lock(state_mutex_);
  set_bit(ignored_, static_cast<int>(demand), ignored);
}

bool MotionUnit::ignores(Demand demand) const {
  return has_bit(ignored_, static_cast<int>(demand));
}

bool MotionUnit::is_on(Input input) const {
  return has_bit(inputs_, static_cast<int>(input));
}

// These functions carry out what the master has sent.

void MotionUnit::take_block(const Block& block) {
  // The last byte of a block tells which one it is: 0 stands for block 1.
  blocks_[block.back() == 0 ? 0 : 1] = block;
}

bool MotionUnit::may_start() const {
  return (!error_flag_ || only_warns_) && !ignores(Demand::start);
}

double MotionUnit::speed_at(std::size_t offset) const {
  return field(*blocks_[0], offset, 2) * speed_level;
}

void MotionUnit::obey(Axis axis, std::uint64_t risen) {
  const Handshake& bits = handshake_of(axis);
  const bool is_held = has(commands(1), bits.forward) || has(commands(1), bits.reverse);
  const bool homes = has(risen, bits.home);
  const bool moves = has(risen, bits.absolute) || has(risen, bits.relative);
  const bool jogs = has(risen, bits.forward) || has(risen, bits.reverse);

  if ((homes || moves || jogs) && may_start()) {
    // Without parameter block 1 the unit begins no motion of these axes.
    if (!blocks_[0]) return stop_with(bits.first_error + parameters_not_set);
    if (homes) start_homing(axis);
    if (moves) start_move(axis, has(risen, bits.relative));
    if (jogs) start_jog(axis, has(risen, bits.forward));
  }
  if (at(axis).motion() == Motion::jogging && !is_held && !ignores(Demand::jog_release)) at(axis).release();
}

void MotionUnit::start_homing(Axis axis) {
  // Only Z and X come here, because the belt, Y, has no homing.
  if (axis == Axis::z) return at(axis).home(z_speed, z_speed);
  // Where the master has given no speed, the usual speed holds.
  const auto speed_or_usual = [this](Field offset) {
    return speed_at(offset) == 0 ? usual_homing_speed : speed_at(offset);
  };
  at(axis).home(speed_or_usual(x_search_speed), speed_or_usual(x_leave_speed));
}

void MotionUnit::start_move(Axis axis, bool relative) {
  const Handshake& bits = handshake_of(axis);
  // X and Z have to be homed before a move. The belt, Y, has no homing, and so no error for that.
  if (bits.not_homed != none && !at(axis).is_referenced()) return stop_with(bits.not_homed);
  // The target of Z comes in parameter block 1, and not in the process data. The block has no anticipation
  // for Z, so a move of Z shows as over only when Z has arrived.
  if (axis == Axis::z) {
    return at(axis).move(field(*blocks_[0], z_target, 4), relative, z_speed, /*anticipation=*/0);
  }

  // X has a speed for each direction, and the command bit `x_backwards` tells which speed to take.
  const bool is_x = axis == Axis::x;
  const double speed =
      speed_at(is_x ? (is_commanded(x_backwards) ? x_backward_speed : x_forward_speed) : y_speed);
  if (speed == 0) return stop_with(bits.first_error + invalid_parameter);
  // Process data 2 have the target of X in the lower half, and that of Y in the upper half.
  const auto target = static_cast<std::int32_t>(commands(2) >> (is_x ? 0 : 32));
  // With an anticipation the move already shows as over shortly before the target, so the master can go on
  // earlier.
  at(axis).move(target, relative, speed, field(*blocks_[0], is_x ? x_anticipation : y_anticipation, 4));
}

void MotionUnit::start_jog(Axis axis, bool forward) {
  const double speed = axis == Axis::z ? z_speed : speed_at(axis == Axis::x ? x_jog_speed : y_jog_speed);
  const std::int32_t min = field(*blocks_[0], x_min, 4);
  const std::int32_t max = field(*blocks_[0], x_max, 4);
  // A jog of X ends at a software limit, if X is referenced and the limits are set. Limits that are not set
  // are equal.
  std::optional<std::int32_t> end;
  if (axis == Axis::x && at(axis).is_referenced() && min != max) end = forward ? max : min;
  at(axis).jog(forward ? speed : -speed, end);
}

void MotionUnit::obey_roll(std::uint64_t risen) {
  LegacyAxis& roll = at(Axis::s);
  if (has_bit(risen, s_home) && may_start()) roll.home(s_speed, s_speed);
  // A homing is not disturbed by the commands for moving the roll. An emergency that begins meanwhile ends
  // the homing at once, in set_input().
  if (roll.motion() == Motion::homing) return;

  const bool swings = is_commanded(static_cast<int>(Output::pressure_roll_pendulum));
  if (!swings) swings_forward_ = true;  // so that the roll begins to swing forward the next time
  // A roll that swings turns round at each end of its way. Without the command to swing, the roll only
  // returns to the lower end.
  if (swings && (swings_forward_ ? roll.is_at_max() : roll.is_at_min())) swings_forward_ = !swings_forward_;
  const bool forward = swings && swings_forward_;
  const bool is_at_end = forward ? roll.is_at_max() : roll.is_at_min();
  // An emergency keeps the roll from turning even when the master has already reset the emergency's error.
  const bool runs = is_commanded(static_cast<int>(Output::pressure_roll_move)) && may_start() &&
                    !is_on(Input::emergency) && !is_at_end;
  if (runs) {
    // The jog is ordered anew in each call, so the roll also follows a change of the direction. The new
    // order does not interrupt a roll that already turns.
    roll.jog(forward ? s_speed : -s_speed, std::nullopt);
  } else {
    // This ends the roll's jog, and changes nothing for a roll that already stands.
    roll.release();
  }
}

void MotionUnit::obey_wiper(std::uint64_t risen) {
  const bool cycles = has_bit(risen, wiper_cycle);
  const bool strokes =
      has_bit(risen, wiper_to_down) || has_bit(risen, wiper_to_home) || has_bit(risen, wiper_to_end);
  if (!(cycles || strokes) || !may_start()) return;
  // A whole cycle and the command `wiper_to_down` both end down. So does a stroke to the far end, unless the
  // wiper can rest there.
  wiper_goal_ = Wiper::down;
  if (has_bit(risen, wiper_to_home)) wiper_goal_ = Wiper::home;
  if (has_bit(risen, wiper_to_end) && !wiper_ends_down_) wiper_goal_ = Wiper::end;
  wiper_ = Wiper::moving;
  wiper_steps_ = cycles ? wiper_cycle_steps : wiper_stroke_steps;
}

// These functions let the time pass for the axes and the wiper.

LegacyUnit::Image MotionUnit::live(int steps, std::uint64_t risen) {
  // Once "Error flag" has gone off, "Warning flag" goes off too.
  if (!error_flag_) only_warns_ = false;
  // The axes first use up the time that has passed, because the motions that begin below were not yet under
  // way in this time.
  for (; steps > 0; --steps) step();

  const bool resets_drives = has_bit(risen, static_cast<int>(Output::reset_drivers));
  if (resets_drives) set_bit(inputs_, static_cast<int>(Input::drives_fault), false);
  for (const Axis axis : commanded_axes) obey(axis, risen);
  obey_roll(risen);
  obey_wiper(risen);

  if (!latches_encoders_ || has_bit(risen, encoder_request)) read_encoders();
  // The master calibrates the carriage's speeds by the highest speed of the last motion of X.
  put_status(x_speed_offset, 4, static_cast<std::uint32_t>(std::lround(at(Axis::x).top_speed())));
  return image();
}

void MotionUnit::step() {
  LegacyAxis& belt = at(Axis::y);
  // The master makes a jog of the belt faster or slower by two command bits. When it sets both, the speed
  // stays as it is.
  const int change = int{is_commanded(y_jog_faster)} - int{is_commanded(y_jog_slower)};
  if (belt.motion() == Motion::jogging && change != 0) {
    // The speed stays at level 1 at least, so a jog never turns back.
    const double speed = std::max(std::abs(belt.jog_speed()) + change * jog_change_per_step, speed_level);
    belt.set_jog_speed(std::copysign(speed, belt.jog_speed()));
  }
  for (const Axis axis : commanded_axes) watch(axis);
  for (LegacyAxis& axis : axes_) axis.step();

  // watch() looks only after X, Y and Z, so an emergency stops the wiper here.
  if (wiper_steps_ > 0 && is_on(Input::emergency)) stop_with(emergency_pressed);
  // A blocked wiper stays on its way, because its time does not go on.
  if (wiper_steps_ > 0 && !wiper_jammed_ && --wiper_steps_ == 0) wiper_ = wiper_goal_;
}

void MotionUnit::watch(Axis axis) {
  const LegacyAxis& watched = at(axis);
  const Handshake& errors = handshake_of(axis);
  // An axis that stands without showing a motion needs no watch.
  if (watched.motion() == Motion::none && watched.motor.speed == 0) return;
  if (is_on(Input::emergency)) return stop_with(emergency_pressed);
  const bool is_cover_open =
      axis == Axis::y ? is_on(Input::rear_door_open) : !is_on(Input::front_door_closed);
  if (is_cover_open) return stop_with(errors.cover_open);
  if (axis == Axis::x && is_on(Input::fold_abort)) return stop_with(fold_under_carriage);
  // A homing may reach the limit switches.
  if (watched.motion() == Motion::homing) return;
  if (watched.motor.speed < 0 && watched.is_at_min()) stop_with(errors.first_error + at_min_switch);
  if (watched.motor.speed > 0 && watched.is_at_max()) stop_with(errors.first_error + at_max_switch);
}

void MotionUnit::stop_with(int error_code) {
  flag_error(static_cast<std::uint16_t>(error_code));
  stop();
}

void MotionUnit::stop() {
  for (LegacyAxis& axis : axes_) axis.stop();
  wiper_steps_ = 0;
  // "Warning flag" goes off. So a present error keeps new motions from beginning until it is reset.
  only_warns_ = false;
}

// These functions work out what the unit sends to its master.

void MotionUnit::read_encoders() {
  std::ranges::transform(axes_, encoders_.begin(), &LegacyAxis::encoder);
}

LegacyUnit::Image MotionUnit::image() const {
  std::uint64_t status = inputs_;
  for (const Axis name : commanded_axes) {
    const LegacyAxis& axis = at(name);
    const Handshake& bits = handshake_of(name);
    // The limit switches of X are normally closed, so their bits go off at the limits.
    const bool opens_at_limits = name == Axis::x;
    status |= shown(bits.homing, axis.motion() == Motion::homing) |
              shown(bits.moving, axis.motion() == Motion::moving) |
              shown(bits.jogging, axis.motion() == Motion::jogging) |
              shown(bits.referenced, axis.is_referenced()) |
              shown(bits.home_switch, axis.is_at_home_switch()) |
              shown(bits.min_switch, axis.is_at_min() != opens_at_limits) |
              shown(bits.max_switch, axis.is_at_max() != opens_at_limits);
  }
  // "Enc.fetch ready" is on for as long as the master asks for the encoders. A test can have the unit ignore
  // the request, so that the bit stays off, or ignore the end of the request, so that the bit is always on.
  const bool is_fetched = ignores(Demand::encoder_release) ||
                          (is_commanded(encoder_request) && !ignores(Demand::encoder_request));
  status |= bit_if(encoders_ready, is_fetched) | bit_if(no_parameters, !blocks_[0]) |
            bit_if(warning_flag, only_warns_) | bit_if(s_jogging, at(Axis::s).motion() == Motion::jogging) |
            bit_if(executing, wiper_steps_ > 0) | bit_if(wiper_is_down, wiper_ == Wiper::down) |
            bit_if(wiper_at_home, wiper_ == Wiper::home) | bit_if(wiper_at_end, wiper_ == Wiper::end);

  // Process data 2 and 3 have the encoders, with that of S before that of Z. Process data 4 have the last
  // error and the fold sensors.
  const auto& [x, y, z, s] = encoders_;
  return {status, pair_of(x, y), pair_of(s, z),
          last_error_ | std::uint64_t{fold_abort_} << 32 | std::uint64_t{fold_pause_} << 48};
}

}  // namespace sim
