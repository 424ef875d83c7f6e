#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <type_traits>

/// What goes over the two connections to an IOB204 gateway, byte for byte. Numbers are little-endian; each
/// structure lies as the compiler lays it out, which the sizes below it confirm.
static_assert(std::endian::native == std::endian::little);

/// Line number of the function blocks, whose node id is the block's number.
inline constexpr int iobBlockLine = 5;
/// Stands for all process-data objects of a node or block.
inline constexpr int iobAllPdos = 255;

// ---- The command connection: 64 bytes there, 64 bytes back. ----

enum IOB_COMMAND : std::uint32_t {
  IOB_GET_VERSION = 0,
  IOB_LCAN_NODE_CONFIG = 1,
  IOB_WRITE_SDO = 2,
  IOB_READ_SDO = 3,
  IOB_LCAN_OPERATIONAL = 4,
  IOB_LCAN_REINIT_ALL = 5,
  IOB_LCAN_CONFIG_DONE = 6,
  IOB_LCAN_GET_STATUS = 7,
  IOB_LCAN_GET_ERROR_DETAILS = 8,
  IOB_CONF_MAPPED_IN = 10,
  IOB_ETH_WATCHDOG = 13,  ///< the only command without a reply
  IOB_LCAN_NET_CONFIG = 15,
  IOB_RESET_BOARD = 16,
  IOB_FB_NEW = 18,
  IOB_STOP_CONNECTION = 25,
  IOB_PDO_TO_PDO_MAP = 26,
  IOB_SET_BOARD_MODE = 30,
};

/// The names in the log, by code. Commands whose names begin with '#' are never logged when they are sent.
inline constexpr std::array<const char*, 31> iobCommandNames = {
    "IOB_GET_VERSION",
    "#IOB_LCAN_NODE_CONFIG",
    "#IOB_WRITE_SDO",
    "#IOB_READ_SDO",
    "IOB_LCAN_OPERATIONAL",
    "IOB_LCAN_REINIT_ALL",
    "IOB_LCAN_CONFIG_DONE",
    "IOB_LCAN_GET_STATUS",
    "IOB_LCAN_GET_ERROR_DETAILS",
    "IOB_BRIDGE_CAN_CONFIG",
    "#IOB_CONF_MAPPED_IN",
    "IOB_BRIDGE_CAN_NG_START",
    "IOB_BRIDGE_NMT_COMMAND",
    "IOB_ETH_WATCHDOG",
    "IOB_UPDATE_MAIN_FIRMWARE",
    "IOB_LCAN_NET_CONFIG",
    "IOB_RESET_BOARD",
    "17",
    "#IOB_FB_NEW",
    "IOB_FB_DELETE",
    "IOB_GET_SET_TEMPERATURE",
    "IOB_GET_SET_DATE_AND_TIME",
    "IOB_WRITE_EEPROM",
    "IOB_READ_EEPROM",
    "IOB_REFRESH_MAPPED_OBJECT",
    "IOB_STOP_CONNECTION",
    "IOB_PDO_TO_PDO_MAP",
    "27",
    "28",
    "29",
    "IOB_SET_BOARD_MODE",
};

struct IOB_BLOCK {
  static constexpr std::size_t payloadSize = 60;

  std::uint32_t code = 0;
  std::array<std::uint8_t, payloadSize> payload{};

  IOB_BLOCK() = default;
  explicit IOB_BLOCK(std::uint32_t command) : code(command) {}
  template <class T>
  IOB_BLOCK(std::uint32_t command, const T& content) : code(command) {
    // Without gaps, whose bytes would be anything.
    static_assert(std::has_unique_object_representations_v<T> && sizeof(T) <= payloadSize);
    std::memcpy(payload.data(), &content, sizeof content);
  }

  template <class T>
  [[nodiscard]] T As() const {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= payloadSize);
    T content;
    std::memcpy(&content, payload.data(), sizeof content);
    return content;
  }
};
static_assert(sizeof(IOB_BLOCK) == 64);

struct IOB_REPLY {
  std::uint8_t result = 0;  ///< 0: done
  std::uint8_t value = 0;   ///< a length, status or number
  std::uint8_t spare[2] = {};
  std::array<std::uint8_t, 60> data{};

  template <class T>
  [[nodiscard]] T As() const {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof data);
    T content;
    std::memcpy(&content, data.data(), sizeof content);
    return content;
  }
};
static_assert(sizeof(IOB_REPLY) == 64);

// Payloads, by command.

struct IOB_NODE_CONFIG {
  enum Supervision : std::uint8_t {
    guarding = 0x81,
    heartbeat = 0x42,
    guardingOff = 0x80,
    heartbeatOff = 0x40
  };

  std::uint8_t line = 0, node = 0;
  std::uint8_t always1 = 1;
  std::array<std::uint8_t, 8> board{};
  std::uint8_t supervision = 0;
  std::uint16_t guardTime = 0;  ///< ms
  std::uint8_t spare1[2] = {};
  std::uint8_t lifeTimeFactor = 0;
  std::uint8_t spare2 = 0;
  std::array<std::uint16_t, 4> heartbeatTimes{};  ///< ms
  std::uint8_t heartbeatMode = 0;
  std::uint8_t spare3 = 0;
};
static_assert(sizeof(IOB_NODE_CONFIG) == 28);

/// For reading `length` is what is wanted, for writing what stands in `data`.
struct IOB_SDO {
  static constexpr std::size_t longest = 52;

  std::uint8_t line = 0, node = 0;
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0;
  std::uint8_t length = 0;
  std::uint8_t spare[2] = {};
  std::array<std::uint8_t, longest> data{};
};
static_assert(sizeof(IOB_SDO) == 60);

struct IOB_MAPPED_IN {
  std::uint8_t index = 0;  ///< from 1
  std::uint8_t enable = 0;
  std::uint8_t line = 0, node = 0, pdo = 0;
  std::uint8_t kind = 0;
  std::uint8_t always14 = 14;
  std::uint8_t spare = 0;
  std::uint16_t option = 0;
};
static_assert(sizeof(IOB_MAPPED_IN) == 10);

struct IOB_NET_CONFIG {
  std::uint8_t line0Used = 0, line1Used = 0;
  std::uint16_t line0Rate = 0, line1Rate = 0;  ///< kbit/s
};
static_assert(sizeof(IOB_NET_CONFIG) == 6);

template <std::size_t count>
using IOB_WORDS = std::array<std::int32_t, count>;
inline constexpr std::array<std::uint8_t, 2> iobReinitAll = {0, 3};
inline constexpr IOB_WORDS<3> iobWatchdogOn = {1000, 33, 250};
inline constexpr IOB_WORDS<3> iobWatchdogOff = {1000, 0, 0};
inline constexpr IOB_WORDS<1> iobResetBoard = {-17};
inline constexpr IOB_WORDS<1> iobStopConnection = {2};
inline constexpr std::int32_t iobPowerDownMode = 3;

// Data of replies.

struct IOB_VERSIONS {
  std::int32_t cpu, spare, can;
};

struct IOB_STATUS {
  static constexpr std::uint32_t lineFailed = 0x20;
  /// The general status, in the reply's `value`.
  enum General : std::uint8_t { ok = 0, error = 1, init = 2, ready = 3, criticalError = 8 };

  std::array<std::uint32_t, 2> lines;
};

struct IOB_ERROR_DETAILS {
  std::array<std::uint32_t, 3> level;
  std::uint8_t node, module, spare;
  std::array<std::uint8_t, 5> counts;  ///< errors and warnings
};
static_assert(sizeof(IOB_ERROR_DETAILS) == 20);

// ---- The process-data connection, to us: packets of a 16-bit length and that many bytes of messages. ----

enum IOB_MESSAGE : std::uint8_t {
  HEARTBEAT = 91,
  LCAN_STATE_CHANGED = 94,
  BRIDGE_STATE_CHANGED = 95,
  EMCY_OBJECT = 96,
  RD_PDO_OBJECT = 97,
};

/// Begins every message. `size`: of the whole message.
struct IOB_HEADER {
  std::uint8_t code, size;
};

struct IOB_HEARTBEAT {
  static constexpr std::size_t size = 58;
  struct Line {
    std::uint32_t averageRate, counterHigh, maxAverageRate, maxRate;
  };

  std::uint8_t header[8];
  std::uint8_t failed;  ///< then the message is an IOB_FAILURE
  std::uint8_t spare[3];
  std::uint32_t temperature;
  std::array<Line, 2> lines;
  std::uint32_t loopTime, maxLoopTime;
  std::uint16_t resetCounter;
};
static_assert(offsetof(IOB_HEARTBEAT, resetCounter) + 2 == IOB_HEARTBEAT::size);

struct IOB_FAILURE {
  static constexpr std::size_t size = 40;
  std::uint8_t header[8];
  std::array<std::uint32_t, 8> words;
};
static_assert(sizeof(IOB_FAILURE) == IOB_FAILURE::size);

struct IOB_LINE_STATE {
  static constexpr std::size_t size = 40;
  struct Line {
    std::uint32_t status, error;
  };
  std::uint8_t header[8];
  std::uint8_t general;
  std::uint8_t spare[3];
  std::array<Line, 2> lines;
  std::array<std::uint32_t, 3> info;
};
static_assert(sizeof(IOB_LINE_STATE) == IOB_LINE_STATE::size);

struct IOB_BRIDGE_STATE {
  static constexpr std::size_t size = 20;
  std::uint8_t header[8];
  std::uint8_t error;
  std::uint8_t spare[3];
  std::uint32_t status, powerError;
};
static_assert(sizeof(IOB_BRIDGE_STATE) == IOB_BRIDGE_STATE::size);

struct IOB_EMERGENCY {
  static constexpr std::size_t size = 18;
  std::uint8_t header[3];
  std::uint8_t line, node;
  std::uint8_t spare[5];
  std::uint16_t code;
  std::uint8_t errorRegister;
  std::array<std::uint8_t, 5> data;
};
static_assert(sizeof(IOB_EMERGENCY) == IOB_EMERGENCY::size);

struct IOB_PDO {
  static constexpr std::size_t size = 16;
  std::uint8_t header[3];
  std::uint8_t line, node, number;
  std::uint8_t results;  ///< of a function block: 0 its inputs, 1 its results
  std::uint8_t spare;
  std::uint64_t value;
};
static_assert(sizeof(IOB_PDO) == IOB_PDO::size);

struct IOB_TIMED_PDO {
  static constexpr std::size_t size = 20;
  std::array<std::uint8_t, IOB_PDO::size> pdo;
  std::uint32_t timestamp;  ///< ms
};
static_assert(sizeof(IOB_TIMED_PDO) == IOB_TIMED_PDO::size);

/// All four words of a function block at once.
struct IOB_BLOCK_WORDS {
  static constexpr std::size_t size = 40;
  std::uint8_t header[8];
  std::array<std::uint64_t, 4> words;
};
static_assert(sizeof(IOB_BLOCK_WORDS) == IOB_BLOCK_WORDS::size);

/// The message's content; none when the message is too short for it.
template <class T>
[[nodiscard]] std::optional<T> IOB_Read(std::span<const std::uint8_t> message) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (message.size() < T::size) return std::nullopt;
  T content;
  std::memcpy(&content, message.data(), T::size);
  return content;
}

// ---- The process-data connection, from us: records without anything between them. ----

struct IOB_WR_PDO {
  std::uint8_t code = 0x62, size = 0x0E;
  std::uint8_t line = 0, node = 0, number = 0;
  std::uint8_t length = 8;
  std::uint8_t spare[2] = {};
  std::uint64_t value = 0;
};
static_assert(sizeof(IOB_WR_PDO) == 16);
