#include "simulation/devices/drives/lxm32_drive.h"

#include "platform/clock.h"
#include "simulation/devices/bits.h"

namespace sim {

namespace {

/// The objects that only this brand has, by their indexes.
enum OwnObject : std::uint16_t {
  identity = 0x3001,  ///< the versions, the access code, the warm start and the name of the dictionary
  orders = 0x3004,
  scaling = 0x3006,
  input_functions = 0x3007,
  wires = 0x3008,  ///< the drive's own digital inputs and outputs
  position_registers = 0x300b,
  motor_data = 0x300d,
  diagnosis = 0x301c,
  io_module = 0x304f,
};

// Sub-indexes of these objects. `value_1` and `value_2` hold the values of the position registers 1 and 2.
constexpr std::uint8_t access_code = 11, warm_start = 29;               // of `identity`
constexpr std::uint8_t own_inputs = 15, own_outputs = 17;               // of `wires`
constexpr std::uint8_t register_status = 1, value_1 = 8, value_2 = 10;  // of `position_registers`
constexpr std::uint8_t last_warning = 9, present_warnings = 12;         // of `diagnosis`
constexpr std::uint8_t module_inputs = 53, module_outputs = 55;         // of `io_module`

// The functions of a digital input, which say what is wired to it.
constexpr std::uint16_t free_input = 1;
constexpr std::uint16_t home_switch = 21;
constexpr std::uint16_t positive_limit = 22;
constexpr std::uint16_t negative_limit = 23;

constexpr int first_module_channel = 10;  ///< the channels below this one are the drive's own
constexpr std::uint8_t save_order = 1;  ///< the sub-index of `orders` by which a master saves the parameters
constexpr std::int64_t order_ms = 150;  ///< an order takes so long
constexpr std::int32_t usual_units = 131072;  ///< units in a revolution until a master changes the scaling

/// A range of objects, by their indexes.
struct Range {
  std::uint16_t first;
  std::uint16_t last;
};
/// The objects that a dictionary may write.
constexpr Range dictionary[] = {
    {0x3005, 0x3008}, {0x300b, 0x300b}, {0x3011, 0x3013}, {0x301b, 0x301b}, {0x301e, 0x301e},
    {0x3022, 0x3023}, {0x3028, 0x3028}, {0x302e, 0x302e}, {0x303b, 0x303b}, {0x605d, 0x605d},
    {0x6065, 0x6065}, {0x6067, 0x6068}, {0x606d, 0x606e}, {0x607d, 0x607d}, {0x607f, 0x607f},
};
/// The objects that a dictionary may write in the model M only.
constexpr Range module_dictionary[] = {{0x304f, 0x3050}, {0x305b, 0x3060}};

/// Parameters that begin as 0 and have a fixed length: the sub-indexes `first` to `last` of one object, each
/// `size` bytes long. Rows without a comment are parameters that the program writes at each start. They have
/// no effect here.
struct Parameters {
  std::uint16_t index;
  std::uint8_t first;
  std::uint8_t last;
  std::size_t size;
};
constexpr Parameters parameters[] = {
    {scaling, 3, 3, 2},
    {scaling, 6, 6, 2},    // puts a new scaling into force; the simulated drive does not wait for that
    {scaling, 13, 13, 2},  // jerk
    {scaling, 61, 61, 2},
    {wires, own_outputs, own_outputs, 2},  // digital outputs
    {position_registers, 2, 5, 2},
    {position_registers, value_1, value_1, 4},  // value of register 1
    {position_registers, value_2, value_2, 4},  // value of register 2
    {position_registers, 12, 15, 2},
    {position_registers, 18, 21, 4},
    {0x3011, 12, 12, 2},  // current limit
    {0x3028, 11, 11, 4},  // position after a homing
    {0x3041, 11, 14, 2},
    {0x6087, 0, 0, 4},  // torque slope
};

}  // namespace

/// Tells the base Drive what is different in this brand, with the error codes of its faults, and defines the
/// objects that only this brand has.
Lxm32Drive::Lxm32Drive(int id, Model model)
    : Drive(id, {.switched_off = profile::Power::ready,
                 .holds_quick_stop = true,
                 .has_brake = false,
                 .has_torque_mode = true,
                 .keeps_power_at_limit = true,
                 .counted_turns = 32'768,
                 .torque_cut_fails_on = 0,  // while the motor has no power, a cut of the torque is no fault
                 .torque_cut = 0x1300,
                 .supply_cut = 0x3202,
                 .positive_limit = 0xa302,
                 .negative_limit = 0xa303,
                 .homing_failed = 0xa324,
                 .following_error = 0xa320,
                 // A master sets the unit of positions by these sub-indexes, but not during a motion.
                 .scaling = {scaling, /*first=*/6, /*last=*/8}}),
      has_module_(model == Model::m),
      dictionary_name_(*this, {{identity, 39}, {identity, 40}, {identity, 41}, {identity, 42}}) {
  set_version(91200, 124, 1);
  set_motor_type(15'732'101);
  set_access_code("SIMU");
  define_parameters();
  define_process_data();
  define_orders();
}

void Lxm32Drive::define_parameters() {
  // What a dictionary writes has no effect here, unless the object is also defined below.
  for (const auto [first, last] : dictionary) accept_parameters(first, last);
  for (const auto& [index, first, last, size] : parameters) {
    for (std::uint8_t sub_index = first; sub_index <= last; ++sub_index)
      define(index, sub_index, Bytes(size));
  }
  define(scaling, 7, to_bytes(usual_units));
  define(scaling, 8, to_bytes(std::int32_t{1}));
  define(scaling, 64, to_bytes(std::uint32_t{16}));  // standstill window, in units
  define(input_functions, 1, to_bytes(negative_limit));
  define(input_functions, 2, to_bytes(positive_limit));
  define(input_functions, 3, to_bytes(home_switch));
  define(input_functions, 4, to_bytes(free_input));
  define(wires, own_inputs, Bytes(2), Access::read_only);
  define(position_registers, register_status, Bytes(2), Access::read_only);
  define(motor_data, 6, to_bytes(std::uint16_t{1000}), Access::read_only);  // highest current
  define(diagnosis, 8, Bytes(4), Access::read_only);                        // latched signals
  define(diagnosis, last_warning, Bytes(2), Access::read_only);
  define(diagnosis, present_warnings, Bytes(4), Access::read_only);
  if (!has_module_) return;

  for (const auto [first, last] : module_dictionary) accept_parameters(first, last);
  // In both lists the module's two analog channels come first, and then the word of all its digital channels.
  for (const std::uint8_t input : Bytes{1, 5, module_inputs})
    define(io_module, input, Bytes(2), Access::read_only);
  for (const std::uint8_t output : Bytes{36, 46, module_outputs}) define(io_module, output, Bytes(2));
}

void Lxm32Drive::define_process_data() {
  // The drive sends its status, its position, mode, speed and inputs. It also tells which of the positions in
  // its position registers 1 and 2 it has passed.
  map_sent(1, 0x180, {{0x6041, 0, 16}, {position_registers, register_status, 16}, {0x6064, 0, 32}});
  map_sent(2, 0x280, {{0x6061, 0, 8}});
  map_sent(3, 0x380, {{0x6064, 0, 32}, {0x606c, 0, 32}});
  map_sent(4, 0x480, {{wires, own_inputs, 16}});
  // The drive receives its outputs, behind commands for two further position registers, which have no effect
  // here. Then come the target, speed and ramps of a positioning, and last the control word, the target
  // torque and the target speed.
  map_received(1, 0x200,
               {{position_registers, 12, 16}, {position_registers, 13, 16}, {wires, own_outputs, 16}});
  map_received(2, 0x300, {{0x607a, 0, 32}, {0x6081, 0, 32}});
  map_received(3, 0x400, {{0x6083, 0, 32}, {0x6084, 0, 32}});
  map_received(4, 0x500, {{0x6040, 0, 16}, {0x6071, 0, 16}, {0x60ff, 0, 32}});
  // The first message carries the status, the passed registers and the position. A change of the position
  // alone does not send this message.
  set_triggers(1, 0b011);
}

void Lxm32Drive::define_orders() {
  // The orders 15 and 16 belong to the download of a dictionary for the motor.
  for (const std::uint8_t order : Bytes{save_order, 15, 16}) {
    define(orders, order, Bytes(order == save_order ? 2 : 4));
    on_write(orders, order, [this, order](Bytes&) { return take_order(order); });
    // An order reads as it was written until it has been carried out, and then as 0. A test can choose an
    // order that is never carried out, see hang_in_order().
    on_read(orders, order, [this, order](Bytes given) {
      const bool is_done = order != hanging_order_ && plat::ticks_ms() >= order_done_at_ms_;
      return is_done ? Bytes(given.size()) : given;
    });
  }

  define(identity, access_code, Bytes(4), Access::write_only);
  on_write(identity, access_code, [this](Bytes& code) {
    got_access_code_ = to_number<std::uint32_t>(code) == access_code_;
    return is_open() ? Abort::none : Abort::wrong_value;
  });

  define(identity, warm_start, Bytes(2));
  on_write(identity, warm_start, [this](Bytes& value) {
    constexpr std::uint16_t restart_key = 0xa55a;
    if (to_number<std::uint16_t>(value) != restart_key) return Abort::wrong_value;
    if (!is_open()) return Abort::wrong_state;
    power_cycle();
    return Abort::none;
  });
}

Abort Lxm32Drive::take_order(std::uint8_t sub_index) {
  constexpr std::uint16_t restart_needed = 0x110e;  // the warning by which the drive asks for a restart
  if (sub_index == save_order) {
    // The simulated drive never loses its other parameters, so only the dictionary's name has to be saved.
    dictionary_name_.save();
    if (asks_for_restart_) set(diagnosis, last_warning, restart_needed);
  } else if (!is_open()) {
    return Abort::wrong_state;
  }
  order_done_at_ms_ = plat::ticks_ms() + order_ms;
  return Abort::none;
}

bool Lxm32Drive::is_open() const {
  return access_code_ == 0 || got_access_code_;
}

void Lxm32Drive::forget() {
  dictionary_name_.restore();
  got_access_code_ = false;
  set(diagnosis, last_warning, std::uint16_t{0});
}

bool Lxm32Drive::output(int channel) const {
  if (channel < first_module_channel) return has_bit(get<std::uint16_t>(wires, own_outputs), channel - 1);
  return has_bit(get<std::uint16_t>(io_module, module_outputs), channel - first_module_channel);
}

void Lxm32Drive::set_analog_input(int channel, std::int16_t value) {
  // The sub-indexes 1 and 5 belong to the analog inputs 11 and 12.
  if (has_module_) set(io_module, channel == 11 ? 1 : 5, value);
}

std::int16_t Lxm32Drive::analog_output(int channel) const {
  // The sub-indexes 36 and 46 belong to the analog outputs 11 and 12.
  return get<std::int16_t>(io_module, channel == 11 ? 36 : 46);
}

void Lxm32Drive::set_version(std::uint32_t program, std::uint16_t version, std::uint16_t revision) {
  define(identity, 1, to_bytes(program), Access::read_only);
  define(identity, 2, to_bytes(version), Access::read_only);
  define(identity, 4, to_bytes(revision), Access::read_only);
}

void Lxm32Drive::set_motor_type(std::uint32_t number) {
  define(motor_data, 2, to_bytes(number), Access::read_only);
}

void Lxm32Drive::set_warnings(std::uint32_t bits) {
  warnings_ = bits;
}

void Lxm32Drive::set_access_code(std::string_view letters) {
  access_code_ = to_number<std::uint32_t>(to_bytes(letters));
}

void Lxm32Drive::ask_for_restart(bool asks) {
  asks_for_restart_ = asks;
}

void Lxm32Drive::hang_in_order(std::uint8_t sub_index) {
  hanging_order_ = sub_index;
}

Drive::Scale Lxm32Drive::scale() const {
  const auto units = get<std::int32_t>(scaling, 7);
  const auto turns = get<std::int32_t>(scaling, 8);
  // Unless both numbers are above 0, the usual units hold.
  return {.units_per_revolution = units > 0 && turns > 0 ? static_cast<double>(units) / turns : usual_units,
          .rpm_per_speed_unit = 1};
}

std::int32_t Lxm32Drive::home_position() const {
  constexpr std::uint8_t position_after_homing = 11;
  return get<std::int32_t>(0x3028, position_after_homing);
}

/// Puts the drive's inputs, its passed position registers and its warnings into the objects that the master
/// reads. Returns the status word, after the brand's own bits were added.
std::uint16_t Lxm32Drive::tell_own(const Report& report) {
  // An input is on when set_input() has switched it on, or because of the switch that is wired to it. Limit
  // switches are normally closed, so their inputs are on until the motor reaches the limit.
  constexpr int own_channels = first_module_channel - 1;
  std::uint64_t inputs = report.inputs & ((1 << own_channels) - 1);
  for (std::uint8_t input = 1; input <= 4; ++input) {
    const auto function = get<std::uint16_t>(input_functions, input);
    inputs |= bit_if(input - 1, (function == home_switch && report.home_switch) ||
                                    (function == positive_limit && !report.positive_limit) ||
                                    (function == negative_limit && !report.negative_limit));
  }
  set(wires, own_inputs, static_cast<std::uint16_t>(inputs));
  if (has_module_) set(io_module, module_inputs, static_cast<std::uint16_t>(report.inputs >> own_channels));

  // Position register 1 counts as passed from its value upwards, and register 2 from its value downwards.
  const auto passed = bit_if(0, report.position >= get<std::int32_t>(position_registers, value_1)) |
                      bit_if(1, report.position <= get<std::int32_t>(position_registers, value_2));
  set(position_registers, register_status, static_cast<std::uint16_t>(passed));

  const auto warnings = warnings_ | bit_if(10, report.torque_cut) | bit_if(13, report.supply_cut);
  set(diagnosis, present_warnings, static_cast<std::uint32_t>(warnings));

  // The brand's own bits of the status show a warning, a halt, the end of a motion, and the reference.
  return static_cast<std::uint16_t>(report.status | bit_if(7, warnings != 0) | bit_if(8, report.halted) |
                                    bit_if(14, report.motion_ended) | bit_if(15, report.referenced));
}

}  // namespace sim
