// This file brings a gateway up, in this order: its firmware, its CAN lines, the nodes on them with their
// drivers, and its function blocks.

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <utility>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/gateway/gateway_firmware.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

/// The names of the firmware packages for the gateway's processor and for its CAN controller.
constexpr const char* cpuPackage = "IOB204M";
constexpr const char* canPackage = "IOB204C";
/// Firmware under development reports this version, and is never replaced.
constexpr int developmentVersion = 9999;

/// Returns the version of the CAN controller's firmware as packages count it. These are the first four digits
/// of what the gateway reports.
[[nodiscard]] int CanVersion(int reported) {
  const std::string digits = std::to_string(reported).substr(0, 4);
  int version = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), version);
  return version;
}

/// Returns the text by which ACC_BUS::installedFirmware notes that a gateway has refused a package. The note
/// outlives the link to the gateway, so it names the gateway by its number.
[[nodiscard]] std::string Installation(int gateway, const std::string& path) {
  return fmt::format("gateway {} {}", gateway, path);
}

/// Returns the bit rate in kbit/s for ACC_BUS::bitrateCode.
[[nodiscard]] std::uint16_t BitRate(int code) {
  switch (code) {
    case 1:
      return 125;
    case 2:
      return 250;
    case 4:
      return 1000;
    default:
      return 500;
  }
}

/// Returns the board code that the gateway gets for a device. When the driver gives no code, the node is a
/// plain one, and the code tells which process-data objects it sends.
[[nodiscard]] std::array<std::uint8_t, 8> BoardCode(const ACC_DEV& device) {
  constexpr std::uint8_t plainNode = 14, unused = 0x80, used = 0x88;
  if (device.boardCode) return *device.boardCode;
  std::array<std::uint8_t, 8> code = {plainNode};
  for (int i = 1; i < 8; ++i) code[i] = i <= device.rxCount ? used : unused;
  return code;
}

/// What a general status of the gateway is called in the log, and whether the nodes are ready with it.
struct GeneralStatus {
  IOB_STATUS::General status = IOB_STATUS::ok;
  const char* name = "";
  bool isReady = false;
};
constexpr GeneralStatus generalStatus[] = {
    {IOB_STATUS::ok, "IOB_LCAN_STATUS_OK", true},
    {IOB_STATUS::ready, "IOB_LCAN_STATUS_READY", true},
    {IOB_STATUS::error, "IOB_LCAN_STATUS_ERR"},
    {IOB_STATUS::criticalError, "IOB_LCAN_STATUS_CRITICAL_ERROR"},
    {IOB_STATUS::init, "IOB_LCAN_STATUS_INIT"},
};

}  // namespace

IOB204_GATEWAY::Result IOB204_GATEWAY::Initialize() {
  NoteNodeNames();
  if (const Result result = ReachApplication(); result != ready) return result;
  if (!ConfigureLines()) return Fail(failed);
  if (!ScanNetwork()) return restart;
  if (!ConfigureNodes()) return Fail(failed);
  for (const ACC_DEVptr& device : Devices()) {
    if (const Result result = InitDevice(*device); result != ready) return result;
  }
  for (const auto& block : blocks_) {
    if (!block->Download(*this)) return Fail(failed);
  }
  TWFlogger::Printf(logChannel_, "IOB_CONF_MAPPED_IN: %d entries", static_cast<int>(inputs_.size()));
  // This sends the outputs that InitDevice has added.
  FlushPdos();
  // A short pause follows the outputs. A stop request ends it, and with it the start.
  constexpr int pauseMs = 250;
  return TheBus.stopRequest.wait(pauseMs) ? failed : ready;
}

IOB204_GATEWAY::Result IOB204_GATEWAY::Fail(Result result) const {
  if (!TheBus.stopRequest.is_set()) SetError(accGatewayUnknown);
  return result;
}

void IOB204_GATEWAY::NoteNodeNames() {
  std::map<std::pair<int, int>, std::string> names;
  for (const ACC_DEVptr& device : TheBus.Devices()) {
    if (device->busType != busGateway || device->gateway != number_) continue;
    names.try_emplace({device->line, device->node}, device->name);
  }
  nodeNames_.set(std::move(names));
}

std::vector<ACC_DEVptr> IOB204_GATEWAY::Devices() const {
  std::vector<ACC_DEVptr> devices = TheBus.ActiveDevices(busGateway);
  std::erase_if(devices,
                [&](const ACC_DEVptr& device) { return device->gateway != number_ || device->line > 1; });
  return devices;
}

// Firmware

IOB204_GATEWAY::Result IOB204_GATEWAY::ReachApplication() {
  // Without this limit the start would never end with a gateway that reports a wrong version even after an
  // update.
  constexpr int maxUpdates = 3;
  constexpr int attemptPauseMs = 1'000;
  int updates = 0;
  for (int left = TheBus.gatewayAttempts; left > 0; --left) {
    const Answering answering = Connect();
    if (TheBus.stopRequest.is_set()) return unreachable;
    if (answering == Answering::nothing) {
      TheBus.stopRequest.wait(attemptPauseMs);
      continue;
    }
    std::optional<Update> update;
    if (answering == Answering::application) {
      IOB_REPLY reply;
      if (!Command(IOB_BLOCK(IOB_GET_VERSION), reply)) return Fail(unreachable);
      const auto versions = reply.As<IOB_VERSIONS>();
      TheApp->SetVersion("FieldBus", fmt::format("IOB204 V{}.{}", versions.cpu, versions.can));
      update = FindUpdate("CPU", Target::cpu, versions.cpu);
      if (!update) update = FindUpdate("CAN", Target::can, CanVersion(versions.can));
      if (!update) return ready;
    } else {
      update = FindUpdate("CPU(BL)", Target::cpu, std::nullopt);
      if (!update) return Fail(unreachable);
    }

    if (++updates > maxUpdates) return Fail(unreachable);
    const bool isBootloaderReady = answering == Answering::bootloader || PrepareFirmwareUpdate();
    if (isBootloaderReady && UpdateFirmware(name_ + " " + update->part, update->firmware, update->target) ==
                                 ACC_DEV::Update::refused) {
      TWFlogger::Printf(logChannel_, "%s refuses %s and keeps its firmware", name_.c_str(),
                        update->path.c_str());
      // Because of this note FindUpdate does not return the package again.
      TheBus.installedFirmware.insert(Installation(number_, update->path));
    }
    Disconnect(Parting::withoutStop);
    // After an update the gateway gets all its attempts again. One more is added, because the loop takes one
    // away.
    left = TheBus.gatewayAttempts + 1;
  }
  SetError(accGatewayConnectFailed, connectError_);
  return unreachable;
}

std::optional<IOB204_GATEWAY::Update> IOB204_GATEWAY::FindUpdate(const char* part, Target target,
                                                                 std::optional<int> version) const {
  if (version == developmentVersion) return std::nullopt;
  std::string path;
  const int newest =
      TheApp->FindUpdatePackage(target == Target::cpu ? cpuPackage : canPackage, accFirmwareExtension, &path);
  if (newest == 0 || newest == version) return std::nullopt;
  // A package that the gateway has refused is not sent again. But when only the bootloader works, the gateway
  // needs the package all the same.
  if (version && TheBus.installedFirmware.contains(Installation(number_, path))) return std::nullopt;
  auto firmware = IOB204_FIRMWARE::Load(path, logChannel_);
  if (!firmware) return std::nullopt;
  if (version) {
    TWFlogger::Printf(logChannel_, "Update %s firmware from %d to %d", part, *version, newest);
  }
  return Update{part, target, path, std::move(*firmware)};
}

// Lines and nodes

bool IOB204_GATEWAY::ConfigureLines() {
  const std::uint16_t rate = BitRate(TheBus.bitrateCode);
  IOB_NET_CONFIG lines;
  lines.line0Used = lineMask_ & 1;
  lines.line1Used = lineMask_ >> 1 & 1;
  lines.line0Rate = lines.line1Rate = rate;
  return Command(IOB_BLOCK(IOB_LCAN_REINIT_ALL, iobReinitAll)) &&
         Command(IOB_BLOCK(IOB_LCAN_NET_CONFIG, lines));
}

bool IOB204_GATEWAY::ScanNetwork() {
  constexpr int bootMs = 3'000;  // The nodes get this time to boot.
  if (TheBus.GatewayNodes(number_, 0).empty() && TheBus.GatewayNodes(number_, 1).empty()) return true;
  TheBus.stopRequest.wait(bootMs);
  return ScanLine(0) && ScanLine(1);
}

bool IOB204_GATEWAY::ScanLine(int line) {
  constexpr int deviceType = 0x1000, deviceName = 0x1008;  // objects that a CANopen node has
  const std::vector<int>& expected = TheBus.GatewayNodes(number_, line);
  if (expected.empty() || (lineMask_ >> line & 1) == 0) return true;

  std::array<std::uint8_t, 17> answer;
  const auto answers = [&](int node, int object, std::size_t length) {
    return ReadSdo(line, node, object, 0, std::span(answer).first(length)) != 0;
  };
  // The log shows the line as a list of its nodes. In `expected`, 0 is the place of the gateway itself.
  TWFlogger::Printf(logChannel_, "Can%d network scan", line);
  for (const int node : expected) {
    if (node == 0) {
      TWFlogger::Printf(logChannel_, "     >------ IOB204:%d", line);
      continue;
    }
    ACC_DEV* const device = TheBus.GatewayNode(number_, line, node);
    if (device == nullptr || !device->online) continue;
    const bool isThere = answers(node, deviceType, 4);
    TWFlogger::Printf(logChannel_, "    %s %s can_id:%d node_id:%d", isThere ? "+------" : "+--//--",
                      device->name.c_str(), line, node);
    // `recovery` is set when the operator has asked to bring the firmware of silent nodes back.
    if (!isThere && TheBus.recovery && Recover(*device)) return false;
  }
  // Node 1 is asked on every line, even when it is not expected there. Nothing uses its answers.
  if (answers(1, deviceType, 4)) answers(1, deviceName, answer.size());
  return true;
}

bool IOB204_GATEWAY::Recover(ACC_DEV& device) {
  std::string path;
  if (device.FindFirmwareFile(&path) == 0) {
    TWFauto_SetProgressText("Recovery option not available for this device!");
    return false;
  }
  // This result means that the update could not begin.
  if (device.InstallFirmware(path) == initReady) return false;
  device.RequestRestart();
  TheBus.recovery = false;  // One request of the operator recovers one node.
  return true;
}

bool IOB204_GATEWAY::ConfigureNodes() {
  const std::vector<ACC_DEVptr> devices = Devices();
  for (const ACC_DEVptr& device : devices) {
    if (!ConfigureNode(*device)) return false;
  }
  return devices.empty() || (Command(IOB_BLOCK(IOB_LCAN_CONFIG_DONE)) && WaitForNodes());
}

bool IOB204_GATEWAY::ConfigureNode(const ACC_DEV& device) {
  // Only the gateway's firmware knows what the single values mean.
  constexpr std::array<std::uint16_t, 4> heartbeatTimes = {500, 1000, 500, 1000};
  constexpr std::uint8_t heartbeatMode = 127;
  const bool guarding = (device.nodeOptions & ACC_DEV::nodeGuarding) != 0;
  const bool heartbeat = (device.nodeOptions & ACC_DEV::heartbeat) != 0;

  IOB_NODE_CONFIG node;
  node.line = static_cast<std::uint8_t>(device.line);
  node.node = static_cast<std::uint8_t>(device.node);
  node.board = BoardCode(device);
  // With this option the gateway watches over no node.
  if (TheApp->commandLine.Contains("-no_guarding")) {
    node.supervision =
        (guarding ? IOB_NODE_CONFIG::guardingOff : 0) | (heartbeat ? IOB_NODE_CONFIG::heartbeatOff : 0);
    return Command(IOB_BLOCK(IOB_LCAN_NODE_CONFIG, node));
  }
  if (guarding) {
    node.supervision = IOB_NODE_CONFIG::guarding;
    node.guardTime = static_cast<std::uint16_t>(TheBus.guardTime);
    node.lifeTimeFactor = static_cast<std::uint8_t>(TheBus.lifeTimeFactor);
  }
  // When the driver wants both kinds of supervision, the heartbeat takes precedence.
  if (heartbeat) {
    node.supervision = IOB_NODE_CONFIG::heartbeat;
    node.heartbeatTimes = heartbeatTimes;
    node.heartbeatMode = heartbeatMode;
  }
  return Command(IOB_BLOCK(IOB_LCAN_NODE_CONFIG, node));
}

bool IOB204_GATEWAY::WaitForNodes() {
  constexpr std::int64_t limitMs = 60'000;
  constexpr int pauseMs = 100, initPauseMs = 500;  // between two questions
  const std::int64_t end = plat::ticks_ms() + limitMs;
  while (plat::ticks_ms() < end) {
    IOB_REPLY reply;
    if (!Command(IOB_BLOCK(IOB_LCAN_GET_STATUS), reply)) return false;
    const auto status = std::ranges::find(generalStatus, static_cast<IOB_STATUS::General>(reply.value),
                                          &GeneralStatus::status);
    // A status that is not in the table does not end the wait.
    if (status != std::end(generalStatus)) {
      TWFlogger::Printf(logChannel_, "IOB_LCAN_GET_STATUS=%s", status->name);
      if (status->status != IOB_STATUS::init) return status->isReady;
    }
    if (TheBus.stopRequest.wait(reply.value == IOB_STATUS::init ? initPauseMs : pauseMs)) return false;
  }
  return false;
}

IOB204_GATEWAY::Result IOB204_GATEWAY::InitDevice(ACC_DEV& device) {
  if (const int result = device.Initialize(); result != initReady) {
    return result == initRestartBus ? restart : failed;
  }

  // The gateway is to report each object that the driver has declared.
  for (int pdo = 1; pdo <= device.rxCount; ++pdo) {
    const Reports reports{.interval = static_cast<int>(device.rxPdos[pdo - 1].option)};
    if (MapIn(device.line, device.node, objectsOrInputs, pdo, reports) == 0) return Fail(failed);
  }
  // The automation cycle does not run yet. So the driver's words are copied here once, and the node gets its
  // outputs as soon as it starts.
  TWFdrv& driver = *device.driver;
  driver.CopyInputs();
  driver.CopyAxisOutputs();
  driver.CopyOutputs();
  device.TransmitPDOs();
  return ready;
}
