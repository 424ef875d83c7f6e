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
/// The PLC knows by the first output that the program lives: it comes this often, and with this bit.
constexpr int forcePeriodMs = 1000;
constexpr ACC_FIELD aliveBit = ACC_FIELD::Bit(7);

// The objects that ConfigurePDOs writes and reads, each the first of eight.
constexpr int outputMapping = 0x1600, inputCommunication = 0x1800, inputMapping = 0x1A00;
constexpr int eventTimeEntry = 5;

constexpr int registersPerPdo = 4, bytesPerPdo = 2 * registersPerPdo;

/// Which of the eight objects from `first` on it is.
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
  owesLoss_ = false;
  stage_ = Stage::initializing;
  if (Initialize() != initReady) return false;

  stage_ = Stage::exchanging;
  TransmitPDOs();
  return true;
}

void ACC_DEV_MODBUS::Listen() {
  thread_ = plat::Thread("modbus", plat::Priority::time_critical, [this] { ReceiveThread(); });
}

void ACC_DEV_MODBUS::Disconnect() {
  ReleaseNode();
  if (stage_.exchange(Stage::apart) == Stage::apart) return;
  if (MODBUS_LINK* const link = Link(); link != nullptr && socket_->IsConnected()) link->Disconnect();
  socket_->Close();
  if (thread_.joinable()) thread_.join();
}

// Objects

bool ACC_DEV_MODBUS::SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) {
  const auto value = static_cast<std::uint32_t>(NumberOf(data));
  if (subIndex == 1 || subIndex == 2) {
    if (const auto pdo = PdoOf(index, outputMapping)) outputHeaders_[*pdo][subIndex - 1] = value;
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
  socket_->SetReceiveTimeout(
      static_cast<int>(std::min<std::int64_t>(2 * longest, std::numeric_limits<int>::max())));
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
  if (owesLoss_ && owesLoss_.exchange(false)) ReportLoss();
  if (txCount > 0) {
    txPdos[0].data->Set(aliveBit, 1);
    turns_.isForced |= turns_.forceTimer.Tick(forcePeriodMs);
  }
  if (!socket_->IsConnected()) {
    ReportClosed();
    return false;
  }
  for (int i = 0; i < rxCount && !turns_.isForced; ++i) {
    if (turns_.pollTimers[i].Tick(inputs_[i].periodMs)) return Poll(i) != Sent::failed;
  }
  return WriteNextOutput() != Sent::failed;
}

void ACC_DEV_MODBUS::ReportClosed() {
  if (turns_.toldClosed || !SetError(accModbusConnectFailed, node, socket_->LastError())) return;
  turns_.toldClosed = true;
  TWFlogger::Printf(logChannel,
                    "ACC_ERR_MODBUS_CONNECT_FAILED in the select() function to wait the writably");
  TWFlogger::Printf(logChannel, "ACC_ERR_MODBUS_CONNECT_FAILED in SendPdos %s",
                    rxCount > 0 && !turns_.isForced ? "al polling" : "al mio invio");
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::Poll(int index) {
  const Header& header = inputs_[index].header;
  const Sent sent = Send(Request(header[0], header[1]).Frame());
  if (logTx) TWFlogger::Printf(logChannel, "Mando un polling x PDO= %d", index);
  return sent;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::WriteNextOutput() {
  if (turns_.isForced) txPdos[0].due = true;
  for (int examined = 0; examined < txCount; ++examined) {
    const int index = std::exchange(turns_.nextOutput, (turns_.nextOutput + 1) % txCount);
    ACC_TXPDO& pdo = txPdos[index];
    const std::uint64_t before = pdo.lastSent;
    const auto value = TakeOutput(index);
    if (!value) continue;

    Request request(outputHeaders_[index][0], outputHeaders_[index][1]);
    request.Add(bytesPerPdo, 1);
    for (int i = 0; i < registersPerPdo; ++i) request.Add(ACC_FIELD::Word(i).Of(*value), 2);
    const Sent sent = Send(request.Frame());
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
  if (!turns_.toldSendError)
    turns_.toldSendError = SetError(accModbusPdoWriteFailed, node, socket_->LastError());
  // The PLC would take the beginning of the next frame for the rest of this one.
  if (length > 0) socket_->Close();
  return Sent::failed;
}

// Answers

void ACC_DEV_MODBUS::ReceiveThread() {
  constexpr int mostRetries = 5;
  MODBUS_READER reader(*socket_, socketChannel_);
  for (int retries = 0;;) {
    const MODBUS_READER::Result result = reader.Read(retries);
    if (result == MODBUS_READER::Result::ended) break;
    if (result == MODBUS_READER::Result::torn) ReportLoss();
    if (result == MODBUS_READER::Result::answer && TakeAnswer(reader.Answer())) {
      retries = 0;
      TheBus.counters.packetTime = plat::ticks() - reader.Answer().arrival;
    } else if (++retries > mostRetries) {
      TWFlogger::Printf(socketChannel_, "Callback: Ritentattivi maggiore di 5 faccio break;");
      break;
    }
  }
  if (stage_ == Stage::exchanging) ReportLoss();
  TWFlogger::Printf(socketChannel_, "Callback Thread ended.");
}

void ACC_DEV_MODBUS::ReportLoss() {
  // Nothing else tells that the inputs stand still, so the cycle offers it again until it is taken.
  if (!SetError(accModbusLost, node, lostWhileReading)) owesLoss_ = true;
}

bool ACC_DEV_MODBUS::TakeAnswer(const MODBUS_ANSWER& answer) {
  if (answer.function == modbusRead) return TakeRegisters(answer);
  if (answer.function == modbusWrite) {
    rxMessages.fetch_add(1);
    return true;
  }
  const std::uint8_t exception = answer.data[0];
  TWFlogger::Printf(socketChannel_, "11- Callback: Alarm on MODBUS");
  emergency.set({.code = answer.function, .errorRegister = exception});
  TWFlogger::Printf(socketChannel_, "MODBUS EMCY: value=0x%04X AlarmCode=0x%04X", answer.function, exception);
  return true;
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
