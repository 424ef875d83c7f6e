#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

// What is known of the print heads. The heads stand on the carriage in columns, one for each ink channel, and
// in rows. A head that several colours share counts in the column of each. Each head hangs on a port of a
// head controller. Columns, rows, controllers and ports count from 0. Any thread.

inline constexpr int headRowLimit = 8, headControllerLimit = 8, headPortLimit = 8;

/// How far the start of the heads has come. Logs and browsers show these numbers.
enum class HeadsStateCode : std::int32_t {
  off = -1,  ///< the heads have been switched off
  idle = 0,  ///< the heads have not been started yet
  initializing = 2,
  ready = 3,
  failed = 7,
  simulation = 9,  ///< the program was started with "-no_heads", so jobs run without printing
};
extern plat::Shared<HeadsStateCode> HeadsInitState;
[[nodiscard]] inline bool HeadsAreReady() {
  return HeadsInitState == HeadsStateCode::ready;
}
/// What the panel tells of the heads' start or failure, still to be translated. Empty when there is nothing
/// to tell.
extern plat::Guarded<std::string> HeadsStatusText;
/// True while the start of the heads waits for a controller that updates its own firmware. The power of the
/// heads must not be switched off then.
extern plat::Shared<bool> HeadsBootLongWait;
/// True when somebody has changed the layout of the heads since their last start: the colours, rows or ports.
/// The next start clears this word.
extern plat::Shared<bool> HeadsLayoutChanged;
/// How long the heaters of the heads stay on after a job, in ticks of 100 ms. Machine control counts this
/// word down, and switches the heaters off at its end. 0 means that no countdown runs.
extern plat::Shared<std::int32_t> HeadHeaterCountdown;

// The layout of the heads, as the parameters have it.

/// How many dots a nozzle fires on each inch that the carriage moves.
inline constexpr int headBaseDpi = 600;

/// A port of a head controller, and so the head that hangs on it.
struct HeadPort {
  int controller = 0, port = 0;
};
/// Returns the port of the head in this place. Returns nothing when the place has no head, or its parameter
/// names no valid port.
[[nodiscard]] std::optional<HeadPort> HeadPortAt(int column, int row);
/// Returns how many colours share one head: 1, 2 or 4. Despite the name, no resolution is worked out from
/// this number.
[[nodiscard]] int HeadDpiFactor();
/// Returns how many columns of heads are in use, 1 to 8. Each colour has one column, or two on a machine with
/// a second set of heads.
[[nodiscard]] int HeadColumnCount();
/// Returns how many rows of heads are in use, 1 to 8.
[[nodiscard]] int HeadRowsInUse();
/// Returns the place of a head on the carriage, in mm along the carriage's way. The places of all heads are
/// measured from the same point of the carriage.
[[nodiscard]] int HeadOffset(int column, int row = 0);

/// Some neighbouring rows of heads.
struct HeadRows {
  int first = 0, count = 1;
};
/// Returns every choice of neighbouring rows, with the longest first. The parameter
/// "Settings.ActiveHeadsRows" is an index into this list.
[[nodiscard]] std::vector<HeadRows> HeadRowRuns();
/// Returns the rows that the operator has chosen to print.
[[nodiscard]] HeadRows ActiveHeadRows();

// What the head controllers tell of their ports. The heads' thread writes these words after each reading.

/// A word for each port, found by `[controller][port]`.
template <class T>
using PerHeadPort = std::array<std::array<plat::Shared<T>, headPortLimit>, headControllerLimit>;

/// The state of a port. The first three values tell what is missing between the program and the head. The
/// others tell how the connected head is.
enum class HeadPortCode : std::uint8_t {
  noController = 0,
  noBoard = 1,  ///< the controller finds no board for the head
  noHead = 2,   ///< the board finds no head
  ready = 3,
  error = 4,
  warning = 5,
  incompatible = 6,
};
extern PerHeadPort<HeadPortCode> HeadPortState;
/// The errors and the warnings of a head, with a bit for each kind, and the position of the carriage as the
/// head's controller counts it.
extern PerHeadPort<std::uint32_t> HeadErrorBits, HeadWarningBits, HeadEncoderCount;
/// How fast the print data reach a head, in MB/s, and how many errors there were on the way.
extern PerHeadPort<std::int8_t> HeadSpeedMBs;
extern PerHeadPort<std::int32_t> HeadSpeedErrors;
/// The ports of each controller that are in use, with a bit for each port. A controller with the value 0 is
/// not in use.
extern std::array<plat::Shared<std::uint8_t>, headControllerLimit> HeadPortsUsed;
/// Two readings of the first controller in use. TWHC_SetDiagnosticValue chooses what the controller reports
/// here.
extern std::array<plat::Shared<std::int32_t>, 2> HeadDiagnosticValues;

// What is known of each place on the carriage.

/// A word for each place, found by `[column][row]`.
template <class T>
using PerHeadPosition = std::array<std::array<plat::Shared<T>, headRowLimit>, inkChannelLimit>;

/// True when the layout has a head in this place. Brought up to date when the heads start or get power, so a
/// change of the layout does not show before.
extern PerHeadPosition<bool> HeadPositionInUse;
/// How well the head in this place fits the machine: 0 it fits, 1 it does not, 2 it fits with reservations, 3
/// it is of another kind that works. The panel shows this, and nothing else depends on it.
extern PerHeadPosition<std::uint8_t> HeadCompatibility;
/// The temperature that the head reports, and the set point that was sent to it, both in 1/100 °C. A set
/// point of 0 means that the head's heater is off.
extern PerHeadPosition<std::int32_t> HeadLinkTemperature, HeadSetPoint;
/// The temperature of the head in °C. Machine control copies it from HeadLinkTemperature every second.
extern PerHeadPosition<float> HeadTemperature;
/// True when the last reading has found all heads, so that the temperatures are valid.
extern plat::Shared<bool> HeadTemperaturesValid;
/// The number of colours that browsers are told for the curves of the heads' temperatures. It is the number
/// of columns times the number of colours that share a head, and so can be more than the machine's colours.
extern plat::Shared<std::int32_t> HeadTempColumns;
