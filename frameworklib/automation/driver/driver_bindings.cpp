// The bindings between a driver's data and the machine's variables, and the cycle's copies along them.

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/log/logger.h"
#include "platform/text.h"

namespace {

/// A word of an axis that a variable can be bound to.
using AxisByte = plat::Shared<std::uint8_t> TWFaxis::*;
struct AxisByteName {
  std::string_view name;
  AxisByte byte;
};

/// The commands to an axis, by their names for BindAxisOutput.
constexpr AxisByteName axisOutputNames[] = {
    {"Power", &TWFaxis::power},
    {"Halt", &TWFaxis::halt},
    {"UnlockBrake", &TWFaxis::unlockBrake},
    {"ExternalStop", &TWFaxis::externalStop},
};

/// The status of an axis, by the names for BindAxisInput.
constexpr AxisByteName axisInputNames[] = {
    {"Home", &TWFaxis::homeInput},      {"NegLimit", &TWFaxis::negLimit}, {"PosLimit", &TWFaxis::posLimit},
    {"Halt", &TWFaxis::haltInput},      {"RefDone", &TWFaxis::refDone},   {"Ready", &TWFaxis::ready},
    {"Emergency", &TWFaxis::emergency}, {"Fault", &TWFaxis::fault},
};

[[nodiscard]] bool IsAxis(int axis) {
  return axis >= 0 && axis < TWFdrv::maxAxes;
}

/// Returns the word of that name, or null when there is none. Letter case does not count.
[[nodiscard]] AxisByte FindByte(std::span<const AxisByteName> names, std::string_view name) {
  const auto found = std::ranges::find_if(
      names, [&](const AxisByteName& row) { return plat::equal_ignoring_case(row.name, name); });
  return found != names.end() ? found->byte : nullptr;
}

/// How the names of channels begin in a driver's table of process data.
constexpr std::string_view digitalIn = "D.IN", digitalOut = "D.OUT", analogIn = "A.IN", analogOut = "A.OUT";

/// Returns the name that the channel has in the driver's table: "D.IN:3", or "D.IN:2:3" for channel 3 of
/// module 2.
[[nodiscard]] std::string ChannelName(std::string_view kind, int module, int channel) {
  return module != 0 ? fmt::format("{}:{}:{}", kind, module, channel) : fmt::format("{}:{}", kind, channel);
}

/// Returns what the log and GetBoundOutputs call a word of an axis: "Power of axis 0".
[[nodiscard]] std::string AxisWordName(int axis, std::string_view name) {
  return fmt::format("{} of axis {}", name, axis);
}

}  // namespace

void TWFdrv::IgnoreBinding(std::string_view what) const {
  TWFlogger::Printf(logChannel, "%s: no place to bind %s", name_.c_str(), std::string(what).c_str());
}

// Axes

void TWFdrv::BindPosition(int axis, plat::Shared<std::int32_t>& variable) {
  if (!IsAxis(axis)) return IgnoreBinding(AxisWordName(axis, "the position"));
  positions_.push_back({&variable, &axes[axis].position});
}

void TWFdrv::BindAxisOutput(int axis, std::string_view name, TWFflag& variable) {
  const AxisByte command = FindByte(axisOutputNames, name);
  if (!IsAxis(axis) || command == nullptr) return IgnoreBinding(AxisWordName(axis, name));
  axisOutputs_.push_back({&(axes[axis].*command), &variable});
}

void TWFdrv::BindAxisInput(int axis, std::string_view name, TWFflag& variable) {
  const AxisByte input = FindByte(axisInputNames, name);
  if (!IsAxis(axis) || input == nullptr) return IgnoreBinding(AxisWordName(axis, name));
  axisInputs_.push_back({&variable, &(axes[axis].*input)});
}

// Channels. TWFdrv itself has none. A driver that has channels overrides these functions, and calls those of
// TWFdrv for a channel that it lacks.

void TWFdrv::BindDigitalIn(int module, int channel, TWFflag&) {
  IgnoreBinding(ChannelName(digitalIn, module, channel));
}
void TWFdrv::BindDigitalOut(int module, int channel, TWFflag&) {
  IgnoreBinding(ChannelName(digitalOut, module, channel));
}
void TWFdrv::BindAnalogIn(int module, int channel, TWFanalog) {
  IgnoreBinding(ChannelName(analogIn, module, channel));
}
void TWFdrv::BindAnalogOut(int module, int channel, TWFanalog) {
  IgnoreBinding(ChannelName(analogOut, module, channel));
}

void TWFdrv::BindDigitalInNamed(int module, int channel, TWFflag& variable, std::string_view name) {
  RenameIo(ChannelName(digitalIn, module, channel), name);
  BindDigitalIn(module, channel, variable);
}
void TWFdrv::BindDigitalOutNamed(int module, int channel, TWFflag& variable, std::string_view name) {
  RenameIo(ChannelName(digitalOut, module, channel), name);
  BindDigitalOut(module, channel, variable);
}
void TWFdrv::BindAnalogInNamed(int module, int channel, TWFanalog variable, std::string_view name) {
  RenameIo(ChannelName(analogIn, module, channel), name);
  BindAnalogIn(module, channel, variable);
}
void TWFdrv::BindAnalogOutNamed(int module, int channel, TWFanalog variable, std::string_view name) {
  RenameIo(ChannelName(analogOut, module, channel), name);
  BindAnalogOut(module, channel, variable);
}

bool TWFdrv::HasPlace(ACC_FIELD field) const {
  if (!field.Fits()) IgnoreBinding(fmt::format("{} bits at bit {}", field.width, field.offset));
  return field.Fits();
}

void TWFdrv::AddInputBit(TWFflag& variable, const ACC_IMAGE& image, int bit) {
  const ACC_FIELD field = ACC_FIELD::Bit(bit);
  if (HasPlace(field)) digitalInputs_.push_back({&variable, &image, field.Mask()});
}
void TWFdrv::AddOutputBit(ACC_IMAGE& image, int bit, const TWFflag& variable) {
  if (HasPlace(ACC_FIELD::Bit(bit))) digitalOutputs_.push_back({&image, bit, &variable});
}
void TWFdrv::AddInputWord(TWFanalog variable, const ACC_IMAGE& image, ACC_FIELD field) {
  if (HasPlace(field)) analogInputs_.push_back({variable, &image, field});
}
void TWFdrv::AddOutputWord(ACC_IMAGE& image, ACC_FIELD field, TWFanalog variable) {
  if (HasPlace(field)) analogOutputs_.push_back({&image, field, variable});
}

// What is bound

std::string TWFdrv::OutputName(const ACC_IMAGE& image, int bit) const {
  // Without a device the list has no rows. Its rows count the process-data objects from 1, `txPdos` from 0.
  for (const TWFioList::Row& row : GetIoList().rows) {
    if (row.kind == TWFioList::Row::field && row.transmitted && row.bits.offset == bit &&
        device->txPdos[row.number - 1].data == &image) {
      return row.name;
    }
  }
  return fmt::format("output bit {}", bit);
}

std::vector<TWFdrv::BoundOutput> TWFdrv::GetBoundOutputs() const {
  std::vector<BoundOutput> outputs;
  for (int axis = 0; axis < maxAxes; ++axis) {
    for (const auto& [name, command] : axisOutputNames) {
      // A binding holds no name. But it holds the address of the axis's word, which tells the command.
      for (const auto& copy : axisOutputs_) {
        if (copy.to != &(axes[axis].*command)) continue;
        outputs.push_back({AxisWordName(axis, name), [copy] { return copy.from->load(); }});
      }
    }
  }
  for (const OutputBit& output : digitalOutputs_) {
    outputs.push_back({OutputName(*output.image, output.bit), [output] { return output.variable->load(); }});
  }
  for (const OutputWord& output : analogOutputs_) {
    outputs.push_back(
        {OutputName(*output.image, output.field.offset), [output] { return output.variable.Load(); }});
  }
  return outputs;
}

// The cycle

void TWFdrv::CopyInputs() {
  for (const auto& copy : positions_) *copy.to = copy.from->load();
  for (const auto& copy : axisInputs_) *copy.to = copy.from->load();
  for (const InputBit& input : digitalInputs_) *input.variable = (input.image->Load() & input.mask) != 0;
  for (const InputWord& input : analogInputs_) input.variable.Store(input.image->Get(input.field));
}

void TWFdrv::CopyAxisOutputs() {
  for (const auto& copy : axisOutputs_) {
    // Several variables can be bound to the same command, for example two reasons to halt the axis. The
    // command is given when at least one of them is set.
    std::uint8_t command = 0;
    for (const auto& other : axisOutputs_) {
      if (other.to == copy.to) command |= other.from->load();
    }
    *copy.to = command;
  }
}

void TWFdrv::CopyOutputs() {
  for (const OutputBit& output : digitalOutputs_) {
    output.image->Set(ACC_FIELD::Bit(output.bit), *output.variable != 0);
  }
  for (const OutputWord& output : analogOutputs_) output.image->Set(output.field, output.variable.Load());
}
