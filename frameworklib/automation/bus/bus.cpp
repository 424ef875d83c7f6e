#include "frameworklib/automation/bus/bus.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

ACC_BUS TheBus;

namespace {

constexpr std::size_t maxDevices = 64;
/// The shortest time between a disconnect and the next connect.
constexpr std::int64_t reconnectDelay = 3 * plat::ticks_per_second;

[[nodiscard]] bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

/// Makes a device that is on no bus, so that its driver runs without hardware. The address, such as
/// "virtual_can:can0:8" or "virtual:can0:8", names a CAN line and a node on it. As in the address of a
/// device behind a gateway, the line is 0, 1 or 3, and there is no line 2. Returns null when the address
/// names no such node.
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

/// The device that a driver gets when its address was refused, so that every driver has a device. This device
/// never gets connected. IsReachable is asked all the same, because it reports the failed access as a bus
/// error.
class RefusedDevice : public ACC_DEV {
 public:
  bool SendSDO(int, int, std::span<const std::uint8_t>) override { return IsReachable(); }
  int ReadSDO(int, int, std::span<std::uint8_t>, Failure) override { return IsReachable() ? 1 : 0; }
};

/// Returns true for the errors that end the cycle whichever bus reports them: a supervised node, a CAN bus or
/// a gateway is lost.
[[nodiscard]] bool EndsCycle(int code) {
  return code == accNodeGuardingFailed || code == accHeartbeatFailed || code == accDataLinkFailed ||
         code == accGatewayLost;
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

ACC_BUS::Kind ACC_BUS::KindOf(ACC_BUSTYPE type) {
  switch (type) {
    case busCanopen:
      return kindCanopen;
    case busGateway:
      return kindGateway;
    case busModbus:
      return kindModbus;
    case busSoftPlc:
      return kindSoftPlc;
    default:
      return kindNone;
  }
}

ACC_BUS::ACC_BUS(std::vector<ACC_BUSKIND> kinds) : kinds_(std::move(kinds)) {
  for (int gateway = 0; gateway <= maxGateways; ++gateway) {
    gatewayNames_[gateway] = fmt::format("IOB204[{}]", gateway);
  }
}

ACC_BUS::~ACC_BUS() = default;

ACC_DEVptr ACC_BUS::CreateDevice(std::string_view name, std::string_view address, TWFdrv& driver) {
  logChannel_ = TWFlogger::RegisterChannel("FieldBus");
  ACC_DEVptr device = MakeDevice(address);
  if (device == nullptr) {
    TWFlogger::Printf(logChannel_, "%.31s: no device at \"%.60s\"", std::string(name).c_str(),
                      std::string(address).c_str());
    device = std::make_shared<RefusedDevice>();
    // Connect will fail and name this device.
    if (refused_ == nullptr) refused_ = device;
  }
  device->name = name;
  device->driver = &driver;
  // With "-debug_auto" the program runs without buses.
  if (TheApp->debugAutomation) device->online = false;
  devices_.push_back(device);
  // Only the buses whose bits are set in `busFlags_` are connected.
  busFlags_ |= device->busType;
  // A message from the CANopen interface gives the number of its node. `nodes_` leads from there to the
  // device.
  if (device->busType == busCanopen && static_cast<std::size_t>(device->node) < nodes_.size()) {
    nodes_[device->node] = device.get();
  }
  return device;
}

ACC_DEVptr ACC_BUS::MakeDevice(std::string_view address) {
  if (devices_.size() >= maxDevices) return nullptr;
  for (const ACC_BUSKIND& kind : kinds_) {
    // An address names its bus by the word before the colon, as "tarn_iob:1->can0:8" does.
    if (Contains(address, std::string(kind.scheme) + ':')) return kind.bus->CreateDevice(address);
  }
  const bool isVirtual = Contains(address, "virtual_can:") || Contains(address, "virtual:");
  return isVirtual ? CreateVirtualDevice(address) : nullptr;
}

bool ACC_BUS::ProbeBoard(std::string_view address) {
  return std::ranges::any_of(kinds_, [&](const ACC_BUSKIND& kind) {
    return Contains(address, kind.scheme) && kind.bus->IsBoardMissing();
  });
}

bool ACC_BUS::Connect(Progress progress) {
  progress_ = std::move(progress);
  areBusesLost_ = false;
  errors_.with([&](Errors& errors) {
    errors = {};
    hasError_ = false;
  });
  // A driver whose address was refused has no usable device. So the connect fails, and the error names the
  // first such driver.
  if (refused_ != nullptr) {
    SetError(kindNone, accNodeNotFound, 0, 0, 0, " (" + refused_->name + ")");
    return false;
  }
  if (busFlags_ == busNone) return true;  // no device is on a bus

  // The buses connect 3 s after the last disconnect at the earliest, unless the program is about to end.
  WaitReconnectDelay();
  // The usual values stand in for settings that nobody has made.
  if (guardTime == 0) guardTime = 500;  // ms
  if (lifeTimeFactor == 0) lifeTimeFactor = 4;
  if (bitrateCode == 0) bitrateCode = 3;  // 500 kbit/s
  // Each output is sent once on the new connection, even if it has not changed.
  for (const ACC_DEVptr& device : devices_) {
    for (ACC_TXPDO& pdo : device->txPdos) pdo.due = true;
  }

  for (const ACC_BUSKIND& kind : kinds_) {
    if (IsInUse(kind) && !kind.bus->Connect()) return false;
  }
  RequestAllPDOs();
  // Meanwhile the CANopen interface may have reported an error after which all buses are disconnected.
  return !areBusesLost_;
}

void ACC_BUS::RequestAllPDOs() {
  for (const ACC_DEVptr& device : devices_) {
    for (int number = 1; number <= device->rxCount; ++number) device->RequestPDO(number);
  }
}

bool ACC_BUS::ReceivePDOs() {
  for (const ACC_BUSKIND& kind : kinds_) {
    if (IsInUse(kind)) kind.bus->Receive();
  }
  for (const ACC_DEVptr& device : devices_) device->TakeInputs();
  return !hasError_;
}

bool ACC_BUS::TransmitPDOs() {
  const std::int64_t begin = plat::ticks();
  bool ok = true;
  for (const ACC_DEVptr& device : devices_) {
    if (device->connected) {
      ok &= device->TransmitPDOs();
    } else {
      // What changes while the device is not connected counts as sent. The next connect sends all outputs.
      device->DropOutputs();
    }
  }
  // Some buses only collect what their devices send. They send it now, all together.
  for (const ACC_BUSKIND& kind : kinds_) {
    if (IsInUse(kind)) kind.bus->Transmit();
  }
  counters.transmitTime = plat::ticks() - begin;
  return ok && !hasError_;
}

void ACC_BUS::Disconnect() {
  // First the devices may send their last outputs, and the buses may stop their nodes. Then the nodes are
  // released, and at last the buses are closed. The order in which they are closed is listed here, because
  // `kinds_` has the order in which they connect.
  for (const ACC_DEVptr& device : devices_) device->Shutdown();
  for (const ACC_BUSKIND& kind : kinds_) {
    if (IsInUse(kind)) kind.bus->Shutdown();
  }
  for (const ACC_DEVptr& device : devices_) device->ReleaseNode();
  for (const ACC_BUSTYPE type : {busCanopen, busGateway, busModbus, busSoftPlc}) {
    for (const ACC_BUSKIND& kind : kinds_) {
      if (kind.type == type && IsInUse(kind)) kind.bus->Disconnect();
    }
  }
  // The next connect waits until 3 s have passed since this moment.
  lastDisconnect_ = plat::ticks();
}

void ACC_BUS::Free() {
  for (const ACC_DEVptr& device : devices_) device->LeaveBus();
  devices_.clear();
  busFlags_ = busNone;
  nodes_ = {};
  refused_ = nullptr;
  for (const ACC_BUSKIND& kind : kinds_) kind.bus->Free();
}

void ACC_BUS::WaitReconnectDelay() {
  constexpr int stepMs = 100;
  while (lastDisconnect_ != 0 && plat::ticks() - lastDisconnect_ < reconnectDelay) {
    if (stopRequest.wait(stepMs)) return;
  }
}

bool ACC_BUS::SetError(Kind kind, int code, int sub1, int sub2, int sub3, std::string_view text) {
  // An error from accNodeGuardingFailed to accInternalQueueOverrun (419 to 425) takes all buses down when it
  // concerns the CANopen interface or a node on it: it ends the cycle, and a connect that is under way fails.
  // From the other buses only the errors of EndsCycle end the cycle.
  const bool takesBusesDown =
      kind == kindCanopen && code >= accNodeGuardingFailed && code <= accInternalQueueOverrun;
  Pending error{{code, sub1, sub2, sub3, std::string(text)}, takesBusesDown || EndsCycle(code)};
  const bool isKept = errors_.with([&](Errors& errors) {
    // `errors.first` is the pending error. An error that ends the cycle must not get lost behind one that
    // does not. So it waits in `errors.fatal` until the pending error is cleared.
    const bool comesSecond = errors.first.code != 0 && !errors.first.endsCycle && error.endsCycle;
    Pending& place = comesSecond ? errors.fatal : errors.first;
    if (place.code != 0) return false;
    place = std::move(error);
    if (takesBusesDown) areBusesLost_ = true;
    hasError_ = true;
    return true;
  });
  // After an error that takes the buses down, they are to be disconnected at once. So a cycle that waits for
  // new data begins now, and reports the error. All other errors wait for the next cycle.
  if (isKept && takesBusesDown) pdoEvent.set();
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

std::vector<ACC_DEVptr> ACC_BUS::ActiveDevices(ACC_BUSTYPE type) const {
  std::vector<ACC_DEVptr> active;
  for (const ACC_DEVptr& device : devices_) {
    if (device->busType == type && device->online && device->driver != nullptr) active.push_back(device);
  }
  return active;
}

ACC_DEV* ACC_BUS::Node(int node) const {
  return static_cast<std::size_t>(node) < nodes_.size() ? nodes_[node] : nullptr;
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
