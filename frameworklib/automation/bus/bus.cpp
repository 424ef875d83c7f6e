#include "frameworklib/automation/bus/bus.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

ACC_BUS TheBus;

namespace {

constexpr std::size_t maxDevices = 64;
constexpr std::int64_t reconnectDelay = 3 * plat::ticks_per_second;

[[nodiscard]] bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

/// "virtual_can:can0:8" or "virtual:can0:8"; null when no line and node follow.
ACC_DEVptr CreateVirtualDevice(std::string_view address) {
  for (const int line : {0, 1, 3}) {
    const auto node = ACC_NumberAfter(address, fmt::format(":can{}:", line));
    if (!node) continue;
    if (*node <= 0) return nullptr;
    auto device = std::make_shared<ACC_DEV_VIRTUAL>();
    device->line = line;
    device->node = *node;
    return device;
  }
  return nullptr;
}

/// Errors after which the cycle does not go on: supervision of nodes, data link, gateway.
[[nodiscard]] bool EndsCycle(int code) {
  return code == 419 || code == 420 || code == 421 || code == 427;
}

}  // namespace

std::optional<int> ACC_NumberAfter(std::string_view address, std::string_view key) {
  const auto found = address.find(key);
  if (found == std::string_view::npos) return std::nullopt;
  const std::string_view rest = address.substr(found + key.size());
  int number = 0;
  std::from_chars(rest.data(), rest.data() + rest.size(), number);
  return number;
}

ACC_BUS::ACC_BUS() {
  for (int gateway = 0; gateway <= maxGateways; ++gateway) {
    gatewayNames_[gateway] = fmt::format("IOB204[{}]", gateway);
  }
}

ACC_BUS::~ACC_BUS() = default;

ACC_DEVptr ACC_BUS::CreateDevice(std::string_view name, std::string_view address, TWFdrv& driver) {
  logChannel_ = TWFlogger::RegisterChannel("FieldBus");
  ACC_DEVptr device;
  if (devices_.size() < maxDevices) {
    // Each kind of bus makes its own devices.
    if (Contains(address, "tarn_iob:")) {
      device = CreateGatewayDevice(address);
      shownGateways_.set(gateways_);
    } else if (Contains(address, "virtual_can:") || Contains(address, "virtual:")) {
      device = CreateVirtualDevice(address);
    }
  }
  if (device == nullptr) {
    TWFlogger::Printf(logChannel_, "%.31s: no device at \"%.60s\"", std::string(name).c_str(),
                      std::string(address).c_str());
    return nullptr;
  }
  device->name = name;
  device->driver = &driver;
  if (TheApp->debugAutomation) device->online = false;
  devices_.push_back(device);
  return device;
}

bool ACC_BUS::Connect(Progress progress) {
  progress_ = std::move(progress);
  disconnectWanted_ = false;
  errors_.with([&](Errors& errors) {
    errors = {};
    hasError_ = false;
  });
  unsigned buses = busNone;
  for (const ACC_DEVptr& device : devices_) buses |= device->busType;
  if (buses == busNone) return true;

  WaitReconnectDelay();
  if (guardTime == 0) guardTime = 500;
  if (lifeTimeFactor == 0) lifeTimeFactor = 4;
  if (bitrateCode == 0) bitrateCode = 3;
  for (const ACC_DEVptr& device : devices_) {
    for (ACC_TXPDO& pdo : device->txPdos) pdo.due = true;
  }

  // Bus by bus. Each initialises the drivers of its devices.
  if ((buses & busGateway) != 0 && !ConnectGateways()) return false;

  for (const ACC_DEVptr& device : devices_) {
    for (int number = 1; number <= device->rxCount; ++number) device->RequestPDO(number);
  }
  return !disconnectWanted_;
}

bool ACC_BUS::ReceivePDOs() {
  DisconnectIfWanted();
  for (const ACC_DEVptr& device : devices_) device->TakeInputs();
  return !hasError_;
}

bool ACC_BUS::TransmitPDOs() {
  DisconnectIfWanted();
  bool ok = true;
  for (const ACC_DEVptr& device : devices_) {
    if (device->connected) {
      ok &= device->TransmitPDOs();
    } else {
      device->DropOutputs();
    }
  }
  return TransmitGatewayPdos() && ok;
}

void ACC_BUS::DisconnectIfWanted() {
  if (disconnectWanted_ && disconnectWanted_.exchange(false)) Disconnect();
}

void ACC_BUS::Disconnect() {
  for (const ACC_DEVptr& device : devices_) device->Shutdown();
  for (const ACC_DEVptr& device : devices_) device->ReleaseNode();
  // Bus by bus.
  DisconnectGateways();
  lastDisconnect_ = plat::ticks();
}

void ACC_BUS::Free() {
  for (const ACC_DEVptr& device : devices_) device->LeaveBus();
  devices_.clear();
  gateways_.fill(nullptr);
  shownGateways_.set({});
}

void ACC_BUS::WaitReconnectDelay() {
  while (lastDisconnect_ != 0 && plat::ticks() - lastDisconnect_ < reconnectDelay) {
    if (stopRequest.wait(100)) return;
  }
}

bool ACC_BUS::SetError(Kind kind, int code, int sub1, int sub2, int sub3, std::string_view text) {
  // The CANopen master reports what it cannot recover from: its supervision, data link and queues.
  const bool tookBusesDown = kind == kindCanopen && code >= 419 && code <= 425;
  Pending error{{code, sub1, sub2, sub3, std::string(text)}, tookBusesDown || EndsCycle(code)};
  const bool isKept = errors_.with([&](Errors& errors) {
    const bool comesSecond = errors.first.code != 0 && !errors.first.endsCycle && error.endsCycle;
    Pending& place = comesSecond ? errors.fatal : errors.first;
    if (place.code != 0) return false;
    place = std::move(error);
    hasError_ = true;
    return true;
  });
  if (isKept && tookBusesDown) {
    disconnectWanted_ = true;
    pdoEvent.set();
  }
  return isKept;
}

ACC_ERROR ACC_BUS::PendingError() const {
  return errors_.with([](const Errors& errors) -> ACC_ERROR { return errors.first; });
}

bool ACC_BUS::ClearError(ACC_ERROR* pending) {
  return errors_.with([&](Errors& errors) {
    if (pending != nullptr) *pending = errors.first;
    if (errors.first.endsCycle) return false;
    ForgetFirst(errors);
    return true;
  });
}

void ACC_BUS::DropError(int code, int node) {
  errors_.with([&](Errors& errors) {
    if (errors.first.code == code && errors.first.sub2 == node) ForgetFirst(errors);
  });
}

void ACC_BUS::ForgetFirst(Errors& errors) {
  errors.first = std::exchange(errors.fatal, {});
  hasError_ = errors.first.code != 0;
}

ACC_DEV* ACC_BUS::GatewayNode(int gateway, int line, int node) const {
  for (const ACC_DEVptr& device : devices_) {
    if (device->busType == busGateway && device->gateway == gateway && device->line == line &&
        device->node == node) {
      return device.get();
    }
  }
  return nullptr;
}

void ACC_BUS::SetGatewayName(int gateway, std::string_view name) {
  if (gateway > 0 && gateway <= maxGateways) gatewayNames_[gateway] = name;
}

std::string ACC_BUS::GatewayName(int gateway) const {
  return gateway > 0 && gateway <= maxGateways ? gatewayNames_[gateway] : std::string();
}

void ACC_BUS::SetGatewayNodes(int gateway, int line, std::vector<int> nodes) {
  gatewayNodes_[{gateway, line}] = std::move(nodes);
}

const std::vector<int>& ACC_BUS::GatewayNodes(int gateway, int line) const {
  static const std::vector<int> none;
  const auto found = gatewayNodes_.find({gateway, line});
  return found != gatewayNodes_.end() ? found->second : none;
}

std::shared_ptr<IOB204_GATEWAY> ACC_BUS::Gateway(int gateway) const {
  if (gateway <= 0 || gateway > maxGateways) return nullptr;
  return shownGateways_.with([&](const Gateways& all) { return all[gateway]; });
}

void ACC_BUS::ShowProgress(std::string_view text) const {
  if (progress_) progress_(text);
}

void ACC_BUS::ClearCycleCounters() {
  counters.sdoReads = 0;
  counters.sdoReadBytes = 0;
  counters.sdoReadTime = 0;
  counters.sdoWrites = 0;
  counters.sdoWriteBytes = 0;
  counters.sdoWriteTime = 0;
}
