#pragma once

#include "frameworklib/core/errors.h"
#include "frameworklib/core/mandate.h"

// Who owns the machine: the jobs in remote mode, the operator in local mode. And what an error does to it.
// Any thread; but for entering remote mode also the cycle, where nothing waits.

struct LocalModeEntry {
  bool waitsForPass = false;  ///< that is being printed
  bool beginsPause = false;   ///< which the event log measures
};

void CTRL_EnterRemoteMode();
/// Of whoever entered remote mode last. A job that was paused goes on with it.
[[nodiscard]] TWFmandate CTRL_MandateOfRemoteMode();
void CTRL_EnterLocalMode(LocalModeEntry entry = {});
[[nodiscard]] bool CTRL_IsRemoteMode();

// Steps of entering remote mode, which a job also takes before its first pass. False when a command failed.
/// While printing, and when the job asks for it: uncaps, takes the head gap and returns to where the job was.
bool CTRL_RestorePrintPosition();
/// That of the ink dust, as the settings have it: while a job runs, on some models always.
void CTRL_StartExhauster();
/// While a job runs: "PrintingON", and the rolls in automatic mode with their diameters known.
bool CTRL_PrepareRollsForJob();
/// Gives the automatic mode back, for a pause. Nothing when the job has it no more.
void CTRL_ReleaseRollsOfJob();
/// The same at the job's end, with "PrintingON".
void CTRL_EndRollsOfJob();
/// Moves the carriage to the media profile's gap above the belt.
bool CTRL_MoveToHeadGap();

/// Ends all mandates to move, notes it for the job, takes the inks concerned out of service, powers the
/// drives down and sets ErrorEvent. It waits for nothing, but for the media to stop in an emergency, which is
/// null.
void CTRL_HandleError(const TWFerrorEvent* error);
void CTRL_ResetErrorEvent();
void CTRL_StopJogs();
