#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "heads/head_link.h"

// The print heads, as machine control, jobs and pages work them. What is known of them lies in
// model/words/head_state.h. Any thread but the automation cycle, unless said. An operation is true when every
// controller or head concerned has taken it; without a link none does.

enum HeadRequest : int { headsOff = 0, headsStart = 1, headsRestart = 2 };
/// Returns at once: the heads' thread does it. A restart pauses for 3 s between off and on. The automation
/// cycle may call it too, once the heads have been started.
void HEAD_Control(HeadRequest request);
/// For the program's end: switches the heads off and waits for their thread. Later requests do nothing.
void HEAD_Shutdown();

// To every controller in use.
bool HEAD_SetIdleMode(bool idle);
bool HEAD_ResetEncoder(std::int32_t value);
/// Tells them the rows of ActiveHeadRows.
bool HEAD_UpdateBanks();
bool TWHC_SetAuxOutput(int output, int value);
/// The readings appear in HeadDiagnosticValues.
bool TWHC_SetDiagnosticValue(std::int32_t value);
/// Switching on first takes the ports of all placed heads into use; switching off frees them afterwards.
bool TWHC_SetHeadsPower(bool on);
/// Starts or aborts spitting, with the parameters for a job (`whilePrinting`) or for the idle machine.
bool TWHC_Spitting(Spitting::Type type, bool whilePrinting = false);
/// All have finished spitting.
[[nodiscard]] bool TWHC_SpittingStatus();
/// Of one controller; 0 when it does not answer.
std::int32_t TWHC_QueryState(int controller);

// To single heads.
/// Unless it is forced, a head is not sent what it has already.
bool HEAD_DownloadWaveform(int column, int row, std::string_view name, int colour, bool force);
/// Each ink channel's own waveform and colour, to all of its heads.
bool HEAD_DownloadWaveforms(bool force);
bool HEAD_SetHeadVoltage(int column, int row, float volts);
bool HEAD_SetHeadTrims(int column, int row, const HeadTrims& trims);
/// As the parameters have them.
[[nodiscard]] HeadTrims HEAD_Trims(int column, int row);
/// On: each gets its ink's target temperature, and a running HeadHeaterCountdown ends.
bool HEAD_ApplyHeaterSetpoints(bool on);
/// No head is more than 2 °C below its set point.
[[nodiscard]] bool HEAD_AreWarm();

// A job, on the active rows.
struct HeadJob {
  int mode = 0;
  int dotSize = 1;           ///< 1 to 3
  std::uint8_t colours = 0;  ///< a bit for each ink channel that prints
  int bidirectionalAlignment = 0;
};
bool HEAD_StartJob(const HeadJob& job);
/// `size` is that of all rows together.
bool HEAD_SendSwathe(SwatheSize size);
/// The ink that each channel used for the oldest swathe, ml.
[[nodiscard]] std::optional<std::array<double, inkChannelLimit>> HEAD_EndPass();
/// Also starts HeadHeaterCountdown.
bool HEAD_StopPrinting();
