#include "simulation/devices/boards/board.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>
#include <string>
#include <utility>

namespace sim {

namespace {

constexpr std::uint16_t device_name = 0x1008;
constexpr std::uint16_t hardware_version = 0x1009;
constexpr std::uint16_t software_version = 0x100a;

/// The objects that hold the process data: `inputs` holds what the board sends, and `outputs` what it
/// receives. The sub-index is the number of the process data.
constexpr std::uint16_t inputs = 0xa000;
constexpr std::uint16_t outputs = 0xa480;
/// The size of one process data object.
constexpr int image_bits = 64;

/// Returns the sub-index of `inputs` or `outputs` in which the field lies. Throws std::out_of_range when the
/// field does not fit into a process data object.
[[nodiscard]] std::uint8_t sub_index_of(const Board::Field& field) {
  const bool fits = field.number >= 1 && field.number <= Node::max_process_data && field.first_bit >= 0 &&
                    field.first_bit + field.bits <= image_bits;
  if (!fits) throw std::out_of_range("The board has no such channel");
  return static_cast<std::uint8_t>(field.number);
}

/// Returns a number whose lowest bits are set, as many as the field has.
[[nodiscard]] std::uint64_t mask_of(const Board::Field& field) {
  return (std::uint64_t{1} << field.bits) - 1;
}

/// Returns the value that the field has in `image`, which is a whole process data object.
[[nodiscard]] std::int64_t extract(std::uint64_t image, const Board::Field& field) {
  const std::uint64_t value = image >> field.first_bit & mask_of(field);
  // The result is wider than the field, so a negative number gets its upper bits set.
  const bool is_negative = field.is_signed && value >> (field.bits - 1) != 0;
  return static_cast<std::int64_t>(is_negative ? value | ~mask_of(field) : value);
}

/// Returns the identifiers of the messages that usually carry the process data with this number.
[[nodiscard]] const Identifiers& identifiers_of(int number) {
  return usual_identifiers.at(static_cast<std::size_t>(number - 1));
}

}  // namespace

Board::Board(int id, std::string_view name) : Node(id) {
  set_name(name);
  set_version("0110");
}

void Board::set_name(std::string_view name) {
  define(device_name, 0, to_bytes(name), Access::read_only);
}

void Board::set_hardware(std::string_view version) {
  define(hardware_version, 0, to_bytes(version), Access::read_only);
}

void Board::set_version(std::string_view version) {
  define(software_version, 0, to_bytes(version), Access::read_only);
}

int Board::version() const {
  const Bytes bytes = value(software_version);
  const std::string text(bytes.begin(), bytes.end());
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

void Board::define_objects(std::span<const Objects> table) {
  for (const Objects& row : table) {
    // `row.value` has 4 bytes, and the lowest comes first. So a smaller object gets only the lower bytes.
    Bytes bytes = to_bytes(row.value);
    bytes.resize(row.size);
    for (int sub_index = row.first; sub_index <= row.last; ++sub_index) {
      define(row.index, static_cast<std::uint8_t>(sub_index), bytes, row.access);
    }
  }
}

void Board::accept_dictionary(const Range& range) {
  accept_parameters(range.first, range.last);
  dictionary_.push_back(range);
}

Abort Board::admit(const Transfer& transfer) {
  // The master gets and sends the process data in their own messages, and cannot reach them as objects.
  const bool is_hidden = transfer.index == inputs || transfer.index == outputs;
  // The node accepts any sub-index of the indexes that a dictionary may write. The board has them only up to
  // `last_sub_index`.
  const bool is_beyond = std::ranges::any_of(dictionary_, [&](const Range& range) {
    return range.first <= transfer.index && transfer.index <= range.last &&
           transfer.sub_index > range.last_sub_index;
  });
  return is_hidden || is_beyond ? Abort::no_object : Abort::none;
}

// The process data, which are the board's inputs and outputs.

void Board::add_inputs(int number) {
  const auto sub_index = static_cast<std::uint8_t>(number);
  set(inputs, sub_index, std::uint64_t{0});
  map_sent(number, identifiers_of(number).sent, {{inputs, sub_index, image_bits}});
}

void Board::add_outputs(int number) {
  const auto sub_index = static_cast<std::uint8_t>(number);
  set(outputs, sub_index, std::uint64_t{0});
  map_received(number, identifiers_of(number).received, {{outputs, sub_index, image_bits}});
  output_numbers_.push_back(sub_index);
}

void Board::on_outputs(int number, std::function<void(std::uint64_t)> hook) {
  on_write(outputs, static_cast<std::uint8_t>(number), [hook = std::move(hook)](Bytes& message) {
    hook(to_number<std::uint64_t>(message));
    return Abort::none;
  });
}

void Board::write_input(const Field& field, std::int64_t value) {
  const std::uint8_t sub_index = sub_index_of(field);
  const std::uint64_t mask = mask_of(field) << field.first_bit;
  const std::uint64_t bits = static_cast<std::uint64_t>(value) << field.first_bit & mask;
  const std::scoped_lock lock(board_mutex_);
  set(inputs, sub_index, (get<std::uint64_t>(inputs, sub_index) & ~mask) | bits);
}

std::int64_t Board::read_input(const Field& field) const {
  return extract(get<std::uint64_t>(inputs, sub_index_of(field)), field);
}

std::int64_t Board::read_output(const Field& field) const {
  return extract(get<std::uint64_t>(outputs, sub_index_of(field)), field);
}

void Board::work() {
  // The board keeps its master's orders only until it has lost the master.
  const bool keeps_now = keeps_orders();
  const bool kept_before = std::exchange(kept_orders_, keeps_now);
  const bool has_just_lost_master = kept_before && !keeps_now;
  if (!has_just_lost_master) return;
  for (const std::uint8_t number : output_numbers_) set(outputs, number, std::uint64_t{0});
  on_master_lost();
}

}  // namespace sim
