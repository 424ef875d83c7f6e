#include "simulation/devices/legacy/ink_unit.h"

#include <algorithm>

#include "simulation/devices/bits.h"

namespace sim {

namespace {

// The bytes at which these values begin in the unit's object "status".
constexpr std::size_t kind_offset = 23;
constexpr std::size_t error_offset = 24;
constexpr std::size_t version_offset = 26;

/// Where the set points of the meniscus begin in the parameter block. Each ink has a byte.
constexpr std::size_t first_set_point = 62;

// Status bits of ink 1. The other inks count down from them.
constexpr int main_tank_bit = 24;
constexpr int low_bit = 55;
constexpr int full_bit = 63;

/// The milliseconds for which the unit goes on pumping when the tank is no longer low.
constexpr int after_run_steps = 1000;

}  // namespace

InkUnit::InkUnit(int id) : LegacyUnit(id, version_offset) {}

void InkUnit::set_kind(std::uint8_t code) {
  const std::scoped_lock lock(state_mutex_);
  put_status(kind_offset, 1, code);
}

void InkUnit::set_main_tank(int ink, bool filled) {
  const std::scoped_lock lock(state_mutex_);
  inks_.at(place_of(ink)).main_tank_filled = filled;
}

void InkUnit::set_carriage_tank(int ink, bool low, bool full) {
  const std::scoped_lock lock(state_mutex_);
  inks_.at(place_of(ink)).low = low;
  inks_.at(place_of(ink)).full = full;
}

void InkUnit::set_pressure(int ink, std::int8_t mbar) {
  const std::scoped_lock lock(state_mutex_);
  inks_.at(place_of(ink)).pressure = mbar;
}

void InkUnit::set_climate(std::uint8_t temperature, std::uint8_t humidity) {
  const std::scoped_lock lock(state_mutex_);
  temperature_ = temperature;
  humidity_ = humidity;
}

void InkUnit::set_encoder(std::int32_t counts) {
  const std::scoped_lock lock(state_mutex_);
  encoder_ = static_cast<std::uint32_t>(counts);
}

bool InkUnit::output(Output output) const {
  return command_bit(static_cast<int>(output));
}

bool InkUnit::output(InkOutput output, int ink) const {
  return command_bit(static_cast<int>(output) - (ink - 1));
}

bool InkUnit::is_pumping(int ink) const {
  const std::scoped_lock lock(state_mutex_);
  return inks_.at(place_of(ink)).steps_to_pump > 0;
}

std::int32_t InkUnit::parameter(std::size_t offset, std::size_t size) const {
  const std::scoped_lock lock(state_mutex_);
  return field(block_, offset, size);
}

int InkUnit::meniscus_set_point(int ink) const {
  return parameter(first_set_point + place_of(ink), 1);
}

LegacyUnit::Image InkUnit::live(int steps, std::uint64_t /*risen*/) {
  Image image{};
  int k = 0;  // the number of the ink, which here counts from 0
  for (Ink& ink : inks_) {
    // The unit pumps an ink while its carriage tank is low, and for a while after that. A full tank, or a
    // master that does not allow the loading, ends the pumping at once.
    ink.steps_to_pump = ink.low ? after_run_steps : std::max(ink.steps_to_pump - steps, 0);
    if (ink.full || !is_commanded(static_cast<int>(InkOutput::loading_allowed) - k)) ink.steps_to_pump = 0;

    // The bits for pumping count up by two from ink to ink, and the bits between them are not used. All
    // others count down by one.
    image[0] |= bit_if(2 * k, ink.steps_to_pump > 0) | bit_if(main_tank_bit - k, ink.main_tank_filled) |
                bit_if(low_bit - k, ink.low) | bit_if(full_bit - k, ink.full);
    // Process data 2 have a byte with the pressure of each ink. Each further ink moves the bytes before it up
    // by one, so ink 1 ends up in the highest byte.
    image[1] = image[1] << 8 | static_cast<std::uint8_t>(ink.pressure);
    ++k;
  }
  // The unit's own encoder measures where the carriage is. The master gets the distance from the place of the
  // last reset.
  if (is_commanded(static_cast<int>(Output::reset_encoder))) encoder_zero_ = encoder_;
  image[2] = temperature_ | std::uint64_t{humidity_} << 8 | std::uint64_t{encoder_ - encoder_zero_} << 32;
  // Process data 4 keep the last error after its reset, but the object "status" then shows 0.
  image[3] = last_error_;
  put_status(error_offset, 2, error_flag_ ? last_error_ : 0);
  return image;
}

}  // namespace sim
