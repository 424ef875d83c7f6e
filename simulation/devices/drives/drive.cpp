#include "simulation/devices/drives/drive.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "simulation/devices/bits.h"

namespace sim {

using profile::Power;

namespace {

/// The objects of the profile, by their indexes.
enum ProfileObject : std::uint16_t {
  present_error = 0x603f,
  control_word = 0x6040,
  status_word = 0x6041,
  wanted_mode = 0x6060,
  shown_mode = 0x6061,
  actual_position = 0x6064,
  actual_velocity = 0x606c,
  target_torque = 0x6071,
  target_position = 0x607a,
  profile_velocity = 0x6081,
  acceleration = 0x6083,
  deceleration = 0x6084,
  homing_method = 0x6098,
  homing_speeds = 0x6099,
  target_velocity = 0x60ff,
};

// Ramps of the motor, in revolutions per second squared.
/// The ramp of a motor whose master has set the ramp 0, with which the motor could never change its speed.
constexpr double ramp_for_zero = 10;
/// The ramps for all changes of speed that do not follow the master's ramps, such as a quick stop.
constexpr Motor::Ramps steepest{.up = 1000, .down = 1000};
/// The ramps of a motor that has neither power nor a brake. The load takes such a motor along at once.
/// Without the load the motor runs out slowly.
constexpr Motor::Ramps friction{.up = 1000, .down = 10};

/// The revolutions that a blocked motor may be behind the place where it should be. More is a fault.
constexpr double largest_lag = 1;

/// How many units the motor is beside its target while it settles there, in this order. The target counts as
/// reached while the motor is one unit beside it at most.
constexpr int swings[] = {0, 3, -2, 1};

[[nodiscard]] constexpr bool is_powered(Power power) {
  return power == Power::enabled || power == Power::quick_stop;
}

}  // namespace

Drive::Drive(int id, const Make& make) : Node(id), make_(make), power_(make.switched_off) {
  // The device type: a servo drive with profile 402.
  define(0x1000, 0, to_bytes(std::uint32_t{0x0002'0192}), Access::read_only);
  define(present_error, 0, Bytes(2), Access::read_only);
  define(control_word, 0, Bytes(2));
  define(status_word, 0, Bytes(2), Access::read_only);
  define(wanted_mode, 0, Bytes(1));
  define(shown_mode, 0, Bytes(1), Access::read_only);
  define(actual_position, 0, Bytes(4), Access::read_only);
  define(actual_velocity, 0, Bytes(4), Access::read_only);
  if (make.has_torque_mode) define(target_torque, 0, Bytes(2));
  define(target_position, 0, Bytes(4));
  // The drive begins with these speeds, ramps and homing method, which a master can change. The speeds and
  // ramps are in the brand's own units. Method 27 looks for the home switch. The first homing speed is that
  // of the search for the switch, and the second is the speed off the switch again.
  define(profile_velocity, 0, to_bytes(std::uint32_t{60}));
  define(acceleration, 0, to_bytes(std::uint32_t{600}));
  define(deceleration, 0, to_bytes(std::uint32_t{600}));
  define(homing_method, 0, to_bytes(std::int8_t{27}));
  define(homing_speeds, 1, to_bytes(std::uint32_t{60}));
  define(homing_speeds, 2, to_bytes(std::uint32_t{6}));
  define(target_velocity, 0, Bytes(4));

  on_write(control_word, 0, [this](Bytes& value) {
    order_control(to_number<std::uint16_t>(value));
    return Abort::none;
  });
  on_write(wanted_mode, 0, [this](Bytes& value) { return order_mode(Mode{to_number<std::uint8_t>(value)}); });
}

// The functions by which the plant and the tests act on the drive and observe it.

void Drive::set_way(const Way& way) {
  const std::scoped_lock lock(state_mutex_);
  way_ = way;
}

void Drive::put_at(double revolutions) {
  const std::scoped_lock lock(state_mutex_);
  motor_.position = revolutions;
  target_ = next_target_ = std::nullopt;
}

double Drive::revolutions() const {
  const std::scoped_lock lock(state_mutex_);
  return motor_.position;
}

double Drive::rpm() const {
  const std::scoped_lock lock(state_mutex_);
  return motor_.speed * 60;
}

std::int32_t Drive::position() const {
  const std::scoped_lock lock(state_mutex_);
  return counted(units());
}

bool Drive::is_enabled() const {
  const std::scoped_lock lock(state_mutex_);
  return is_powered(power_);
}

int Drive::times_let_go() const {
  const std::scoped_lock lock(state_mutex_);
  return times_let_go_;
}

bool Drive::is_homing() const {
  const std::scoped_lock lock(state_mutex_);
  return homing_ != Homing::idle;
}

bool Drive::is_referenced() const {
  const std::scoped_lock lock(state_mutex_);
  return referenced_;
}

bool Drive::has_fault() const {
  const std::scoped_lock lock(state_mutex_);
  return power_ == Power::fault;
}

int Drive::torque() const {
  const std::scoped_lock lock(state_mutex_);
  const bool pulls = power_ == Power::enabled && mode_ == Mode::torque && !is_halted();
  return pulls ? get<std::int16_t>(target_torque) : 0;
}

void Drive::set_load_rpm(double rpm) {
  const std::scoped_lock lock(state_mutex_);
  load_speed_ = rpm / 60;
}

void Drive::set_input(int channel, bool on) {
  const std::scoped_lock lock(state_mutex_);
  set_bit(inputs_, channel - 1, on);
}

void Drive::fail(std::uint16_t error_code) {
  const std::scoped_lock lock(state_mutex_);
  stop_with(error_code);
  tell();
}

void Drive::stop_itself(std::uint16_t error_code) {
  const std::scoped_lock lock(state_mutex_);
  has_stopped_itself_ = true;
  report(error_code);
  follow_control_word();  // an enabled drive begins its quick stop here
  tell();
}

void Drive::show_error(bool shown) {
  const std::scoped_lock lock(state_mutex_);
  shows_error_ = shown;
}

void Drive::jam(bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  motor_.jammed = jammed;
}

void Drive::tolerate_lag(bool tolerated) {
  const std::scoped_lock lock(state_mutex_);
  tolerates_lag_ = tolerated;
}

void Drive::miss_targets_by(std::int32_t units) {
  const std::scoped_lock lock(state_mutex_);
  miss_ = units;
}

void Drive::cut_supply(bool cut) {
  const std::scoped_lock lock(state_mutex_);
  supply_cut_ = cut;
}

void Drive::cut_torque(bool cut) {
  const std::scoped_lock lock(state_mutex_);
  // When the torque comes back, the drive sends an empty emergency, which tells that the cause of its fault
  // is gone. The fault itself stays until the master resets it.
  const bool ends_emergency = torque_cut_ && !cut && get<std::uint16_t>(present_error) == make_.torque_cut;
  if (ends_emergency) raise({});
  // If the cut is a fault, the drive stops in the next work() at the latest.
  torque_cut_ = cut;
}

void Drive::ignore(Demand demand, bool ignored) {
  const std::scoped_lock lock(state_mutex_);
  set_bit(ignored_, static_cast<int>(demand), ignored);
}

void Drive::power_cycle() {
  {
    const std::scoped_lock lock(state_mutex_);
    referenced_ = false;
    forget();
  }
  // The node carries out this command by calling reset(), which takes the lock itself.
  command(NodeCommand::reset_node);
}

/// Puts the drive into the state in which it boots. Called when the master resets the node, and by
/// power_cycle(), which also takes the reference away.
void Drive::reset() {
  const std::scoped_lock lock(state_mutex_);
  power_ = make_.switched_off;
  mode_ = Mode::none;
  ordered_ = {};
  control_ = 0;
  motor_.speed = 0;
  drop_motion();
  homing_attained_ = has_stopped_itself_ = false;
  // The master must not see the state from before the restart any more.
  report_.forget();
  shown_mode_.forget();
  set(present_error, 0, std::uint16_t{0});
  tell();
}

// The functions that take the master's orders and obey them.

/// Refuses a transfer by which the master writes the scaling, the homing method or the mode during a motion.
/// Only the present mode may always be written again.
Abort Drive::admit(const Transfer& transfer) {
  const auto& [index, sub_index, written] = transfer;
  const auto& scaling = make_.scaling;
  const bool is_scaling = index == scaling.index && sub_index >= scaling.first && sub_index <= scaling.last;
  const bool must_wait = is_scaling || index == homing_method || index == wanted_mode;
  if (!written || !must_wait) return Abort::none;
  const std::scoped_lock lock(state_mutex_);
  const bool is_present_mode = index == wanted_mode && Mode{to_number<std::uint8_t>(*written)} == mode_;
  return is_in_motion() && !is_present_mode ? Abort::wrong_state : Abort::none;
}

void Drive::order_control(std::uint16_t control) {
  const std::scoped_lock lock(state_mutex_);
  ordered_.control = control;
  look_at_once();
}

Abort Drive::order_mode(Mode mode) {
  const bool is_known = mode == Mode::none || mode == Mode::position || mode == Mode::velocity ||
                        mode == Mode::homing || (mode == Mode::torque && make_.has_torque_mode);
  if (!is_known) return Abort::wrong_value;
  const std::scoped_lock lock(state_mutex_);
  ordered_.mode = mode;
  look_at_once();
  return Abort::none;
}

void Drive::look_at_once() {
  if (pace_.look != 0) return;
  look();
  tell();
}

void Drive::look() {
  // A new mode waits until the motion is over. A test can also make the drive keep its mode.
  if (ordered_.mode != mode_ && !is_in_motion() && !ignores(Demand::mode)) {
    mode_ = ordered_.mode;
    // The last target has to be forgotten. Otherwise the drive could hold the motor there in the new mode.
    drop_motion();
  }
  take_control_word(ordered_.control);
}

void Drive::take_control_word(std::uint16_t control) {
  // Only a bit that was off at the last look, and is on now, resets an error or begins a motion.
  const int rising = control & ~std::exchange(control_, control);
  const bool has_error = power_ == Power::fault || has_stopped_itself_;
  // While the torque is cut, the drive refuses a reset. A test can also make the drive ignore a reset.
  const bool resets = (rising & profile::reset_fault) != 0 && !torque_cut_ && !ignores(Demand::fault_reset);
  if (has_error && resets) {
    if (power_ == Power::fault) power_ = make_.switched_off;
    has_stopped_itself_ = false;
    set(present_error, 0, std::uint16_t{0});
    raise({});  // an empty emergency tells that the error is over
  }
  // The power comes before the motion, because one control word can order both. But if the pace gives the
  // power-up some time, the motor does not have its power yet, and no motion begins.
  follow_control_word();
  // The master switches the start bit off when it has seen that the drive has taken the set-point. Then the
  // drive ends its acknowledgement.
  if ((control & profile::start) == 0) acknowledged_ = false;
  if (power_ == Power::enabled && (rising & profile::start) != 0 && !ignores(Demand::start)) {
    if (mode_ == Mode::position) start_positioning();
    if (mode_ == Mode::homing) start_homing();
  }
}

bool Drive::ignores(Demand demand) const {
  return has_bit(ignored_, static_cast<int>(demand));
}

bool Drive::is_halted() const {
  return power_ == Power::enabled && (control_ & profile::halt) != 0 && !ignores(Demand::halt);
}

bool Drive::is_in_motion() const {
  // In torque mode the load decides how the motor turns. So the motor can stand and still pull.
  const bool pulls =
      mode_ == Mode::torque && power_ == Power::enabled && get<std::int16_t>(target_torque) != 0;
  // A halted motion goes on after the halt. But once the motor stands, the drive counts as being at rest.
  const bool is_under_way = homing_ != Homing::idle || (target_ && !motor_.stands_at(*target_));
  return pulls || motor_.speed != 0 || (is_under_way && !is_halted());
}

Power Drive::allowed_power() const {
  if (supply_cut_ || torque_cut_ || ignores(Demand::ready)) return Power::disabled;
  if (is_powered(power_)) {
    // The master orders a quick stop by switching the bit `no_quick_stop` off, but not `enable_voltage`.
    const bool quick_stop =
        (control_ & (profile::enable_voltage | profile::no_quick_stop)) == profile::enable_voltage;
    // A test can make the drive ignore a quick stop, or all other orders to take the power from the motor.
    // The motor then keeps its power.
    if (ignores(quick_stop ? Demand::quick_stop : Demand::disable)) return Power::enabled;
    // For a quick stop the motor needs its power until it stands. Drives of some brands also keep the power
    // after that.
    if (quick_stop && (make_.holds_quick_stop || motor_.speed != 0)) return Power::quick_stop;
  }
  const Power allowed = profile::allowed_by(control_);
  // Drives of some brands show the state `ready` while their master wants no power.
  if (allowed == Power::disabled) return make_.switched_off;
  // After an error that is no fault the master has to reset the drive before it can be enabled again. Until
  // then a motor that has power keeps it, but only to stop and to stand.
  if (has_stopped_itself_) return is_powered(power_) ? Power::quick_stop : Power::ready;
  return ignores(Demand::enable) ? Power::ready : allowed;
}

void Drive::follow_control_word() {
  if (power_ == Power::fault) return;
  const bool had_power = is_powered(power_);
  // Without torque, a drive fails when its motor has power. Drives of some brands also fail when the master
  // asks for power.
  if (torque_cut_ && (had_power || (control_ & make_.torque_cut_fails_on) != 0))
    return stop_with(make_.torque_cut);
  if (supply_cut_ && had_power) return stop_with(make_.supply_cut);

  const Power allowed = allowed_power();
  // While no power-up is under way, the end of an earlier one is forgotten. So the next power-up takes its
  // full time again.
  if (allowed != Power::enabled || had_power) powered_at_ms_.reset();
  const bool is_powering_up = allowed == Power::enabled && !had_power && !has_powered_up();
  power_ = is_powering_up ? power_on_the_way() : allowed;
  if (power_ == Power::enabled) return;
  drop_motion();
  // During a quick stop the motor still has power, with which it brakes.
  if (power_ == Power::quick_stop) return;

  // A master should take the power only from a motor that stands. Tests read how often it did not.
  constexpr double creeping = 0.2;  // revolutions per second; a slower motor counts as standing
  if (had_power && std::abs(motor_.speed) > creeping) ++times_let_go_;
  let_go();
}

bool Drive::has_powered_up() {
  if (!powered_at_ms_) powered_at_ms_ = plat::ticks_ms() + pace_.power;
  return plat::ticks_ms() >= *powered_at_ms_;
}

/// On its way to `enabled` the drive shows each state that it passes. When a master gives a new order
/// meanwhile, it must not take such a state for the answer to that order.
Power Drive::power_on_the_way() const {
  const std::int64_t begun_ms = *powered_at_ms_ - pace_.power;
  // For the time of one look the drive is ready. Then it is switched on, until the motor has power.
  return plat::ticks_ms() < begun_ms + pace_.look ? Power::ready : Power::switched_on;
}

void Drive::drop_motion() {
  target_ = next_target_ = std::nullopt;
  homing_ = Homing::idle;
  acknowledged_ = homing_refused_ = false;
  steps_to_show_ = steps_to_settle_ = 0;
}

void Drive::let_go() {
  if (make_.has_brake) motor_.speed = 0;
}

Emergency Drive::emergency_of(std::uint16_t error_code) const {
  return {.code = error_code, .error_register = 1};  // bit 0 of the register stands for any kind of error
}

void Drive::stop_with(std::uint16_t error_code) {
  power_ = Power::fault;
  // Without supply or torque the drive cannot stop the motor. At any other fault it stops the motor at once.
  if (supply_cut_ || torque_cut_) {
    let_go();
  } else {
    motor_.speed = 0;
  }
  drop_motion();
  report(error_code);
}

void Drive::stop_at_limit(std::uint16_t error_code) {
  if (!make_.keeps_power_at_limit) return stop_with(error_code);
  // The drive reports the error only once, although the motor may stay at the switch.
  if (std::exchange(has_stopped_itself_, true)) return;
  report(error_code);
  follow_control_word();  // an enabled drive begins its quick stop here
}

void Drive::report(std::uint16_t error_code) {
  const Emergency emergency = emergency_of(error_code);
  set(present_error, 0, emergency.code);
  if (emergency.code != 0) raise(emergency);
}

void Drive::start_positioning() {
  // The drive drops this set-point when another one already waits for the end of the present positioning.
  if (next_target_) return;
  // The position counter can run over, but the motor's way goes on. So an absolute target counts from the
  // nearest place where the counter reads 0, and a relative one from where the motor is.
  const std::int64_t now = units();
  const bool is_relative = (control_ & profile::relative) != 0;
  const std::int64_t origin = is_relative ? now : now - counted(now);
  // A test can have the motor stop `miss_` units beside the target.
  const auto wanted_units = static_cast<double>(origin + get<std::int32_t>(target_position) + miss_);
  // The motor first goes to its present target, unless the master wants the new one at once.
  const bool waits = (control_ & profile::immediately) == 0 && target_ && !motor_.stands_at(*target_);
  // A slow drive shows late that a new motion has begun. So if the status shows "target reached" now, it goes
  // on doing so for the time of one look.
  if (has_reached_target()) leaves_target_at_ms_ = plat::ticks_ms() + pace_.look;
  (waits ? next_target_ : target_) = zero_ + wanted_units / scale().units_per_revolution;
  // `acknowledged_` shows in bit 12 of the status, and tells the master that the drive has taken the
  // set-point. `just_started_` keeps a standing motor where it is in the next work(), because the time
  // for which that work() moves the motor began before this order.
  acknowledged_ = just_started_ = true;
  acknowledged_at_ms_ = plat::ticks_ms() + pace_.take;
  // However short its way is, a positioning shows as running for this time.
  steps_to_show_ = shortest_motion_steps;
  steps_to_settle_ = 0;  // the motor swings no more around the previous target
}

void Drive::start_homing() {
  const int method = get<std::int8_t>(homing_method);
  // The methods 1 to 14 also look for the index pulse of the motor's encoder, and 17 to 30 do the same
  // without that. The simulated motor has no index pulse, so here 17 is the same as 1, and so on.
  const int kind = method > 16 && method <= 30 ? method - 16 : method;
  const bool on_the_spot = method == 35 || method == 37;
  homing_attained_ = false;
  homing_refused_ = !on_the_spot && (kind < 1 || kind > 14);
  if (homing_refused_) return;  // the reference of an earlier homing stays
  homing_switch_ = kind == 1 ? Switch::negative_limit : kind == 2 ? Switch::positive_limit : Switch::home;
  homing_ = on_the_spot ? Homing::arrived : Homing::searching;
  referenced_ = false;
  just_started_ = true;  // the next work() counts time from before this order, in which the motor stood
  steps_to_show_ = shortest_motion_steps;
}

// The functions that move the motor.

void Drive::mind_master() {
  // This control word asks for a quick stop: the voltage is on, and the bit `no_quick_stop` is off.
  constexpr std::uint16_t quick_stop = profile::enable_voltage;
  // A node follows orders only while it has a master.
  const bool has_master = keeps_orders();
  const bool has_lost_master = std::exchange(had_master_, has_master) && !has_master;
  // `ordered_` changes too. Otherwise the drive would obey the master's last order again at its next look.
  if (has_lost_master) ordered_.control = control_ = quick_stop;
  // Once this quick stop has brought the motor to rest, the drive switches the power off.
  const bool has_stopped = !has_master && control_ == quick_stop && motor_.speed == 0;
  if (has_stopped) ordered_.control = control_ = 0;
}

/// Lets the drive follow the time that has passed since the last call: looks at the master's orders, moves
/// the motor, and shows the new state. Called about once a millisecond by Node::run().
void Drive::work() {
  const std::scoped_lock lock(state_mutex_);
  mind_master();
  if (looks_.is_due()) look();
  // The power state can also change without a new order: a power-up takes its time, and the supply or the
  // torque may have been cut.
  follow_control_word();

  // When a motion has just begun, the time that has passed counts as the time before its command. So a motor
  // that stood does not move yet. But a motor that was already turning has gone on turning in that time.
  const int passed = steps_.take();
  const int steps = std::exchange(just_started_, false) && motor_.speed == 0 ? 0 : passed;
  if (steps > 0 && is_powered(power_)) {
    const Settings given = settings();
    for (int i = 0; i < steps && power_ != Power::fault; ++i) step(given);
  } else {
    // Without power a motor that has no brake turns as its load turns it. When the load does not turn it,
    // friction slowly stops the motor.
    const double speed = make_.has_brake ? 0 : load_speed_;
    for (int i = 0; i < steps && (motor_.speed != 0 || speed != 0); ++i) motor_.run_at(speed, friction);
  }
  tell();
}

Drive::Settings Drive::settings() const {
  const double unit = scale().rpm_per_speed_unit / 60;  // one unit of speed in revolutions per second
  // With the ramp 0 the motor could never change its speed, so another ramp takes its place.
  const auto ramp = [&](std::uint16_t index) {
    const auto given = get<std::uint32_t>(index);
    return given == 0 ? ramp_for_zero : given * unit;
  };
  return {.ramps = {.up = ramp(acceleration), .down = ramp(deceleration)},
          .profile_speed = get<std::uint32_t>(profile_velocity) * unit,
          .target_speed = get<std::int32_t>(target_velocity) * unit,
          .search_speed = get<std::uint32_t>(homing_speeds, 1) * unit,
          .leave_speed = get<std::uint32_t>(homing_speeds, 2) * unit};
}

void Drive::step(const Settings& settings) {
  // Even the shortest positioning or homing has to show as running for a while. This counts down what is left
  // of that time.
  steps_to_show_ = std::max(steps_to_show_ - 1, 0);
  // The motor follows the first of these rules that applies. By the first rule a test can make the motor keep
  // its speed. In torque mode the load decides how fast the motor turns.
  if (ignores(Demand::slow_down) && motor_.speed != 0) {
    motor_.run_at(motor_.speed, steepest);
  } else if (power_ == Power::quick_stop) {
    motor_.run_at(0, steepest);
  } else if (mode_ == Mode::torque) {
    motor_.run_at(is_halted() ? 0 : load_speed_, steepest);
  } else if (is_halted()) {
    motor_.run_at(0, settings.ramps);
  } else if (target_) {
    step_positioning(settings);
  } else if (homing_ != Homing::idle) {
    step_homing(settings);
  } else {
    motor_.run_at(mode_ == Mode::velocity ? settings.target_speed : 0, settings.ramps);
  }
  // In torque mode the load decides how the motor turns, so the motor cannot be behind.
  const bool minds_lag = mode_ != Mode::torque && !tolerates_lag_;
  if (minds_lag && motor_.lag > largest_lag) stop_with(make_.following_error);
  // In homing mode the motor may reach the limit switches, because some methods look for them.
  if (mode_ == Mode::homing) return;
  if (motor_.speed > 0 && is_on(Switch::positive_limit)) stop_at_limit(make_.positive_limit);
  if (motor_.speed < 0 && is_on(Switch::negative_limit)) stop_at_limit(make_.negative_limit);
}

void Drive::step_positioning(const Settings& settings) {
  const bool had_arrived = motor_.stands_at(*target_);
  motor_.run_to(*target_, settings.profile_speed, settings.ramps);
  steps_to_settle_ = std::max(steps_to_settle_ - 1, 0);
  if (had_arrived || !motor_.stands_at(*target_)) return;
  // The motor has arrived in this step. For a while the drive now shows positions that swing around the true
  // one. If another set-point has waited for the arrival, it becomes the new target at once.
  steps_to_settle_ = pace_.settle;
  if (next_target_) target_ = std::exchange(next_target_, std::nullopt);
}

void Drive::step_homing(const Settings& settings) {
  const double towards = homing_switch_ == Switch::positive_limit ? 1 : -1;
  const bool on = is_on(homing_switch_);
  if (homing_ == Homing::searching && on) homing_ = Homing::leaving;
  if (homing_ == Homing::leaving && !on) homing_ = Homing::arrived;

  if (homing_ == Homing::searching) {
    motor_.run_at(towards * settings.search_speed, settings.ramps);
    // The motor looks for the home switch on its way down, and this switch is on everywhere below `home`. So
    // a motor that reaches the lower end of its way while the switch is off has no home switch to find.
    const bool has_missed_home =
        homing_switch_ == Switch::home && is_on(Switch::negative_limit) && !is_on(Switch::home);
    if (has_missed_home) stop_with(make_.homing_failed);
  } else if (homing_ == Homing::leaving) {
    motor_.run_at(-towards * settings.leave_speed, settings.ramps);
  } else {
    motor_.speed = 0;
    // Every homing shows as running for a while, also when the motor has nowhere to go.
    if (steps_to_show_ > 0) return;
    // From now on the drive's position at this place is home_position().
    zero_ = motor_.position - home_position() / scale().units_per_revolution;
    homing_ = Homing::idle;
    homing_attained_ = referenced_ = true;
  }
}

bool Drive::is_on(Switch which) const {
  if (which == Switch::home) return motor_.position < way_.home;
  return which == Switch::positive_limit ? motor_.position >= way_.to : motor_.position <= way_.from;
}

std::int64_t Drive::units() const {
  return std::llround((motor_.position - zero_) * scale().units_per_revolution);
}

std::int32_t Drive::counted(std::int64_t units) const {
  constexpr double range_of_32_bits = 4'294'967'296;
  // This is 0 for a brand whose counter uses all of its 32 bits.
  const double own_range = make_.counted_turns * scale().units_per_revolution;
  const double range = own_range != 0 ? own_range : range_of_32_bits;
  const auto position = static_cast<double>(units);
  // Half of the range lies below 0. This takes away as many whole ranges as the counter has run over.
  return static_cast<std::int32_t>(std::llround(position - range * std::floor(position / range + 0.5)));
}

// The functions that work out what the master sees of the drive.

int Drive::swing() const {
  if (steps_to_settle_ == 0) return 0;
  constexpr int count = std::size(swings);
  // The time to settle is divided evenly among the values of `swings`, in their order.
  return swings[count - 1 - (steps_to_settle_ - 1) * count / pace_.settle];
}

bool Drive::has_reached_target() const {
  const bool stands = motor_.speed == 0;
  if (is_halted()) return stands;
  if (mode_ == Mode::velocity) return motor_.speed == settings().target_speed;
  if (mode_ == Mode::homing) return homing_ == Homing::idle;
  if (!target_) return stands;
  // A new positioning has just begun, but the status still shows the end of the motion before.
  if (plat::ticks_ms() < leaves_target_at_ms_) return true;
  // Even a very short positioning shows as running until `steps_to_show_` is 0. Then the motor may still
  // swing around its target. One unit beside the target counts as reached.
  return steps_to_show_ == 0 && !next_target_ && motor_.stands_at(*target_) && std::abs(swing()) <= 1;
}

bool Drive::bit_12() const {
  const bool shows_taken = plat::ticks_ms() >= acknowledged_at_ms_;
  // In position mode the bit also stays on while a further set-point waits.
  if (mode_ == Mode::position) return (acknowledged_ && shows_taken) || next_target_;
  if (mode_ == Mode::velocity) return motor_.speed == 0;
  return mode_ == Mode::homing && homing_attained_;
}

void Drive::tell() {
  const bool stands = motor_.speed == 0;
  const bool reached = has_reached_target();
  const bool error = power_ == Power::fault || homing_refused_ || shows_error_ || has_stopped_itself_;
  // Bit 4 shows the supply, bit 9 that the master controls the drive, bit 10 "target reached", and bit 13 an
  // error. The meaning of bit 12 depends on the mode, see bit_12().
  const auto status = static_cast<std::uint16_t>(
      static_cast<std::uint16_t>(power_) | bit_if(4, !supply_cut_) | bit_if(9, true) | bit_if(10, reached) |
      bit_if(12, bit_12()) | bit_if(13, error));
  // The master sees a change only after the time that the pace gives. So `shown` can be an older report than
  // the one that is made here.
  const Report& shown = report_.show(
      {.status = status,
       .position = counted(units() + swing()),
       .velocity = static_cast<std::int32_t>(std::lround(motor_.speed * 60 / scale().rpm_per_speed_unit)),
       .inputs = inputs_,
       .home_switch = is_on(Switch::home),
       .positive_limit = is_on(Switch::positive_limit),
       .negative_limit = is_on(Switch::negative_limit),
       .halted = is_halted(),
       // This stays false while the master orders a halt that the drive does not obey.
       .motion_ended = stands && reached && (is_halted() || (control_ & profile::halt) == 0),
       .referenced = referenced_,
       .supply_cut = supply_cut_,
       .torque_cut = torque_cut_});

  set(actual_position, 0, shown.position);
  set(actual_velocity, 0, shown.velocity);
  set(shown_mode, 0, static_cast<std::uint8_t>(shown_mode_.show(mode_)));
  // tell_own() belongs to the derived class, Lxm32Drive or MktDrive. It fills the objects that only this
  // brand of drive has, and may add bits of its own to the status word.
  set(status_word, 0, tell_own(shown));
}

}  // namespace sim
