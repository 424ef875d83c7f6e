#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/core/errors.h"
#include "frameworklib/core/mandate.h"

// The machine has two modes: in remote mode the print job moves it, in local mode the operator does. A change
// of the mode moves nothing. The job's own thread sees the change, and takes the machine or gives it back.
// The machine's answer to an error stands here too. Where nothing else is said, any thread may call these
// functions, also the automation cycle.

/// How the machine enters local mode.
struct LocalModeEntry {
  /// Waits until the job has ended its pass or advance and given the machine back, but at most for a minute.
  /// A call on the automation cycle never waits.
  bool waitsForPass = false;
  bool beginsPause = false;  ///< notes that a pause begins now, because the event log tells its length later
};

/// Enters remote mode, in which the print job moves the machine. Gives the job a new turn for that, with the
/// caller's mandate (see RemoteTurn).
void CTRL_EnterRemoteMode();
/// Enters local mode, in which the operator moves the machine. A job pauses when its present pass or advance
/// has ended. Also switches off what is not needed in a pause. But while a job is at work, this function
/// switches off at most the UV lamps, and the job does the rest when it gives the machine back.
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

// The next two functions switch outputs when the mode changes. The print job calls them too.
/// Switches the exhauster of the ink dust on, or off where the settings don't want it. On the models ZO6evo
/// and ZE7 the function does this at any time, on all others only during a job.
void CTRL_StartExhauster();
/// Switches off what is not needed in a pause: the UV lamps, the exhauster and, unless the media is fed, the
/// washer's brushes. During a job on a legacy machine also takes the belt's power away.
void CTRL_SwitchOffForPause();

/// Moves the heads to the height above the belt that the media profile asks for, and waits until they are
/// there. Returns false when that has failed. Not on the cycle.
bool CTRL_MoveToHeadGap();

/// Answers an error, or an emergency when `error` is null. Ends all mandates to move, sets ErrorEvent, which
/// makes waits for commands fail, and takes the power from carriage and belt. Inks that the error concerns go
/// out of service, and the job is told of the error. Returns at once, except in an emergency while the media
/// is fed. The function then stops the feed, and waits for its end unless it runs on the automation cycle.
void CTRL_HandleError(const TWFerrorEvent* error);
/// Resets ErrorEvent, because no error is pending any more. Waits for commands can then succeed again.
void CTRL_ResetErrorEvent();
/// Ends the jogs of carriage, belt and heads.
void CTRL_StopJogs();
