#include "frameworklib/automation/modbus/modbus_reader.h"

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/socket.h"
#include "platform/clock.h"

namespace {

constexpr std::uint8_t plcUnit = 255;  // the unit that every answer names
constexpr int longestPacket = 1500;    // in bytes

/// Returns true for the first byte of an answer to the cycle. The answer repeats the request's transaction,
/// such as 0xE100. The first digit of this number is E or F, and the second is the number of the object.
[[nodiscard]] bool BeginsAnswer(std::uint8_t byte) {
  return byte >= 0xE0;
}

[[nodiscard]] bool IsKnown(std::uint8_t function) {
  return function == modbusRead || function == modbusWrite || function == modbusReadRefused ||
         function == modbusWriteRefused;
}

}  // namespace

MODBUS_READER::MODBUS_READER(TWFsocket& socket, int logChannel) : socket_(socket), logChannel_(logChannel) {
  // With a buffer an answer costs one call to the system. Without it each of the four reads below would cost
  // one.
  socket_.SetReadBuffer(longestPacket);
}

int MODBUS_READER::Receive(std::span<std::uint8_t> bytes) {
  return socket_.Read(std::as_writable_bytes(bytes), /*exact=*/true);
}

MODBUS_READER::Result MODBUS_READER::Read(int retries) {
  std::array<std::uint8_t, 4> head{};  // the transaction and the protocol, two bytes each

  // Skips all bytes with which no answer can begin.
  for (;;) {
    const int received = Receive(std::span(head).first(1));
    if (received < 0) return Result::ended;
    if (received == 0) {
      TWFlogger::Printf(
          logChannel_, "1- Callback: timeout nella lettura dei primi 4 bute (st=0). Ritentativi=%d", retries);
      return Result::nothing;
    }
    if (BeginsAnswer(head[0])) break;
    TWFlogger::Printf(logChannel_, "3- Callback: start byte non valid %d", head[0]);
    // One whole frame that is no answer may pass. Without this limit a PLC that sends nothing but such bytes
    // would keep the loop going for ever, because a time-out never comes.
    if (++skipped_ > longestFrame) return Result::ended;
  }
  answer_.arrival = plat::ticks();
  answer_.pdo = head[0] & 0x0F;  // the second digit of the byte (see BeginsAnswer)

  const int received = Receive(std::span(head).subspan(1));
  if (received < 0) return Result::ended;
  if (received == 0) {
    TWFlogger::Printf(
        logChannel_, "4- Callback: error during the read of the next 3 bytes of the header. st=%d", received);
    return Result::torn;
  }
  // The protocol of Modbus has the number 0. With any other number these bytes are no header, so the next
  // call looks for an answer in the bytes that follow.
  if (head[2] != 0 || head[3] != 0) {
    TWFlogger::Printf(logChannel_, "5- Callback: invalid format %d-%d-%d-%d!", head[0], head[1], head[2],
                      head[3]);
    return Result::nothing;
  }
  // When the body is wrong or missing, the connection counts as unusable.
  if (!ReadBody()) return Result::ended;
  skipped_ = 0;
  return Result::answer;
}

bool MODBUS_READER::ReadBody() {
  std::array<std::uint8_t, 2> lengthBytes{};
  if (const int received = Receive(lengthBytes); received <= 0) {
    TWFlogger::Printf(logChannel_, "6- Callback: errore nella lettura del byte della len: st=%d", received);
    return false;
  }
  const std::size_t length = lengthBytes[0] << 8 | lengthBytes[1];
  if (length < shortestBody || length > longestBody) {
    // A length above 1500 has a text of its own in the log.
    TWFlogger::Printf(logChannel_, "7- Callback: %s! (rx_len=%zu)",
                      length > longestPacket ? "packet size larger than 1500 bytes" : "invalid packet size",
                      length);
    return false;
  }

  const std::span body = std::span(body_).first(length);
  if (Receive(body) <= 0) {
    TWFlogger::Printf(logChannel_, "8- Callback: errore nella lettura dei bytes del body");
    return false;
  }
  const std::uint8_t unit = body[0], function = body[1];
  if (unit != plcUnit) {
    TWFlogger::Printf(logChannel_, "9- Callback: invalid UnitID (%d). Must be 255!", unit);
    return false;
  }
  if (!IsKnown(function)) {
    // The text names only function 3, but the three other functions that IsKnown accepts are right as well.
    TWFlogger::Printf(logChannel_, "10- Callback: invalid functionID (%d). Must be 3!", function);
    return false;
  }
  answer_.function = static_cast<MODBUS_FUNCTION>(function);
  answer_.data = body.subspan(2);
  return true;
}
