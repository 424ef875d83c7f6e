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
// that sends something returns true when every controller or head concerned has taken it, and false without a
// connection to the controllers. Each ink channel has a column of heads, even where several colours share a
// head. Columns, rows and controllers count from 0.

/// What HEAD_Control can be asked for.
enum HeadRequest : int { headsOff = 0, headsStart = 1, headsRestart = 2 };
/// Leaves the request to the heads' thread, and returns at once. A restart switches the heads off. After 3 s
/// it starts them again, if the parameter "Status.BoardsPower" is on. The automation cycle may call this
/// function too, but not as the first caller, because the first call makes the thread.
void HEAD_Control(HeadRequest request);
/// Switches the heads off and waits until their thread has ended. For the end of the program: later requests
/// do nothing.
void HEAD_Shutdown();

// These functions concern every controller in use. A controller is in use when the layout in the parameters
// gives it a head. But after TWHC_SetHeadsPower(false) no controller counts as in use.
/// Tells the controllers whether their heads are idle, which means that they do not print now. A job that
/// prints switches this mode off, and on again while it cleans the heads or has them spit. What the heads do
/// in idle mode is up to the controllers.
bool HEAD_SetIdleMode(bool idle);
/// Tells the controllers where the carriage is, in counts of its encoder. They count on from there.
bool HEAD_ResetEncoder(std::int32_t value);
/// Tells the controllers which rows of heads print. The operator has chosen these rows (see ActiveHeadRows).
bool HEAD_UpdateBanks();
/// Sets an auxiliary output of each controller. When the power of the heads is to be switched off, machine
/// control first sets output 0 to 0 with this function. It then waits 2.5 s before it cuts the power. What an
/// output does is up to the controllers.
bool TWHC_SetAuxOutput(int output, int value);
/// Chooses what the controllers report in HeadDiagnosticValues. With 25, for instance, they report what they
/// read of the carriage's encoders. 0 ends the diagnostics.
bool TWHC_SetDiagnosticValue(std::int32_t value);
/// Makes the controllers switch the power of their heads on or off. After a command to switch off, no
/// controller counts as in use, even if one has refused the command. The functions that concern every
/// controller in use then return false, until the power is switched on or the heads are started again.
bool TWHC_SetHeadsPower(bool on);
/// Begins or aborts a spitting, in which the heads fire all nozzles into the capping to keep them wet.
/// `whilePrinting` chooses the parameters for a job instead of those for the idle machine.
bool TWHC_Spitting(Spitting::Type type, bool whilePrinting = false);
/// Returns true when all controllers answer that their heads have finished spitting.
[[nodiscard]] bool TWHC_SpittingStatus();
/// Asks one controller for its state, and logs the answer. The state is a number of the controller's own,
/// which the program does not interpret. Returns 0 when the controller does not answer.
std::int32_t TWHC_QueryState(int controller);

// These functions concern single heads.
/// Sends a head its waveform: the pulses that suit its ink. `name` is that of the waveform's file, and
/// `colour` the code of the ink's colour. Without `force` nothing is sent when the head has the same waveform
/// already.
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
/// Returns true when no head is more than 2 °C below the set point of its heater.
[[nodiscard]] bool HEAD_AreWarm();

// These functions print a job with the heads of the active rows.
/// What the heads have to know of a job.
struct HeadJob {
  int mode = 0;              ///< the code of the print mode
  int dotSize = 1;           ///< 1 to 3
  std::uint8_t colours = 0;  ///< a bit for each ink channel that prints
  /// How far the passes of the two directions are shifted against each other, in a unit that only the
  /// controllers know. The media's profile has this value for each speed of the carriage.
  int bidirectionalAlignment = 0;
};
/// Prepares the controllers in use for a job. Tells them which rows of heads print, which of these heads the
/// job uses, and how each of them is aligned. Returns false when a controller has refused, or none is in use.
bool HEAD_StartJob(const HeadJob& job);
/// Sends the next swathe to all controllers in use. `size` is what all active rows print together, so each
/// row prints an equal part of the height.
bool HEAD_SendSwathe(SwatheSize size);
/// Tells the controllers that the pass for the oldest waiting swathe is over. Returns the ink that each
/// channel used for that swathe, in ml, or nothing when a controller has failed.
[[nodiscard]] std::optional<std::array<double, inkChannelLimit>> HEAD_EndPass();
/// Ends the job. Also starts the countdown after which the heaters go off (HeadHeaterCountdown).
bool HEAD_StopPrinting();
