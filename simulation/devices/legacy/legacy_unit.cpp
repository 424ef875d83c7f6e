#include "simulation/devices/legacy/legacy_unit.h"

#include <algorithm>
#include <utility>

#include "simulation/devices/bits.h"

namespace sim {

namespace {

constexpr std::uint16_t status_object = 0x2510;
// The objects that the process data carry: what the unit sends, and what it receives. Their sub-index is the
// number of the process data.
constexpr std::uint16_t sent_image = 0x6000;
constexpr std::uint16_t received_image = 0x6200;

constexpr int error_flag_bit = 30;        ///< the status bit "Error flag"
constexpr int reset_error_bit = 16;       ///< the command bit "Reset error"
constexpr int steps_between_values = 20;  ///< the milliseconds until the unit sends its values again

}  // namespace

LegacyUnit::LegacyUnit(int id, std::size_t version_offset) : Node(id), version_offset_(version_offset) {
  set_version(110);
  define(status_object, 0, status_, Access::read_only);
  // The status changes while the unit works, so each reading gets the present one and not the stored value.
  on_read(status_object, 0, [this](const Bytes&) {
    const std::scoped_lock lock(state_mutex_);
    return status_;
  });
  define(parameter_object, 0, Bytes(Block().size()), Access::write_only);
  on_write(parameter_object, 0, [this](Bytes& value) {
    // `value` fits, because the node refuses a block of any other length.
    Block block{};
    std::ranges::copy(value, block.begin());
    const std::scoped_lock lock(state_mutex_);
    take_block(block);
    return Abort::none;
  });

  // Process data 1 to 4 carry one object of 8 bytes, which are 64 bits, in each direction.
  for (std::uint8_t number = 1; number <= commands_.size(); ++number) {
    define(sent_image, number, Bytes(8), Access::read_only);
    define(received_image, number, Bytes(8));
    on_write(received_image, number, [this, number](Bytes& value) {
      take_commands(number - 1u, to_number<std::uint64_t>(value));
      return Abort::none;
    });
    map_sent(number, usual_identifiers[number - 1u].sent, {{sent_image, number, 64}});
    map_received(number, usual_identifiers[number - 1u].received, {{received_image, number, 64}});
  }
}

void LegacyUnit::set_version(std::uint16_t version) {
  const std::scoped_lock lock(state_mutex_);
  put_status(version_offset_, 2, version);
}

void LegacyUnit::fail(std::uint16_t error_code) {
  const std::scoped_lock lock(state_mutex_);
  flag_error(error_code);
  stop();
}

std::uint16_t LegacyUnit::error() const {
  const std::scoped_lock lock(state_mutex_);
  return error_flag_ ? last_error_ : 0;
}

void LegacyUnit::hold_error(bool held) {
  const std::scoped_lock lock(state_mutex_);
  holds_error_ = held;
}

bool LegacyUnit::command_bit(int bit) const {
  const std::scoped_lock lock(state_mutex_);
  return is_commanded(bit);
}

std::int32_t LegacyUnit::field(const Block& block, std::size_t offset, std::size_t size) {
  std::uint32_t number = 0;
  for (std::size_t i = 0; i < size; ++i) number = number << 8 | block.at(offset + i);
  return static_cast<std::int32_t>(number);
}

bool LegacyUnit::is_commanded(int bit) const {
  return has_bit(commands(bit / 64 + 1), bit % 64);
}

std::uint64_t LegacyUnit::commands(int number) const {
  return commands_.at(static_cast<std::size_t>(number - 1));
}

void LegacyUnit::flag_error(std::uint16_t error_code) {
  error_flag_ = true;
  last_error_ = error_code;
}

void LegacyUnit::put_status(std::size_t offset, std::size_t size, std::uint32_t number) {
  for (std::size_t i = size; i > 0; --i, number >>= 8)
    status_[offset + i - 1] = static_cast<std::uint8_t>(number);
}

/// Refuses to read or write the objects that the process data carry. A master reaches these objects only by
/// the process data themselves.
Abort LegacyUnit::admit(const Transfer& transfer) {
  return transfer.index == sent_image || transfer.index == received_image ? Abort::no_object : Abort::none;
}

void LegacyUnit::take_commands(std::size_t channel, std::uint64_t bits) {
  const std::scoped_lock lock(state_mutex_);
  // Only process data 1 have commands that begin something when their bit is switched on.
  if (channel == 0) risen_ |= bits & ~commands_[0];
  commands_[channel] = bits;
}

void LegacyUnit::work() {
  const std::scoped_lock lock(state_mutex_);
  // The unit drops all commands when it is no longer operational, or when its cable has been pulled for too
  // long.
  if (!keeps_orders()) {
    commands_ = {};
    risen_ = 0;
    stop();
  }
  const std::uint64_t risen = std::exchange(risen_, 0);
  if (has_bit(risen, reset_error_bit) && !holds_error_) error_flag_ = false;

  const int steps = steps_.take();
  Image image = live(steps, risen);
  set_bit(image[0], error_flag_bit, error_flag_);

  // When the status bits change, the values go out first, and the bits follow in the next call of work(). So
  // the master already has the new values when it sees the change.
  set(sent_image, 1, status_bits_);
  steps_since_values_ += steps;
  const bool has_changed = std::exchange(status_bits_, image[0]) != image[0];
  if (!has_changed && steps_since_values_ < steps_between_values) return;
  steps_since_values_ = 0;
  for (std::uint8_t number = 2; number <= image.size(); ++number) set(sent_image, number, image[number - 1u]);
}

}  // namespace sim
