#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

class TWFsocket;

/// The functions of Modbus that the program uses, and the codes with which a PLC refuses them.
enum MODBUS_FUNCTION : std::uint8_t {
  modbusRead = 3,    ///< reads holding registers
  modbusWrite = 16,  ///< writes several registers
  modbusReadRefused = 0x83,
  modbusWriteRefused = 0x90,
};

/// A PLC's answer to a poll or a write of the cycle.
struct MODBUS_ANSWER {
  /// The number of the process-data object, from 0 to 15, as the transaction tells it. Objects count from 1,
  /// so 0 belongs to none.
  int pdo = 0;
  MODBUS_FUNCTION function = modbusRead;
  std::span<const std::uint8_t> data;  ///< what follows the function: at least one byte
  std::int64_t arrival = 0;            ///< when the answer's first byte came, on plat::ticks()
};

/// Finds the answers in what a PLC sends, and logs everything that is no answer. For one thread.
class MODBUS_READER {
 public:
  /// What Read has found.
  enum class Result {
    answer,
    nothing,  ///< no byte has come within the socket's time-out, or a header was no answer's
    torn,     ///< a header has begun, but its rest did not come within the time-out
    /// The connection has ended, or can't be used any more, because what has come after a header was wrong.
    ended,
  };

  MODBUS_READER(TWFsocket& socket, int logChannel);

  /// Waits for the next answer. `retries` is the number of failed calls since the last answer, for the log.
  [[nodiscard]] Result Read(int retries);
  /// Returns the answer that Read has found. Its data are valid until the next Read.
  [[nodiscard]] const MODBUS_ANSWER& Answer() const { return answer_; }

 private:
  // The lengths, in bytes, of what follows the length in a frame: the unit, the function and the data.
  static constexpr std::size_t shortestBody = 3, longestBody = 254;
  static constexpr int longestFrame = 6 + longestBody;  ///< with the header and the length

  /// Fills `bytes` with what the PLC sends. Returns a number above 0 on success, 0 when the socket's time-out
  /// has passed, and -1 when the connection has ended.
  [[nodiscard]] int Receive(std::span<std::uint8_t> bytes);
  /// Reads the rest of a frame, which begins with its length. Returns false when that fails, or when the
  /// frame is no answer.
  [[nodiscard]] bool ReadBody();

  TWFsocket& socket_;
  const int logChannel_;
  int skipped_ = 0;  ///< how many bytes since the last answer could not begin an answer
  std::array<std::uint8_t, longestBody> body_{};
  MODBUS_ANSWER answer_;
};
