#include "drivers/controllers/schneider_plc.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/modbus/modbus_reader.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/socket.h"
#include "model/codes/error_flags.h"
#include "platform/text.h"

namespace {

constexpr int port = 502;
constexpr std::uint8_t unit = 255;  // the number by which a Modbus request addresses the PLC itself
/// The registers in which the PLC tells the state of its analog channels.
constexpr int firstAlarmRegister = 12, alarmCount = 18;

/// The process data as the monitors show them, bit by bit.
constexpr io::Row ioRows[] = {
    io::Title("Inputs"),
    io::Received(1),
    io::Run(9, io::Bit("D.IN:{}")),
    io::Skip(7),
    io::Run(2, io::Unsigned(16, "A.IN:{}")),
    io::Run(16, io::Bit("D.IN:1:{}")),
    io::Received(2),
    io::Run(4, io::Unsigned(16, "A.IN:3:{}")),
    io::Received(3),
    io::Run(4, io::Unsigned(16, "A.IN:4:{}")),
    io::Title("Outputs"),
    io::Sent(1),
    io::Run(8, io::Bit("D.OUT:{}")),
    io::Skip(8),
    io::Run(2, io::Unsigned(16, "A.OUT:{}")),
    io::Run(16, io::Bit("D.OUT:2:{}")),
    io::Sent(2),
    io::Run(4, io::Unsigned(16, "A.OUT:5:{}")),
    io::Sent(3),
    io::Run(4, io::Unsigned(16, "A.OUT:6:{}")),
};

// How often the bus polls the inputs. The last number of each row is the time between two polls in ms. The
// Modbus device ignores the three numbers before it, which are for CANopen nodes.
using enum ACC_DEV::PdoCommunication::Kind;
constexpr ACC_DEV::PdoCommunication polls[] = {
    {nodeTransmits, 1, 0x180, 255, 0, 500},
    {nodeTransmits, 2, 0x280, 255, 0, 700},
    {nodeTransmits, 3, 0x380, 255, 0, 800},
};

/// Returns a request for four registers, in the form that ACC_DEV_MODBUS wants for the mapping of an object.
constexpr std::array<std::uint32_t, 8> Block(std::uint32_t transaction, MODBUS_FUNCTION function,
                                             std::uint32_t firstRegister) {
  constexpr std::uint32_t registers = 4;
  return {transaction << 16 | unit << 8 | function, firstRegister << 16 | registers};
}
/// The registers that the bus writes for each output object, and reads for each input object. The PLC repeats
/// the request's transaction in its answer. The transaction's first hexadecimal digit is F for a write and E
/// for a read. Its second digit, as the 1 in 0xF100, is the object's number. By this number the bus finds the
/// object that the answer belongs to.
constexpr ACC_DEV::PdoMapping blocks[] = {
    {nodeReceives, 1, Block(0xF100, modbusWrite, 100)}, {nodeReceives, 2, Block(0xF200, modbusWrite, 104)},
    {nodeReceives, 3, Block(0xF300, modbusWrite, 108)}, {nodeTransmits, 1, Block(0xE100, modbusRead, 0)},
    {nodeTransmits, 2, Block(0xE200, modbusRead, 4)},   {nodeTransmits, 3, Block(0xE300, modbusRead, 8)},
};

/// Errors of the driver itself, with their texts. The program does not raise any of them. A failure of the
/// connection becomes one of the `busErrors` instead.
constexpr TWFerrorRow errorRows[] = {
    {3, "$u|ModBus Unable to create the socket", errorNeedsRestart},
    {4, "$u|ModBus not connect", errorNeedsRestart},
    {5, "$u|ModBus timeout", errorNeedsRestart},
    {6, "$u|digital/analog out sending Error", errorNeedsRestart},
};
/// Errors of the bus, with their texts for this PLC. The sub-code of most of these errors is the number of
/// the PLC.
constexpr std::pair<ACC_ERRORCODE, std::string_view> busErrors[] = {
    {accModbusLost, "<Modbus connection with PLC lost>"},
    {accModbusConnectFailed, "<Modbus connection with PLC failed>"},
    {accModbusUnknown, "<Unknown Modbus error>"},
    {accModbusNotConnected, "<Not connected with modbus PLC>"},
    {accModbusPdoWriteFailed, "<PDO write failure on PLC modbus>"},
    {accModbusSdoReadFailed, "<sDO read failure on PLC modbus>"},
};

}  // namespace

std::shared_ptr<SchneiderPLC> SchneiderPLC::Create(std::string_view name, int /*id*/,
                                                   std::string_view address, std::string_view options) {
  return std::make_shared<SchneiderPLC>(name, address, options);
}

SchneiderPLC::SchneiderPLC(std::string_view name, std::string_view address, std::string_view options)
    : FieldDriver(name, errorNoUnit, address, /*nodeOptions=*/0),
      networkAddress_(
          fmt::format("2.1.{}.{}", ACC_NumberAfter(options, "NetAddress:").value_or(1), device->node)),
      socket_(std::make_shared<TWFsocket>()) {
  // Without the flag `latestValue` the cycle would look for the inputs in a queue of received values. A
  // Modbus connection does not fill this queue, so the values would be lost.
  for (ACC_IMAGE& image : inputs_) device->AddRxPDO(&image, /*cobId=*/0, ACC_RXPDO::latestValue);
  for (ACC_IMAGE& image : outputs_) device->AddTxPDO(&image);
  OfferModules();
  DescribeIo(ioRows);
  RegisterErrors("$u|<Driver error>", errorRows);
  // The bus raises most of these errors with the number of the PLC as sub-code, so they can have texts for
  // this PLC.
  for (const auto& [code, text] : busErrors) ERR_Register1(code, device->node, text, errorNeedsRestart);
}

void SchneiderPLC::OfferModules() {
  // In the first image of each direction, word 0 holds the digital channels of module 0, words 1 and 2 hold
  // its analog channels, and word 3 holds the digital channels of another module. Each other image holds the
  // four analog channels of one module. An offer without `count` reaches to the end of its image.
  OfferChannels(digitalIn, inputs_[0], {.count = 9, .module = 0});
  OfferChannels(analogIn, inputs_[0], {.count = 2, .bit = 16, .module = 0});
  OfferChannels(digitalIn, inputs_[0], {.bit = 48, .module = 1});
  OfferChannels(analogIn, inputs_[1], {.module = 3});
  OfferChannels(analogIn, inputs_[2], {.module = 4});
  OfferChannels(digitalOut, outputs_[0], {.count = 8, .module = 0});
  OfferChannels(analogOut, outputs_[0], {.count = 2, .bit = 16, .module = 0});
  OfferChannels(digitalOut, outputs_[0], {.bit = 48, .module = 2});
  OfferChannels(analogOut, outputs_[1], {.module = 5});
  OfferChannels(analogOut, outputs_[2], {.module = 6});
}

bool SchneiderPLC::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {{"IO_Alarms", [](SchneiderPLC& self) { return self.alarms_.get(); }}};
  return Answer(keys, name, arguments, answer).value_or(false);
}

int SchneiderPLC::InitDevice() {
  device->ConfigurePDOs(polls, blocks);
  const std::string alarms = ReadAlarms();
  alarms_.set(alarms);
  Log(logFaults, "Diagnostica analog i/o M221 n.%d = %s", device->node, alarms.c_str());
  return initReady;
}

void SchneiderPLC::Unload() {
  // No cycle runs now, so this is the last order to the dryer or roll behind the PLC. The bus still sends it
  // before it closes the connection. Otherwise the PLC would obey its former outputs for some seconds more.
  for (ACC_IMAGE& image : outputs_) image.Store(0);
}

std::string SchneiderPLC::ReadAlarms() {
  std::array<std::uint8_t, 2 * alarmCount> bytes{};
  // For a Modbus device ReadSdo reads registers, from the given number on.
  if (std::cmp_less(device->ReadSdo(firstAlarmRegister, 0, bytes), bytes.size())) return {};
  std::string digits;
  // Each register has its high byte first. The low byte is the digit. A low byte above 9 gives another
  // character, which may not be valid UTF-8.
  for (int i = 0; i < alarmCount; ++i) digits += static_cast<char>('0' + bytes[2 * i + 1]);
  return plat::utf8_from_any(digits.c_str());
}

// The connection

bool SchneiderPLC::Connect() {
  socketChannel_ = TWFlogger::RegisterChannel(networkAddress_);
  TWFlogger::Printf(socketChannel_, "Connect");
  if (!Dial()) return false;
  TWFlogger::Printf(socketChannel_, "Connected to userproc!");
  // The connection is used even when the system has refused an option of the socket.
  if (socket_->SetNoDelay(true) && socket_->SetKeepAlive(true)) {
    TWFlogger::Printf(socketChannel_, "Socket options settate");
  } else {
    TWFlogger::Printf(socketChannel_, "err2 = %u", static_cast<unsigned>(socket_->LastError()));
  }
  return true;
}

bool SchneiderPLC::Dial() {
  // One call of the socket's Connect tries for a second, with pauses between its attempts. So a request to
  // stop the buses is noticed soon. The socket needs no log channel of its own (`openChannel`), because the
  // driver has opened `socketChannel_` for this connection.
  constexpr int patienceMs = 10'000, attemptSeconds = 1;
  IntervalTimer timer;
  while (!timer.Tick(patienceMs)) {
    if (TheBus.stopRequest.is_set()) return false;
    if (socket_->Connect("sckModBus", networkAddress_, port, attemptSeconds, /*openChannel=*/false))
      return true;
  }
  const int error = socket_->LastError();
  TheBus.SetError(ACC_BUS::kindModbus, accModbusConnectFailed, device->node, error);
  TWFlogger::Printf(socketChannel_, "ACC_ERR_MODBUS_CONNECT_FAILED nella Connect(). WSAGetLastError=%d",
                    error);
  return false;
}

void SchneiderPLC::Disconnect() {
  socket_->Close();
  TWFlogger::Printf(socketChannel_, "Disconnect %s", networkAddress_.c_str());
}

int SchneiderPLC::SendCmd(int start, std::span<std::uint8_t> destination) {
  if (!socket_->IsConnected()) return 0;
  // `length` counts the bytes of the request that follow the field with the length.
  constexpr std::uint8_t transaction = 0xD0, length = 6;
  const auto first = static_cast<std::uint8_t>(start);
  const std::uint8_t count = static_cast<std::uint8_t>(destination.size()) / 2;  // registers of two bytes
  // The transaction is a number that the PLC repeats in its answer. This function does not look at that
  // number. It is called before the cycle sends any requests, so the next answer belongs to this request.
  //
  // The fields of the request are transaction, protocol, length of the rest, unit, function, first register
  // and number of registers. Unit and function take one byte each. All others take two bytes, the high one
  // first.
  const std::uint8_t request[] = {transaction, transaction, 0, 0,     0, length,
                                  unit,        modbusRead,  0, first, 0, count};
  TWFlogger::Printf(socketChannel_,
                    " SendCmd(M221_READ_SDO, board:%d, trans_id:%d, func:%d, start:%d, length:%d)",
                    device->node, transaction, modbusRead, first, length);
  if (!socket_->Write(std::as_bytes(std::span(request)))) return -1;

  // The last byte of the header is the number of data bytes that follow. When the PLC refuses the request,
  // this byte is the code of the reason instead, and no data follow. Then the second read, and with it this
  // function, fails after the time-out that the bus has set for the socket.
  std::array<std::uint8_t, 9> header{};
  if (socket_->Read(std::as_writable_bytes(std::span(header)), /*exact=*/true) <= 0) return 0;
  std::array<std::uint8_t, 255> data{};
  const int received =
      socket_->Read(std::as_writable_bytes(std::span(data).first(header.back())), /*exact=*/true);
  if (received > 0)
    std::copy_n(data.begin(), std::min<std::size_t>(received, destination.size()), destination.begin());
  return received;
}
