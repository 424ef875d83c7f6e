#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/core/errors.h"
#include "frameworklib/core/mandate.h"

// Who is to have the machine: the jobs in remote mode, the operator in local mode. Whoever enters a mode only
// notes that, and moves nothing: a job's own thread takes the machine, and gives it back. How the machine
// answers an error stands here too. Any thread, also the cycle.

struct LocalModeEntry {
  bool waitsForPass = false;  ///< until a job has given the machine back; on the cycle nothing waits
  bool beginsPause = false;   ///< which the event log measures
};

void CTRL_EnterRemoteMode();
void CTRL_EnterLocalMode(LocalModeEntry entry = {});
[[nodiscard]] bool CTRL_IsRemoteMode();

/// Each entry into remote mode gives a new turn, so a job sees a pause that was over before it looked.
struct RemoteTurn {
  std::uint32_t number = 0;
  TWFmandate mandate;  ///< of whoever has entered it
};
/// None in local mode.
[[nodiscard]] std::optional<RemoteTurn> CTRL_CurrentTurn();

// What both modes and a job switch.
/// The exhauster of the ink dust, as the settings have it: while a job runs, on some models always.
void CTRL_StartExhauster();
/// UV lamps, exhauster and brushes; on the legacy machines also the belt's power, while a job runs.
void CTRL_SwitchOffForPause();

/// Moves the carriage to the media profile's gap above the belt. False when a command failed.
bool CTRL_MoveToHeadGap();

/// Answers an error, or an emergency if `error` is null. Ends all mandates to move, notes the error for the
/// job, takes the inks concerned out of service, powers the drives down and sets ErrorEvent. Waits for
/// nothing, but in an emergency for the media to stop.
void CTRL_HandleError(const TWFerrorEvent* error);
void CTRL_ResetErrorEvent();
void CTRL_StopJogs();
