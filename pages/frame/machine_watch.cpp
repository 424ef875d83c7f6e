#include "pages/frame/machine_watch.h"

#include <utility>

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "pages/frame/panel_events.h"
#include "platform/clock.h"

namespace {

using enum MachineStateCode;

/// The machine's threads set its state too.
void ChangeState(MachineStateCode from, MachineStateCode to) {
  static_cast<void>(MachineState.compare_exchange(from, to));
}

}  // namespace

void MachineWatch::Tick() {
  const bool emergencyChanged = FollowEmergency();
  const MachineStateCode state = MachineState;
  const bool stateChanged = std::exchange(state_, state) != state;
  if (emergencyChanged || (stateChanged && state != ready && state != maintenance)) {
    ThePanel->ShowPage("StartupPage");
  }

  const bool remote = CTRL_IsRemoteMode();
  if (std::exchange(remote_, remote) && !remote) PauseStartTime = plat::now().seconds;

  // The power may go before the program has ended.
  if (PowerOffRequest != 0 && !std::exchange(poweringOff_, true)) {
    RecordPowerOff();
    SaveCounters();
  }
}

bool MachineWatch::FollowEmergency() {
  const std::uint32_t emergencies = CTRL_EmergencyCount();
  const bool isNew = std::exchange(emergencies_, emergencies) != emergencies;
  const bool stands = isNew || Plotter.emergencyHalt != 0;
  const bool changed = std::exchange(emergency_, stands) != stands;
  if (changed && stands) {
    CTRL_EnterLocalMode();
    CTRL_HandleError(nullptr);
  } else if (changed) {
    if (!ErrorBoxOpen) CTRL_ResetErrorEvent();  // else closing the last box does it
    ChangeState(emergency, initializationRequired);
  }
  // In every refresh while the emergency stands: a start or a homing may end meanwhile, and set its state.
  if (stands) {
    for (const MachineStateCode state : {initializationRequired, initializing, ready})
      ChangeState(state, emergency);
  } else if (CTRL_NeedsHoming() || CTRL_HasLostWiper() || CTRL_IsBeamSlanting()) {
    // The emergency met the machine in another state, so the homing is still due. Only a homing finds a lost
    // wiper, and tells of a slanting beam.
    ChangeState(ready, initializationRequired);
  }
  return changed;
}
