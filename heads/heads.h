#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "heads/head_link.h"

// The operations on the print heads, for machine control, jobs and pages. model/words/head_state.h has what
// is known of the heads.
//
// Any thread may call these functions but the automation cycle, unless a comment says otherwise. An operation
// returns true when every controller or head concerned has taken it. Without a connection to the controllers
// each operation returns false. Each ink channel has a column of heads. Columns, rows and controllers count
// from 0.

/// What HEAD_Control can be asked for.
enum HeadRequest : int { headsOff = 0, headsStart = 1, headsRestart = 2 };
/// Leaves the request to the heads' thread, and returns at once. A restart switches the heads off. After 3 s
/// it starts them again, if the parameter "Status.BoardsPower" is on. The automation cycle may call this
/// function too, but not as the first caller, because the first call makes the thread.
void HEAD_Control(HeadRequest request);
/// Switches the heads off and waits until their thread has ended. For the end of the program: later requests
/// do nothing.
void HEAD_Shutdown();

// These functions concern every controller in use.
/// Switches the idle mode of the controllers. A job that prints switches the mode off, and on again while it
/// cleans the heads or has them spit. Only the controllers act on this mode.
bool HEAD_SetIdleMode(bool idle);
/// Tells the controllers where the carriage is, in counts of its encoder. They count on from there.
bool HEAD_ResetEncoder(std::int32_t value);
/// Tells the controllers which rows of heads print: those of ActiveHeadRows.
bool HEAD_UpdateBanks();
/// Sets an auxiliary output of each controller. Machine control sets output 0 to 0 some time before it
/// switches the power of the heads off.
bool TWHC_SetAuxOutput(int output, int value);
/// Chooses what the controllers report in HeadDiagnosticValues. 0 ends the diagnostics.
bool TWHC_SetDiagnosticValue(std::int32_t value);
/// Switches the power of the heads. Also takes the ports of all placed heads into use before it switches on,
/// and out of use after it has switched off.
bool TWHC_SetHeadsPower(bool on);
/// Begins or aborts a spitting. `whilePrinting` chooses the parameters for a job instead of those for the
/// idle machine.
bool TWHC_Spitting(Spitting::Type type, bool whilePrinting = false);
/// Returns true when all controllers answer that their heads have finished spitting.
[[nodiscard]] bool TWHC_SpittingStatus();
/// Asks one controller for its state, and logs the answer. Returns 0 when the controller does not answer.
std::int32_t TWHC_QueryState(int controller);

// These functions concern single heads.
/// Sends a head its waveform, which are the pulses that suit its ink. `name` is that of the waveform's file,
/// and `colour` the code of the ink's colour. Without `force` nothing is sent when the head has the same
/// waveform already.
bool HEAD_DownloadWaveform(int column, int row, std::string_view name, int colour, bool force);
/// Sends all heads the waveforms of their ink channels. Channels without a waveform are left out.
bool HEAD_DownloadWaveforms(bool force);
/// Sets what is added to a head's own voltage.
bool HEAD_SetHeadVoltage(int column, int row, float volts);
bool HEAD_SetHeadTrims(int column, int row, const HeadTrims& trims);
/// Returns the trims that the parameters have for a head.
[[nodiscard]] HeadTrims HEAD_Trims(int column, int row);
/// Switches the heaters of all heads on or off. Each heater that is switched on gets the target temperature
/// of its ink. Switching on also ends the countdown after which the heaters would go off
/// (HeadHeaterCountdown).
bool HEAD_ApplyHeaterSetpoints(bool on);
/// Returns true when no head is more than 2 °C colder than its heater is to make it.
[[nodiscard]] bool HEAD_AreWarm();

// These functions print a job with the heads of the active rows.
/// What the heads have to know of a job.
struct HeadJob {
  int mode = 0;                    ///< the code of the print mode
  int dotSize = 1;                 ///< 1 to 3
  std::uint8_t colours = 0;        ///< a bit for each ink channel that prints
  int bidirectionalAlignment = 0;  ///< what the media's profile has for the speed of the carriage
};
bool HEAD_StartJob(const HeadJob& job);
/// Sends the next swathe to all controllers in use. `size` is what all active rows print together, so each
/// row prints an equal part of the height.
bool HEAD_SendSwathe(SwatheSize size);
/// Ends the pass that has printed the oldest swathe. Returns the ink that each channel used for that swathe,
/// in ml, or nothing when a controller has failed.
[[nodiscard]] std::optional<std::array<double, inkChannelLimit>> HEAD_EndPass();
/// Ends the job. Also starts the countdown after which the heaters go off (HeadHeaterCountdown).
bool HEAD_StopPrinting();
