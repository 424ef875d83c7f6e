#include "simulation/devices/controllers/soft_plc.h"

#include <algorithm>
#include <span>
#include <string>

#include "platform/clock.h"

namespace sim {

namespace {

// The names of the areas of shared memory.
constexpr const char* state_name = "_CODESYS_SM_InfoVxRead";
constexpr const char* log_name = "_CODESYS_SM_PlcLog";
constexpr const char* config_name = "_CODESYS_SM_Config";
constexpr const char* info_name = "_CODESYS_SM_Info";
constexpr const char* outputs_name = "_CODESYS_SM_Cmd";
constexpr const char* inputs_name = "_CODESYS_SM_Status";

// The area with the PLC's own state: its size, and the offsets of the PLC's version, of its status, and of
// the byte by which the PLC shows that it lives.
constexpr std::size_t state_size = 384;
constexpr std::size_t version_at = 2, status_at = 8, own_toggle_at = 376;
// Values of the status.
constexpr std::uint16_t waiting_for_modules = 1, starting_bus = 2, running = 5;
constexpr std::int64_t bus_start_ms = 500, toggle_period_ms = 100;

// The area in which ELKfw tells the PLC about the modules and itself: its size, and the offsets of what it
// holds. It begins with the number of modules.
constexpr std::size_t info_size = 268, modules_at = 2, module_size = 8, most_modules = 30;
constexpr std::size_t variant_at = 242, program_toggle_at = 245, simulation_at = 246, vave_mode_at = 264;

// The ring of lines for ELKfw's log. An entry begins with a number that is not 0 while the entry waits to be
// copied.
constexpr std::size_t log_entries = 100, log_entry_size = 208, log_text_at = 8;
/// The bytes that each object has in the areas for inputs and outputs.
constexpr std::size_t object_size = 8;

}  // namespace

SoftPlc::~SoftPlc() {
  for (const char* name : {state_name, log_name, config_name, info_name, outputs_name, inputs_name}) {
    plat::SharedMemory::remove(name);
  }
}

void SoftPlc::scan() {
  attach();
  read_info();
  write_state();
  // ELKfw's description tells where a module's inputs belong. So the inputs of a module without a description
  // are left out.
  for (const auto& [place, value] : inputs_) {
    const auto [node, object] = place;
    if (const Module* module = find(node))
      inputs_area_.store(module->input_offset + (object - 1) * object_size, value);
  }
}

void SoftPlc::attach() {
  // An area that cannot be opened now is tried again with the next scan.
  if (!state_.is_open()) static_cast<void>(state_.open_or_create(state_name, state_size));
  if (!log_.is_open()) static_cast<void>(log_.open_or_create(log_name, log_entries * log_entry_size));
  if (!info_.is_open()) static_cast<void>(info_.open(info_name, info_size));
}

void SoftPlc::read_info() {
  // Until ELKfw has made the area `info_`, every number in it reads as 0. So there are no modules yet.
  const std::size_t count = std::min<std::size_t>(info_.load<std::uint16_t>(0), most_modules);
  // ELKfw makes the areas for the modules' data before it describes the first module. So the areas can be
  // opened now.
  if (modules_.empty() && count > 0) {
    modules_since_ms_ = plat::ticks_ms();  // the field bus begins to start now, see write_state()
    // ELKfw leaves out an area in which no module has data. So it is no fault when one of these three cannot
    // be opened.
    static_cast<void>(config_.open(config_name));
    static_cast<void>(outputs_.open(outputs_name));
    static_cast<void>(inputs_area_.open(inputs_name));
  }
  modules_.clear();
  for (std::size_t at = modules_at; at < modules_at + count * module_size; at += module_size) {
    // An entry that is in use begins with 1, as all entries do that ELKfw writes. Then come the node number
    // and the three offsets.
    if (info_.load<std::uint8_t>(at) != 1) continue;
    modules_.push_back({info_.load<std::uint8_t>(at + 1), info_.load<std::uint16_t>(at + 2),
                        info_.load<std::uint16_t>(at + 4), info_.load<std::uint16_t>(at + 6)});
  }
  // ELKfw shows that it lives by changing this byte.
  const auto toggle = info_.load<std::uint8_t>(program_toggle_at);
  if (std::exchange(program_toggle_, toggle) != toggle) ++signs_of_life_;
}

void SoftPlc::write_state() {
  const std::int64_t now = plat::ticks_ms();
  // The field bus needs a while to start once ELKfw has described the modules.
  const std::uint16_t bus_status = now - modules_since_ms_ < bus_start_ms ? starting_bus : running;
  state_.write(version_at, std::as_bytes(std::span(version)));
  // A test can make the PLC report another status than the true one.
  state_.store(status_at, forced_status.value_or(modules_.empty() ? waiting_for_modules : bus_status));
  // The PLC shows that it lives by changing this byte.
  state_.store(own_toggle_at, static_cast<std::uint8_t>(now / toggle_period_ms));
  // ELKfw sets this number to 0 when it connects, and takes the PLC for present when the number is back. So
  // it comes last, when the rest of the state is there.
  state_.store(0, records_version);
}

const SoftPlc::Module* SoftPlc::find(int node) const {
  const auto found = std::ranges::find(modules_, node, &Module::node);
  return found != modules_.end() ? &*found : nullptr;
}

std::uint64_t SoftPlc::output(int node, int object) const {
  const Module* const module = find(node);
  return module ? outputs_.load<std::uint64_t>(module->output_offset + (object - 1) * object_size) : 0;
}

Bytes SoftPlc::config(int node, std::size_t size) const {
  Bytes block(size);
  if (const Module* module = find(node))
    config_.read(module->config_offset, std::as_writable_bytes(std::span(block)));
  return block;
}

int SoftPlc::variant() const {
  return info_.load<std::uint8_t>(variant_at);
}

bool SoftPlc::is_simulation() const {
  return info_.load<std::uint8_t>(simulation_at) != 0;
}

int SoftPlc::vave_mode() const {
  return info_.load<std::uint16_t>(vave_mode_at);
}

bool SoftPlc::log(std::string_view text) {
  const std::size_t at = log_position_ * log_entry_size;
  // The ring is full when the next entry still holds a text that ELKfw has not copied yet.
  if (!log_.is_open() || log_.load<std::uint32_t>(at) != 0) return false;
  std::string padded(text);
  padded.resize(log_entry_size - log_text_at);
  log_.write(at + log_text_at, std::as_bytes(std::span(padded)));
  // The number 1 tells ELKfw to copy the entry, so the text has to be complete before.
  log_.store<std::uint32_t>(at, 1);
  log_position_ = (log_position_ + 1) % log_entries;
  return true;
}

}  // namespace sim
