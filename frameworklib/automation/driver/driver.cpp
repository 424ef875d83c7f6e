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

template <class T>
void StoreUnlessKept(plat::Shared<T>& word, std::int32_t value) {
  if (value != keepValue) word = static_cast<T>(value);
}

void ClearError(TWFaxis& axis) {
  axis.errorCode = 0;
  axis.errorWord = 0;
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

// Requests

bool TWFdrv::Requests::IsUnderWay() const {
  return std::ranges::any_of(motions, [](const Request& request) { return request.ticket != 0; });
}

TWFdrv::Ticket TWFdrv::Requests::NewTicket() {
  if (++lastTicket == 0) ++lastTicket;
  return lastTicket;
}

void TWFdrv::SetDone(int axis, bool done) {
  const auto& event = axes[axis].doneEvent;
  if (event == nullptr) return;
  // Nobody would ever end the wait for a driver that no cycle runs.
  if (done || stage_ != Stage::cycled) {
    event->set();
  } else {
    event->reset();
  }
}

template <class F>
void TWFdrv::Ask(int axis, TWFmotion motion, bool on, F&& storeValues) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  ClearError(axes[axis]);
  if (motion != TWFmotion::home) axes[axis].stopRequest = TWFaxis::noStop;
  Request& request = requests.Of(motion);
  // One that a stop withdrew before has its ticket until it has ended.
  if (!on && request.ticket == 0) {
    if (!requests.IsUnderWay()) SetDone(axis, true);
    return;
  }
  storeValues(axes[axis]);
  SetDone(axis, false);
  request = {motion, requests.NewTicket(), on};
}

void TWFdrv::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) {
  Ask(axis, TWFmotion::jog, on, [&](TWFaxis& values) {
    StoreUnlessKept(values.jogDirection, direction);
    StoreUnlessKept(values.jogSpeed, speed);
    StoreUnlessKept(values.jogAcc, acc);
    StoreUnlessKept(values.jogDec, dec);
  });
}

void TWFdrv::Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) {
  Ask(axis, TWFmotion::torque, on, [&](TWFaxis& values) {
    StoreUnlessKept(values.torqueDirection, direction);
    StoreUnlessKept(values.torqueValue, torque);
    StoreUnlessKept(values.torqueRamp, ramp);
  });
}

bool TWFdrv::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                  std::int32_t dec, std::int32_t extra) {
  constexpr int modeStop = 3;
  if (mode == modeStop) {
    Stop(axis);
    Requests& requests = requests_[axis];
    const std::scoped_lock lock(requests.mutex);
    ClearError(axes[axis]);
    // An axis at rest has nothing to end, and nobody would ever signal that it did.
    if (requests.IsUnderWay()) SetDone(axis, false);
    return true;
  }
  Ask(axis, TWFmotion::move, true, [&](TWFaxis& values) {
    values.moveMode = static_cast<std::uint8_t>(mode);
    values.moveTarget = target;
    StoreUnlessKept(values.moveSpeed, speed);
    StoreUnlessKept(values.moveAcc, acc);
    StoreUnlessKept(values.moveDec, dec);
    StoreUnlessKept(values.moveExtra, extra);
  });
  return true;
}

void TWFdrv::Home(int axis, std::int32_t value1, std::int32_t value2) {
  Ask(axis, TWFmotion::home, true, [&](TWFaxis& values) {
    StoreUnlessKept(values.homeValue1, value1);
    StoreUnlessKept(values.homeValue2, value2);
  });
}

void TWFdrv::RequestAxisReset(int axis) {
  axes[axis].resetRequest = 1;
}

void TWFdrv::Stop(int axis) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  axes[axis].stopRequest = TWFaxis::stop;
  requests.Of(TWFmotion::jog).on = false;
}

void TWFdrv::StopWith(int axis, std::int32_t dec) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  axes[axis].stopDec = dec;
  axes[axis].stopRequest = TWFaxis::stopWithDec;
  requests.Of(TWFmotion::jog).on = false;
}

int TWFdrv::GetAxisState(int axis) const {
  if (axes[axis].fault != 0) return -1;
  if (IsRequested(axis, TWFmotion::home)) return 2;
  if (IsRequested(axis, TWFmotion::jog)) return 3;
  if (IsRequested(axis, TWFmotion::move)) return 4;
  if (IsRequested(axis, TWFmotion::torque)) return 5;
  return 0;
}

bool TWFdrv::IsRequested(int axis, TWFmotion motion) const {
  return CurrentRequest(axis, motion).on;
}

bool TWFdrv::IsBusy(int axis) const {
  const Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  return std::ranges::any_of(requests.motions, &Request::on);
}

// State machines

std::optional<TWFdrv::Request> TWFdrv::NextRequest(int axis) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  for (const TWFmotion motion : {TWFmotion::home, TWFmotion::move, TWFmotion::torque, TWFmotion::jog}) {
    Request& request = requests.Of(motion);
    if (request.on) return request;
    if (request.ticket != 0) EndRequest(axis, request);
  }
  return std::nullopt;
}

TWFdrv::Request TWFdrv::CurrentRequest(int axis, TWFmotion motion) const {
  const Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  return requests.motions[static_cast<std::size_t>(motion)];
}

void TWFdrv::EndRequest(int axis, Request& request) {
  request = {request.motion, 0, false};
  if (!requests_[axis].IsUnderWay()) SetDone(axis, true);
}

void TWFdrv::Signal(int axis, Ticket ticket) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  const bool isOnlyOne = std::ranges::all_of(requests.motions, [&](const Request& request) {
    return request.ticket == 0 || (request.ticket == ticket && request.on);
  });
  if (isOnlyOne) SetDone(axis, true);
}

void TWFdrv::Finish(int axis, Ticket ticket) {
  Requests& requests = requests_[axis];
  const std::scoped_lock lock(requests.mutex);
  const auto found = std::ranges::find(requests.motions, ticket, &Request::ticket);
  if (ticket != 0 && found != requests.motions.end()) EndRequest(axis, *found);
}

void TWFdrv::EnterCycle() {
  stage_ = Stage::cycled;
  for (int axis = 0; axis < maxAxes; ++axis) {
    const std::scoped_lock lock(requests_[axis].mutex);
    if (requests_[axis].IsUnderWay()) SetDone(axis, false);
  }
}

void TWFdrv::LeaveCycle() {
  stage_ = Stage::over;
  for (int axis = 0; axis < maxAxes; ++axis) {
    const std::scoped_lock lock(requests_[axis].mutex);
    for (Request& request : requests_[axis].motions) request = {request.motion, 0, false};
    SetDone(axis, true);
  }
}

// Errors and status

bool TWFdrv::SetAxisError(int axis, int code, int sub1, int sub2, int sub3) {
  axes[axis].errorCode = code;
  return TWFauto_RaiseDriverError(*this, axis, code, sub1, sub2, sub3, {});
}

bool TWFdrv::SetError(int code, int sub1, int sub2, int sub3) {
  axes[0].errorCode = code;
  return TWFauto_RaiseDriverError(*this, errorNoAxis, code, sub1, sub2, sub3, {});
}

void TWFdrv::RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text) {
  TWFauto_RaiseDriverError(*this, errorNoAxis, code, sub1, sub2, sub3, text);
}

TWFdrv::Status TWFdrv::GetStatusText(TWFdrv* driver, int axis) {
  constexpr std::size_t longestText = 79;
  if (driver == nullptr || driver->stage_ == Stage::over) return {-1, "Offline"};
  static constexpr struct {
    const char* query;
    int code;
    std::string_view beginning;
  } messages[] = {{"ErrorMessage", -3, "Error: "}, {"WarningMessage", -2, "Warning: "}};
  for (const auto& message : messages) {
    TWFvalues answer;
    if (!driver->GetInfo(message.query, axis, answer) || answer.empty()) continue;
    const auto* const text = std::get_if<std::string>(&answer.front());
    if (text == nullptr || text->empty()) continue;
    return {message.code, std::string(plat::cut(std::string(message.beginning) + *text, longestText))};
  }
  if (driver->axes[axis].ready != 0) return {1, "Ready"};
  return {0, "Not ready!"};
}
