/*
 * Simulates a servo drive on the bus: a motor that turns as the master's objects order, and
 * objects that tell how it fares. Writes to 0x6040 and 0x6060 change the power state, the mode,
 * the target or the homing. work() then moves the motor in small steps through the time since its
 * last call. In a step, move() gets a speed from wanted_speed(), nears it along a ramp and checks
 * the limit switches; afterwards tell() copies the state into the objects. The state is guarded by
 * state_mutex_, which helpers such as move(), stop_with() and tell() expect their caller to hold.
 */
#include "simulation/devices/drive.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/clock.h"

namespace sim {

namespace {

// What a digital input is wired to, in the numbers of 0x3007.
constexpr int home_switch = 21;
constexpr int positive_limit = 22;
constexpr int negative_limit = 23;

constexpr std::uint16_t positive_limit_reached = 0xa302;
constexpr std::uint16_t negative_limit_reached = 0xa303;

// Control word.
constexpr std::uint16_t enable_voltage = 0x02;
constexpr std::uint16_t no_quick_stop = 0x04;
constexpr std::uint16_t start = 0x10;
constexpr std::uint16_t relative = 0x40;
constexpr std::uint16_t reset_fault = 0x80;
constexpr std::uint16_t halt = 0x100;

// Speeds are in revolutions per minute, ramps in revolutions per minute gained or lost in a
// second. The motor moves in steps of 1 ms, but work() makes them longer when more than 100 s have
// passed, so that one call does not take endless steps.
constexpr double step_s = 0.001;
constexpr double most_steps = 100'000;
constexpr double default_ramp = 600;
constexpr double quick_stop_ramp = 60'000;

[[nodiscard]] double sign(double value) {
  return value < 0 ? -1 : 1;
}

}  // namespace

// The clock of the motion starts here, so that the first work() does not count the time before the
// drive existed.
Drive::Drive(int id) : Node(id), moved_at_(plat::ticks()) {
  accept_parameters(0x3000, 0x3fff);
  accept_parameters(0x6000, 0x6fff);

  define(0x1000, 0, to_bytes(std::uint32_t{0x0002'0192}), Access::read_only);
  define(0x1008, 0, to_bytes("Servo drive"), Access::read_only);
  define(0x603f, 0, to_bytes(std::uint16_t{0}), Access::read_only);
  define(0x6040, 0, to_bytes(std::uint16_t{0}));
  define(0x6041, 0, to_bytes(std::uint16_t{0}), Access::read_only);
  define(0x6060, 0, to_bytes(std::uint8_t{0}));
  define(0x6061, 0, to_bytes(std::uint8_t{0}), Access::read_only);
  define(0x6064, 0, to_bytes(std::int32_t{0}), Access::read_only);
  define(0x606c, 0, to_bytes(std::int32_t{0}), Access::read_only);
  define(0x6071, 0, to_bytes(std::int16_t{0}));
  define(0x607a, 0, to_bytes(std::int32_t{0}));
  define(0x6081, 0, to_bytes(std::uint32_t{60}));
  define(0x6083, 0, to_bytes(std::uint32_t{600}));
  define(0x6084, 0, to_bytes(std::uint32_t{600}));
  define(0x6098, 0, to_bytes(std::int8_t{27}));
  define(0x6099, 1, to_bytes(std::uint32_t{60}));
  define(0x6099, 2, to_bytes(std::uint32_t{6}));
  define(0x60ff, 0, to_bytes(std::int32_t{0}));

  define(0x3001, 1, to_bytes(std::uint32_t{91200}), Access::read_only);  // program number and versions
  define(0x3001, 2, to_bytes(std::uint16_t{124}), Access::read_only);
  define(0x3001, 4, to_bytes(std::uint16_t{1}), Access::read_only);
  define(0x3006, 7, to_bytes(std::int32_t{131072}));
  define(0x3006, 8, to_bytes(std::int32_t{1}));
  define(0x3006, 64, to_bytes(std::uint32_t{16}));  // standstill window, in units
  // Inputs 1 to 4 and what each is wired to. is_on() does not know the function 1 of input 4, so
  // that input reads as off.
  define(0x3007, 1, to_bytes(std::uint16_t{negative_limit}));
  define(0x3007, 2, to_bytes(std::uint16_t{positive_limit}));
  define(0x3007, 3, to_bytes(std::uint16_t{home_switch}));
  define(0x3007, 4, to_bytes(std::uint16_t{1}));
  define(0x3008, 15, to_bytes(std::uint16_t{0}), Access::read_only);  // digital inputs
  define(0x3008, 17, to_bytes(std::uint16_t{0}));                     // digital outputs
  define(0x300b, 1, to_bytes(std::uint16_t{0}), Access::read_only);   // position registers: passed
  define(0x300b, 8, to_bytes(std::int32_t{0}));                       // and their values
  define(0x300b, 10, to_bytes(std::int32_t{0}));
  define(0x300b, 12, to_bytes(std::uint16_t{0}));
  define(0x300b, 13, to_bytes(std::uint16_t{0}));
  define(0x300d, 2, to_bytes(std::uint32_t{15'732'101}), Access::read_only);  // motor type
  define(0x300d, 6, to_bytes(std::uint16_t{1000}), Access::read_only);        // its highest current

  // The last number of each entry is a size in bits. One message holds at most 64 of them, as here
  // with 16 + 16 + 32.
  map_sent(1, 0x180, {{0x6041, 0, 16}, {0x300b, 1, 16}, {0x6064, 0, 32}});
  map_sent(2, 0x280, {{0x6061, 0, 8}});
  map_sent(3, 0x380, {{0x6064, 0, 32}, {0x606c, 0, 32}});
  map_sent(4, 0x480, {{0x3008, 15, 16}});
  map_received(1, 0x200, {{0x300b, 12, 16}, {0x300b, 13, 16}, {0x3008, 17, 16}});
  map_received(2, 0x300, {{0x607a, 0, 32}, {0x6081, 0, 32}});
  map_received(3, 0x400, {{0x6083, 0, 32}, {0x6084, 0, 32}});
  map_received(4, 0x500, {{0x6040, 0, 16}, {0x6071, 0, 16}, {0x60ff, 0, 32}});

  on_write(0x6040, 0, [this](Bytes& value) { return take_control_word(value); });
  on_write(0x6060, 0, [this](Bytes& value) { return take_mode(value); });

  // Which objects of its process data 1 to 4 are worth a message.
  for (int number = 1; number <= max_process_data / 2; ++number) {
    const auto sub_index = static_cast<std::uint8_t>(10 + number);
    const std::uint16_t triggers = number == 1 ? 3 : 1;
    define(0x3041, sub_index, to_bytes(triggers));
    set_triggers(number, static_cast<std::uint8_t>(triggers));
    on_write(0x3041, sub_index, [this, number](Bytes& value) {
      set_triggers(number, to_number<std::uint8_t>(value));
      return Abort::none;
    });
  }

  // Orders to keep the parameters or to take others over; each reads as 0 once it is done.
  for (const std::uint8_t order : {std::uint8_t{1}, std::uint8_t{15}, std::uint8_t{16}}) {
    on_write(0x3004, order, [](Bytes& value) {
      std::ranges::fill(value, std::uint8_t{0});
      return Abort::none;
    });
  }
  define(0x3001, 29, to_bytes(std::uint16_t{0}));
  on_write(0x3001, 29, [this](Bytes& value) {
    constexpr std::uint16_t warm_start = 0xa55a;
    // Any other value is accepted without effect.
    if (to_number<std::uint16_t>(value) == warm_start) command(NodeCommand::reset_node);
    return Abort::none;
  });
}

// What the simulated world does to the drive.

void Drive::set_way(const Way& way) {
  const std::scoped_lock lock(state_mutex_);
  way_ = way;
}

void Drive::put_at(double revolutions) {
  // The position in units jumps along, because zero_ stays. The objects show the new place after
  // the next tell().
  const std::scoped_lock lock(state_mutex_);
  revolutions_ = revolutions;
}

double Drive::revolutions() const {
  const std::scoped_lock lock(state_mutex_);
  return revolutions_;
}

void Drive::jam(bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  jammed_ = jammed;
}

void Drive::fail(std::uint16_t error_code) {
  const std::scoped_lock lock(state_mutex_);
  stop_with(error_code);
  tell();
}

void Drive::stop_with(std::uint16_t error_code) {
  // The motor stands at once, without a ramp. The drive leaves this state by a rising reset bit in
  // the control word, or by reset().
  power_ = Power::fault;
  speed_ = 0;
  has_target_ = false;
  homing_ = Homing::idle;
  set(0x603f, 0, error_code);
  raise({.code = error_code, .error_register = 1, .data = {}});
}

void Drive::reset() {
  const std::scoped_lock lock(state_mutex_);
  // The motor stays where it is and zero_ is kept, but the position no longer counts as
  // referenced.
  power_ = Power::disabled;
  mode_ = Mode::none;
  control_ = 0;
  speed_ = 0;
  has_target_ = acknowledged_ = referenced_ = false;
  homing_ = Homing::idle;
  homing_attained_ = homing_failed_ = false;
  set(0x603f, 0, std::uint16_t{0});
  set(0x6061, 0, std::uint8_t{0});
}

// What the master wants.

Abort Drive::take_mode(const Bytes& value) {
  const auto mode = static_cast<Mode>(to_number<std::uint8_t>(value));
  const bool is_known = mode == Mode::none || mode == Mode::position || mode == Mode::velocity ||
                        mode == Mode::torque || mode == Mode::homing;
  // An unknown mode is refused before anything has changed.
  if (!is_known) return Abort::wrong_value;
  const std::scoped_lock lock(state_mutex_);
  // Writing the present mode again changes nothing, so a master may repeat it without losing a
  // running positioning or homing.
  if (mode != mode_) {
    mode_ = mode;
    has_target_ = acknowledged_ = false;
    homing_ = Homing::idle;
    homing_attained_ = homing_failed_ = false;
    set(0x6061, 0, static_cast<std::uint8_t>(mode));
    tell();
  }
  return Abort::none;
}

Abort Drive::take_control_word(const Bytes& value) {
  const std::scoped_lock lock(state_mutex_);
  const auto control = to_number<std::uint16_t>(value);
  // The bits that are set now but were not set in the last control word. After 0x0f, the word 0x1f
  // gives 0x10 here; a second 0x1f gives 0, so a repeated word does not start the same order
  // twice.
  const auto rising = static_cast<std::uint16_t>(control & ~control_);
  control_ = control;

  if (power_ == Power::fault) {
    // During a fault the control word is remembered but not obeyed. The word that resets the fault
    // leaves the drive disabled even when it also holds the enabling bits: after 0x8f it takes
    // another word, such as 0x0f, to enable the drive.
    if ((rising & reset_fault) == 0) return Abort::none;
    set(0x603f, 0, std::uint16_t{0});
    raise({});
    power_ = Power::disabled;
  } else {
    set_power(control);
  }
  // Bit 12 of the status falls in position mode once the master takes the start bit back, which
  // completes the handshake for one target.
  if ((control & start) == 0) acknowledged_ = false;
  // set_power() has run before this, so one word can both enable the drive and start it, as 0x1f
  // does after 0.
  if (power_ == Power::enabled && (rising & start) != 0) {
    if (mode_ == Mode::position) start_positioning(control);
    if (mode_ == Mode::homing) start_homing();
  }
  tell();
  return Abort::none;
}

/// These drives pass through all the states up to the one that the control word allows.
void Drive::set_power(std::uint16_t control) {
  constexpr std::uint16_t switch_on = 0x01;
  constexpr std::uint16_t enable_operation = 0x08;
  // Examples: 0x00 disables, 0x06 makes ready, 0x07 switches on and 0x0f enables. 0x02 is a quick
  // stop for an enabled drive, and disables one that was not enabled.
  if ((control & enable_voltage) == 0) {
    power_ = Power::disabled;
  } else if ((control & no_quick_stop) == 0) {
    power_ = power_ == Power::enabled || power_ == Power::quick_stop ? Power::quick_stop : Power::disabled;
  } else if ((control & switch_on) == 0) {
    power_ = Power::ready;
  } else {
    power_ = (control & enable_operation) != 0 ? Power::enabled : Power::switched_on;
  }
  if (power_ == Power::enabled) return;
  // Whatever takes the drive out of operation also drops its target and its homing, so that it
  // does not move on by itself when it is enabled again.
  has_target_ = false;
  homing_ = Homing::idle;
  homing_attained_ = homing_failed_ = false;
  // In a quick stop the speed remains, and move() brings it down along quick_stop_ramp.
  if (power_ != Power::quick_stop) speed_ = 0;  // the brake
}

void Drive::start_positioning(std::uint16_t control) {
  const double wanted = get<std::int32_t>(0x607a);
  // A relative target counts from where the motor is now, not from the former target. An order of
  // 500 units given at 1200 leads to 1700, even if the motor was still on its way to 1500.
  target_ = (control & relative) != 0 ? position() + wanted : wanted;
  // The speed is fixed at the start, so a later write to 0x6081 counts from the next start on. The
  // ramps are read anew in each step.
  profile_speed_ = get<std::uint32_t>(0x6081);
  has_target_ = true;
  acknowledged_ = true;
}

/// Methods by what they look for and where: a limit switch (1, 2, 17, 18), the home switch (3 to 14 and 19
/// to 30), or nothing (35, 37): the motor is where it should be.
void Drive::start_homing() {
  const int method = get<std::int8_t>(0x6098);
  // Method 27, the default, becomes 11: it looks for the home switch and begins in the negative
  // direction. Methods 15, 16 and 31 to 34 fall outside 1 to 14 and fail below.
  const int kind = method > 16 && method <= 30 ? method - 16 : method;  // without the index pulse
  homing_attained_ = homing_failed_ = turned_back_ = false;
  if (method == 35 || method == 37) return finish_homing();
  if (kind < 1 || kind > 14) {
    homing_failed_ = true;
    return;
  }
  homing_switch_ = kind == 1 ? negative_limit : kind == 2 ? positive_limit : home_switch;
  const bool begins_negative = kind == 1 || kind == 5 || kind == 6 || kind >= 11;
  search_direction_ = begins_negative ? -1 : 1;
  homing_ = Homing::searching;
  referenced_ = false;
}

void Drive::finish_homing() {
  const double reads = get<std::int32_t>(0x3028, 11);  // the position that the motor shall have there
  // Shifts the zero so that position() returns `reads` here. At 2.5 revolutions, with 131072 units
  // in each and 65536 to be read, zero_ becomes 2.0.
  zero_ = revolutions_ - reads / units_per_revolution();
  speed_ = 0;
  homing_ = Homing::idle;
  homing_attained_ = referenced_ = true;
}

// The motor.

void Drive::work() {
  const std::scoped_lock lock(state_mutex_);
  // Without its master the drive does not go on.
  const bool is_operational = state() == NodeState::operational;
  // This acts once, when the drive leaves the operational state: it switches the power off, which
  // also stops the motor. A fault stays, so that the master can still see it.
  if (std::exchange(was_operational_, is_operational) && !is_operational && power_ != Power::fault)
    set_power(0);

  const std::int64_t now = plat::ticks();
  double seconds = static_cast<double>(now - std::exchange(moved_at_, now)) / plat::ticks_per_second;
  // Small steps let the motor meet switches and targets that lie between two calls. 5 ms are split
  // into steps of 1 ms, and 200 s into 100,000 steps of 2 ms. The last step takes what is left.
  const double step = std::max(step_s, seconds / most_steps);
  for (; seconds > 0; seconds -= step) move(std::min(step, seconds));
  tell();
}

void Drive::move(double seconds) {
  const double wanted = wanted_speed();
  // A motor that stands and shall stand skips the limit check too, so resting on a limit switch
  // raises no fault.
  if (wanted == 0 && speed_ == 0) return;
  // Turning round counts as slowing as well: from 1000 to -500 the deceleration 0x6084 applies
  // until the motor stands, and then the acceleration 0x6083.
  const bool slows = std::abs(wanted) < std::abs(speed_) || wanted * speed_ < 0;
  const double given = get<std::uint32_t>(slows ? 0x6084 : 0x6083);
  const double ramp = power_ == Power::quick_stop ? quick_stop_ramp : given == 0 ? default_ramp : given;
  // With a ramp of 600, a step of 1 ms changes the speed by at most 0.6, so 60 revolutions per
  // minute take 0.1 s.
  speed_ += std::clamp(wanted - speed_, -ramp * seconds, ramp * seconds);
  if (jammed_) speed_ = 0;

  const double before = position();
  revolutions_ += speed_ / 60 * seconds;
  // The product is negative when the target lies between the two positions, and 0 when one of them
  // is on it. For a target of 100, going from 98 to 101 gives 2 * -1.
  const bool passed = has_target_ && (target_ - before) * (target_ - position()) <= 0;
  // The motor settles on the target only when it is slow enough, with 1 ms and a ramp of 600 at up
  // to 1.2 revolutions per minute. A faster one runs past, and wanted_speed() then sends it back.
  if (passed && !jammed_ && std::abs(speed_) <= 2 * ramp * seconds) {
    revolutions_ = zero_ + target_ / units_per_revolution();
    speed_ = 0;
  }
  check_limits();
}

double Drive::wanted_speed() {
  // A halt keeps the target and the homing, so the motion goes on when the bit is cleared.
  if (power_ != Power::enabled || (control_ & halt) != 0) return 0;
  switch (mode_) {
    case Mode::velocity:
      return get<std::int32_t>(0x60ff);
    case Mode::homing:
      return homing_speed();
    case Mode::position: {
      if (!has_target_) return 0;
      // As fast as still allows to stop at the target.
      const double left = (target_ - position()) / units_per_revolution() * 60;
      // At least 1, because a ramp of 0 would make the speed below 0 and the motor would not
      // start.
      const double ramp = std::max(get<std::uint32_t>(0x6084), 1u);
      // This is v = sqrt(2 * a * s). The factor 60 above fits the distance to speeds per minute:
      // with one revolution left and a ramp of 600, it gives sqrt(2 * 600 * 60), about 268
      // revolutions per minute.
      return sign(left) * std::min(profile_speed_, std::sqrt(2 * ramp * std::abs(left)));
    }
    case Mode::torque:
    case Mode::none:
      break;
  }
  return 0;
}

/// Towards the switch fast, and slowly off it again: its edge is the reference.
double Drive::homing_speed() {
  // Besides returning a speed, this moves the homing from one phase to the next, so it belongs to
  // the steps of move().
  const bool on = is_on(homing_switch_);
  if (homing_ == Homing::searching) {
    const int end = search_direction_ > 0 ? positive_limit : negative_limit;
    // The wanted switch is tested before the end of the way. So a search for a limit switch ends
    // there instead of turning back.
    if (on) {
      homing_ = Homing::leaving;
    } else if (is_on(end)) {
      // The first end reached turns the search round; the second means that the switch is nowhere
      // on the way. After the turn `end` is the opposite limit, so the one that the motor is still
      // leaving does not count again.
      if (std::exchange(turned_back_, true)) {
        homing_ = Homing::idle;
        homing_failed_ = true;
      }
      search_direction_ = -search_direction_;
    }
    return search_direction_ * get<std::uint32_t>(0x6099, 1);
  }
  if (homing_ == Homing::leaving) {
    // The positive limit is left backwards. The home switch and the negative limit are on at the
    // low side of their edges, so they are left forwards.
    const double off = homing_switch_ == positive_limit ? -1 : 1;
    if (on) return off * get<std::uint32_t>(0x6099, 2);
    // The first step beyond the edge becomes the reference. At 6 revolutions per minute and 1 ms,
    // a step is 0.0001 of a revolution, or about 13 units of 131072.
    finish_homing();
  }
  return 0;
}

void Drive::check_limits() {
  // Homing has to run onto the limit switches, so they raise no fault then. Otherwise only the
  // limit ahead counts, which lets the motor drive off a switch again after the fault is reset.
  if (power_ == Power::enabled && homing_ == Homing::idle) {
    if (speed_ > 0 && is_on(positive_limit)) stop_with(positive_limit_reached);
    if (speed_ < 0 && is_on(negative_limit)) stop_with(negative_limit_reached);
  }
}

bool Drive::is_on(int input_function) const {
  // The switches are compared with revolutions_ and not with position(), so they stay in place
  // when homing shifts the zero.
  switch (input_function) {
    case home_switch:
      return revolutions_ < way_.home;
    case positive_limit:
      return revolutions_ >= way_.to;
    case negative_limit:
      return revolutions_ <= way_.from;
    default:
      return false;
  }
}

double Drive::units_per_revolution() const {
  const auto units = get<std::int32_t>(0x3006, 7);
  const auto turns = get<std::int32_t>(0x3006, 8);
  // A value that is not positive in either object falls back to the default, which also rules out
  // a division by 0.
  return units > 0 && turns > 0 ? static_cast<double>(units) / turns : 131072;
}

double Drive::position() const {
  return (revolutions_ - zero_) * units_per_revolution();
}

// What the drive tells.

std::uint16_t Drive::status() const {
  // Indexed by the number of the power state, so the order and count of the entries must match the
  // values of Power. The bits added below come on top: 0x27 becomes 0x237 with bits 4 and 9.
  constexpr std::array<std::uint16_t, 6> by_power{0x40, 0x21, 0x23, 0x27, 0x07, 0x08};
  const bool stands = speed_ == 0;
  bool reached = stands;
  bool bit_12 = false;
  switch (mode_) {
    case Mode::position:
      // Standing alone is not enough, or the target would seem reached right after the start,
      // before the motor has begun to turn.
      reached = stands && (!has_target_ || std::abs(position() - target_) < 1);
      bit_12 = acknowledged_;
      break;
    case Mode::velocity:
      reached = speed_ == get<std::int32_t>(0x60ff);
      bit_12 = stands;
      break;
    case Mode::homing:
      // A failed homing is idle too. Bit 12 marks success and bit 13 failure.
      reached = homing_ == Homing::idle;
      bit_12 = homing_attained_;
      break;
    case Mode::torque:
    case Mode::none:
      break;
  }

  std::uint16_t word = by_power[static_cast<std::size_t>(power_)];
  const auto add = [&word](int bit, bool on) {
    word = static_cast<std::uint16_t>(word | (on ? 1 : 0) << bit);
  };
  add(4, true);  // there is voltage
  add(8, power_ == Power::enabled && (control_ & halt) != 0);
  add(9, true);  // the bus is in command
  add(10, reached);
  add(12, bit_12);
  add(13, power_ == Power::fault || homing_failed_);
  add(14, stands && (reached || (control_ & halt) != 0));
  add(15, referenced_);
  return word;
}

void Drive::tell() {
  std::uint16_t inputs = 0;
  for (std::uint8_t input = 1; input <= 4; ++input) {
    // Input 1 is bit 0. When the negative limit on input 1 and the home switch on input 3 are on,
    // the word is 1 + 4 = 5.
    if (is_on(get<std::uint16_t>(0x3007, input)))
      inputs = static_cast<std::uint16_t>(inputs | 1 << (input - 1));
  }
  // The position counter has 32 bits and runs over.
  const auto units = static_cast<std::int32_t>(static_cast<std::int64_t>(std::llround(position())));
  // Both bits can be set at once. With 0 in sub-index 8 and 100 in sub-index 10, a position of 50
  // gives 3, while 150 gives 1.
  const bool first_passed = units >= get<std::int32_t>(0x300b, 8);
  const bool second_passed = units <= get<std::int32_t>(0x300b, 10);

  set(0x6041, 0, status());
  set(0x6064, 0, units);
  set(0x606c, 0, static_cast<std::int32_t>(std::lround(speed_)));
  set(0x3008, 15, inputs);
  set(0x300b, 1, static_cast<std::uint16_t>((first_passed ? 1 : 0) | (second_passed ? 2 : 0)));
}

}  // namespace sim
