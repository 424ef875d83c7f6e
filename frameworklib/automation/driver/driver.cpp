#include "frameworklib/automation/driver/driver.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "frameworklib/automation/automation.h"
#include "platform/text.h"

namespace {

using AxisByte = plat::Shared<std::uint8_t> TWFaxis::*;
struct AxisByteName {
  std::string_view name;
  AxisByte byte;
};

constexpr AxisByteName axisOutputNames[] = {
    {"Power", &TWFaxis::power},
    {"Halt", &TWFaxis::halt},
    {"UnlockBrake", &TWFaxis::unlockBrake},
    {"ExternalStop", &TWFaxis::externalStop},
};

constexpr AxisByteName axisInputNames[] = {
    {"Home", &TWFaxis::homeInput},      {"NegLimit", &TWFaxis::negLimit}, {"PosLimit", &TWFaxis::posLimit},
    {"Halt", &TWFaxis::haltInput},      {"RefDone", &TWFaxis::refDone},   {"Ready", &TWFaxis::ready},
    {"Emergency", &TWFaxis::emergency}, {"Fault", &TWFaxis::fault},
};

AxisByte FindByte(std::span<const AxisByteName> names, std::string_view name) {
  const auto found = std::ranges::find_if(
      names, [&](const AxisByteName& row) { return plat::equal_ignoring_case(row.name, name); });
  return found != names.end() ? found->byte : nullptr;
}

/// "D.IN:3" or, of a module, "D.IN:2:3".
std::string ChannelName(std::string_view kind, int module, int channel) {
  return module != 0 ? fmt::format("{}:{}:{}", kind, module, channel) : fmt::format("{}:{}", kind, channel);
}

}  // namespace

TWFdrv::TWFdrv(std::string_view name, int unitId) : name_(name), unitId_(unitId) {}

TWFdrv::~TWFdrv() {
  if (device != nullptr) device->LeaveDriver();
}

std::string TWFdrv::ErrorAxisName(int axis) const {
  return axis >= 0 && axis < maxAxes ? axes[axis].name : std::string();
}

// Bindings

void TWFdrv::BindPosition(int axis, plat::Shared<std::int32_t>& variable) {
  positions_.push_back({&variable, &axes[axis].position});
}

void TWFdrv::BindAxisOutput(int axis, std::string_view name, plat::Shared<std::uint8_t>& variable) {
  if (const AxisByte command = FindByte(axisOutputNames, name)) {
    axisOutputs_.push_back({&(axes[axis].*command), &variable});
  }
}

void TWFdrv::BindAxisInput(int axis, std::string_view name, plat::Shared<std::uint8_t>& variable) {
  if (const AxisByte input = FindByte(axisInputNames, name)) {
    axisInputs_.push_back({&variable, &(axes[axis].*input)});
  }
}

void TWFdrv::BindDigitalInNamed(int module, int channel, plat::Shared<std::uint8_t>& variable,
                                std::string_view name) {
  RenameIo(ChannelName("D.IN", module, channel), name);
  BindDigitalIn(module, channel, variable);
}
void TWFdrv::BindDigitalOutNamed(int module, int channel, plat::Shared<std::uint8_t>& variable,
                                 std::string_view name) {
  RenameIo(ChannelName("D.OUT", module, channel), name);
  BindDigitalOut(module, channel, variable);
}
void TWFdrv::BindAnalogInNamed(int module, int channel, plat::Shared<std::int16_t>& variable,
                               std::string_view name) {
  RenameIo(ChannelName("A.IN", module, channel), name);
  BindAnalogIn(module, channel, variable);
}
void TWFdrv::BindAnalogOutNamed(int module, int channel, plat::Shared<std::int16_t>& variable,
                                std::string_view name) {
  RenameIo(ChannelName("A.OUT", module, channel), name);
  BindAnalogOut(module, channel, variable);
}

void TWFdrv::BindDigitalInRange(int count, int first, int step, plat::Shared<std::uint8_t>* variables,
                                int module) {
  for (int k = 0; k < count; ++k) BindDigitalIn(module, first + k * step, variables[k]);
}
void TWFdrv::BindDigitalOutRange(int count, int first, int step, plat::Shared<std::uint8_t>* variables,
                                 int module) {
  for (int k = 0; k < count; ++k) BindDigitalOut(module, first + k * step, variables[k]);
}
void TWFdrv::BindAnalogInRange(int count, int first, int step, plat::Shared<std::int16_t>* variables,
                               int module) {
  for (int k = 0; k < count; ++k) BindAnalogIn(module, first + k * step, variables[k]);
}
void TWFdrv::BindAnalogOutRange(int count, int first, int step, plat::Shared<std::int16_t>* variables,
                                int module) {
  for (int k = 0; k < count; ++k) BindAnalogOut(module, first + k * step, variables[k]);
}

void TWFdrv::AddInputBit(plat::Shared<std::uint8_t>& variable, const std::uint8_t* data, int bit) {
  digitalInputs_.push_back({&variable, data, bit});
}
void TWFdrv::AddOutputBit(std::uint8_t* data, int bit, const plat::Shared<std::uint8_t>& variable) {
  digitalOutputs_.push_back({data, bit, &variable});
}
void TWFdrv::AddInputWord(plat::Shared<std::int16_t>& variable, const std::uint8_t* data) {
  analogInputs_.push_back({&variable, data});
}
void TWFdrv::AddOutputWord(std::uint8_t* data, const plat::Shared<std::int16_t>& variable) {
  analogOutputs_.push_back({data, &variable});
}

void TWFdrv::CopyInputs() {
  for (const auto& copy : positions_) *copy.to = copy.from->load();
  for (const auto& copy : axisInputs_) *copy.to = copy.from->load();
  for (const InputBit& input : digitalInputs_) *input.variable = *input.data >> input.bit & 1;
  for (const InputWord& input : analogInputs_) {
    std::int16_t value;
    std::memcpy(&value, input.data, sizeof value);
    *input.variable = value;
  }
}

void TWFdrv::CopyAxisOutputs() {
  for (const auto& copy : axisOutputs_) *copy.to = copy.from->load();
}

void TWFdrv::CopyOutputs() {
  for (const OutputBit& output : digitalOutputs_) {
    const auto bit = static_cast<std::uint8_t>(1u << output.bit);
    *output.data =
        static_cast<std::uint8_t>(*output.variable != 0 ? *output.data | bit : *output.data & ~bit);
  }
  for (const OutputWord& output : analogOutputs_) {
    const std::int16_t value = *output.variable;
    std::memcpy(output.data, &value, sizeof value);
  }
}
