#include "simulation/devices/drives/mkt_drive.h"

#include <utility>

#include "simulation/devices/bits.h"

namespace sim {

namespace {

/// The objects that only this brand has, by their indexes.
enum OwnObject : std::uint16_t {
  memory_lock = 0x3045,  ///< the value 2 opens the memory for the next save
  first_name = 0x306e,   ///< the first of the eight objects with the dictionary's name
  mark = 0x30b1,         ///< a number that the master may choose
  home_offset = 0x607c,
  feed_constant = 0x6092,  ///< sub-index 1: units, sub-index 2: the revolutions that they make up
  digital_inputs = 0x60fd,
};

constexpr std::int32_t usual_units = 4096;  ///< units in a revolution until a master changes the scaling

/// The objects that a dictionary may write, by the first and the last index of each range.
constexpr std::pair<std::uint16_t, std::uint16_t> dictionary[] = {
    {0x3014, 0x304a}, {0x3057, 0x3057}, {0x3068, 0x3068}, {0x307d, 0x3081},
    {0x30b0, 0x30b0}, {0x605a, 0x605d}, {0x607e, 0x607e},
};

/// A parameter that begins as 0 and has a fixed length of `size` bytes.
struct Parameter {
  std::uint16_t index;
  std::uint8_t sub_index;
  std::size_t size;
};
constexpr Parameter parameters[] = {
    {0x1010, 1, 4},       // store parameters
    {0x3002, 0, 4},       // CAN address
    {0x302a, 0, 4},       // largest following error
    {memory_lock, 0, 1},  // opens the memory for a save
    {0x306d, 0, 4},       // bus termination
    {mark, 0, 2},         // mark of the master
    {0x3fff, 1, 4},       // an object of the maker
    {0x6007, 0, 2},       // what the drive does when it loses its master
    {0x605e, 0, 2},       // what the drive does when it has a fault
    {0x6067, 0, 4},       // position window
    {0x6068, 0, 2},       // time in the position window
    {home_offset, 0, 4},  // position after a homing
    {0x6085, 0, 4},       // deceleration of a quick stop
};

[[nodiscard]] std::vector<DictionaryName::Place> name_places() {
  std::vector<DictionaryName::Place> places;
  for (std::uint16_t index = first_name; index < first_name + 8; ++index) places.push_back({index, 0});
  return places;
}

}  // namespace

/// Tells the base Drive what is different in this brand, with the error codes of its faults, and defines the
/// objects that only this brand has.
MktDrive::MktDrive(int id)
    : Drive(id, {.switched_off = profile::Power::disabled,
                 .holds_quick_stop = false,
                 .has_brake = true,
                 .has_torque_mode = false,
                 .keeps_power_at_limit = false,
                 .counted_turns = 0,  // the counter of the position uses all of its 32 bits
                 .torque_cut_fails_on = profile::enable_voltage,
                 .torque_cut = 0xff09,
                 .supply_cut = 0x3200,
                 .positive_limit = 0xff08,
                 .negative_limit = 0xff07,
                 .homing_failed = 0xff00,
                 .following_error = 0x8611,
                 // A master sets the unit of positions by these sub-indexes, but not during a motion.
                 .scaling = {feed_constant, /*first=*/1, /*last=*/2}}),
      dictionary_name_(*this, name_places()) {
  set_version(0x0102, 0x0304);
  // What a dictionary writes has no effect here, unless the object is also defined below.
  for (const auto& [first, last] : dictionary) accept_parameters(first, last);
  for (const auto& [index, sub_index, size] : parameters) define(index, sub_index, Bytes(size));
  define(feed_constant, 1, to_bytes(usual_units));
  define(feed_constant, 2, to_bytes(std::int32_t{1}));
  define(digital_inputs, 0, Bytes(4), Access::read_only);
  on_write(0x1010, 1, [this](Bytes& value) { return save(to_number<std::uint32_t>(value)); });

  // The process data carry nothing until a master maps objects into them.
  for (std::uint8_t number = 1; number <= 4; ++number) {
    map_sent(number, usual_identifiers[number - 1u].sent, {});
    map_received(number, usual_identifiers[number - 1u].received, {});
  }
  // Unlike the other brands, this one sends no emergency when process data have a wrong length.
  ignore_wrong_lengths();
  // A master maps the position, the status and the mode into process data 1, in this order. A change of the
  // position alone does not make the drive send them.
  set_triggers(1, 0b110);
}

void MktDrive::set_version(std::uint32_t hardware, std::uint32_t software) {
  define(0x1009, 0, to_bytes(hardware), Access::read_only);
  define(0x100a, 0, to_bytes(software), Access::read_only);
}

void MktDrive::call_off_emergency() {
  raise({});
}

Abort MktDrive::save(std::uint32_t signature) {
  constexpr std::uint8_t open_memory = 2;
  if (signature != profile::save_signature) return Abort::wrong_value;
  if (get<std::uint8_t>(memory_lock) != open_memory) return Abort::wrong_state;
  // The memory is closed again after each save.
  set(memory_lock, 0, std::uint8_t{0});
  // The simulated drive never loses its other parameters. So only the dictionary's name has to be saved, and
  // `mark`, a number that the master notes in the drive.
  dictionary_name_.save();
  saved_mark_ = get<std::uint16_t>(mark);
  return Abort::none;
}

void MktDrive::forget() {
  dictionary_name_.restore();
  set(mark, 0, saved_mark_.load());
}

Drive::Scale MktDrive::scale() const {
  const auto units = get<std::int32_t>(feed_constant, 1);
  const auto turns = get<std::int32_t>(feed_constant, 2);
  // Unless both numbers are above 0, the usual units hold.
  const double per_revolution = units > 0 && turns > 0 ? static_cast<double>(units) / turns : usual_units;
  return {.units_per_revolution = per_revolution, .rpm_per_speed_unit = 60 / per_revolution};
}

std::int32_t MktDrive::home_position() const {
  return get<std::int32_t>(home_offset);
}

/// Puts the switches and the digital inputs into the object that the master reads. Returns the status word as
/// it is, because this brand adds no bits to it.
std::uint16_t MktDrive::tell_own(const Report& report) {
  const auto inputs = bit_if(0, report.negative_limit) | bit_if(1, report.positive_limit) |
                      bit_if(2, report.home_switch) | std::uint32_t{report.inputs} << 16;
  set(digital_inputs, 0, static_cast<std::uint32_t>(inputs));
  return report.status;
}

/// Returns the emergency message for this error code. The codes 1 to 32 stand for the bits of the drive's
/// alarm word, which goes into the message. All other codes are sent as they are.
Emergency MktDrive::emergency_of(std::uint16_t error_code) const {
  if (error_code < 1 || error_code > 32) return Drive::emergency_of(error_code);
  // The last four of the message's five data bytes hold the alarm word: first its upper half and then its
  // lower half, each with the lower byte first.
  const Bytes word = to_bytes(static_cast<std::uint32_t>(bit_if(error_code - 1, true)));
  return {.code = 0x1000, .error_register = 1, .data = {0, word[2], word[3], word[0], word[1]}};
}

}  // namespace sim
