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

/// How many times at most the program tries to open the board: when it connects the bus, and when it only
/// looks whether there is a board. A pause follows each failed attempt.
constexpr int connectAttempts = 30, probeAttempts = 10, attemptPauseMs = 1000;
/// These values say which board the library opens: its first one, or one that the operator chooses. The
/// library gets a block of 16 bytes, each with this value. Generation 4 gets a number of its own instead. The
/// built-in library ignores all that, because it has only one board.
constexpr std::uint8_t firstBoard = 0x00, askOperator = 0xFF;
constexpr std::uint64_t boardOfGeneration4 = 0x0102'0700;

/// `sdoTimeoutMs` is how long the library waits for each answer of a node while an object is transferred.
/// `commTimeoutMs` is how long nobody on the bus may acknowledge the library's messages before the library
/// reports that.
constexpr std::uint16_t sdoTimeoutMs = 400, commTimeoutMs = 1000;
/// How long the program waits for a node to boot after a reset of the node's communication, and the time
/// after which it looks again.
constexpr std::chrono::milliseconds bootUpLimit(1000), bootUpStep(10);
/// The time that the nodes get to boot after the program has gone onto the bus. They may still be booting
/// then, because whoever used the bus before may have reset all nodes at the end, as this program does in
/// ShutdownBus.
constexpr std::chrono::seconds longestBoot(5);
constexpr int noAnswer = static_cast<int>(plat::canopen::Status::no_answer);

constexpr std::uint8_t masterNode = 127;  // the master's number as a node
/// How often the master and the nodes send their heartbeats.
constexpr std::uint16_t masterHeartbeatMs = 244, nodeHeartbeatMs = 500;
/// How long the master waits for a node's next heartbeat, and a node for the master's, before the sender
/// counts as lost.
constexpr std::uint16_t heartbeatLimitMs = 1000;
constexpr std::uint8_t byHeartbeat = 1;  // the value of CopNodeArgs::guardKind for a node with a heartbeat

// The objects of a node that hold the settings of its supervision. A node consumes the master's heartbeat,
// and produces its own.
constexpr int guardTimeObject = 0x100C, lifeTimeFactorObject = 0x100D;
constexpr int consumerHeartbeatObject = 0x1016, producerHeartbeatObject = 0x1017;

// These values are for CopPdoArgs. An event-driven object is sent when its sender decides so. `pdoLength` is
// the greatest length in bytes.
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

/// Returns a device as an ACC_DEV_XAT. Only for devices of the CANopen interface, which all have this class.
[[nodiscard]] ACC_DEV_XAT& AsNode(const ACC_DEVptr& device) {
  return static_cast<ACC_DEV_XAT&>(*device);
}

}  // namespace

bool ACC_DEV_XAT::ConnectBus(int generation) {
  if (!LoadLibrary(generation)) return false;
  // With "-no_guarding" the master and the nodes do not watch each other.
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
  // Now that all nodes are set up, those that use heartbeats or guarding get the settings by which they and
  // the master watch each other. The master begins to watch the nodes with the start command below.
  for (const ACC_DEVptr& device : devices) {
    if (!AsNode(device).WriteSupervision(watched)) return false;
  }
  // A command without a node's number goes to all nodes.
  const COPLIB_TARGET all(boardHandle_);
  return Check(COPLIB_StartNode(&all.board, &all.node), accStartNodeFailed);
}

bool ACC_DEV_XAT::TryInitBoard(int generation) {
  return !LoadLibrary(generation) || InitBoard(probeAttempts, firstBoard) != 0;
}

bool ACC_DEV_XAT::LoadLibrary(int generation) {
  // COPLIB_Init writes the name of the file only when it loads the library. Later calls of this function find
  // the name here, and enter the same version again.
  static const char* libraryFile = nullptr;
  if (generation == 0) return false;
  generation_ = generation;
  // The result of COPLIB_Init is not needed. It is also false when the library is loaded already. That
  // library is the right one, because the program always asks for the same generation. Without a library each
  // later call fails, so the start ends because the board can't be opened.
  const CopConfig config{generation, COPLIB_LogCallback};
  COPLIB_Init(&config, &libraryFile);
  if (std::string version; libraryFile != nullptr && SYS_GetFileVersion(libraryFile, version)) {
    TheApp->SetVersion("CANopen Library", version);
  }
  return true;
}

int ACC_DEV_XAT::InitBoard(int attempts, std::uint8_t selection) {
  // A board that is still open, as after TryInitBoard, is used again.
  if (boardHandle_ != 0) return 0;
  // The library is told which board to open: generation 4 by a number, the others by the address of `wanted`,
  // a block in which each byte is `selection`. What the library writes into `found` is not needed.
  using Block = std::array<std::uint8_t, 16>;
  Block wanted{}, found{};
  wanted.fill(selection);
  std::uint32_t foundOfGeneration4 = 0;
  COPLIB_TARGET to(0);
  to.board.boardSelect = generation_ == 4 ? boardOfGeneration4 : std::bit_cast<std::uintptr_t>(wanted.data());
  to.board.boardOut4 = &foundOfGeneration4;
  to.board.boardOut = found.data();

  // After each failure there is a pause, which ends at once when the program is about to end. Generation 4
  // gets a single attempt, whatever `attempts` says, but only tests use that generation.
  for (int left = generation_ == 4 ? 1 : attempts;;) {
    const int result = COPLIB_InitBoard(&to.board);
    if (result == 0) boardHandle_ = to.handle;
    if (result == 0 || TheBus.stopRequest.wait(attemptPauseMs) || --left == 0) return result;
  }
}

bool ACC_DEV_XAT::InitInterface(bool watched) {
  CopInterfaceArgs settings{.baudCode = BaudCode(TheBus.ixxatBitrateCode)};
  if (generation_ != 4) {
    // With generation 4 the master has no number of its own and sends no heartbeat. With the others it has a
    // number. When the nodes are watched and any device uses heartbeats, even one on another bus, the master
    // sends its heartbeat too. Nodes that do not wait for it ignore it.
    settings.nodeParam = masterNode;
    const auto usesHeartbeat = [](const ACC_DEVptr& device) { return UsesHeartbeat(*device); };
    if (watched && std::ranges::any_of(TheBus.Devices(), usesHeartbeat)) {
      settings.guardParam = masterHeartbeatMs;
    }
  }
  const COPLIB_TARGET to(boardHandle_);
  if (!Check(COPLIB_InitInterface(&to.board, &settings), accInterfaceInitFailed)) return false;
  if (!Check(COPLIB_SetSDOTimeOut(&to.board, &sdoTimeoutMs), accSetSdoTimeoutFailed)) return false;
  // Once the board is on the bus, the built-in library always accepts the next two calls. So their results
  // are not looked at.
  const CopCallbackArgs callbacks{OnPdo, OnEmergency, OnEvent, OnSync};
  COPLIB_DefineCallbacks(&to.board, &callbacks);
  COPLIB_SetCommTimeOut(&to.board, &commTimeoutMs);
  return true;
}

bool ACC_DEV_XAT::ConnectNode(bool watched) {
  if (!AddNode(watched) || !CreatePdos()) return false;
  if ((nodeOptions & resetAtConnect) != 0) ResetCommunication();
  // Initialize has the driver set up the node. Any result but initReady, such as that after a firmware
  // update, ends the connect here. The driver may have changed the lengths of the process-data objects, so
  // FitOutputs comes afterwards.
  return Check(Search(), accNodeNotFound, node) && Initialize() == initReady && FitOutputs();
}

bool ACC_DEV_XAT::AddNode(bool watched) const {
  // The library is also told of a node that it does not watch, because it listens only to nodes that it
  // knows. A node that is not watched keeps the `guardTime` 0. `guardKind` is set only for a heartbeat,
  // because its default stands for guarding.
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
  // All objects get the greatest length here. For the objects that come from the node this length can stay,
  // because the library also takes shorter messages. For those that go to the node, FitOutputs corrects the
  // length once the driver has set up the node.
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
  // The error names the node, but not the reason of the failure, so its first detail is always 1. The reason,
  // which is the library's status, stands in the log.
  return Check(COPLIB_CreatePDO(&to.board, &to.node, &pdo) != 0 ? 1 : 0, error, node);
}

int ACC_DEV_XAT::Search() const {
  const COPLIB_TARGET to = Target();
  // A node that is still booting does not answer. The loop needs no pause, because each search waits for an
  // answer.
  while (true) {
    const int result = COPLIB_SearchNode(&to.board, &to.node);
    if (result != noAnswer || Clock::now() >= bootDeadline_ || TheBus.stopRequest.is_set()) return result;
  }
}

void ACC_DEV_XAT::ResetCommunication() {
  const COPLIB_TARGET to = Target();
  // The library's thread sets `bootupSeen` when the node tells that it has booted.
  bootupSeen = false;
  COPLIB_ResetComm(&to.board, &to.node);
  // The reset may have failed, and not every node tells that it has booted. So the wait may end without that,
  // and the search that follows decides whether the node is there.
  plat::RealTimer limit(bootUpLimit), step(bootUpStep);
  // The loop looks at `bootupSeen` after each `step`. It ends when `limit` is over: wait_any then returns the
  // place of `limit` in the list, which is 0.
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
    // The node learns how often it has to send its own heartbeat (producer), and how long it waits for that
    // of the master (consumer). The second object holds the master's number from bit 16 on, and the longest
    // wait in ms in the bits below.
    const int consumer = masterNode << 16 | ifWatched(heartbeatLimitMs);
    return write(producerHeartbeatObject, 0, 2, ifWatched(nodeHeartbeatMs), accSetProducerHeartbeatFailed) &&
           write(consumerHeartbeatObject, 1, 4, consumer, accSetConsumerHeartbeatFailed);
  }
  if (!UsesGuarding(*this)) return true;
  // The master asks a guarded node for its state again and again. The node learns the time between two
  // questions, and after how many missing questions the master counts as lost.
  return write(guardTimeObject, 0, 2, ifWatched(TheBus.guardTime), accSetGuardTimeFailed) &&
         write(lifeTimeFactorObject, 0, 1, ifWatched(TheBus.lifeTimeFactor), accSetLifeTimeFactorFailed);
}

void ACC_DEV_XAT::ShutdownBus() {
  const COPLIB_TARGET all(boardHandle_);
  if (all.handle == 0) return;
  // From here on a failed read of events is no error (see OnEvent).
  stopping_ = true;
  // A legacy machine sets `keepNodes`, because its units are to run on with their outputs.
  if (TheBus.keepNodes) return;
  // Commands without a node's number go to all nodes. The first one ends the exchange of data. The second one
  // restarts the devices, so they are left as if they had just been switched on.
  COPLIB_StopNode(&all.board, &all.node);
  COPLIB_ResetNode(&all.board, &all.node);
}

void ACC_DEV_XAT::CloseBus() {
  const COPLIB_TARGET to(boardHandle_.exchange(0));
  if (to.handle != 0) COPLIB_ReleaseBoard(&to.board);
}
