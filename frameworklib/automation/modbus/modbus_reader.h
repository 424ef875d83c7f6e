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

/// Finds the answers in what a PLC sends, and logs everything that is no answer. Only one thread may
/// use a reader.
class MODBUS_READER {
 public:
  /// What Read has found.
  enum class Result {
    answer,
    nothing,  ///< no byte has come within the socket's time-out, or what seemed to be a header was none
    torn,     ///< a header has begun, but its rest did not come within the time-out
    /// The connection has ended or can't be used any more. The latter is so when what follows a header is
    /// wrong or does not come in time, or when too many bytes come with which no answer can begin.
    ended,
  };

  MODBUS_READER(TWFsocket& socket, int logChannel);

  /// Waits for the next answer. `retries` is the number of failed calls since the last answer, for the log.
  [[nodiscard]] Result Read(int retries);
  /// Returns the answer that Read has found. Its data are valid until the next Read.
  [[nodiscard]] const MODBUS_ANSWER& Answer() const { return answer_; }

 private:
  // A frame consists of a header (4 bytes), the length of its body (2 bytes), and the body: the unit, the
  // function and the data. These are the limits for the length of an answer's body, in bytes.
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
  /// How many bytes were skipped since the last answer, because no answer can begin with them.
  int skipped_ = 0;
  std::array<std::uint8_t, longestBody> body_{};
  MODBUS_ANSWER answer_;
};
