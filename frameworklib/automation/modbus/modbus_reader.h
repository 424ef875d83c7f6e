#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

class TWFsocket;

enum MODBUS_FUNCTION : std::uint8_t {
  modbusRead = 3,
  modbusWrite = 16,
  modbusReadRefused = 0x83,
  modbusWriteRefused = 0x90,
};

/// What a PLC answers to a poll or a write of the cycle.
struct MODBUS_ANSWER {
  int pdo = 0;  ///< the object's number, as the transaction names it: 0 to 15
  MODBUS_FUNCTION function = modbusRead;
  std::span<const std::uint8_t> data;  ///< all after the function, at least one byte
  std::int64_t arrival = 0;            ///< of its first byte, on plat::ticks()
};

/// Finds the answers in what arrives on a PLC's socket, and logs whatever is none. For one thread.
class MODBUS_READER {
 public:
  enum class Result {
    answer,
    nothing,  ///< the socket's time-out passed, or a header was none
    torn,     ///< a header broke off
    ended,    ///< the connection has ended, or nobody can tell any more where its frames begin
  };

  MODBUS_READER(TWFsocket& socket, int logChannel);

  /// `retries` is for the log.
  [[nodiscard]] Result Read(int retries);
  /// Valid until the next Read.
  [[nodiscard]] const MODBUS_ANSWER& Answer() const { return answer_; }

 private:
  // What follows the length: the unit, the function and the data.
  static constexpr std::size_t shortestBody = 3, longestBody = 254;
  static constexpr int longestFrame = 6 + longestBody;

  /// Answers as TWFsocket::Read.
  [[nodiscard]] int Receive(std::span<std::uint8_t> bytes);
  /// Reads a frame from its length on. False when that fails, or the frame is no answer.
  [[nodiscard]] bool ReadBody();

  TWFsocket& socket_;
  const int logChannel_;
  int skipped_ = 0;  ///< bytes since the last answer that could not begin one
  std::array<std::uint8_t, longestBody> body_{};
  MODBUS_ANSWER answer_;
};
