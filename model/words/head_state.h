#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

// What is known of the print heads. They stand on the carriage in columns, one for each ink channel, and in
// rows; each hangs on a port of a head controller. All of these count from 0. Any thread.

inline constexpr int headRowLimit = 8, headControllerLimit = 8, headPortLimit = 8;

/// The numbers are those that logs and browsers show.
enum class HeadsStateCode : std::int32_t {
  off = -1,
  idle = 0,  ///< not started yet
  initializing = 2,
  ready = 3,
  failed = 7,
  simulation = 9,  ///< "-no_heads": jobs run dry
};
extern plat::Shared<HeadsStateCode> HeadsInitState;
[[nodiscard]] inline bool HeadsAreReady() {
  return HeadsInitState == HeadsStateCode::ready;
}
/// To be translated; empty while there is nothing to tell.
extern plat::Guarded<std::string> HeadsStatusText;
/// The start waits for a controller that is updating itself: its power must stay.
extern plat::Shared<bool> HeadsBootLongWait;
/// Set by whoever changes colours, rows or ports; cleared by the next start of the heads.
extern plat::Shared<bool> HeadsLayoutChanged;
/// Ticks of 100 ms until the heads' heaters go off; 0 while none runs. Machine control counts it down.
extern plat::Shared<std::int32_t> HeadHeaterCountdown;

// The layout, as the parameters have it.

/// Of the carriage's encoder as the heads count it, dots per inch.
inline constexpr int headBaseDpi = 600;

struct HeadPort {
  int controller = 0, port = 0;
};
/// None where no head is placed, or its parameter names no port.
[[nodiscard]] std::optional<HeadPort> HeadPortAt(int column, int row);
/// The colours that share one head: 1, 2 or 4.
[[nodiscard]] int HeadDpiFactor();
/// The columns in use, 8 at most.
[[nodiscard]] int HeadColumnCount();
/// The rows in use, 8 at most.
[[nodiscard]] int HeadRowsInUse();
/// From the carriage's reference, mm.
[[nodiscard]] int HeadOffset(int column, int row = 0);

struct HeadRows {
  int first = 0, count = 1;
};
/// Every run of neighbouring rows, the longest first: the choices of "Settings.ActiveHeadsRows".
[[nodiscard]] std::vector<HeadRows> HeadRowRuns();
/// The run that the operator has chosen.
[[nodiscard]] HeadRows ActiveHeadRows();

// By controller and port, as the heads' thread read them last.

template <class T>
using PerHeadPort = std::array<std::array<plat::Shared<T>, headPortLimit>, headControllerLimit>;

/// How far the connection has come, and then how the head is.
enum class HeadPortCode : std::uint8_t {
  noController = 0,
  noBoard = 1,
  noHead = 2,
  ready = 3,
  error = 4,
  warning = 5,
  incompatible = 6,
};
extern PerHeadPort<HeadPortCode> HeadPortState;
extern PerHeadPort<std::uint32_t> HeadErrorBits, HeadWarningBits, HeadEncoderCount;
extern PerHeadPort<std::int8_t> HeadSpeedMBs;
extern PerHeadPort<std::int32_t> HeadSpeedErrors;
/// A bit for each port; a controller without one is not in use.
extern std::array<plat::Shared<std::uint8_t>, headControllerLimit> HeadPortsUsed;
/// What the first controller in use answers to TWHC_SetDiagnosticValue.
extern std::array<plat::Shared<std::int32_t>, 2> HeadDiagnosticValues;

// By column and row.

template <class T>
using PerHeadPosition = std::array<std::array<plat::Shared<T>, headRowLimit>, inkChannelLimit>;

/// A head was placed there at the heads' last start.
extern PerHeadPosition<bool> HeadPositionInUse;
/// Of the head there: 0 fits, 1 does not, 2 with reservations, 3 is of another kind that works.
extern PerHeadPosition<std::uint8_t> HeadCompatibility;
/// 1/100 °C: as the link reports them, and as they were sent (0: heater off).
extern PerHeadPosition<std::int32_t> HeadLinkTemperature, HeadSetPoint;
/// °C. Machine control takes them over every second.
extern PerHeadPosition<float> HeadTemperature;
extern plat::Shared<bool> HeadTemperaturesValid;
/// The colour columns of the head temperatures' records.
extern plat::Shared<std::int32_t> HeadTempColumns;
