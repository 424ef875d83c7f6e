#include "pages/frame/machine_watch.h"

#include <utility>

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "model/media_profile.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "pages/frame/panel_events.h"
#include "platform/clock.h"

namespace {

using enum MachineStateCode;

/// Changes the machine's state if it is `from`. Looks and changes in one step, because other threads set the
/// state too.
void ChangeState(MachineStateCode from, MachineStateCode to) {
  static_cast<void>(MachineState.compare_exchange(from, to));
}

}  // namespace

void MachineWatch::Tick() {
  const bool emergencyChanged = FollowEmergency();
  const MachineStateCode state = MachineState;
  const bool stateChanged = std::exchange(state_, state) != state;
  // The start-up page tells the operator why he can't work with the machine. Two new states need no page from
  // here. When the machine becomes ready, the start-up page gives way to the main page by itself. And whoever
  // begins maintenance also shows the page for it.
  if (emergencyChanged || (stateChanged && state != ready && state != maintenance)) {
    ThePanel->ShowPage("StartupPage");
  }

  const bool isRemote = CTRL_IsRemoteMode();
  // With the end of remote mode a pause begins. The panel may later ask the operator for the reason of the
  // pause. It enters his answer into the event log, with the length of the pause.
  if (std::exchange(wasRemote_, isRemote) && !isRemote) PauseStartTime = plat::now().seconds;

  // Counters and media profile are saved at once, because the power may go before the program has ended. A
  // change of the feeding compensation, for example, may not be saved yet.
  if (PowerOffRequest != 0 && !std::exchange(isPowerOffRecorded_, true)) {
    RecordPowerOff();
    SaveCounters();
    MEDIA_SaveChanges();
  }
}

bool MachineWatch::FollowEmergency() {
  // An emergency may have begun and ended since the last call. It is answered all the same: it counts as
  // lasting now, and as over at the next call.
  const std::uint32_t emergencies = CTRL_EmergencyCount();
  const bool isNew = std::exchange(emergencies_, emergencies) != emergencies;
  const bool isEmergency = isNew || Plotter.emergencyHalt != 0;
  const bool hasChanged = std::exchange(wasEmergency_, isEmergency) != isEmergency;
  if (hasChanged && isEmergency) {
    CTRL_EnterLocalMode();
    CTRL_HandleError(nullptr);  // ends all mandates to move; null stands for an emergency
  } else if (hasChanged) {
    // The emergency has set ErrorEvent, which makes commands fail. While an error's box is open, they still
    // have to fail. The panel then resets the event when the last such box is closed.
    if (!ErrorBoxOpen) CTRL_ResetErrorEvent();
    ChangeState(emergency, initializationRequired);
  }
  // While the emergency lasts, the machine's state is set in every refresh, because a start or a homing may
  // end meanwhile and set another state. Only the three states below are replaced. Maintenance, for
  // example, stays, because it needs no homing after an emergency.
  if (isEmergency) {
    for (const MachineStateCode state : {initializationRequired, initializing, ready})
      ChangeState(state, emergency);
  } else if (CTRL_NeedsHoming() || CTRL_HasLostWiper() || CTRL_IsBeamSlanting()) {
    // A machine that still needs a homing must not be "ready". Its state can become "ready" all the same when
    // an emergency has come during a halt by key, because the key that ends the halt brings back the state
    // from before the halt. When it is unknown where the wiper is, only a homing finds it. While the beam
    // slants, the homing fails, and its error tells the operator.
    ChangeState(ready, initializationRequired);
  }
  return hasChanged;
}
