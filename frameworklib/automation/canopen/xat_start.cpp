// How the computer's own CAN bus is brought up, and taken down again.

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
/// Fills the block that selects the board. Generation 4 takes a number in its place.
constexpr std::uint8_t firstBoard = 0x00, askOperator = 0xFF;
constexpr std::uint64_t boardOfGeneration4 = 0x0102'0700;

constexpr std::uint16_t sdoTimeoutMs = 400, commTimeoutMs = 1000;
constexpr std::chrono::milliseconds bootUpLimit(1000), bootUpStep(10);
/// Whoever had the bus before, maybe this program before its restart, left it with a reset of every node.
constexpr std::chrono::seconds longestBoot(5);
constexpr int noAnswer = static_cast<int>(plat::canopen::Status::no_answer);

constexpr std::uint8_t masterNode = 127;
constexpr std::uint16_t masterHeartbeatMs = 244, nodeHeartbeatMs = 500;
/// How long the master waits for a node's heartbeat, and a node for the master's.
constexpr std::uint16_t heartbeatLimitMs = 1000;
constexpr std::uint8_t byHeartbeat = 1;

constexpr int guardTimeObject = 0x100C, lifeTimeFactorObject = 0x100D;
constexpr int consumerHeartbeatObject = 0x1016, producerHeartbeatObject = 0x1017;

constexpr std::uint8_t fromNode = 0, toNode = 1;
constexpr std::uint8_t eventDriven = 254, pdoLength = 8;

/// The library's code for each ACC_BUS::ixxatBitrateCode.
[[nodiscard]] std::uint8_t BaudCode(int bitrateCode) {
  constexpr std::array<std::uint8_t, 5> codes = {2, 4, 3, 2, 0};  // 500, 125, 250, 500, 1000 kbit/s
  return static_cast<std::size_t>(bitrateCode) < codes.size() ? codes[bitrateCode] : codes[0];
}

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
  stopping_ = false;
  lastFull_ = {};
  toldWriteFailure_ = false;

  const int opened = InitBoard(connectAttempts, asksOperator ? askOperator : firstBoard);
  if (TheBus.stopRequest.is_set() || !Check(opened, accBoardInitFailed)) return false;
  if (!InitInterface(watched)) return false;

  allBootedAt_ = Clock::now() + longestBoot;
  const std::vector<ACC_DEVptr> devices = TheBus.ActiveDevices(busCanopen);
  for (const ACC_DEVptr& device : devices) {
    if (!AsNode(device).ConnectNode(watched)) return false;
  }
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
  // A library that cannot be loaded shows as a board that cannot be opened.
  const CopConfig config{generation, COPLIB_LogCallback};
  COPLIB_Init(&config, &libraryFile);
  if (std::string version; libraryFile != nullptr && SYS_GetFileVersion(libraryFile, version)) {
    TheApp->SetVersion("CANopen Library", version);
  }
  return true;
}

int ACC_DEV_XAT::InitBoard(int attempts, std::uint8_t selection) {
  if (boardHandle_ != 0) return 0;
  using Block = std::array<std::uint8_t, 16>;
  Block wanted{}, found{};
  wanted.fill(selection);
  std::uint32_t foundOfGeneration4 = 0;
  COPLIB_TARGET to(0);
  to.board.boardSelect = generation_ == 4 ? boardOfGeneration4 : std::bit_cast<std::uintptr_t>(wanted.data());
  to.board.boardOut4 = &foundOfGeneration4;
  to.board.boardOut = found.data();

  for (int left = generation_ == 4 ? 1 : attempts;;) {
    const int result = COPLIB_InitBoard(&to.board);
    if (result == 0) boardHandle_ = to.handle;
    if (result == 0 || TheBus.stopRequest.wait(attemptPauseMs) || --left == 0) return result;
  }
}

bool ACC_DEV_XAT::InitInterface(bool watched) {
  CopInterfaceArgs settings{.baudCode = BaudCode(TheBus.ixxatBitrateCode)};
  if (generation_ != 4) {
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
  return Check(Search(), accNodeNotFound, node) && Initialize() == initReady && FitOutputs();
}

bool ACC_DEV_XAT::AddNode(bool watched) const {
  // Also a node that is not watched: the library listens only to those that it knows.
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
  // These errors do not show the library's status; the log does.
  return Check(COPLIB_CreatePDO(&to.board, &to.node, &pdo) != 0 ? 1 : 0, error, node);
}

int ACC_DEV_XAT::Search() const {
  const COPLIB_TARGET to = Target();
  while (true) {
    const int result = COPLIB_SearchNode(&to.board, &to.node);
    if (result != noAnswer || Clock::now() >= allBootedAt_ || TheBus.stopRequest.is_set()) return result;
  }
}

void ACC_DEV_XAT::ResetCommunication() {
  const COPLIB_TARGET to = Target();
  bootupSeen = false;
  COPLIB_ResetComm(&to.board, &to.node);
  // Not every node tells of its boot-up. The search that follows decides.
  plat::RealTimer limit(bootUpLimit), step(bootUpStep);
  while (!bootupSeen && plat::wait_any({&limit, &step}) != 0) {
  }
}

bool ACC_DEV_XAT::WriteSupervision(bool watched) const {
  const auto write = [&](int index, int subIndex, std::size_t length, int value, ACC_ERRORCODE error) {
    const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
    return Check(WriteObject(index, subIndex, std::span(bytes).first(length)), error, node);
  };
  const auto ifWatched = [&](int value) { return watched ? value : 0; };
  if (UsesHeartbeat(*this)) {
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
  stopping_ = true;
  if (TheBus.keepNodes) return;
  COPLIB_StopNode(&all.board, &all.node);
  COPLIB_ResetNode(&all.board, &all.node);
}

void ACC_DEV_XAT::CloseBus() {
  const COPLIB_TARGET to(boardHandle_.exchange(0));
  if (to.handle != 0) COPLIB_ReleaseBoard(&to.board);
}
