// Connects the computer's own CAN bus, and disconnects it again.

#include <algorithm>
#include <array>
#include <bit>
#include <chrono>
#include <vector>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/canopen/xat_device.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/system.h"
#include "platform/threads/real_timer.h"

namespace {

constexpr int connectAttempts = 30, probeAttempts = 10, attemptPauseMs = 1000;
/// These values say which board the library opens: its first one, or one that the operator chooses. The
/// library gets a block of 16 bytes, each with this value. Generation 4 gets a number of its own instead. The
/// built-in library ignores all that, because it has only one board.
constexpr std::uint8_t firstBoard = 0x00, askOperator = 0xFF;
constexpr std::uint64_t boardOfGeneration4 = 0x0102'0700;

/// How long the library waits for each answer of a node in the transfer of an object. And how long nobody on
/// the bus may acknowledge the library's messages before it reports that.
constexpr std::uint16_t sdoTimeoutMs = 400, commTimeoutMs = 1000;
/// How long the program waits for a node's boot-up after a reset of its communication, and how often it
/// looks.
constexpr std::chrono::milliseconds bootUpLimit(1000), bootUpStep(10);
/// How long the nodes may still take to boot after the bus was connected. Whoever used the bus before may
/// have reset all nodes at the end, as this program does in ShutdownBus.
constexpr std::chrono::seconds longestBoot(5);
constexpr int noAnswer = static_cast<int>(plat::canopen::Status::no_answer);

constexpr std::uint8_t masterNode = 127;  // the master's number as a node
/// How often the master and the nodes send their heartbeats.
constexpr std::uint16_t masterHeartbeatMs = 244, nodeHeartbeatMs = 500;
/// How long the master waits for a node's heartbeat, and a node for the master's.
constexpr std::uint16_t heartbeatLimitMs = 1000;
constexpr std::uint8_t byHeartbeat = 1;  // for CopNodeArgs::guardKind

// The objects of a node that hold the settings of its supervision. A node consumes the master's heartbeat,
// and produces its own.
constexpr int guardTimeObject = 0x100C, lifeTimeFactorObject = 0x100D;
constexpr int consumerHeartbeatObject = 0x1016, producerHeartbeatObject = 0x1017;

// These are for CopPdoArgs. An event-driven object is sent when its sender decides so.
constexpr std::uint8_t fromNode = 0, toNode = 1;
constexpr std::uint8_t eventDriven = 254, pdoLength = 8;

/// Returns the library's code for a bit rate that is given as in ACC_BUS::ixxatBitrateCode.
[[nodiscard]] std::uint8_t BaudCode(int bitrateCode) {
  constexpr std::array<std::uint8_t, 5> codes = {2, 4, 3, 2, 0};  // 500, 125, 250, 500, 1000 kbit/s
  return static_cast<std::size_t>(bitrateCode) < codes.size() ? codes[bitrateCode] : codes[0];
}

// The bus watches a node by its heartbeat, by regular questions (guarding), or not at all.
[[nodiscard]] bool UsesHeartbeat(const ACC_DEV& device) {
  return (device.nodeOptions & ACC_DEV::heartbeat) != 0;
}
[[nodiscard]] bool UsesGuarding(const ACC_DEV& device) {
  return !UsesHeartbeat(device) && (device.nodeOptions & ACC_DEV::nodeGuarding) != 0;
}

[[nodiscard]] ACC_DEV_XAT& AsNode(const ACC_DEVptr& device) {
  return static_cast<ACC_DEV_XAT&>(*device);
}

}  // namespace

bool ACC_DEV_XAT::ConnectBus(int generation) {
  if (!LoadLibrary(generation)) return false;
  const bool watched = !TheApp->commandLine.Contains("-no_guarding");
  const bool asksOperator = TheApp->commandLine.Contains("-IXXAT_BOARD_DIALOG");
  // Nothing of the former connection counts for the new one.
  stopping_ = false;
  queueLastFull_ = {};
  toldWriteFailure_ = false;

  const int opened = InitBoard(connectAttempts, asksOperator ? askOperator : firstBoard);
  // A program that is about to end gives up without an error.
  if (TheBus.stopRequest.is_set() || !Check(opened, accBoardInitFailed)) return false;
  if (!InitInterface(watched)) return false;

  bootDeadline_ = Clock::now() + longestBoot;
  const std::vector<ACC_DEVptr> devices = TheBus.ActiveDevices(busCanopen);
  for (const ACC_DEVptr& device : devices) {
    if (!AsNode(device).ConnectNode(watched)) return false;
  }
  // The supervision is set up only when all nodes are initialised.
  for (const ACC_DEVptr& device : devices) {
    if (!AsNode(device).WriteSupervision(watched)) return false;
  }
  const COPLIB_TARGET all(boardHandle_);
  return Check(COPLIB_StartNode(&all.board, &all.node), accStartNodeFailed);
}

bool ACC_DEV_XAT::TryInitBoard(int generation) {
  return !LoadLibrary(generation) || InitBoard(probeAttempts, firstBoard) != 0;
}

bool ACC_DEV_XAT::LoadLibrary(int generation) {
  static const char* libraryFile = nullptr;
  if (generation == 0) return false;
  generation_ = generation;
  // The result is not needed. Without a library each later call fails, so the start ends because the board
  // can't be opened.
  const CopConfig config{generation, COPLIB_LogCallback};
  COPLIB_Init(&config, &libraryFile);
  if (std::string version; libraryFile != nullptr && SYS_GetFileVersion(libraryFile, version)) {
    TheApp->SetVersion("CANopen Library", version);
  }
  return true;
}

int ACC_DEV_XAT::InitBoard(int attempts, std::uint8_t selection) {
  // A board that is still open, as after a probe, is used again.
  if (boardHandle_ != 0) return 0;
  using Block = std::array<std::uint8_t, 16>;
  Block wanted{}, found{};
  wanted.fill(selection);
  std::uint32_t foundOfGeneration4 = 0;
  COPLIB_TARGET to(0);
  to.board.boardSelect = generation_ == 4 ? boardOfGeneration4 : std::bit_cast<std::uintptr_t>(wanted.data());
  to.board.boardOut4 = &foundOfGeneration4;
  to.board.boardOut = found.data();

  // Generation 4 is tried only once. After each failure there is a pause, which ends at once when the program
  // is about to end.
  for (int left = generation_ == 4 ? 1 : attempts;;) {
    const int result = COPLIB_InitBoard(&to.board);
    if (result == 0) boardHandle_ = to.handle;
    if (result == 0 || TheBus.stopRequest.wait(attemptPauseMs) || --left == 0) return result;
  }
}

bool ACC_DEV_XAT::InitInterface(bool watched) {
  CopInterfaceArgs settings{.baudCode = BaudCode(TheBus.ixxatBitrateCode)};
  if (generation_ != 4) {
    // Generation 4 gets neither a node's number nor a heartbeat for the master. With the others the master
    // sends its heartbeat if any device needs it, even a device on another bus.
    settings.nodeParam = masterNode;
    const auto usesHeartbeat = [](const ACC_DEVptr& device) { return UsesHeartbeat(*device); };
    if (watched && std::ranges::any_of(TheBus.Devices(), usesHeartbeat)) {
      settings.guardParam = masterHeartbeatMs;
    }
  }
  const COPLIB_TARGET to(boardHandle_);
  if (!Check(COPLIB_InitInterface(&to.board, &settings), accInterfaceInitFailed)) return false;
  if (!Check(COPLIB_SetSDOTimeOut(&to.board, &sdoTimeoutMs), accSetSdoTimeoutFailed)) return false;
  const CopCallbackArgs callbacks{OnPdo, OnEmergency, OnEvent, OnSync};
  COPLIB_DefineCallbacks(&to.board, &callbacks);
  COPLIB_SetCommTimeOut(&to.board, &commTimeoutMs);
  return true;
}

bool ACC_DEV_XAT::ConnectNode(bool watched) {
  if (!AddNode(watched) || !CreatePdos()) return false;
  if ((nodeOptions & resetAtConnect) != 0) ResetCommunication();
  // The driver may change the lengths of the objects while it initialises the node. So the messages to the
  // node are fitted afterwards.
  return Check(Search(), accNodeNotFound, node) && Initialize() == initReady && FitOutputs();
}

bool ACC_DEV_XAT::AddNode(bool watched) const {
  // The library is also told of a node that it does not watch, because it listens only to nodes that it
  // knows.
  COPLIB_TARGET to = Target();
  if (watched && UsesHeartbeat(*this)) {
    to.node.guardKind = byHeartbeat;
    to.node.guardTime = heartbeatLimitMs;
  } else if (watched && UsesGuarding(*this)) {
    to.node.guardTime = static_cast<std::uint16_t>(TheBus.guardTime);
    to.node.lifeTimeFactor = static_cast<std::uint8_t>(TheBus.lifeTimeFactor);
  }
  return Check(COPLIB_AddNode(&to.board, &to.node), accAddNodeFailed, node);
}

bool ACC_DEV_XAT::CreatePdos() const {
  for (int i = 0; i < rxCount; ++i) {
    if (!CreatePdo(fromNode, i, rxPdos[i].cobId, pdoLength, accCreateRxPdoFailed)) return false;
  }
  for (int i = 0; i < txCount; ++i) {
    if (!CreatePdo(toNode, i, txPdos[i].cobId, pdoLength, accCreateTxPdoFailed)) return false;
  }
  return true;
}

bool ACC_DEV_XAT::FitOutputs() const {
  for (int i = 0; i < txCount; ++i) {
    const int size = txPdos[i].size;
    if (size != pdoLength && !CreatePdo(toNode, i, txPdos[i].cobId, size, accCreateTxPdoFailed)) return false;
  }
  return true;
}

bool ACC_DEV_XAT::CreatePdo(std::uint8_t direction, int index, int cobId, int size,
                            ACC_ERRORCODE error) const {
  const COPLIB_TARGET to = Target();
  auto number = static_cast<std::uint8_t>(index + 1);
  const CopPdoArgs pdo{&number, direction, eventDriven, static_cast<std::uint8_t>(size),
                       static_cast<std::uint16_t>(node + cobId)};
  // The library's status stands in the log. These errors only have a 1 in its place.
  return Check(COPLIB_CreatePDO(&to.board, &to.node, &pdo) != 0 ? 1 : 0, error, node);
}

int ACC_DEV_XAT::Search() const {
  const COPLIB_TARGET to = Target();
  // A node that is still booting does not answer. Each search takes as long as the library waits for an
  // answer.
  while (true) {
    const int result = COPLIB_SearchNode(&to.board, &to.node);
    if (result != noAnswer || Clock::now() >= bootDeadline_ || TheBus.stopRequest.is_set()) return result;
  }
}

void ACC_DEV_XAT::ResetCommunication() {
  const COPLIB_TARGET to = Target();
  bootupSeen = false;
  COPLIB_ResetComm(&to.board, &to.node);
  // Not every node tells that it has booted. So the wait may end without that, and the search that follows
  // decides whether the node is there.
  plat::RealTimer limit(bootUpLimit), step(bootUpStep);
  // Looks at every `step`. When `limit` is over, wait_any returns its place in the list, which is 0.
  while (!bootupSeen && plat::wait_any({&limit, &step}) != 0) {
  }
}

bool ACC_DEV_XAT::WriteSupervision(bool watched) const {
  // Writes the lowest `length` bytes of a value into one of the node's objects, and reports a failure as
  // `error`.
  const auto write = [&](int index, int subIndex, std::size_t length, int value, ACC_ERRORCODE error) {
    const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
    return Check(WriteObject(index, subIndex, std::span(bytes).first(length)), error, node);
  };
  // A value of 0 switches the supervision off, also when the node was watched before.
  const auto ifWatched = [&](int value) { return watched ? value : 0; };
  if (UsesHeartbeat(*this)) {
    // The object holds the number of the node that is to be heard, and the longest wait for its heartbeat.
    const int consumer = masterNode << 16 | ifWatched(heartbeatLimitMs);
    return write(producerHeartbeatObject, 0, 2, ifWatched(nodeHeartbeatMs), accSetProducerHeartbeatFailed) &&
           write(consumerHeartbeatObject, 1, 4, consumer, accSetConsumerHeartbeatFailed);
  }
  if (!UsesGuarding(*this)) return true;
  return write(guardTimeObject, 0, 2, ifWatched(TheBus.guardTime), accSetGuardTimeFailed) &&
         write(lifeTimeFactorObject, 0, 1, ifWatched(TheBus.lifeTimeFactor), accSetLifeTimeFactorFailed);
}

void ACC_DEV_XAT::ShutdownBus() {
  const COPLIB_TARGET all(boardHandle_);
  if (all.handle == 0) return;
  // From here on a failed read of events is no error (see OnEvent).
  stopping_ = true;
  if (TheBus.keepNodes) return;
  COPLIB_StopNode(&all.board, &all.node);
  COPLIB_ResetNode(&all.board, &all.node);
}

void ACC_DEV_XAT::CloseBus() {
  const COPLIB_TARGET to(boardHandle_.exchange(0));
  if (to.handle != 0) COPLIB_ReleaseBoard(&to.board);
}
