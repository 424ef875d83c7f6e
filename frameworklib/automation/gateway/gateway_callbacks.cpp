// This file handles what a gateway sends without being asked: heartbeats, errors, emergencies and process
// data. All functions here run on the gateway's callback thread.

#include <algorithm>
#include <utility>

#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

/// The longest packet that can be received. A longer one ends the connection.
constexpr std::size_t packetLimit = 4096;
/// A packet above this size is unusual, so its messages are logged.
constexpr std::size_t usualPacket = 1500;

/// After so many packets in a row that make no sense, the program has lost track of where packets begin, and
/// gives the connection up.
constexpr int garbledLimit = 3;

/// Returns true for the codes of IOB_MESSAGE.
[[nodiscard]] bool IsKnown(std::uint8_t code) {
  return code == HEARTBEAT || (code >= LCAN_STATE_CHANGED && code <= RD_PDO_OBJECT);
}

}  // namespace

void IOB204_GATEWAY::CallbackThread() {
  TWFlogger::Printf(logChannel_, "Callback Thread started!");
  toldResetCounter_ = false;  // OnHeartbeat logs the gateway's reset counter once for each connection
  std::array<std::uint8_t, packetLimit> buffer;
  int garbled = 0;
  while (garbled < garbledLimit) {
    std::uint16_t length = 0;
    if (!ReceiveAll({reinterpret_cast<std::uint8_t*>(&length), sizeof length}, PacketPart::length)) break;
    if (length > usualPacket) {
      TWFlogger::Printf(logChannel_, "Callback: packet size larger than 1500 bytes! (rx_len=%d)", length);
    }
    if (length > buffer.size()) break;  // there is no room for the packet
    const std::span packet = std::span(buffer).first(length);
    const std::int64_t begin = plat::ticks();
    if (!ReceiveAll(packet, PacketPart::body)) break;
    // `garbled` counts the packets in a row that made no sense. An empty packet counts as one of them.
    garbled = length > 0 && HandlePacket(packet) ? 0 : garbled + 1;
    TheBus.counters.packetTime = plat::ticks() - begin;
  }
  // While the program disconnects, the gateway may be the first to end the connection. That is no error.
  if (!ending_) SetError(accGatewayLost, iobLostReading);
  TWFlogger::Printf(logChannel_, "Callback Thread ended.");
}

bool IOB204_GATEWAY::ReceiveAll(std::span<std::uint8_t> data, PacketPart part) {
  // Once a packet has begun to arrive, its rest may only be late. So the first time-out is forgiven, and the
  // wait begins anew. Before a packet begins, a time-out means that the gateway has fallen silent.
  bool hasBegun = part == PacketPart::body;
  bool mayWaitAgain = true;
  while (!data.empty()) {
    const plat::TransferResult result = processData_->receive(std::as_writable_bytes(data));
    data = data.subspan(result.size);
    hasBegun |= result.size > 0;
    if (result.kind == plat::Transfer::data) continue;
    if (!ending_) IOB_LogTransfer(logChannel_, IOB_STEP::read, result);
    if (result.kind != plat::Transfer::timed_out || !hasBegun || !mayWaitAgain) return false;
    mayWaitAgain = false;
  }
  return true;
}

bool IOB204_GATEWAY::HandlePacket(std::span<const std::uint8_t> packet) {
  // The messages of an unusually large packet are logged.
  const bool log = packet.size() > usualPacket;
  bool understood = false;
  int pdos = 0;
  while (!packet.empty()) {
    // A message begins with its code and its size, one byte each.
    const std::size_t size = packet.size() >= sizeof(IOB_HEADER) ? packet[1] : 0;
    const bool fits = size >= sizeof(IOB_HEADER) && size <= packet.size();
    const bool known = fits && IsKnown(packet[0]);
    // The size of a message is wrong when it is larger than the rest of the packet, or too small for such a
    // message. The next message can't be found then, so the rest of the packet is dropped.
    if (!fits || (known && !HandleMessage(packet.first(size), log))) {
      TWFlogger::Printf(logChannel_, "Callback: invalid data len (rx_len=%d)!",
                        static_cast<int>(packet.size()));
      break;
    }
    if (!known) LogUnknown(packet);
    understood |= known;
    if (packet[0] == RD_PDO_OBJECT) ++pdos;
    packet = packet.subspan(size);
  }
  auto& most = statistics[maxPdosReceived];
  most = std::max<std::int32_t>(most, pdos);
  return understood || packet.empty();
}

void IOB204_GATEWAY::LogUnknown(std::span<const std::uint8_t> message) const {
  std::array<std::uint8_t, 5> begin{};
  std::ranges::copy(message.first(std::min(message.size(), begin.size())), begin.begin());
  TWFlogger::Printf(logChannel_, "Callback: unknown code %d (0x%X%X%X%X%X)\n", begin[0], begin[0], begin[1],
                    begin[2], begin[3], begin[4]);
}

bool IOB204_GATEWAY::HandleMessage(std::span<const std::uint8_t> message, bool log) {
  switch (message[0]) {
    case HEARTBEAT:
      return OnHeartbeat(message, log);
    case LCAN_STATE_CHANGED:
      return OnLineState(message);
    case BRIDGE_STATE_CHANGED:
      return OnBridgeState(message);
    case EMCY_OBJECT:
      return OnEmergency(message, log);
    default:  // RD_PDO_OBJECT, the only other known code
      return OnPdo(message, log);
  }
}

bool IOB204_GATEWAY::OnHeartbeat(std::span<const std::uint8_t> message, bool log) {
  // The gateway sends the rates of its CAN lines 500 times as large as the monitors show them.
  constexpr std::uint32_t rateUnit = 500;
  if (log) TWFlogger::Printf(logChannel_, "Callback 91 - HEARTBEAT");
  // A message about a failure is shorter than a heartbeat. So the message is first read as if it told of a
  // failure.
  const auto failure = IOB_Read<IOB_FAILURE>(message);
  if (!failure) return false;
  const bool hasFailed = (failure->words[0] & 0xFF) != 0;  // This byte is IOB_HEARTBEAT::failed.
  if (hasFailed) {
    // The gateway reports its failure with each heartbeat. It is logged only when SetError takes the error,
    // so that the repeated reports don't fill the log.
    if (!TheBus.SetError(ACC_BUS::kindGateway, accGatewayLost, number_, iobLostByException)) return true;
    const auto& words = failure->words;
    TWFlogger::Printf(logChannel_, "Failure: %X,%X,%X,%X,%X,%X,%X,%X", words[0], words[1], words[2], words[3],
                      words[4], words[5], words[6], words[7]);
    return true;
  }

  const auto heartbeat = IOB_Read<IOB_HEARTBEAT>(message);
  if (!heartbeat) return false;
  const auto store = [this](int statistic, std::uint32_t value) {
    statistics[statistic] = static_cast<std::int32_t>(value);
  };
  store(temperature, heartbeat->temperature >> 2);  // from quarters of a degree
  store(loopTime, heartbeat->loopTime);
  store(maxLoopTime, heartbeat->maxLoopTime);
  // In `Statistic` the four figures of a line follow each other.
  int first = can0Rate;
  for (const IOB_HEARTBEAT::Line& line : heartbeat->lines) {
    store(first, line.averageRate / rateUnit);
    store(first + 1, line.counterHigh);
    store(first + 2, line.maxAverageRate / rateUnit);
    store(first + 3, line.maxRate / rateUnit);
    first = can1Rate;
  }
  if (!std::exchange(toldResetCounter_, true)) {
    TWFlogger::Printf(logChannel_, "ResetCounter=%d", heartbeat->resetCounter);
  }
  return true;
}

bool IOB204_GATEWAY::OnLineState(std::span<const std::uint8_t> message) {
  // The general status is that of all CAN lines together. With one of these values it tells of a failure.
  // Only the gateway's firmware knows which failure the value 10 stands for.
  constexpr std::uint8_t failures[] = {IOB_STATUS::error, IOB_STATUS::criticalError, 10};
  const auto state = IOB_Read<IOB_LINE_STATE>(message);
  if (!state) return false;
  const auto& lines = state->lines;
  TWFlogger::Printf(logChannel_, "Callback 94 - LCAN_STATE_CHANGED: %d, 0x%X, 0x%X, 0x%X, 0x%X",
                    state->general, lines[0].status, lines[0].error, lines[1].status, lines[1].error);
  const auto isFailed = [](const auto& line) { return (line.status & IOB_STATUS::lineFailed) != 0; };
  if (std::ranges::count(failures, state->general) == 0 && std::ranges::none_of(lines, isFailed)) return true;

  TWFlogger::Printf(logChannel_, "LCanGenStatus: %d", state->general);
  TWFlogger::Printf(logChannel_, "LCan0Status: 0x%X, LCan0Error: 0x%X, LCan1Status: 0x%X, LCan1Error: 0x%X",
                    lines[0].status, lines[0].error, lines[1].status, lines[1].error);
  TWFlogger::Printf(logChannel_, "GeneralInfo1: 0x%08X, GeneralInfo2: 0x%08X, GeneralInfo3: 0x%08X",
                    state->info[0], state->info[1], state->info[2]);
  // Only a failed CAN line can become a bus error. A general status that tells of a failure is just logged.
  for (int line = 0; line < 2; ++line) {
    if (!isFailed(lines[line])) continue;
    IOB_REPLY reply;
    if (!Command(IOB_BLOCK(IOB_LCAN_GET_ERROR_DETAILS, line), reply)) {
      // The gateway does not tell what has failed. This is an error too, because the inputs of some node may
      // no longer arrive. The error counts the lines from 1. A gateway that does not tell is not asked about
      // the other line either.
      if (!ending_) SetError(accGatewayCommandFailed, line + 1);
      break;
    }
    OnLineFailure(line, reply.As<IOB_ERROR_DETAILS>());
  }
  return true;
}

void IOB204_GATEWAY::OnLineFailure(int line, const IOB_ERROR_DETAILS& details) {
  // The gateway describes a failure in three levels. The first tells whether the whole line or a node has
  // failed, and the third what is wrong with the node. The second is only logged here.
  constexpr std::uint32_t lineLost = 1001, nodeFailure = 1002;          // values of the first level
  constexpr std::uint32_t guardingLost = 0x40, preoperational = 0x200;  // bits of the third level
  const auto& [level1, level2, level3] = details.level;
  const auto& counts = details.counts;
  TWFlogger::Printf(logChannel_, "    Can: %d, Node: %d, Module: %d", line, details.node, details.module);
  TWFlogger::Printf(logChannel_, "    Level: %d,%d,%d", static_cast<int>(level1), static_cast<int>(level2),
                    static_cast<int>(level3));
  TWFlogger::Printf(logChannel_, "    Err/Warns: %d,%d,%d,%d,%d", counts[0], counts[1], counts[2], counts[3],
                    counts[4]);

  // The error of a whole line counts the lines from 1, because there a sub-code of 0 stands for no line. The
  // errors of a node always have a line. They count from 0, because their texts show the number: "CAN:0".
  if (level1 == lineLost) return SetError(accGatewayLost, iobLostLine, line + 1);
  if (level1 != nodeFailure) return;
  const std::string text = NodeText(line, details.node);
  if ((level3 & guardingLost) != 0) return SetError(accNodeGuardingFailed, line, details.node, text);
  SetError((level3 & preoperational) != 0 ? accGatewayNodePreoperational : accGatewayNodeFailure, line,
           details.node, text);
}

bool IOB204_GATEWAY::OnBridgeState(std::span<const std::uint8_t> message) {
  constexpr std::uint32_t networkFailure = 8;  // in the upper half of the status
  constexpr std::uint32_t noPower = 0x8000;    // a bit of the power error
  const auto state = IOB_Read<IOB_BRIDGE_STATE>(message);
  if (!state) return false;
  TWFlogger::Printf(TheBus.LogChannel(),
                    "Callback 95 - BRIDGE_STATE_CHANGED: Error=%d, Status=0x%X, PowerError=0x%X\n",
                    state->error, state->status, state->powerError);
  const bool missesHeartbeat = state->error == 1;
  if (missesHeartbeat) {
    SetError(accGatewayLost, iobLostOurHeartbeat);
  } else if (state->status >> 16 == networkFailure) {
    // With this status the Ethernet or the power has failed. The power error tells which of the two.
    SetError((state->powerError & noPower) != 0 ? accGatewayPowerFailure : accGatewayEthernetFailure);
  }
  return true;
}

bool IOB204_GATEWAY::OnEmergency(std::span<const std::uint8_t> message, bool log) {
  if (log) TWFlogger::Printf(logChannel_, "Callback 96 - EMCY_OBJECT");
  const auto emergency = IOB_Read<IOB_EMERGENCY>(message);
  if (!emergency) return false;
  ACC_DEV* const device = TheBus.GatewayNode(number_, emergency->line, emergency->node);
  if (device == nullptr) return true;  // The program has no driver for this node.
  const ACC_DEV::Emergency raised{emergency->code, emergency->errorRegister, emergency->data};
  device->LogEmergency(raised);
  device->emergency.set(raised);
  return true;
}

bool IOB204_GATEWAY::OnPdo(std::span<const std::uint8_t> message, bool log) {
  const auto pdo = IOB_Read<IOB_PDO>(message);
  if (!pdo) return false;
  if (log) {
    TWFlogger::Printf(logChannel_, "Callback 97 - RD_PDO_OBJECT can_id=%d, node_id=%d, in_out=%d, n_pdo=%d",
                      pdo->line, pdo->node, pdo->results, pdo->number);
  }
  if (pdo->line == iobBlockLine) return OnBlockWords(*pdo, message);

  ACC_DEV* const device = TheBus.GatewayNode(number_, pdo->line, pdo->node);
  if (device == nullptr || pdo->number < 1 || pdo->number > device->rxCount) return true;
  // Only a message of this size has a timestamp.
  if (message.size() == IOB_TIMED_PDO::size) {
    CheckJitter(IOB_Read<IOB_TIMED_PDO>(message)->timestamp, *device, pdo->number);
  }
  device->ReceivePDO(pdo->number, pdo->value);
  return true;
}

bool IOB204_GATEWAY::OnBlockWords(const IOB_PDO& pdo, std::span<const std::uint8_t> message) {
  // With a function block, the message's node id is the block's number.
  const auto block = std::ranges::find(blocks_, pdo.node, &IOB_FB::Number);
  const auto direction = pdo.results != 0 ? IOB_FB_VALUE::result : IOB_FB_VALUE::input;
  // The message has a single word, or all four when its number is iobAllPdos.
  if (pdo.number != iobAllPdos) {
    if (block != blocks_.end()) (*block)->TakeWord(direction, pdo.number, pdo.value);
    return true;
  }
  const auto all = IOB_Read<IOB_BLOCK_WORDS>(message);
  if (!all) return false;
  if (block == blocks_.end()) return true;
  for (int slot = 1; slot <= 4; ++slot) {
    (*block)->TakeWord(direction, slot, all->words[slot - 1]);
  }
  return true;
}

void IOB204_GATEWAY::CheckJitter(std::uint32_t timestamp, const ACC_DEV& device, int pdo) {
  // The first timestamps only give the average by which the gateway's clock is ahead. Only later timestamps
  // are compared with this average.
  constexpr int settlingSamples = 50;
  // After half an hour the comparison begins anew, so that a drift between the two clocks can't add up.
  constexpr std::int64_t resyncMs = 1800 * 1000;
  constexpr std::int64_t limitMs = 10'000;
  const std::int64_t now = plat::ticks_ms();
  if (jitter_.firstArrival == 0) {
    jitter_ = {now, timestamp, 0, 0};
    return;
  }
  const std::int64_t elapsed = now - jitter_.firstArrival;
  // `ahead` is how much more time, in ms, has passed on the gateway's clock than on this computer's since the
  // first timestamp. The 32-bit difference stays right when the gateway's clock overflows.
  std::int64_t ahead = static_cast<std::int32_t>(timestamp - jitter_.firstTimestamp) - elapsed;
  if (jitter_.samples < settlingSamples) {
    // In this average the newest timestamp counts as much as all earlier ones together.
    jitter_.average = (jitter_.average + ahead) / 2;
    ++jitter_.samples;
    return;
  }
  ahead -= jitter_.average;
  if (elapsed > resyncMs) {
    // The next timestamp begins a new comparison. This one is still held against the old average.
    TWFlogger::Printf(logChannel_, "Resyncing Timestamps");
    jitter_ = {};
  }
  if (ahead > limitMs) {
    TWFlogger::Printf(device.logChannel, "RxPDO%d-Jitter=%d", pdo, static_cast<int>(ahead));
  }
}
