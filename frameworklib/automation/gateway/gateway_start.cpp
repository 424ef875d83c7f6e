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

/// Returns the text that stands for a gateway and a firmware package in ACC_BUS::triedFirmware. The
/// text outlives the link to the gateway, so it names the gateway by its number.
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
    default:  // the code 3, and any unknown code
      return 500;
  }
}

/// Returns the board code that the gateway gets for a device. When the driver gives no code, the gateway
/// takes the node for a plain CANopen node, and the code tells which process-data objects this node sends.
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
  // ReachApplication and InitDevice report their failures themselves. Fail reports those of the other steps.
  if (const Result result = ReachApplication(); result != ready) return result;
  if (!ConfigureLines()) return Fail(failed);
  // The scan fails only after an attempt to give a silent node new firmware. All buses then have to connect
  // again.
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
  // The nodes start only after Initialize has returned. So the gateway has at least these 250 ms to take
  // the nodes' first outputs. The start fails when the program is to end meanwhile.
  constexpr int pauseMs = 250;
  return TheBus.stopRequest.wait(pauseMs) ? failed : ready;
}

IOB204_GATEWAY::Result IOB204_GATEWAY::Fail(Result result) const {
  if (!TheBus.stopRequest.is_set()) SetError(accGatewayUnknown);
  return result;
}

void IOB204_GATEWAY::NoteNodeNames() {
  // The names are copied, because any thread may need one for an error, even while the bus drops its devices.
  std::map<std::pair<int, int>, std::string> names;
  for (const ACC_DEVptr& device : TheBus.Devices()) {
    if (device->busType != busGateway || device->gateway != number_) continue;
    names.try_emplace({device->line, device->node}, device->name);
  }
  nodeNames_.set(std::move(names));
}

std::vector<ACC_DEVptr> IOB204_GATEWAY::Devices() const {
  // The gateway has only the CAN lines 0 and 1. The form of an address also allows "can3:" for a line 3, but
  // no driver has such an address now. A device with that line is left out here, so the program does not set
  // it up.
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
      // Only the bootloader has answered. So the gateway's processor gets the newest firmware, whatever
      // version it has now.
      update = FindUpdate("CPU(BL)", Target::cpu, std::nullopt);
      if (!update) return Fail(unreachable);
    }

    if (++updates > maxUpdates) return Fail(unreachable);
    // A failed update is not handled here, because the next turn of the loop finds out anew what the gateway
    // needs.
    const bool isBootloaderReady = answering == Answering::bootloader || PrepareFirmwareUpdate();
    if (isBootloaderReady && UpdateFirmware(name_ + " " + update->part, update->firmware, update->target) ==
                                 ACC_DEV::Update::refused) {
      TWFlogger::Printf(logChannel_, "%s refuses %s and keeps its firmware", name_.c_str(),
                        update->path.c_str());
      // FindUpdate does not return the package again, unless only the bootloader works.
      TheBus.triedFirmware.insert(Installation(number_, update->path));
    }
    // The next turn of the loop makes new connections. The old ones are still open when the gateway has
    // refused to restart for the update, so they are closed here.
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
  // Without a package `newest` is 0. A package of any other version counts as an update, even an older one.
  if (newest == 0 || newest == version) return std::nullopt;
  // A package that this gateway has refused is not sent again. But when `version` is missing, only the
  // bootloader works, and the gateway needs the package all the same.
  if (version && TheBus.triedFirmware.contains(Installation(number_, path))) return std::nullopt;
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

  // The scan only needs to know whether a node answers, not what the answer is.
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
    // A node is skipped when no driver has made a device for it. A device that is not `online` is skipped
    // too, because it takes no part in the buses.
    ACC_DEV* const device = TheBus.GatewayNode(number_, line, node);
    if (device == nullptr || !device->online) continue;
    const bool isThere = answers(node, deviceType, 4);
    TWFlogger::Printf(logChannel_, "    %s %s can_id:%d node_id:%d", isThere ? "+------" : "+--//--",
                      device->name.c_str(), line, node);
    // `recovery` is set when the operator has asked to bring the firmware of silent nodes back.
    if (!isThere && TheBus.recovery && Recover(*device)) return false;
  }
  // Node 1 is asked last, even when the machine has no such node. So each scanned line gets at least one
  // question, even if all its nodes were skipped above. When the gateway refuses a question, ReadSdo looks
  // for a failure of the lines, and reports it.
  if (answers(1, deviceType, 4)) answers(1, deviceName, answer.size());
  return true;
}

bool IOB204_GATEWAY::Recover(ACC_DEV& device) {
  std::string path;
  if (device.FindFirmwareFile(&path) == 0) {
    TWFauto_SetProgressText("Recovery option not available for this device!");
    return false;
  }
  // InstallFirmware returns initReady when the update could not begin.
  if (device.InstallFirmware(path) == initReady) return false;
  // The buses were disconnected for the update. So they are asked to connect again, even when the update has
  // failed.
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
  // The heartbeat settings that the gateway gets for a node. Only the gateway's firmware knows what each of
  // them means.
  constexpr std::array<std::uint16_t, 4> heartbeatTimes = {500, 1000, 500, 1000};
  constexpr std::uint8_t heartbeatMode = 127;
  const bool guarding = (device.nodeOptions & ACC_DEV::nodeGuarding) != 0;
  const bool heartbeat = (device.nodeOptions & ACC_DEV::heartbeat) != 0;

  IOB_NODE_CONFIG node;
  node.line = static_cast<std::uint8_t>(device.line);
  node.node = static_cast<std::uint8_t>(device.node);
  node.board = BoardCode(device);
  // With the option "-no_guarding" the gateway watches over no node. The values with "Off" tell it which kind
  // of supervision is switched off.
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
  // The pauses before the gateway is asked for its status again: while it initialises the nodes, and after a
  // status that is not in `generalStatus`.
  constexpr int initPauseMs = 500, unknownPauseMs = 100;
  const std::int64_t end = plat::ticks_ms() + limitMs;
  while (plat::ticks_ms() < end) {
    IOB_REPLY reply;
    if (!Command(IOB_BLOCK(IOB_LCAN_GET_STATUS), reply)) return false;
    const auto status = std::ranges::find(generalStatus, static_cast<IOB_STATUS::General>(reply.value),
                                          &GeneralStatus::status);
    // A status that is not in `generalStatus` does not end the wait.
    if (status != std::end(generalStatus)) {
      TWFlogger::Printf(logChannel_, "IOB_LCAN_GET_STATUS=%s", status->name);
      if (status->status != IOB_STATUS::init) return status->isReady;
    }
    const int pauseMs = reply.value == IOB_STATUS::init ? initPauseMs : unknownPauseMs;
    if (TheBus.stopRequest.wait(pauseMs)) return false;  // the program is about to end
  }
  return false;
}

IOB204_GATEWAY::Result IOB204_GATEWAY::InitDevice(ACC_DEV& device) {
  // The device's Initialize has already reported why it has failed, so Fail is not needed here.
  if (const int result = device.Initialize(); result != initReady) {
    return result == initRestartBus ? restart : failed;
  }

  // The gateway is to report each process-data object that the driver has declared. For a node,
  // `objectsOrInputs` stands for these objects.
  for (int pdo = 1; pdo <= device.rxCount; ++pdo) {
    const Reports reports{.interval = static_cast<int>(device.rxPdos[pdo - 1].reportIntervalMs)};
    if (MapIn(device.line, device.node, objectsOrInputs, pdo, reports) == 0) return Fail(failed);
  }
  // The automation cycle does not run yet. So everything that a cycle copies for a driver, inputs and
  // outputs, is copied here once. The node then gets its outputs as soon as it starts.
  TWFdrv& driver = *device.driver;
  driver.CopyInputs();
  driver.CopyAxisOutputs();
  driver.CopyOutputs();
  device.TransmitPDOs();  // adds the outputs to the values that the next FlushPdos sends
  return ready;
}
