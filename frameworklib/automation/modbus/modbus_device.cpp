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

/// The second sub-code of the error accModbusLost, the same for every loss.
constexpr int lostWhileReading = 91;

/// The socket's receive time-out until the driver has told its poll periods.
constexpr int firstTimeoutMs = 5000;
/// A request may stay unanswered for this many receive time-outs of the socket. After that the PLC counts as
/// lost.
constexpr int timeoutsPerAnswer = 3;
/// How long an unanswered request holds back the next one, in ticks. Without this limit a PLC that drops a
/// request would get no output any more. Each answer begins this time anew, because it shows that the PLC is
/// still at work.
constexpr std::int64_t longestHold = 1000 * plat::ticks_per_ms;
/// The first output tells the PLC that the program lives: it is due at least this often, and this bit of it
/// is always set.
constexpr int alivePeriodMs = 1000;
constexpr ACC_FIELD aliveBit = ACC_FIELD::Bit(7);

// ConfigurePDOs writes the settings of the process data as CANopen objects. Each of these numbers is the
// index of the first of eight such objects, one for each process-data object.
constexpr int outputMapping = 0x1600, inputCommunication = 0x1800, inputMapping = 0x1A00;
constexpr int eventTimeEntry = 5;  // the sub-index in `inputCommunication`

constexpr int registersPerPdo = 4, bytesPerPdo = 2 * registersPerPdo;

/// Returns which of the eight objects that begin with `first` has this index, counted from 0. Returns nothing
/// when the index is that of another object.
[[nodiscard]] std::optional<int> PdoOf(int index, int first) {
  return index >= first && index < first + ACC_DEV::maxPdos ? std::optional(index - first) : std::nullopt;
}

/// Returns the number that these bytes hold, the lowest byte first. Settings are written in this way.
[[nodiscard]] std::uint64_t NumberOf(std::span<const std::uint8_t> bytes) {
  std::uint64_t number = 0;
  for (int i = 0; const std::uint8_t byte : bytes) number = ACC_FIELD::Byte(i++).With(number, byte);
  return number;
}

/// Builds the frame of a request to the PLC. The frame's numbers have their highest byte first.
class Request {
 public:
  /// Begins the frame with the two entries of an object's mapping (see ACC_DEV_MODBUS). The first holds the
  /// transaction, the unit and the function, the second holds the first register and the number of registers.
  Request(std::uint32_t addressee, std::uint32_t registers) {
    Add(addressee >> 16, 2);  // transaction
    Add(0, 4);                // protocol and length
    Add(addressee, 2);        // unit and function
    Add(registers, 4);
  }

  /// Adds the lowest `length` bytes of `number`.
  void Add(std::uint64_t number, int length) {
    for (int i = length - 1; i >= 0; --i) bytes_[size_++] = static_cast<std::uint8_t>(number >> 8 * i);
  }
  /// Returns the whole frame, with its length filled in. The frame lies in this object, and is valid as long
  /// as the object lives.
  [[nodiscard]] std::span<const std::uint8_t> Frame() {
    bytes_[head - 1] = static_cast<std::uint8_t>(size_ - head);
    return std::span(bytes_).first(size_);
  }

 private:
  /// The number of bytes before the unit: transaction, protocol and length. The length is the last of them,
  /// and counts only the bytes that follow it.
  static constexpr std::size_t head = 6;

  std::array<std::uint8_t, 21> bytes_{};  ///< the length of a write, which is the longest request
  std::size_t size_ = 0;
};

bool SetError(int code, int sub1, int sub2) {
  return TheBus.SetError(ACC_BUS::kindModbus, code, sub1, sub2);
}

}  // namespace

ACC_DEV_MODBUS::ACC_DEV_MODBUS(int plcNumber) {
  busType = busModbus;
  node = plcNumber;
  // Other errors of this device have the PLC's number as their first sub-code. These two have it as the
  // second, so their texts are registered for any sub-code.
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
  // The driver owns the connection. Without a driver that has one, there is nothing to connect.
  MODBUS_LINK* const link = Link();
  if (link == nullptr) {
    SetError(accModbusConnectFailed, node, 0);
    return false;
  }
  if (socket_ == nullptr) socket_ = link->Socket();
  // The bus has closed any earlier connection. So the socket can only be connected here if the driver has
  // connected it by itself, which no driver of the program does. When the driver can't connect, it reports
  // the error itself, unless the program is about to end.
  if (!socket_->IsConnected() && !link->Connect()) return false;

  // This time-out holds until the driver tells its poll periods, which happens in Initialize below.
  socket_->SetReceiveTimeout(firstTimeoutMs);
  socketChannel_ = link->SocketChannel();
  // The device and its connection have a log channel each. Each of these lines tells, in Italian, to which of
  // the two channels it was written.
  TWFlogger::Printf(logChannel, "ModBusPLC: Log fatto con devs[n]->debug.log_module");
  TWFlogger::Printf(socketChannel_, "ModBusPLC: Log fatto con modbus_list[modbus_count]->log_module");
  // Nothing of the former connection counts for the new one.
  sending_ = {};
  ForEachObject([](Object& object) { object.exchange.Reset(); });
  answerLimitMs_ = timeoutsPerAnswer * firstTimeoutMs;
  unreported_ = Trouble();
  stage_ = Stage::initializing;
  if (Initialize() != initReady) return false;

  stage_ = Stage::exchanging;
  // The timers of the polls start in this call, so no poll is due yet, and the PLC gets its first output at
  // once. The other outputs follow in the cycle.
  TransmitPDOs();
  return true;
}

void ACC_DEV_MODBUS::Listen() {
  // Since Connect nobody has taken the PLC's answers, so the waits for them begin only now.
  refusedReads_ = 0;
  lastExchangeAt_ = plat::ticks();
  ForEachObject([](Object& object) {
    object.exchange.RestartWait();
    object.refusals = object.losses = 0;
  });
  thread_ = plat::Thread("modbus", plat::Priority::time_critical, [this] { ReceiveThread(); });
}

bool ACC_DEV_MODBUS::Shutdown() {
  // In any other stage the exchange with the PLC has not begun, or is over.
  if (stage_ != Stage::exchanging && stage_ != Stage::lost) return true;
  stage_ = Stage::leaving;
  shutdownAt_ = plat::ticks();  // Disconnect gives the PLC a second from now on to answer.
  // All outputs that are due are sent at once, because no cycle follows that could send the next one. An
  // output that the PLC refuses is due again at once. So without a limit this loop could go on for as long as
  // the PLC refuses.
  for (int sent = 0; sent < txCount && WriteNextOutput() == Sent::whole; ++sent) {
  }
  return true;
}

bool ACC_DEV_MODBUS::HasAnsweredOutputs() {
  // After a connect that has failed there is no receive thread, so nobody takes the answers.
  if (!thread_.joinable() || !socket_->IsConnected() || socket_->HasPeerClosed()) return true;
  return std::ranges::none_of(outputs_, [](const Object& output) { return output.exchange.IsUnderWay(); });
}

void ACC_DEV_MODBUS::Disconnect() {
  constexpr std::int64_t longestWait = plat::ticks_per_second;  // from Shutdown on
  constexpr int lookEveryMs = 5;
  ReleaseNode();  // The device counts as not connected from now on.
  // As long as the PLC has not answered an output, it may not have taken the output yet. So the connection
  // stays open meanwhile.
  while (!HasAnsweredOutputs() && plat::ticks() - shutdownAt_ < longestWait) plat::sleep_ms(lookEveryMs);
  // A device that is disconnected already, or was never connected, has nothing to close.
  if (stage_.exchange(Stage::disconnected) == Stage::disconnected) return;
  if (MODBUS_LINK* const link = Link(); link != nullptr && socket_->IsConnected()) link->Disconnect();
  // Without a driver nobody has closed the socket yet, so it is closed here. A closed socket also ends the
  // receive thread.
  socket_->Close();
  if (thread_.joinable()) thread_.join();
}

// Objects

/// Keeps what the driver sets up through ConfigurePDOs, and sends nothing to the PLC. The entries 1 and 2 of
/// an object's mapping become the header with which each request for the object begins. The event time of an
/// input becomes its poll period. All other settings are accepted and ignored.
bool ACC_DEV_MODBUS::SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) {
  const auto value = static_cast<std::uint32_t>(NumberOf(data));
  if (subIndex == 1 || subIndex == 2) {
    if (const auto pdo = PdoOf(index, outputMapping)) outputs_[*pdo].header[subIndex - 1] = value;
    if (const auto pdo = PdoOf(index, inputMapping)) inputs_[*pdo].header[subIndex - 1] = value;
  }
  if (const auto pdo = PdoOf(index, inputCommunication); pdo && subIndex == eventTimeEntry) {
    inputs_[*pdo].periodMs = value;
    // Without a connection there is no time-out to change.
    if (stage_ != Stage::disconnected) SetReceiveTimeout();
  }
  return true;
}

void ACC_DEV_MODBUS::SetReceiveTimeout() {
  std::int64_t longest = 1;  // in ms. A time-out of 0 would mean to wait without limit.
  for (const Input& input : inputs_) longest = std::max<std::int64_t>(longest, input.periodMs);
  // Within this time-out every input comes due for a poll at least once, so a PLC that lives has something to
  // answer.
  const std::int64_t timeout = std::min<std::int64_t>(2 * longest, std::numeric_limits<int>::max());
  socket_->SetReceiveTimeout(static_cast<int>(timeout));
  answerLimitMs_ = timeoutsPerAnswer * timeout;
}

/// Reads registers of the PLC, from the register `index` on, and returns the number of bytes. Returns 0 when
/// that failed, and a number above 0 where nothing has to be read.
int ACC_DEV_MODBUS::ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) {
  std::ranges::fill(buffer, 0);
  if (PdoOf(index, inputCommunication) && subIndex == 0 && !buffer.empty()) {
    // ConfigurePDOs asks for the number of the last entry, to learn whether it can write the event time.
    buffer[0] = eventTimeEntry;
    return 1;
  }
  // With "-debug_auto" the program runs without buses, and no device is online. Then a read gives only
  // zeros, but counts as a success.
  if (!online) return 1;
  if (!connected) {
    // A driver may still hold its device after the buses were freed. Then the failure is no bus error.
    if (IsOnBus()) SetError(accModbusNotConnected, 0, node);
    return 0;
  }

  // SendCmd asks the PLC for the registers, and takes the next answer on the socket for the answer to that.
  // So it is called only while the driver initialises the device. Later the next answer may belong to a
  // request of the cycle.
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
  // A trouble of the receive thread is reported here if another error was pending when it came.
  if (unreported_.load().code != 0) Report(unreported_.exchange({}));
  // The first output is due every second, because it tells the PLC that the program lives.
  if (txCount > 0) sending_.isFirstOutputDue |= sending_.aliveTimer.Tick(alivePeriodMs);
  if (!socket_->IsConnected()) {
    ReportClosed();
    return false;
  }
  if (stage_ == Stage::lost) {
    // A lost PLC may still obey, so it goes on getting the outputs that are due, one in each cycle, until the
    // first output is sent. Then nothing is sent for a second, after which `isFirstOutputDue` is true again.
    // WriteNextOutput now goes on behind the first output, so all others have their turn before it.
    if (!sending_.isFirstOutputDue) return true;
    // Nobody takes the answers of a lost PLC any more. So what is known of the earlier requests is forgotten.
    // An output that has changed stays due all the same.
    for (Object& output : outputs_) output.exchange.Reset();
    const Sent sent = WriteNextOutput();
    if (sent == Sent::failed) sending_.isFirstOutputDue = false;  // the next attempt comes in a second
    return sent != Sent::failed;
  }
  // The next request waits for the answer to the last one, but no longer than `longestHold`.
  const bool isUnanswered = sending_.lastAsked != nullptr && sending_.lastAsked->exchange.IsUnderWay();
  if (isUnanswered && plat::ticks() - lastExchangeAt_ < longestHold) return true;

  // Outputs and polls take turns: one output goes before each poll. But when the last request has got no
  // answer, up to two outputs go before the poll. The poll could stay unanswered too, and would then hold the
  // second output back for another second.
  const int outputsBeforePoll = isUnanswered ? 2 : 1;
  const bool isPollsTurn = sending_.outputsInARow >= outputsBeforePoll;
  Sent sent = isPollsTurn ? PollNextInput() : WriteNextOutput();
  // When nothing of the one kind is due, the other kind may send.
  if (sent == Sent::nothing) sent = isPollsTurn ? WriteNextOutput() : PollNextInput();
  return sent != Sent::failed;
}

void ACC_DEV_MODBUS::ReportClosed() {
  // SetError returns false while another error is pending. Then the next cycle tries again.
  if (sending_.toldClosed || !SetError(accModbusConnectFailed, node, socket_->LastError())) return;
  sending_.toldClosed = true;
  // The second line ends in Italian: with "al mio invio" (while sending) when the first output is due or the
  // device has no inputs, otherwise with "al polling" (while polling).
  TWFlogger::Printf(logChannel,
                    "ACC_ERR_MODBUS_CONNECT_FAILED in the select() function to wait the writably");
  TWFlogger::Printf(logChannel, "ACC_ERR_MODBUS_CONNECT_FAILED in SendPdos %s",
                    rxCount > 0 && !sending_.isFirstOutputDue ? "al polling" : "al mio invio");
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::PollNextInput() {
  sending_.outputsInARow = 0;  // The polls have their turn now, even if none is due.
  // The search goes round through the inputs, so that each of them has its turn.
  for (int examined = 0; examined < rxCount; ++examined) {
    const int index = std::exchange(sending_.nextInput, (sending_.nextInput + 1) % rxCount);
    Input& input = inputs_[index];
    // An input is not polled while its last poll is unanswered, or for a moment after a poll that was refused
    // or got lost.
    if (input.exchange.IsUnderWay() || input.exchange.IsResting()) continue;
    if (!sending_.pollTimers[index].Tick(input.periodMs)) continue;
    if (logTx) TWFlogger::Printf(logChannel, "Mando un polling x PDO= %d", index);
    return SendRequest(input, Request(input.header[0], input.header[1]).Frame());
  }
  return Sent::nothing;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::WriteNextOutput() {
  // The first output tells the PLC that the program lives, so it is also sent when it has not changed.
  txPdos[0].data->Set(aliveBit, 1);
  if (sending_.isFirstOutputDue) txPdos[0].due = true;
  // The search goes round through the outputs, so that an output that changes all the time does not keep the
  // others waiting.
  for (int examined = 0; examined < txCount; ++examined) {
    const int index = std::exchange(sending_.nextOutput, (sending_.nextOutput + 1) % txCount);
    ACC_TXPDO& pdo = txPdos[index];
    Object& output = outputs_[index];
    // An output rests for a moment after the PLC has refused its last request. An output whose last request
    // is still unanswered does not rest, because a new value must not have to wait for that answer.
    //
    // In Shutdown an output does not rest, because no later request could send its last value. But an output
    // in which nothing was ever set rests even then, because the PLC may lack its module.
    const bool mayRest = stage_ != Stage::leaving || !output.isUsed;
    if (mayRest && output.exchange.IsResting()) continue;
    // An output that the PLC has refused has to be sent again. So has an output whose request was lost, which
    // means that the PLC has answered a later request instead.
    pdo.due |= output.exchange.WasRefused();
    const std::uint64_t before = pdo.lastSent;  // what the PLC still has if the request can't be sent
    const auto value = TakeOutput(index);
    if (!value) continue;  // the output is not due
    // Something is set in this output, so from now on the PLC's refusals count for it (see TakeAnswer).
    if (*value != 0) output.isUsed = true;

    // After the header, a request to write has the number of data bytes and then the data.
    Request request(output.header[0], output.header[1]);
    request.Add(bytesPerPdo, 1);
    for (int i = 0; i < registersPerPdo; ++i) request.Add(ACC_FIELD::Word(i).Of(*value), 2);
    const Sent sent = SendRequest(output, request.Frame());
    // After one or two outputs in a row TransmitPDOs gives the polls their turn. An output that could not be
    // sent sets the count back to 0, so the next turn belongs to the outputs again.
    sending_.outputsInARow = sent == Sent::whole ? sending_.outputsInARow + 1 : 0;
    // TakeOutput has counted the value as sent. A value that was not sent stays due.
    if (sent != Sent::whole) {
      pdo.lastSent = before;
      pdo.due = true;
    } else if (index == 0) {
      sending_.isFirstOutputDue = false;
      sending_.aliveTimer.Start();
    }
    return sent;
  }
  return Sent::nothing;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::SendRequest(Object& object, std::span<const std::uint8_t> frame) {
  // The request is noted before it is sent, because its answer may arrive at once.
  object.exchange.NoteRequest(++sending_.requests);
  const Sent sent = SendFrame(frame);
  if (sent == Sent::whole) {
    sending_.lastAsked = &object;
    lastExchangeAt_ = plat::ticks();
  } else {
    object.exchange.TakeRequestBack();
  }
  return sent;
}

ACC_DEV_MODBUS::Sent ACC_DEV_MODBUS::SendFrame(std::span<const std::uint8_t> frame) {
  const int sentBytes = socket_->SendNow({reinterpret_cast<const char*>(frame.data()), frame.size()});
  if (std::cmp_equal(sentBytes, frame.size())) {
    sending_.toldFull = sending_.toldSendError = false;
    return Sent::whole;
  }
  if (sentBytes == 0) {
    if (!std::exchange(sending_.toldFull, true)) {
      TWFlogger::Printf(logChannel, "ATTENTION: select() returns 0. It means the socket is not writable");
    }
    return Sent::nothing;
  }
  // Only a failure in the regular exchange is an error, and only the first one in a row.
  if (!sending_.toldSendError && stage_ == Stage::exchanging)
    sending_.toldSendError = SetError(accModbusPdoWriteFailed, node, socket_->LastError());
  // When the PLC has got only a part of the frame, it would take the beginning of the next frame for the
  // rest. So the connection is closed.
  if (sentBytes > 0) socket_->Close();
  return Sent::failed;
}

// Answers

void ACC_DEV_MODBUS::ReceiveThread() {
  // After more failed reads in a row than this the PLC counts as lost.
  constexpr int mostRetries = 5;
  constexpr Trouble loss{accModbusLost, lostWhileReading};
  MODBUS_READER reader(*socket_, socketChannel_);
  for (int retries = 0; !HasStoppedAnswering();) {
    const MODBUS_READER::Result result = reader.Read(retries);
    if (result == MODBUS_READER::Result::ended) break;
    // When the PLC falls silent in the middle of a header, this is reported as a loss at once. Other failed
    // reads that leave the connection usable are only counted, and the loss is reported when the thread gives
    // up.
    if (result == MODBUS_READER::Result::torn) Report(loss);
    if (result == MODBUS_READER::Result::answer && TakeAnswer(reader.Answer())) {
      retries = 0;
      // This counter tells how long the last answer took, from its first byte on.
      TheBus.counters.packetTime = plat::ticks() - reader.Answer().arrival;
    } else if (++retries > mostRetries) {
      TWFlogger::Printf(socketChannel_, "Callback: Ritentattivi maggiore di 5 faccio break;");
      break;
    }
  }
  // While the device is being disconnected, the end of the thread is no loss.
  if (Stage stage = Stage::exchanging; stage_.compare_exchange_strong(stage, Stage::lost)) Report(loss);
  TWFlogger::Printf(socketChannel_, "Callback Thread ended.");
}

bool ACC_DEV_MODBUS::HasStoppedAnswering() {
  // After so many lost requests in a row for one object the PLC counts as lost. A request is lost when the
  // PLC has answered a later one instead.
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
  // SetError drops the error while another one is pending. The trouble is then kept, and TransmitPDOs reports
  // it again in the next cycle. Otherwise it could go unnoticed, because it may come only once.
  if (!SetError(trouble.code, node, trouble.detail)) unreported_ = trouble;
}

bool ACC_DEV_MODBUS::TakeAnswer(const MODBUS_ANSWER& answer) {
  const bool isRead = answer.function == modbusRead || answer.function == modbusReadRefused;
  const bool isRefusal = answer.function == modbusReadRefused || answer.function == modbusWriteRefused;
  lastExchangeAt_ = plat::ticks();
  // The counter that tells how many requests in a row the PLC has refused. An object that is in use
  // (`isUsed`) has a counter of its own, which is chosen below. The PLC may lack the I/O modules of the other
  // objects, and then refuses them for good. So the refusals of such an output are not counted, and this is
  // null. Such inputs share `refusedReads_`, which shows when no input answers at all.
  int* refusals = isRead ? &refusedReads_ : nullptr;
  if (answer.pdo >= 1 && answer.pdo <= maxPdos) {
    Object& object = isRead ? inputs_[answer.pdo - 1] : outputs_[answer.pdo - 1];
    object.losses = 0;
    // Whatever was sent before the answered request and is still unanswered is lost. When it is uncertain
    // which request the PLC has answered, NoteAnswer returns nothing.
    if (const auto answered = object.exchange.NoteAnswer(isRefusal)) CountLosses(*answered);
    if (isRead && !isRefusal) object.isUsed = true;
    if (object.isUsed) refusals = &object.refusals;
  }
  if (isRefusal) {
    TakeRefusal(answer, refusals);
    return true;
  }
  // The PLC has done what it was asked, so a row of refusals ends here.
  if (refusals != nullptr) *refusals = 0;
  if (isRead) {
    refusedReads_ = 0;  // An input has answered, so the row that the unused inputs share ends too.
    return TakeRegisters(answer);
  }
  // The answer to a write holds no values, so it is only counted. NoteArrival counts the answers with values.
  rxMessages.fetch_add(1);
  return true;
}

void ACC_DEV_MODBUS::CountLosses(MODBUS_EXCHANGE::Number answered) {
  ForEachObject([&](Object& object) {
    if (object.exchange.LoseRequestsBefore(answered)) ++object.losses;
  });
}

void ACC_DEV_MODBUS::TakeRefusal(const MODBUS_ANSWER& answer, int* inARow) {
  // So many refusals in a row are an error.
  constexpr int mostRefusals = 6;
  if (inARow != nullptr && *inARow == mostRefusals) return;  // this row has already been an error

  const std::uint8_t exception = answer.data[0];  // the code that tells why the PLC refuses
  TWFlogger::Printf(socketChannel_, "11- Callback: Alarm on MODBUS");
  // A PLC sends no emergency messages as CANopen nodes do, so the refusal is kept in the place of one.
  emergency.set({.code = answer.function, .errorRegister = exception});
  TWFlogger::Printf(socketChannel_, "MODBUS EMCY: value=0x%04X AlarmCode=0x%04X", answer.function, exception);
  if (inARow == nullptr) return;
  // A counter that has reached the limit stays there until the PLC accepts such a request again. While any
  // counter stands there, the error has already been reported, and is not reported again.
  bool isReported = refusedReads_ == mostRefusals;
  ForEachObject([&](const Object& object) { isReported |= object.refusals == mostRefusals; });
  if (++*inARow == mostRefusals && !isReported) Report({accModbusUnknown, exception});
}

bool ACC_DEV_MODBUS::TakeRegisters(const MODBUS_ANSWER& answer) {
  const std::size_t byteCount = answer.data[0];
  const std::span registers = answer.data.subspan(1);
  if (answer.pdo < 1 || answer.pdo > rxCount || byteCount < 2 || byteCount > registers.size()) {
    TWFlogger::Printf(socketChannel_, "Callback: invalid answer for PDO %d, %zu of %zu bytes", answer.pdo,
                      registers.size(), byteCount);
    return false;
  }

  // The PLC sends the high byte of each register first, and an image has the low byte first. In a correct
  // answer `registers` holds exactly `byteCount` bytes.
  std::array<std::uint8_t, bytesPerPdo> bytes{};
  std::copy_n(registers.begin(), std::min(registers.size(), bytes.size()), bytes.begin());
  for (std::size_t i = 0; i + 1 < std::min(byteCount, bytes.size()); i += 2)
    std::swap(bytes[i], bytes[i + 1]);
  const std::uint64_t value = NumberOf(bytes);
  ACC_RXPDO& pdo = rxPdos[answer.pdo - 1];
  // The driver has to give each of its inputs the flag `latestValue`. An input without it gets no values.
  if ((pdo.flags & ACC_RXPDO::latestValue) != 0) pdo.latest = value;
  NoteArrival(answer.pdo, value);
  return true;
}
