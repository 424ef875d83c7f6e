#include "simulation/devices/boards/motor_board.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "platform/clock.h"

namespace sim {

namespace {

// Bits of the command word, which the master sends.
constexpr std::uint16_t move_relative = 1 << 0;
constexpr std::uint16_t move_absolute = 1 << 1;
constexpr std::uint16_t start_jog = 1 << 2;
constexpr std::uint16_t stop_jog = 1 << 3;
constexpr std::uint16_t go_home = 1 << 4;
constexpr std::uint16_t run_motor = 1 << 6;
constexpr std::uint16_t reset_error = 1 << 7;
constexpr std::uint16_t abort_motion = 1 << 8;
constexpr std::uint16_t request_encoder = 1 << 9;
constexpr std::uint16_t set_encoder = 1 << 10;
constexpr std::uint16_t reverse = 1 << 15;  // a bit of the speed word, not of the command word

// Bits of the status word.
constexpr std::uint32_t executing = 1 << 0;
constexpr std::uint32_t has_error = 1 << 2;
constexpr std::uint32_t encoder_sent = 1 << 3;
constexpr std::uint32_t reference_done = 1 << 12;

// Bits of the inputs. An IOB183 with old firmware has "Ready" at `old_ready_input`, and any other board has
// it at `ready_input`.
constexpr std::uint32_t old_ready_input = 1 << 16;
constexpr std::uint32_t home_input = 1 << 17;
constexpr std::uint32_t high_limit_input = 1 << 18;
constexpr std::uint32_t low_limit_input = 1 << 19;
constexpr std::uint32_t ready_input = 1 << 21;
constexpr int input_count = 24;

constexpr Board::Field status_field{1, 0, 32};  // the status word, the error code and the wrong parameter
constexpr Board::Field encoder_field{1, 32, 32, true};
constexpr Board::Field inputs_field{2, 0, input_count};
constexpr Board::Field environment_field{2, 32, 32};

// The object with the parameters of the axis, and some of its sub-indexes.
constexpr std::uint16_t axis = 0x2071;
constexpr std::uint8_t configuration = 3;
constexpr std::uint8_t positioning_speed = 5;
constexpr std::uint8_t deceleration = 8;
constexpr std::uint8_t homing_speed = 12;
constexpr std::uint8_t lowest_count = 17;
constexpr std::uint8_t highest_count = 18;
constexpr std::uint8_t last_parameter = 42;
constexpr std::uint16_t limits_active = 1 << 7;  // a bit of the configuration

// The objects of both kinds of boards, and those that only one kind has. A row has an index, the first and
// the last sub-index, the size of each object in bytes, and its first value, which is 0 when it is left out.
constexpr Board::Objects common_objects[] = {
    {axis, configuration, configuration, 2, 0x2800},
    {axis, positioning_speed, positioning_speed, 2, 1000},
    {axis, 7, deceleration, 2, 1500},  // acceleration and deceleration
    {axis, homing_speed, 13, 2, 500},  // the two speeds of a homing
    {axis, lowest_count, highest_count, 4},
};
constexpr Board::Objects iob183_objects[] = {
    {axis, 4, 4, 2},      // operation mode
    {axis, 11, 11, 4},    // positioning error window
    {axis, 28, 28, 1},    // holding current
    {0x2011, 16, 16, 2},  // threshold of the analog input
};
constexpr Board::Objects iob196_objects[] = {
    {axis, 40, 40, 1},  // whether the home switch is inverted
};

/// The least time for which the status bit "Execute" is on after a motion has begun, unless an error ends the
/// motion.
constexpr std::int64_t shortest_motion = 100 * plat::ticks_per_ms;
/// How long the motor goes on turning after "Stop Jog" when the speed of the jog and the deceleration are the
/// same number, such as 1500.
constexpr double braking_seconds = 0.5;
/// How often the board sends the encoder while the motor runs. The master takes only one status message from
/// its queue in each of its cycles, so the messages have to come more rarely than the cycles.
constexpr std::int64_t encoder_period = 25 * plat::ticks_per_ms;

/// Targets and software limits are whole counts apart. So a difference of less than half a count is only a
/// rounding error.
constexpr double half_count = 0.5;

template <std::unsigned_integral T>
void set_bits(T& word, T bits, bool on) {
  word = static_cast<T>(on ? word | bits : word & ~bits);
}

}  // namespace

MotorBoard::MotorBoard(int id, Kind kind)
    : Board(id, kind == Kind::iob183 ? "IO183" : "IO196"),
      kind_(kind),
      looks_(pace().look),
      reports_(pace().tell),
      now_(plat::ticks()) {
  // A dictionary may write all parameters of the axis.
  accept_dictionary({axis, axis, last_parameter});
  define_objects(common_objects);
  if (kind == Kind::iob183) {
    define_objects(iob183_objects);
  } else {
    define_objects(iob196_objects);
  }
  // Like the real board, this one sends a third process data object. Its content always stays 0 here.
  for (const int number : {1, 2, 3}) add_inputs(number);
  for (const int number : {1, 2}) add_outputs(number);
  // Process data 1 bring the master's commands, and process data 2 the digital outputs. A message with
  // commands is only kept here. The board obeys it when it next looks at its commands, so of several messages
  // between two looks only the last counts.
  on_outputs(1, [this](std::uint64_t message) {
    const std::scoped_lock lock(state_mutex_);
    message_ = message;
  });
}

// What tests and the simulated machine see of the board, and do to the board.

void MotorBoard::set_way(const Way& way) {
  const std::scoped_lock lock(state_mutex_);
  way_ = way;
}

void MotorBoard::put_at(double place) {
  const std::scoped_lock lock(state_mutex_);
  place_ = place;
}

void MotorBoard::set_referenced(bool referenced) {
  const std::scoped_lock lock(state_mutex_);
  referenced_ = referenced;
  if (referenced) zero_ = 0;
}

double MotorBoard::place() const {
  const std::scoped_lock lock(state_mutex_);
  return place_;
}

std::int32_t MotorBoard::encoder() const {
  const std::scoped_lock lock(state_mutex_);
  return count();
}

double MotorBoard::speed() const {
  const std::scoped_lock lock(state_mutex_);
  return motion_ == Motion::none || jammed_ ? 0 : std::copysign(rate_, target_ - place_);
}

bool MotorBoard::is_referenced() const {
  const std::scoped_lock lock(state_mutex_);
  return referenced_;
}

MotorBoard::Motion MotorBoard::motion() const {
  const std::scoped_lock lock(state_mutex_);
  return motion_;
}

std::uint16_t MotorBoard::commands() const {
  const std::scoped_lock lock(state_mutex_);
  return commands_;
}

void MotorBoard::set_input(int channel, bool on) {
  if (channel < 1 || channel > input_count) throw std::out_of_range("The motor board has no such input");
  const std::scoped_lock lock(state_mutex_);
  set_bits(wires_, 1u << (channel - 1), on);
}

bool MotorBoard::output(int channel) const {
  return read_output({2, channel - 1}) != 0;
}

void MotorBoard::set_ready(bool ready) {
  const std::scoped_lock lock(state_mutex_);
  ready_ = ready;
}

void MotorBoard::set_environment(std::uint8_t temperature, std::uint8_t humidity, std::uint16_t ptc) {
  write_input(environment_field, temperature | humidity << 8 | std::int64_t{ptc} << 16);
}

void MotorBoard::fail(std::uint8_t code, std::uint8_t parameter) {
  const std::scoped_lock lock(state_mutex_);
  stop_with(code, parameter);
}

void MotorBoard::set_flag(Flag flag, bool on) {
  const std::scoped_lock lock(state_mutex_);
  set_bits(flags_, static_cast<std::uint16_t>(1 << static_cast<int>(flag)), on);
}

void MotorBoard::jam(bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  jammed_ = jammed;
}

void MotorBoard::hang(Hang hang) {
  const std::scoped_lock lock(state_mutex_);
  hang_ = hang;
}

// What the board does by itself.

void MotorBoard::work() {
  // Board::work() may call on_master_lost(), which locks `state_mutex_`. So this function calls Board::work()
  // before it takes the lock itself.
  Board::work();
  const std::scoped_lock lock(state_mutex_);
  const std::int64_t before = std::exchange(now_, plat::ticks());
  // The motor first goes on as it was told before, up to the present time.
  move(static_cast<double>(std::max<std::int64_t>(now_ - before, 0)) / plat::ticks_per_second);

  const Order order = looks_.is_due() ? take_order() : Order();
  // Only an error that the master has seen can be reset. Otherwise a "Reset Error" that is still on for the
  // last error would hide the next one. With Hang::reset_error a test makes the board ignore this command.
  if ((commands_ & reset_error) != 0 && error_shown_ && hang_ != Hang::reset_error) {
    error_ = 0;
    wrong_parameter_ = 0;
  }
  obey(order);
  supervise();
  tell_status();
  tell_inputs();
}

void MotorBoard::reset() {
  const std::scoped_lock lock(state_mutex_);
  stop_with(0);  // no error
  referenced_ = false;
  // The encoder begins to count from 0 wherever the motor is.
  zero_ = place_;
  // The master's commands are not cleared here but in on_master_lost(). work() calls that function because a
  // board that boots is no longer operational.
}

void MotorBoard::on_master_lost() {
  const std::scoped_lock lock(state_mutex_);
  message_.reset();
  commands_ = 0;
  end_motion();
}

MotorBoard::Order MotorBoard::take_order() {
  const std::optional<std::uint64_t> message = std::exchange(message_, std::nullopt);
  if (!message) return {};
  // A message has the command word in its lowest 16 bits, then the speed word, and the target in its
  // upper 32.
  const std::uint16_t earlier = std::exchange(commands_, static_cast<std::uint16_t>(*message));
  return {.new_commands = static_cast<std::uint16_t>(commands_ & ~earlier),
          .speed_word = static_cast<std::uint16_t>(*message >> 16),
          .target = static_cast<std::int32_t>(*message >> 32)};
}

void MotorBoard::obey(const Order& order) {
  const auto is_new = [&](std::uint16_t command) { return (order.new_commands & command) != 0; };
  // `hang_` is a fault that a test has chosen. It can make the board ignore an order.
  if (is_new(set_encoder) && kind_ == Kind::iob196 && hang_ != Hang::set_encoder) {
    // From now on the encoder reads `target` at the motor's present place.
    zero_ = place_ - order.target;
    setting_encoder_ = true;  // the status shows "Execute" until the command goes off
  }
  const bool runs_out = braking_ != 0;  // a jog that "Stop Jog" has ended still slows down
  const bool cannot_begin = error_ != 0 || hang_ == Hang::begin || runs_out;
  if (cannot_begin) return;

  const int speed = order.speed_word & ~reverse;
  if (is_new(go_home)) {
    begin(Motion::homing, nearest_home(), get<std::uint16_t>(axis, homing_speed));
  } else if (is_new(move_absolute) && !referenced_) {
    stop_with(not_referenced);
  } else if (is_new(move_absolute | move_relative)) {
    // An absolute target counts from where the encoder reads 0, and a relative target from its present
    // reading.
    const double target = zero_ + (is_new(move_absolute) ? 0 : count()) + order.target;
    begin(Motion::move, target, speed);
    // begin() does not look at the software limits. So a target beyond them ends the move here, before the
    // motor has turned. The board also shows this error when begin() has already refused the move with
    // another one. `half_count` only makes up for rounding errors.
    if (target > software_limit(/*forward=*/true) + half_count) stop_with(target_above_limit);
    if (target < software_limit(/*forward=*/false) - half_count) stop_with(target_below_limit);
  } else if (is_new(start_jog)) {
    begin(Motion::jog, (order.speed_word & reverse) != 0 ? -endless : endless, speed);
  }
}

void MotorBoard::begin(Motion motion, double target, int speed) {
  if ((commands_ & run_motor) == 0) return stop_with(not_ready);
  if (speed == 0) speed = get<std::uint16_t>(axis, positioning_speed);
  if (motion == Motion::homing) referenced_ = false;
  motion_ = motion;
  target_ = target;
  rate_ = way_.counts_per_second * speed / 1000;
  // "Execute" stays on for this time even if the motion ends earlier, unless it ends with an error.
  executes_until_ = now_ + shortest_motion;
}

void MotorBoard::supervise() {
  // Once "Set encoder" is carried out, the status shows "Execute" until the master switches this command off.
  if ((commands_ & set_encoder) == 0) setting_encoder_ = false;
  if (motion_ == Motion::none) return;
  if ((flags_ >> static_cast<int>(Flag::emergency) & 1) != 0) {
    // This flag of the status says that the motor has no power.
    stop_with(emergency_input);
  } else if (!ready_) {
    stop_with(not_ready);
  } else if ((commands_ & (run_motor | abort_motion)) != run_motor) {
    // The master has switched "Run" off or "Abort op" on, which is no error.
    end_motion();
  } else if (motion_ == Motion::jog && (commands_ & stop_jog) != 0 && braking_ == 0) {
    // `ramp` is the speed from which the motor stops within `braking_seconds`. It is in the master's unit, in
    // which 1000 stands for Way::counts_per_second. It is at least 1, because with 0 the jog would never end.
    const int ramp = std::max<int>(get<std::uint16_t>(axis, deceleration), 1);
    // `braking_` is in counts per second squared.
    braking_ = way_.counts_per_second * ramp / 1000 / braking_seconds;
  }
}

double MotorBoard::travel(double seconds) {
  const double before = rate_;
  rate_ = std::max(rate_ - braking_ * seconds, 0.0);
  // The speed falls while a jog runs out, so the way follows from the average speed.
  return jammed_ ? 0 : (before + rate_) / 2 * seconds;
}

void MotorBoard::end_motion() {
  motion_ = Motion::none;
  braking_ = 0;
}

void MotorBoard::move(double seconds) {
  if (motion_ == Motion::none) return;
  const double step = travel(seconds);
  const double next = std::clamp(target_, place_ - step, place_ + step);
  if (next != place_) {
    const bool forward = next > place_;
    const Barrier ahead = barrier(forward);
    if (forward ? next >= ahead.place : next <= ahead.place) {
      // A motor that is already past the barrier stays where it is.
      place_ = forward ? std::max(place_, ahead.place) : std::min(place_, ahead.place);
      return stop_with(ahead.error);
    }
  }
  place_ = next;
  // Only a jog that "Stop Jog" has ended loses its speed: see travel(). A motion whose speed is 0 from the
  // beginning also ends here.
  const bool has_run_out = rate_ == 0;
  if (has_run_out) return end_motion();
  if (place_ != target_) return;
  // The motor has arrived at its target. After a homing the encoder also begins to count from 0 here.
  if (std::exchange(motion_, Motion::none) != Motion::homing) return;
  zero_ = place_;
  referenced_ = true;
}

void MotorBoard::stop_with(std::uint8_t code, std::uint8_t parameter) {
  end_motion();
  executes_until_ = 0;
  error_ = code;
  wrong_parameter_ = parameter;
  error_shown_ = false;
}

MotorBoard::Barrier MotorBoard::barrier(bool forward) const {
  const Error switch_error = forward ? positive_limit_switch : negative_limit_switch;
  // A limit input that is on stops the motor at once.
  if ((wires_ & (forward ? high_limit_input : low_limit_input)) != 0) return {place_, switch_error};
  // A move was checked against the software limits when it began, but a jog has no target that could be
  // checked. The motor may stand exactly at the software limit. So a jog stops one count past this limit,
  // unless the limit switch comes first.
  if (motion_ == Motion::jog) {
    const double beyond = software_limit(forward) + (forward ? 1 : -1);
    if (forward && beyond < way_.to) return {beyond, jog_above_limit};
    if (!forward && beyond > way_.from) return {beyond, jog_below_limit};
  }
  return {forward ? way_.to : way_.from, switch_error};
}

double MotorBoard::software_limit(bool forward) const {
  const bool applies = referenced_ && (get<std::uint16_t>(axis, configuration) & limits_active) != 0;
  if (!applies) return forward ? endless : -endless;
  return zero_ + get<std::int32_t>(axis, forward ? highest_count : lowest_count);
}

double MotorBoard::nearest_home() const {
  return way_.turn == 0 ? 0 : std::round(place_ / way_.turn) * way_.turn;
}

std::int32_t MotorBoard::count() const {
  return static_cast<std::int32_t>(std::llround(place_ - zero_));
}

void MotorBoard::tell_status() {
  // The status word that the master has had so far.
  const auto shown = static_cast<std::uint32_t>(read_input(status_field));
  // Hang::end is a fault that a test can choose: an "Execute" that the master has seen stays on.
  const bool hangs = hang_ == Hang::end && (shown & executing) != 0 && error_ == 0;
  std::uint32_t status = flags_ | std::uint32_t{error_} << 16 | std::uint32_t{wrong_parameter_} << 24;
  set_bits(status, executing, motion_ != Motion::none || now_ < executes_until_ || setting_encoder_ || hangs);
  set_bits(status, has_error, error_ != 0);
  // The board always sends what the encoder reads. This bit only confirms that the master has asked for it.
  set_bits(status, encoder_sent, (commands_ & request_encoder) != 0);
  set_bits(status, reference_done, referenced_);

  const Report& report = reports_.show({status, count()});
  error_shown_ = error_ != 0 && (report.status & has_error) != 0;
  // The board sends a message whenever one of the two fields below has changed. But the master cannot take a
  // message for each count of the encoder (see `encoder_period`). So while the motor runs and its status
  // stays the same, the fields are written only once in each `encoder_period`.
  if (report.status == shown && motion_ != Motion::none && now_ < encoder_due_) return;
  write_input(encoder_field, report.encoder);
  write_input(status_field, report.status);
  encoder_due_ = now_ + encoder_period;
}

void MotorBoard::tell_inputs() {
  std::uint32_t inputs = wires_;
  // The home switch of a rotating axis comes again in each turn. So the motor's distance from the nearest
  // home counts.
  const double from_home = place_ - nearest_home();
  if (way_.home_from <= from_home && from_home < way_.home_to) inputs |= home_input;

  bool has_old_firmware = false;
  // Only an IOB183 shows its limit switches, and only its old firmware has "Ready" in another place.
  if (kind_ == Kind::iob183) {
    if (place_ >= way_.to) inputs |= high_limit_input;
    if (place_ <= way_.from) inputs |= low_limit_input;
    // Firmware before version 104 is old. The special version 9999, which the machine's program never
    // updates, has "Ready" in the same place as old firmware.
    const int firmware = version();
    has_old_firmware = firmware < 104 || firmware == 9999;
  }
  set_bits(inputs, has_old_firmware ? old_ready_input : ready_input, ready_);
  write_input(inputs_field, inputs);
}

}  // namespace sim
