#include "frameworklib/automation/modbus/modbus_device.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/socket.h"
#include "platform/clock.h"

namespace {

constexpr int lostWhileReading = 91;  ///< second sub-code of accModbusLost

constexpr int firstTimeoutMs = 5000;
/// A request may stay unanswered for as many of the socket's time-outs.
constexpr int timeoutsPerAnswer = 3;
/// How long an unanswered request holds back the next one: not for ever, or a PLC that drops a request would
/// get no output any more. Each answer shows that the PLC gets on, and begins this time anew.
constexpr std::int64_t longestHold = 1000 * plat::ticks_per_ms;
/// The PLC knows by the first output that the program lives: it comes this often, and with this bit.
constexpr int forcePeriodMs = 1000;
constexpr ACC_FIELD aliveBit = ACC_FIELD::Bit(7);

// The objects that ConfigurePDOs writes and reads, each the first of eight.
constexpr int outputMapping = 0x1600, inputCommunication = 0x1800, inputMapping = 0x1A00;
constexpr int eventTimeEntry = 5;

constexpr int registersPerPdo = 4, bytesPerPdo = 2 * registersPerPdo;

/// The place of `index`, from 0, among the eight objects that begin with `first`; none for any other object.
[[nodiscard]] std::optional<int> PdoOf(int index, int first) {
  return index >= first && index < first + ACC_DEV::maxPdos ? std::optional(index - first) : std::nullopt;
}

/// The lowest byte first, as objects are written.
[[nodiscard]] std::uint64_t NumberOf(std::span<const std::uint8_t> bytes) {
  std::uint64_t number = 0;
  for (int i = 0; const std::uint8_t byte : bytes) number = ACC_FIELD::Byte(i++).With(number, byte);
  return number;
}

/// A frame for the PLC. Its numbers have the high byte first.
class Request {
 public:
  Request(std::uint32_t addressee, std::uint32_t registers) {
    Add(addressee >> 16, 2);  // transaction
    Add(0, 4);                // protocol and length
    Add(addressee, 2);        // unit and function
    Add(registers, 4);
  }

  void Add(std::uint64_t number, int length) {
    for (int i = length - 1; i >= 0; --i) bytes_[size_++] = static_cast<std::uint8_t>(number >> 8 * i);
  }
  [[nodiscard]] std::span<const std::uint8_t> Frame() {
    bytes_[head - 1] = static_cast<std::uint8_t>(size_ - head);
    return std::span(bytes_).first(size_);
  }

 private:
  static constexpr std::size_t head = 6;  ///< ends with the length of the rest

  std::array<std::uint8_t, 21> bytes_{};
  std::size_t size_ = 0;
};

bool SetError(int code, int sub1, int sub2) {
  return TheBus.SetError(ACC_BUS::kindModbus, code, sub1, sub2);
}

}  // namespace

ACC_DEV_MODBUS::ACC_DEV_MODBUS(int unit) {
  busType = busModbus;
  node = unit;
  // The driver's texts go by the first sub-code, and these two errors name their PLC in the second.
  ERR_Register(accModbusNotConnected, "<Not connected with modbus PLC>", errorNeedsRestart);
  ERR_Register(accModbusSdoReadFailed, "<sDO read failure on PLC modbus>", errorNeedsRestart);
}

MODBUS_LINK* ACC_DEV_MODBUS::Link() const {
  return dynamic_cast<MODBUS_LINK*>(driver.load());
}

void ACC_DEV_MODBUS::ForEachObject(auto&& visit) {
  for (Object& input : inputs_) visit(input);
  for (Object& output : outputs_) visit(output);
}

bool ACC_DEV_MODBUS::Connect() {
  ERR_Register1(accModbusConnectFailed, node, "<modbus PLC connection failed>", errorNeedsRestart);
  ERR_Register1(accModbusUnknown, node, "<Unknown ModBus error>", errorNeedsRestart);
  MODBUS_LINK* const link = Link();
  if (link == nullptr) {
    SetError(accModbusConnectFailed, node, 0);
    return false;
  }
  if (socket_ == nullptr) socket_ = link->Socket();
  if (!socket_->IsConnected() && !link->Connect()) return false;

  socket_->SetReceiveTimeout(firstTimeoutMs);
  socketChannel_ = link->SocketChannel();
  TWFlogger::Printf(logChannel, "ModBusPLC: Log fatto con devs[n]->debug.log_module");
  TWFlogger::Printf(socketChannel_, "ModBusPLC: Log fatto con modbus_list[modbus_count]->log_module");
  turns_ = {};
  ForEachObject([](Object& object) { object.exchange.Reset(); });
  answerLimitMs_ = timeoutsPerAnswer * firstTimeoutMs;
  unreported_ = Trouble();
  stage_ = Stage::initializing;
  if (Initialize() != initReady) return false;

  stage_ = Stage::exchanging;
  TransmitPDOs();
  return true;
}

void ACC_DEV_MODBUS::Listen() {
  refusedReads_ = 0;
  lastExchange_ = plat::ticks();
  ForEachObject([](Object& object) {
    object.exchange.Renew();
    object.refusals = object.losses = 0;
  });
  thread_ = plat::Thread("modbus", plat::Priority::time_critical, [this] { ReceiveThread(); });
}

bool ACC_DEV_MODBUS::Shutdown() {
  if (stage_ != Stage::exchanging && stage_ != Stage::lost) return true;
  stage_ = Stage::leaving;
  shutdownAt_ = plat::ticks();
  while (WriteNextOutput() == Sent::whole) {
  }
  return true;
}

bool ACC_DEV_MODBUS::IsToldItsOutputs() {
  // Without its thread nobody takes the answers.
  if (!thread_.joinable() || !socket_->IsConnected() || socket_->HasPeerClosed()) return true;
  return std::ranges::none_of(outputs_, [](const Object& output) { return output.exchange.IsUnderWay(); });
}

void ACC_DEV_MODBUS::Disconnect() {
  constexpr std::int64_t longestWait = plat::ticks_per_second;
  constexpr int lookEveryMs = 5;
  ReleaseNode();
  while (!IsToldItsOutputs() && plat::ticks() - shutdownAt_ < longestWait) plat::sleep_ms(lookEveryMs);
  if (stage_.exchange(Stage::apart) == Stage::apart) return;
  if (MODBUS_LINK* const link = Link(); link != nullptr && socket_->IsConnected()) link->Disconnect();
  socket_->Close();
  if (thread_.joinable()) thread_.join();
}

// Objects

bool ACC_DEV_MODBUS::SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) {
  const auto value = static_cast<std::uint32_t>(NumberOf(data));
  if (subIndex == 1 || subIndex == 2) {
    if (const auto pdo = PdoOf(index, outputMapping)) outputs_[*pdo].header[subIndex - 1] = value;
    if (const auto pdo = PdoOf(index, inputMapping)) inputs_[*pdo].header[subIndex - 1] = value;
  }
  if (const auto pdo = PdoOf(index, inputCommunication); pdo && subIndex == eventTimeEntry) {
    inputs_[*pdo].periodMs = value;
    if (stage_ != Stage::apart) SetReceiveTimeout();
  }
  return true;
}

void ACC_DEV_MODBUS::SetReceiveTimeout() {
  std::int64_t longest = 1;  // a time-out of 0 would be none
  for (const Input& input : inputs_) longest = std::max<std::int64_t>(longest, input.periodMs);
  const std::int64_t timeout = std::min<std::int64_t>(2 * longest, std::numeric_limits<int>::max());
  socket_->SetReceiveTimeout(static_cast<int>(timeout));
  answerLimitMs_ = timeoutsPerAnswer * timeout;
}

int ACC_DEV_MODBUS::ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) {
  std::ranges::fill(buffer, 0);
  if (PdoOf(index, inputCommunication) && subIndex == 0 && !buffer.empty()) {
    buffer[0] = eventTimeEntry;  // its last entry
    return 1;
  }
  if (!online) return 1;
  if (!connected) {
    if (IsOnBus()) SetError(accModbusNotConnected, 0, node);
    return 0;
  }

  // Once the exchange has begun, the next answer on the socket is that of some other request.
  const int size = static_cast<int>(buffer.size());
  MODBUS_LINK* const link = stage_ == Stage::initializing ? Link() : nullptr;
  const int length = link != nullptr ? link->SendCmd(index, buffer) : 0;
  if (length > 0) return std::min(length, size);
  TWFlogger::Printf(socketChannel_, "ReadSDO MODBUS failed: m221=%s ip=2.1.nnn.%d addrmodbus=%d len=%d",
                    name.c_str(), node, index, size);
  if (failure == Failure::reported) SetError(accModbusSdoReadFailed, 0, node);
  return 0;
}

// Requests

bool ACC_DEV_MODBUS::TransmitPDOs() {
  if (unreported_.load().code != 0) Report(unreported_.exchange({}));
  if (txCount > 0) turns_.isForced |= turns_.forceTimer.Tick(forcePeriodMs);
  if (!socket_->IsConnected()) {
    ReportClosed();
    return false;
  }
  if (stage_ == Stage::lost) {
    if (!turns_.isForced) return true;
    for (Object& output : outputs_) output.exchange.Reset();  // nobody takes its answers any more
    const Sent sent = WriteNextOutput();
    if (sent == Sent::failed) turns_.isForced = false;  // once a second is enough
    return sent != Sent::failed;
  }
  const bool isUnanswered = turns_.lastAsked != nullptr && turns_.lastAsked->exchange.IsUnderWay();
  if (isUnanswered && plat::ticks() - lastExchange_ < longestHold) return true;

  // While an output is unanswered, one more may leave before the polls have their turn: another output, or
  // its next value.
  const bool isPollsTurn = turns_.outputsInARow > (isUnanswered ? 1 : 0);
  Sent sent = isPollsTurn ? PollNextInput() : WriteNextOutput();
  if (sent == Sent::later) sent = isPollsTurn ? WriteNextOutput() : PollNextInput();
  return sent != Sent::failed;
}

void ACC_DEV_MODBUS::ReportClosed() {
  if (turns_.toldClosed || !SetError(accModbusConnectFailed, node, socket_->LastError())) return;
  turns_.toldClosed = true;
  TWFlogger::Printf(logChannel,
                    "ACC_ERR_MODBUS_CONNECT_FAILED in the select() function to wait the writably");
  TWFlogger::Printf(logChannel, "ACC_ERR_MODBUS_CONNECT_FAILED in SendPdos %s",
                    rxCount > 0 && !turns_.isForced ? "al polling" : "al mio invio");
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::PollNextInput() {
  turns_.outputsInARow = 0;
  for (int examined = 0; examined < rxCount; ++examined) {
    const int index = std::exchange(turns_.nextInput, (turns_.nextInput + 1) % rxCount);
    Input& input = inputs_[index];
    if (input.exchange.IsUnderWay() || input.exchange.IsResting()) continue;
    if (!turns_.pollTimers[index].Tick(input.periodMs)) continue;
    if (logTx) TWFlogger::Printf(logChannel, "Mando un polling x PDO= %d", index);
    return Ask(input, Request(input.header[0], input.header[1]).Frame());
  }
  return Sent::later;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::WriteNextOutput() {
  txPdos[0].data->Set(aliveBit, 1);
  if (turns_.isForced) txPdos[0].due = true;
  for (int examined = 0; examined < txCount; ++examined) {
    const int index = std::exchange(turns_.nextOutput, (turns_.nextOutput + 1) % txCount);
    ACC_TXPDO& pdo = txPdos[index];
    Object& output = outputs_[index];
    if (output.exchange.IsResting()) continue;
    pdo.due |= output.exchange.WasRefused();
    const std::uint64_t before = pdo.lastSent;
    const auto value = TakeOutput(index);
    if (!value) continue;
    if (*value != 0) output.isUsed = true;

    Request request(output.header[0], output.header[1]);
    request.Add(bytesPerPdo, 1);
    for (int i = 0; i < registersPerPdo; ++i) request.Add(ACC_FIELD::Word(i).Of(*value), 2);
    const Sent sent = Ask(output, request.Frame());
    turns_.outputsInARow = sent == Sent::whole ? turns_.outputsInARow + 1 : 0;
    if (sent != Sent::whole) {
      pdo.lastSent = before;
      pdo.due = true;
    } else if (index == 0) {
      turns_.isForced = false;
      turns_.forceTimer.Start();
    }
    return sent;
  }
  return Sent::later;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::Ask(Object& object, std::span<const std::uint8_t> frame) {
  object.exchange.Ask(++turns_.requests);
  const Sent sent = Send(frame);
  if (sent == Sent::whole) {
    turns_.lastAsked = &object;
    lastExchange_ = plat::ticks();
  } else {
    object.exchange.TakeBack();
  }
  return sent;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::Send(std::span<const std::uint8_t> frame) {
  const int length = socket_->SendNow({reinterpret_cast<const char*>(frame.data()), frame.size()});
  if (std::cmp_equal(length, frame.size())) {
    turns_.toldFull = turns_.toldSendError = false;
    return Sent::whole;
  }
  if (length == 0) {
    if (!std::exchange(turns_.toldFull, true)) {
      TWFlogger::Printf(logChannel, "ATTENTION: select() returns 0. It means the socket is not writable");
    }
    return Sent::later;
  }
  if (!turns_.toldSendError && stage_ == Stage::exchanging)
    turns_.toldSendError = SetError(accModbusPdoWriteFailed, node, socket_->LastError());
  // The PLC would take the beginning of the next frame for the rest of this one.
  if (length > 0) socket_->Close();
  return Sent::failed;
}

// Answers

void ACC_DEV_MODBUS::ReceiveThread() {
  constexpr int mostRetries = 5;
  constexpr Trouble loss{accModbusLost, lostWhileReading};
  MODBUS_READER reader(*socket_, socketChannel_);
  for (int retries = 0; !HasWaitedInVain();) {
    const MODBUS_READER::Result result = reader.Read(retries);
    if (result == MODBUS_READER::Result::ended) break;
    if (result == MODBUS_READER::Result::torn) Report(loss);
    if (result == MODBUS_READER::Result::answer && TakeAnswer(reader.Answer())) {
      retries = 0;
      TheBus.counters.packetTime = plat::ticks() - reader.Answer().arrival;
    } else if (++retries > mostRetries) {
      TWFlogger::Printf(socketChannel_, "Callback: Ritentattivi maggiore di 5 faccio break;");
      break;
    }
  }
  if (Stage stage = Stage::exchanging; stage_.compare_exchange_strong(stage, Stage::lost)) Report(loss);
  TWFlogger::Printf(socketChannel_, "Callback Thread ended.");
}

bool ACC_DEV_MODBUS::HasWaitedInVain() {
  constexpr int mostLosses = 6;
  bool isOverdue = false, isAlwaysLost = false;
  const std::int64_t limitMs = answerLimitMs_;
  ForEachObject([&](const Object& object) {
    isOverdue |= object.exchange.IsOverdue(limitMs);
    isAlwaysLost |= object.losses >= mostLosses;
  });
  if (isOverdue) {
    TWFlogger::Printf(socketChannel_, "Callback: a request is unanswered after %lld ms",
                      static_cast<long long>(limitMs));
  }
  if (isAlwaysLost) TWFlogger::Printf(socketChannel_, "Callback: %d requests in a row are lost", mostLosses);
  return isOverdue || isAlwaysLost;
}

void ACC_DEV_MODBUS::Report(Trouble trouble) {
  // Nothing else tells that the inputs stand still, so the cycle raises the error again until it is taken.
  if (!SetError(trouble.code, node, trouble.detail)) unreported_ = trouble;
}

bool ACC_DEV_MODBUS::TakeAnswer(const MODBUS_ANSWER& answer) {
  const bool isRead = answer.function == modbusRead || answer.function == modbusReadRefused;
  const bool isRefusal = answer.function == modbusReadRefused || answer.function == modbusWriteRefused;
  lastExchange_ = plat::ticks();
  int* refusals = isRead ? &refusedReads_ : nullptr;
  if (answer.pdo >= 1 && answer.pdo <= maxPdos) {
    Object& object = isRead ? inputs_[answer.pdo - 1] : outputs_[answer.pdo - 1];
    object.losses = 0;
    if (const auto answered = object.exchange.Answer(isRefusal)) CountLosses(*answered);
    if (isRead && !isRefusal) object.isUsed = true;
    if (object.isUsed) refusals = &object.refusals;
  }
  if (isRefusal) {
    TakeRefusal(answer, refusals);
    return true;
  }
  if (refusals != nullptr) *refusals = 0;
  if (isRead) {
    refusedReads_ = 0;
    return TakeRegisters(answer);
  }
  rxMessages.fetch_add(1);
  return true;
}

void ACC_DEV_MODBUS::CountLosses(MODBUS_EXCHANGE::Number answered) {
  ForEachObject([&](Object& object) {
    if (object.exchange.LoseThoseBefore(answered)) ++object.losses;
  });
}

/// `inARow` counts the refusals in a row; null when this one does not count.
void ACC_DEV_MODBUS::TakeRefusal(const MODBUS_ANSWER& answer, int* inARow) {
  constexpr int mostRefusals = 6;
  if (inARow != nullptr && *inARow == mostRefusals) return;  // it has been told

  const std::uint8_t exception = answer.data[0];
  TWFlogger::Printf(socketChannel_, "11- Callback: Alarm on MODBUS");
  emergency.set({.code = answer.function, .errorRegister = exception});
  TWFlogger::Printf(socketChannel_, "MODBUS EMCY: value=0x%04X AlarmCode=0x%04X", answer.function, exception);
  if (inARow == nullptr) return;
  bool isTold = refusedReads_ == mostRefusals;
  ForEachObject([&](const Object& object) { isTold |= object.refusals == mostRefusals; });
  if (++*inARow == mostRefusals && !isTold) Report({accModbusUnknown, exception});
}

bool ACC_DEV_MODBUS::TakeRegisters(const MODBUS_ANSWER& answer) {
  const std::size_t byteCount = answer.data[0];
  const std::span registers = answer.data.subspan(1);
  if (answer.pdo < 1 || answer.pdo > rxCount || byteCount < 2 || byteCount > registers.size()) {
    TWFlogger::Printf(socketChannel_, "Callback: invalid answer for PDO %d, %zu of %zu bytes", answer.pdo,
                      registers.size(), byteCount);
    return false;
  }

  std::array<std::uint8_t, bytesPerPdo> bytes{};
  std::copy_n(registers.begin(), std::min(registers.size(), bytes.size()), bytes.begin());
  for (std::size_t i = 0; i + 1 < std::min(byteCount, bytes.size()); i += 2)
    std::swap(bytes[i], bytes[i + 1]);
  const std::uint64_t value = NumberOf(bytes);
  ACC_RXPDO& pdo = rxPdos[answer.pdo - 1];
  if ((pdo.flags & ACC_RXPDO::latestValue) != 0) pdo.latest = value;
  NoteArrival(answer.pdo, value);
  return true;
}
