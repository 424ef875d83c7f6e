/*
 * Puts simulated nodes behind the driver interface of the CANopen and gateway buses. A Station
 * joins the node at an address with the Device that a driver got for it: calls of the Device go
 * straight to the node, and what the node sends comes back through the Station as its listener.
 * Pass moves the clock, runs the nodes and supervises them; booting and object transfers call it
 * themselves to use up machine time. A bus initialises all its devices before it starts the first
 * node.
 */
#include "support/rig_network.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/automation/gateway/gateway_bus.h"

namespace {

/// Machine time that an object takes, and the wait for a node that does not answer.
constexpr int transferMs = 1, transferTimeoutMs = 400;
/// Of a node that the bus has reset, and of one that it finds booting.
constexpr int bootLimitMs = 1000, longestBootMs = 5000;
constexpr int heartbeatTimeoutMs = 1000;

/// First sub-codes with which the CANopen interface reports a failed transfer.
constexpr int statusNoAnswer = 1, statusRefused = 4;

// The message that carries an object of a device, by its index. A gateway is not told the driver's
// identifiers: it takes the usual ones.
[[nodiscard]] std::uint32_t RxIdentifier(const ACC_DEV& device, int index) {
  // A direct device adds its node number to the driver's own base: 0x180 and node 8 give 0x188.
  const bool isUsual = device.busType == busGateway;
  return device.node + (isUsual ? sim::usual_identifiers.at(index).sent : device.rxPdos[index].cobId);
}
[[nodiscard]] std::uint32_t TxIdentifier(const ACC_DEV& device, int index) {
  const bool isUsual = device.busType == busGateway;
  return device.node + (isUsual ? sim::usual_identifiers.at(index).received : device.txPdos[index].cobId);
}

}  // namespace

/// One address, with the node that is there and the device that talks to it.
struct RigNetwork::Station : sim::NodeListener {
  void on_boot_up() override {
    if (device != nullptr) device->bootupSeen = true;
  }

  void on_process_data(int number, const sim::ProcessData& data) override {
    if (device == nullptr) return;
    // The node's numbering need not be the driver's, so the identifier decides. Each slot of the
    // driver that has this identifier gets the data, counted from 1.
    for (int i = 0; i < device->rxCount; ++i) {
      if (node->sent_identifier(number) != RxIdentifier(*device, i)) continue;
      device->ReceivePDO(i + 1, std::bit_cast<std::uint64_t>(data.bytes));
    }
  }

  void on_emergency(const sim::Emergency& emergency) override {
    if (device != nullptr) device->emergency.set({emergency.code, emergency.error_register, emergency.data});
  }

  /// Reports a node that has been silent for longer than its driver's options allow.
  void Supervise() {
    // A supervised station has both a node and a device: Start sets the flag after a successful
    // Connect, and ReleaseNode clears it.
    if (!isSupervised) return;
    // Silence counts from the last pass in which the node was not silent. Heard at 5000 with a
    // heartbeat, it is reported in the first pass at 6000 or later.
    if (!node->is_silent()) heardAt = plat::ticks_ms();
    const bool byHeartbeat = (device->nodeOptions & ACC_DEV::heartbeat) != 0;
    if (!byHeartbeat && (device->nodeOptions & ACC_DEV::nodeGuarding) == 0) return;
    const int limitMs = byHeartbeat ? heartbeatTimeoutMs : TheBus.guardTime * TheBus.lifeTimeFactor;
    if (plat::ticks_ms() - heardAt < limitMs) return;

    // Cleared before the report, so that one failure is raised once and not again with each pass.
    isSupervised = false;
    if (device->busType == busGateway) {
      TheBus.SetError(ACC_BUS::kindGateway, accNodeGuardingFailed, device->gateway, device->line,
                      device->node, " (" + device->name + ")");
      return;
    }
    device->connected = false;
    TheBus.SetError(ACC_BUS::kindCanopen, byHeartbeat ? accHeartbeatFailed : accNodeGuardingFailed, 0,
                    device->node);
  }

  std::shared_ptr<sim::Node> node;
  ACC_DEV* device = nullptr;  ///< while its bus is up
  bool isSupervised = false;
  std::int64_t heardAt = 0;  ///< ms
};

class RigNetwork::Device : public ACC_DEV {
 public:
  Device(RigNetwork& network, Station& station) : network_(network), station_(station) {}

  /// Up to the driver's initialisation.
  [[nodiscard]] bool Connect() {
    // Set before the node boots, since its boot-up message would otherwise find no device and be
    // lost.
    station_.device = this;
    if (station_.node != nullptr && (nodeOptions & resetAtConnect) != 0) {
      Node().command(sim::NodeCommand::reset_communication);
      AwaitBoot(bootLimitMs);
    }
    // The order matters: a missing node must be found before Node() is used. Taking the device out
    // again keeps ReleaseNode from sending a command to a node that may not exist.
    if (station_.node == nullptr || Node().is_silent() || !AwaitBoot(longestBootMs)) {
      station_.device = nullptr;
      TheBus.SetError(ACC_BUS::KindOf(busType), accNodeNotFound, 0, node);
      return false;
    }
    return Initialize() == initReady;
  }

  void Start() {
    Node().command(sim::NodeCommand::start);
    station_.isSupervised = true;
    // Without this, time before the start would count as silence.
    station_.heardAt = plat::ticks_ms();
  }

  bool ReleaseNode() override {
    // The exchange makes a second release harmless for the node: only the first one sends a
    // command. A node behind a gateway goes back to pre-operational, a direct one is reset unless
    // the bus is to keep its nodes.
    if (std::exchange(station_.device, nullptr) != nullptr) {
      if (!IsDirect()) Node().command(sim::NodeCommand::enter_pre_operational);
      if (IsDirect() && !TheBus.keepNodes) Node().command(sim::NodeCommand::reset_node);
    }
    station_.isSupervised = false;
    return ACC_DEV::ReleaseNode();
  }

  bool TransmitPDOs() override {
    for (int i = 0; i < txCount; ++i) {
      // The output is taken even when no message of the node has its identifier; then it goes
      // nowhere, as on a real bus.
      const auto value = TakeOutput(i);
      for (int number = 1; value && number <= sim::Node::max_process_data; ++number) {
        if (Node().received_identifier(number) != TxIdentifier(*this, i)) continue;
        const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof *value>>(*value);
        // A gateway asks its nodes itself what they have mapped.
        const std::size_t size = IsDirect() ? txPdos[i].size : Node().received_size(number);
        // Only the mapped bytes arrive: with a size of 2 the node gets the first two of the
        // value's bytes.
        Node().receive(number, std::span(bytes).first(size));
      }
    }
    return true;
  }

  void StartNode() override { Command(sim::NodeCommand::start); }
  void EnterPreOperational() override { Command(sim::NodeCommand::enter_pre_operational); }

  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override {
    if (!IsReachable()) return false;
    const sim::Abort abort =
        Node().write(static_cast<std::uint16_t>(index), static_cast<std::uint8_t>(subIndex), data);
    // The node has already taken the value; now the transfer's time passes and a failure is
    // reported.
    return EndTransfer(abort, accSdoWriteFailed, Failure::reported);
  }

  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override {
    if (!IsReachable()) return 0;
    const auto [abort, value] =
        Node().read(static_cast<std::uint16_t>(index), static_cast<std::uint8_t>(subIndex));
    if (!EndTransfer(abort, accSdoReadFailed, failure)) return 0;
    const std::size_t length = std::min(buffer.size(), value.size());
    // The rest of the buffer is zeroed: a value of 2 bytes in a buffer of 4 leaves two zeros and
    // returns 2. A longer value is cut to the buffer. Callers also get 0 for a failed read.
    std::fill(std::copy_n(value.begin(), length, buffer.begin()), buffer.end(), 0);
    return static_cast<int>(length);
  }

  bool RequestPDO(int wanted) override {
    // Nothing is asked for behind a gateway, without a connection or for a number that the driver
    // does not have, and that is no failure.
    if (!IsDirect() || !connected || wanted < 1 || wanted > rxCount) return true;
    for (int number = 1; number <= sim::Node::max_process_data; ++number) {
      if (Node().sent_identifier(number) != RxIdentifier(*this, wanted - 1)) continue;
      const sim::ProcessData data = Node().process_data(number);
      // A message without data is not delivered, nor is one requested from another thread, though
      // the answer is still true.
      if (data.size != 0 && IsRigThread()) station_.on_process_data(number, data);
    }
    return true;
  }

  bool PrepareFirmwareUpdate() override { return true; }
  Update UpdateFirmware(const std::string& path) override {
    // Without a handler every update succeeds; a test sets `onFirmware` to look at the file or to
    // refuse it.
    return !network_.onFirmware || network_.onFirmware(Node(), path) ? Update::done : Update::failed;
  }

 private:
  [[nodiscard]] sim::Node& Node() const { return *station_.node; }
  [[nodiscard]] bool IsDirect() const { return busType == busCanopen; }
  [[nodiscard]] static bool IsRigThread() { return plat::instead_of_sleep() != nullptr; }

  bool AwaitBoot(int limitMs) {
    const std::int64_t end = plat::ticks_ms() + limitMs;
    // At least one pass is made, so even a node that has long booted costs 1 ms.
    do {
      network_.Pass(transferMs);
    } while (Node().state() == sim::NodeState::booting && plat::ticks_ms() < end);
    return Node().state() != sim::NodeState::booting;
  }

  /// A gateway starts its nodes itself, after all drivers are ready.
  void Command(sim::NodeCommand command) {
    if (IsDirect() && connected) Node().command(command);
  }

  [[nodiscard]] bool EndTransfer(sim::Abort abort, ACC_ERRORCODE error, Failure failure) {
    const bool isAnswered = abort != sim::Abort::timed_out;
    // A refused transfer takes 1 ms and reports status 4, one without an answer 400 ms and status
    // 1. Behind a gateway the status is 0 for both.
    if (IsRigThread()) network_.Pass(isAnswered ? transferMs : transferTimeoutMs);
    if (abort == sim::Abort::none) return true;
    const int status = isAnswered ? statusRefused : statusNoAnswer;
    if (failure == Failure::reported)
      TheBus.SetError(ACC_BUS::KindOf(busType), error, IsDirect() ? status : 0, node);
    return false;
  }

  // Not touched once the device has left its bus: it may outlive both.
  RigNetwork& network_;
  Station& station_;
};

class RigNetwork::Bus : public ACC_FIELDBUS {
 public:
  Bus(RigNetwork& network, ACC_BUSTYPE type) : network_(network), type_(type) {}

  ACC_DEVptr CreateDevice(std::string_view address) override {
    const std::optional<IOB_ADDRESS> place =
        type_ == busGateway ? IOB_ADDRESS::Parse(address)
                            : IOB_ADDRESS{.node = *ACC_NumberAfter(address, "ixxat_can:")};
    if (!place) return nullptr;
    // At() makes the station if there is none yet, so a node may be attached after its driver was
    // made.
    auto device = std::make_shared<Device>(network_, network_.At(address));
    device->busType = type_;
    device->gateway = place->gateway;
    device->line = place->line;
    device->node = place->node;
    return device;
  }

  bool Connect() override {
    const std::vector<ACC_DEVptr> devices = TheBus.ActiveDevices(type_);
    for (const ACC_DEVptr& device : devices) {
      // The first failure ends the connecting, and no node has been started by then. The cast
      // holds because CreateDevice makes the devices of this bus.
      if (!static_cast<Device&>(*device).Connect()) return false;
    }
    for (const ACC_DEVptr& device : devices) static_cast<Device&>(*device).Start();
    return true;
  }

  // The devices let go of their nodes one by one in ReleaseNode.
  void Disconnect() override {}

 private:
  RigNetwork& network_;
  const ACC_BUSTYPE type_;
};

RigNetwork::RigNetwork(plat::TestClock& clock) : clock_(clock) {}
RigNetwork::~RigNetwork() = default;

std::vector<ACC_BUSKIND> RigNetwork::Kinds() {
  std::vector<ACC_BUSKIND> kinds = {{"ixxat_can", busCanopen, std::make_shared<Bus>(*this, busCanopen)}};
  // The simulated CANopen bus replaces those in the list, and the gateway kind keeps its entry but
  // gets a simulated bus. Other kinds pass unchanged.
  for (ACC_BUSKIND& kind : ACC_BusKinds()) {
    if (kind.type == busGateway) kind.bus = std::make_shared<Bus>(*this, busGateway);
    if (kind.type != busCanopen) kinds.push_back(std::move(kind));
  }
  return kinds;
}

RigNetwork::Station& RigNetwork::At(std::string_view address) {
  // The text itself is the key, so "ixxat_can:8" and "ixxat_can:08" would be two stations. Each is
  // allocated on its own, as devices keep a reference to it.
  auto& station = stations_[std::string(address)];
  if (station == nullptr) station = std::make_unique<Station>();
  return *station;
}

void RigNetwork::Attach(std::string_view address, std::shared_ptr<sim::Node> node) {
  At(address).node = std::move(node);
}

void RigNetwork::Pass(int ms) {
  // Time jumps once and each node then runs once: Pass(400) is one run at the new time, not 400.
  // Supervision follows the run, so it judges the node's state after it.
  clock_.advance_ms(ms);
  for (const auto& [address, station] : stations_) {
    if (station->node == nullptr) continue;
    station->node->run(*station);
    station->Supervise();
  }
}
