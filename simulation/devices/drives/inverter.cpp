#include "simulation/devices/drives/inverter.h"

#include <utility>

#include "simulation/devices/bits.h"

namespace sim {

namespace {

/// The ramps of the inverter's motor, in revolutions per second squared.
constexpr Motor::Ramps ramps{.up = 100, .down = 500};

}  // namespace

Inverter::Inverter(int id, std::uint16_t control_index, std::uint8_t control_sub_index, int reset_bit)
    : Node(id), reset_bit_(reset_bit), looks_(pace().look), is_slow_(pace().look != 0) {
  define(control_index, control_sub_index, Bytes(2));
  on_write(control_index, control_sub_index, [this](Bytes& value) {
    const std::scoped_lock lock(state_mutex_);
    last_order_ = to_number<std::uint16_t>(value);
    // A slow inverter takes the control word later, in work().
    if (!is_slow_) take_control_word();
    return Abort::none;
  });
}

double Inverter::rpm() const {
  const std::scoped_lock lock(state_mutex_);
  return motor_.speed * 60;
}

double Inverter::revolutions() const {
  const std::scoped_lock lock(state_mutex_);
  return motor_.position;
}

bool Inverter::has_fault() const {
  const std::scoped_lock lock(state_mutex_);
  return condition_.fault;
}

void Inverter::set_input(int channel, bool on) {
  const std::scoped_lock lock(state_mutex_);
  set_bit(condition_.inputs, channel - 1, on);
}

void Inverter::fail(std::uint16_t error_code, std::uint8_t error_register) {
  const std::scoped_lock lock(state_mutex_);
  condition_.fault = true;
  motor_.speed = 0;
  if (error_code != 0) raise({.code = error_code, .error_register = error_register});
}

void Inverter::jam(bool jammed) {
  const std::scoped_lock lock(state_mutex_);
  motor_.jammed = jammed;
}

void Inverter::cut_supply(bool cut) {
  const std::scoped_lock lock(state_mutex_);
  condition_.supply_cut = cut;
}

void Inverter::ignore(Demand demand, bool ignored) {
  const std::scoped_lock lock(state_mutex_);
  set_bit(ignored_, static_cast<int>(demand), ignored);
}

void Inverter::take_control_word() {
  // A fault is reset only when the master switches the reset bit on, and not for as long as the bit stays on.
  const bool was_set = has_bit(std::exchange(condition_.control, last_order_), reset_bit_);
  const bool resets = has_bit(last_order_, reset_bit_) && !was_set;
  if (resets && condition_.fault && !has_bit(ignored_, static_cast<int>(Demand::fault_reset))) {
    condition_.fault = false;
    raise({});  // an empty emergency tells that the error is over
  }
}

/// Lets the inverter follow the time that has passed since the last call: turns the motor, and shows the new
/// state. A slow inverter also obeys its control word here. Called about once a millisecond by Node::run().
void Inverter::work() {
  const std::scoped_lock lock(state_mutex_);
  // The master is lost when the node is not operational, or its cable has been pulled for too long.
  const bool has_master = keeps_orders();
  const bool loses_master = std::exchange(had_master_, has_master) && !has_master;
  // An inverter that loses its master drops the control word, which stops the motor. A control word that the
  // master sends after that counts again.
  if (loses_master) condition_.control = last_order_ = 0;
  if (is_slow_ && looks_.is_due()) take_control_word();

  // From here on speeds are in revolutions per second.
  double wanted = condition_.fault || condition_.supply_cut ? 0 : wanted_rpm(condition_) / 60;
  // A test can make a turning motor keep its speed, whatever speed is wanted.
  if (has_bit(ignored_, static_cast<int>(Demand::slow_down)) && motor_.speed != 0) wanted = motor_.speed;
  // There is one step for each millisecond since the last call of work().
  for (int steps = steps_.take(); steps > 0; --steps) motor_.run_at(wanted, ramps);
  tell(condition_, motor_.speed * 60);
}

}  // namespace sim
