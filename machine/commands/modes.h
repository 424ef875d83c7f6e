#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/core/errors.h"
#include "frameworklib/core/mandate.h"

// The machine has two modes: in remote mode the print job moves it, in local mode the operator does. A change
// of the mode moves nothing. The job's own thread sees the change, and takes the machine or gives it back.
// The machine's answer to an error stands here too. Any thread, also the automation cycle.

/// How the machine enters local mode.
struct LocalModeEntry {
  /// Waits until the job has ended its pass or advance and given the machine back. On the cycle nothing
  /// waits.
  bool waitsForPass = false;
  bool beginsPause = false;  ///< a pause begins now, whose length the event log will tell
};

/// Lets the print job move the machine.
void CTRL_EnterRemoteMode();
/// Gives the machine back to the operator. A job pauses when its present pass or advance has ended.
void CTRL_EnterLocalMode(LocalModeEntry entry = {});
[[nodiscard]] bool CTRL_IsRemoteMode();

/// The permission for the job to move the machine. Each entry into remote mode gives a new one, with a new
/// number. So the job also notices a pause that has begun and ended since it last looked.
struct RemoteTurn {
  std::uint32_t number = 0;
  TWFmandate mandate;  ///< of whoever has entered remote mode
};
/// Returns the newest turn, or nothing in local mode.
[[nodiscard]] std::optional<RemoteTurn> CTRL_CurrentTurn();

// Outputs that a change of the mode switches, and a job as well.
/// Switches the exhauster of the ink dust on, or off where the settings don't want it. Without a job this
/// works only on the models ZO6evo and ZE7.
void CTRL_StartExhauster();
/// Switches off what is not needed in a pause: the UV lamps, the exhauster and the washer's brushes. During a
/// job on a legacy machine also takes the belt's power away.
void CTRL_SwitchOffForPause();

/// Moves the heads to the height above the belt that the media profile asks for, and waits until they are
/// there. Returns false when that has failed. Not on the cycle.
bool CTRL_MoveToHeadGap();

/// Answers an error, or an emergency when `error` is null. Ends all mandates to move, sets ErrorEvent, and
/// takes the power from carriage and belt. Inks that the error concerns go out of service, and the job is
/// told of the error. Returns at once, except in an emergency during a media feed, which first has to end.
void CTRL_HandleError(const TWFerrorEvent* error);
/// Tells that no error is pending any more, so that waits for commands can succeed again.
void CTRL_ResetErrorEvent();
/// Ends the jogs of carriage, belt and heads.
void CTRL_StopJogs();
