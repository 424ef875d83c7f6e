/*
 * Expands a table's signals into two maps from name to field, then registers the objects,
 * dictionary ranges and process data with Board. Access by name finds the field and moves its bits
 * through Board. preset() and set_input() by name share the shifts under offsets_mutex_, while
 * access by channel number bypasses both maps and shifts.
 */
#include "simulation/devices/boards/plain_node.h"

#include <stdexcept>

namespace sim {

namespace {

/// Returns the field with this name. Throws std::out_of_range when there is none.
[[nodiscard]] const Board::Field& field_named(const auto& fields, std::string_view name) {
  const auto found = fields.find(name);
  if (found == fields.end()) throw std::out_of_range("The node has no signal \"" + std::string(name) + '"');
  // The reference must point into the map itself, because offsets_ uses the field's address as its
  // key.
  return found->second;
}

}  // namespace

PlainNode::PlainNode(int id, const Table& table)
    : Board(id, table.name), inputs_(fields_of(table.inputs)), outputs_(fields_of(table.outputs)) {
  if (!table.hardware.empty()) set_hardware(table.hardware);
  define_objects(table.objects);
  for (const Range& range : table.dictionary) accept_dictionary(range);
  // The inputs and outputs lie in the process data with these numbers.
  for (const int number : table.sent) add_inputs(number);
  for (const int number : table.received) add_outputs(number);
  if (table.add_hooks) table.add_hooks(*this);
}

PlainNode::Fields PlainNode::fields_of(const std::vector<Signal>& signals) {
  Fields fields;
  for (const Signal& signal : signals) {
    const std::size_t placeholder = signal.name.find("{}");
    Field field = signal.field;
    // With first bit 0, 16 bits and count 2, the fields start at bits 0 and 16.
    for (int number = 1; number <= signal.count; ++number, field.first_bit += field.bits) {
      std::string name = signal.name;
      if (placeholder != std::string::npos) name.replace(placeholder, 2, std::to_string(number));
      // emplace() keeps the first entry when a name occurs twice.
      fields.emplace(std::move(name), field);
    }
  }
  return fields;
}

void PlainNode::set_input(std::string_view name, std::int64_t value) {
  const Field& field = field_named(inputs_, name);
  const std::scoped_lock lock(offsets_mutex_);
  // A field without a preset gets a new entry with shift 0 here.
  write_input(field, value + offsets_[&field]);
}

std::int64_t PlainNode::input(std::string_view name) const {
  return read_input(field_named(inputs_, name));
}

std::int64_t PlainNode::output(std::string_view name) const {
  return read_output(field_named(outputs_, name));
}

void PlainNode::set_input(int channel, bool on) {
  write_input({1, channel - 1}, on);
}

bool PlainNode::output(int channel) const {
  return read_output({1, channel - 1}) != 0;
}

std::int64_t PlainNode::preset(std::string_view name, std::int64_t value) {
  const Field& field = field_named(inputs_, name);
  const std::scoped_lock lock(offsets_mutex_);
  // If the input reads 100, preset 0 makes the shift -100, and a later set_input() of 150 stores
  // 50.
  const std::int64_t offset = offsets_[&field] += value - read_input(field);
  write_input(field, value);
  return offset;
}

}  // namespace sim
