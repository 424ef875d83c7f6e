#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <type_traits>

/// This file describes, byte for byte, what goes over the two TCP connections to an IOB204 gateway. All
/// numbers are little-endian. Each structure lies in a message just as the compiler lays it out. The
/// `static_assert`s confirm the sizes that matter.
static_assert(std::endian::native == std::endian::little);

/// The line number that stands for the gateway's function blocks in place of a CAN line. The node id is then
/// the block's number.
inline constexpr int iobBlockLine = 5;
/// The object number that stands for all process-data objects of a node, or for all words of a function
/// block.
inline constexpr int iobAllPdos = 255;

// ---- The command connection: the program sends 64 bytes, and the gateway answers with 64 bytes. ----

/// The commands that the program sends. "LCAN" in a name means the gateway's CAN lines, "FB" a function
/// block.
enum IOB_COMMAND : std::uint32_t {
  IOB_GET_VERSION = 0,             ///< Asks for the firmware versions (IOB_VERSIONS).
  IOB_LCAN_NODE_CONFIG = 1,        ///< Tells the gateway of a node and its supervision (IOB_NODE_CONFIG).
  IOB_WRITE_SDO = 2,               ///< Writes an object of a node or function block (IOB_SDO).
  IOB_READ_SDO = 3,                ///< Reads an object of a node or function block (IOB_SDO).
  IOB_LCAN_OPERATIONAL = 4,        ///< Starts the exchange of process data with the nodes.
  IOB_LCAN_REINIT_ALL = 5,         ///< Initialises the CAN lines anew.
  IOB_LCAN_CONFIG_DONE = 6,        ///< Says that the program has told the gateway of all nodes.
  IOB_LCAN_GET_STATUS = 7,         ///< Asks how the lines are (IOB_STATUS).
  IOB_LCAN_GET_ERROR_DETAILS = 8,  ///< Asks what is wrong on one line (IOB_ERROR_DETAILS).
  IOB_CONF_MAPPED_IN = 10,         ///< Chooses process data that the gateway reports (IOB_MAPPED_IN).
  IOB_ETH_WATCHDOG = 13,           ///< The program's heartbeat. This is the only command without a reply.
  IOB_LCAN_NET_CONFIG = 15,        ///< Tells which lines are used, and their bit rate (IOB_NET_CONFIG).
  IOB_RESET_BOARD = 16,            ///< Restarts the gateway for a firmware update.
  IOB_FB_NEW = 18,                 ///< Creates a function block. The reply's `value` is the block's number.
  IOB_STOP_CONNECTION = 25,        ///< Says that the program is about to disconnect.
  IOB_PDO_TO_PDO_MAP = 26,         ///< Makes the gateway copy a block's result into a node's process data.
  IOB_SET_BOARD_MODE = 30,         ///< Sets a mode of the gateway, with a time-out.
};

/// The commands' names in the log, by code. The table also names commands that the program never sends. A
/// number stands for a code without a name. A command whose name begins with '#' is not logged when it is
/// sent, but its failure is.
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

/// A command: its code and its payload. Bytes of the payload that the command does not need are 0. The
/// bootloader takes blocks of the same form.
struct IOB_BLOCK {
  static constexpr std::size_t payloadSize = 60;

  std::uint32_t code = 0;
  std::array<std::uint8_t, payloadSize> payload{};

  IOB_BLOCK() = default;
  explicit IOB_BLOCK(std::uint32_t command) : code(command) {}
  template <class T>
  IOB_BLOCK(std::uint32_t command, const T& content) : code(command) {
    // `content` must have no gaps between its members, because the bytes in a gap could have any value.
    static_assert(std::has_unique_object_representations_v<T> && sizeof(T) <= payloadSize);
    std::memcpy(payload.data(), &content, sizeof content);
  }

  /// Returns the payload as a `T`.
  template <class T>
  [[nodiscard]] T As() const {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= payloadSize);
    T content;
    std::memcpy(&content, payload.data(), sizeof content);
    return content;
  }
};
static_assert(sizeof(IOB_BLOCK) == 64);

/// The answer to a command. What `value` and `data` hold depends on the command.
struct IOB_REPLY {
  /// 0 when the gateway has carried the command out. But when the bootloader accepts firmware, it answers 1.
  std::uint8_t result = 0;
  std::uint8_t value = 0;  ///< the number of bytes read, a status, or the number of a new function block
  std::uint8_t spare[2] = {};
  std::array<std::uint8_t, 60> data{};

  /// Returns the data as a `T`.
  template <class T>
  [[nodiscard]] T As() const {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof data);
    T content;
    std::memcpy(&content, data.data(), sizeof content);
    return content;
  }
};
static_assert(sizeof(IOB_REPLY) == 64);

// The payloads of the commands. A member named `always1` or `always14` has this value in every message.

/// What the gateway has to know of a node: its board, and how the gateway watches over the node.
struct IOB_NODE_CONFIG {
  /// How the gateway notices that a node has fallen silent. With `guarding` it asks the node again and again,
  /// with `heartbeat` the node reports by itself. The values with "Off" name the same two ways, but switch
  /// the supervision off.
  enum Supervision : std::uint8_t {
    guarding = 0x81,
    heartbeat = 0x42,
    guardingOff = 0x80,
    heartbeatOff = 0x40
  };

  std::uint8_t line = 0, node = 0;
  std::uint8_t always1 = 1;
  std::array<std::uint8_t, 8> board{};  ///< as ACC_DEV::boardCode
  std::uint8_t supervision = 0;
  std::uint16_t guardTime = 0;  ///< ms between two questions whether the node lives
  std::uint8_t spare1[2] = {};
  std::uint8_t lifeTimeFactor = 0;  ///< guard times without an answer after which the node counts as lost
  std::uint8_t spare2 = 0;
  // Settings for the supervision by heartbeat. Only the gateway's firmware knows what each of them means.
  std::array<std::uint16_t, 4> heartbeatTimes{};  ///< ms
  std::uint8_t heartbeatMode = 0;
  std::uint8_t spare3 = 0;
};
static_assert(sizeof(IOB_NODE_CONFIG) == 28);

/// An access to one object of a node or function block. When the object is read, `length` is the number of
/// bytes wanted. When it is written, `length` is the number of bytes that `data` holds.
struct IOB_SDO {
  static constexpr std::size_t longest = 52;  ///< bytes that one command can write

  std::uint8_t line = 0, node = 0;
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0;
  std::uint8_t length = 0;
  std::uint8_t spare[2] = {};
  std::array<std::uint8_t, longest> data{};
};
static_assert(sizeof(IOB_SDO) == 60);

/// One entry in the gateway's list of the process data that it reports to the program.
struct IOB_MAPPED_IN {
  std::uint8_t index = 0;                    ///< the entry's place in the list, from 1
  std::uint8_t enable = 0;                   ///< 1: the gateway reports these data, 0: it does not
  std::uint8_t line = 0, node = 0, pdo = 0;  ///< `pdo` may be iobAllPdos
  std::uint8_t kind = 0;                     ///< an IOB204_GATEWAY::InputKind
  std::uint8_t always14 = 14;
  std::uint8_t spare = 0;
  std::uint16_t option = 0;  ///< ms between two reports at least
};
static_assert(sizeof(IOB_MAPPED_IN) == 10);

/// Which CAN lines have nodes, and the bit rates of the lines.
struct IOB_NET_CONFIG {
  std::uint8_t line0Used = 0, line1Used = 0;
  std::uint16_t line0Rate = 0, line1Rate = 0;  ///< kbit/s
};
static_assert(sizeof(IOB_NET_CONFIG) == 6);

/// A payload of 32-bit numbers.
template <std::size_t count>
using IOB_WORDS = std::array<std::int32_t, count>;
// The fixed payloads of some commands. Only the gateway's firmware knows what their single numbers mean.
inline constexpr std::array<std::uint8_t, 2> iobReinitAll = {0, 3};
inline constexpr IOB_WORDS<3> iobWatchdogOn = {1000, 33, 250};
/// The payload of the last heartbeat before the program disconnects.
inline constexpr IOB_WORDS<3> iobWatchdogOff = {1000, 0, 0};
inline constexpr IOB_WORDS<1> iobResetBoard = {-17};
inline constexpr IOB_WORDS<1> iobStopConnection = {2};
/// The number of the gateway's mode for powering down. IOB_SET_BOARD_MODE sends this number together with a
/// time-out, which is a parameter (TWFapp::powerDownTimeoutName). Only the gateway's firmware knows what the
/// mode does, and what the time-out is for.
inline constexpr std::int32_t iobPowerDownMode = 3;

// What the gateway puts into `data` of its replies.

/// The versions of the firmware in the gateway's processor and in its CAN controller.
struct IOB_VERSIONS {
  std::int32_t cpu, spare, can;
};

/// The status of each CAN line, as bits.
struct IOB_STATUS {
  static constexpr std::uint32_t lineFailed = 0x20;  ///< This bit is set when something is wrong on the line.
  /// The general status of all lines together. It comes in the reply's `value`.
  enum General : std::uint8_t { ok = 0, error = 1, init = 2, ready = 3, criticalError = 8 };

  std::array<std::uint32_t, 2> lines;
};

/// What is wrong on a CAN line, and the node that it concerns.
struct IOB_ERROR_DETAILS {
  /// The first word tells whether the whole line or a node has failed. The second word tells whether the line
  /// has no nodes at all, or a node is not ready. The third word tells how a running node has failed.
  std::array<std::uint32_t, 3> level;
  std::uint8_t node, module, spare;
  std::array<std::uint8_t, 5> counts;  ///< numbers of errors and warnings
};
static_assert(sizeof(IOB_ERROR_DETAILS) == 20);

// ---- The process-data connection, from the gateway to the program. Each packet begins with a 16-bit length.
// That many bytes of messages follow, one message after the other. ----

/// The codes of the messages, and the structure that each message has.
enum IOB_MESSAGE : std::uint8_t {
  HEARTBEAT = 91,             ///< IOB_HEARTBEAT or IOB_FAILURE
  LCAN_STATE_CHANGED = 94,    ///< IOB_LINE_STATE
  BRIDGE_STATE_CHANGED = 95,  ///< IOB_BRIDGE_STATE
  EMCY_OBJECT = 96,           ///< IOB_EMERGENCY
  RD_PDO_OBJECT = 97,         ///< IOB_PDO, IOB_TIMED_PDO or IOB_BLOCK_WORDS
};

/// Every message begins with these two bytes. `size` is the size of the whole message, this header included.
struct IOB_HEADER {
  std::uint8_t code, size;
};

// In the structures below, the constant `size` is the least size of such a message in bytes. `sizeof` may
// give more, because the compiler can add padding at the end of a structure. `header` begins with the
// IOB_HEADER. The program does not use the other bytes of `header`, except in IOB_BLOCK_WORDS, which begins
// like an IOB_PDO.

/// The gateway's regular sign of life, with figures for the monitors.
struct IOB_HEARTBEAT {
  static constexpr std::size_t size = 58;
  /// The load of one CAN line. The rates are 500 times as large as the monitors show them. Only the gateway's
  /// firmware knows their unit, and what `counterHigh` counts.
  struct Line {
    std::uint32_t averageRate, counterHigh, maxAverageRate, maxRate;
  };

  std::uint8_t header[8];
  std::uint8_t failed;  ///< not 0: the gateway's program has failed, and the message is an IOB_FAILURE
  std::uint8_t spare[3];
  std::uint32_t temperature;  ///< in quarters of a degree
  std::array<Line, 2> lines;
  std::uint32_t loopTime, maxLoopTime;  ///< µs that the gateway's own cycle takes
  std::uint16_t resetCounter;
};
static_assert(offsetof(IOB_HEARTBEAT, resetCounter) + 2 == IOB_HEARTBEAT::size);

/// Takes the place of the heartbeat when the gateway's program has failed. The words are only logged.
struct IOB_FAILURE {
  static constexpr std::size_t size = 40;
  std::uint8_t header[8];
  std::array<std::uint32_t, 8> words;
};
static_assert(sizeof(IOB_FAILURE) == IOB_FAILURE::size);

/// Tells that the state of a CAN line has changed. The members `error` and `info` are only logged.
struct IOB_LINE_STATE {
  static constexpr std::size_t size = 40;
  struct Line {
    std::uint32_t status, error;
  };
  std::uint8_t header[8];
  std::uint8_t general;  ///< the general status, as IOB_STATUS::General
  std::uint8_t spare[3];
  std::array<Line, 2> lines;
  std::array<std::uint32_t, 3> info;
};
static_assert(sizeof(IOB_LINE_STATE) == IOB_LINE_STATE::size);

/// Tells that the state of the gateway itself has changed.
struct IOB_BRIDGE_STATE {
  static constexpr std::size_t size = 20;
  std::uint8_t header[8];
  std::uint8_t error;  ///< 1: the gateway misses the program's heartbeat
  std::uint8_t spare[3];
  std::uint32_t status, powerError;  ///< tell together whether the power or the Ethernet has failed
};
static_assert(sizeof(IOB_BRIDGE_STATE) == IOB_BRIDGE_STATE::size);

/// An emergency message of a node, which the gateway passes on.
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

/// The value of a node's process-data object, or of one word of a function block.
struct IOB_PDO {
  static constexpr std::size_t size = 16;
  std::uint8_t header[3];
  std::uint8_t line, node, number;
  std::uint8_t results;  ///< with a function block: 0 for its inputs, 1 for its results
  std::uint8_t spare;
  std::uint64_t value;
};
static_assert(sizeof(IOB_PDO) == IOB_PDO::size);

/// An IOB_PDO with a timestamp of the gateway. Only the size of the message tells it from a plain IOB_PDO.
struct IOB_TIMED_PDO {
  static constexpr std::size_t size = 20;
  std::array<std::uint8_t, IOB_PDO::size> pdo;
  std::uint32_t timestamp;  ///< ms on the gateway's own clock
};
static_assert(sizeof(IOB_TIMED_PDO) == IOB_TIMED_PDO::size);

/// All four input words, or all four result words, of a function block. The message begins like an IOB_PDO
/// whose `number` is iobAllPdos.
struct IOB_BLOCK_WORDS {
  static constexpr std::size_t size = 40;
  std::uint8_t header[8];
  std::array<std::uint64_t, 4> words;
};
static_assert(sizeof(IOB_BLOCK_WORDS) == IOB_BLOCK_WORDS::size);

/// Returns the message's content as a `T`, or nothing when the message is too short for a `T`.
template <class T>
[[nodiscard]] std::optional<T> IOB_Read(std::span<const std::uint8_t> message) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (message.size() < T::size) return std::nullopt;
  T content;
  // `T::size` leaves out the padding that the compiler may have added at the end of a `T`.
  std::memcpy(&content, message.data(), T::size);
  return content;
}

// ---- The process-data connection, from the program to the gateway. One record follows directly after the
// other, without the 16-bit length with which each packet from the gateway begins. ----

/// A new value for a node's process-data object, or for an input word of a function block.
struct IOB_WR_PDO {
  std::uint8_t code = 0x62;  ///< says that process data follow
  std::uint8_t size = 14;    ///< the number of bytes that follow this one
  std::uint8_t line = 0, node = 0, number = 0;
  std::uint8_t length = 8;
  std::uint8_t spare[2] = {};
  std::uint64_t value = 0;
};
static_assert(sizeof(IOB_WR_PDO) == 16);
