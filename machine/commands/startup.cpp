#include "machine/commands/startup.h"

#include <mutex>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "heads/heads.h"
#include "machine/commands/background/background.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/start/homing.h"
#include "machine/commands/start/start_stop.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/error_texts.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"

namespace {

constexpr unsigned lastKind = 7;      ///< the highest number that stands for a StartupKind
constexpr int restartPauseMs = 3000;  ///< between the stop and the new start of a restart

Background homing, restart;  ///< the threads that home and restart the machine
/// Locked while the machine starts or stops, because only one start or stop may run at a time.
std::mutex lifeCycle;
plat::Shared<bool> isChanging = false;  ///< the machine starts or stops now

/// Runs a start or a stop of the machine, once no other one runs. Returns its result.
bool Exclusively(const auto& change) {
  const std::scoped_lock lock(lifeCycle);
  isChanging = true;
  const bool result = change();
  isChanging = false;
  return result;
}

/// Stops the machine. Always returns true, which CTRL_Startup returns after a stop. `kind` is a StartupKind.
/// It tells whether the units and the heads' power are switched off first.
bool Stop(unsigned kind) {
  return Exclusively([kind] {
    homing.cancel.set();
    // A fill-up would go on pressing ink out while the units are switched off. A legacy ink unit would even
    // go on until it misses the program, which takes seconds.
    CTRL_CallOffLongFunctions();
    if (kind == startupStopWithHeadsOff) CTRL_SetOutput(OutputCode::headsPower, 0);
    if (kind != startupStopAsItStands) SwitchUnitsOff();
    StopMachine();
    homing.End();  // its thread ends soon, because the command that it waited for has ended with the cycle
    return true;
  });
}

/// The part of a restart that is done at once, on the thread that asks for it.
void PrepareRestart() {
  homing.cancel.set();
  SetMachineState(MachineStateCode::booting);
  // `MotionStarted` and `MotionBusy` decide what the start-up page tells until the new start begins. While
  // `MotionStarted` is off, the page does not tell of a lost bus, which the restart connects anew. While
  // `MotionBusy` is off, the page tells of open covers.
  ThePlotter->MotionStarted = false;
  ThePlotter->MotionBusy = false;
  if (ThePanel != nullptr) ThePanel->ShowPage("StartupPage");
  // On these families the heads are restarted together with the machine.
  if (ModelIs(models::vx4Family | models::vxkFamily)) HEAD_Control(headsRestart);
}

/// The part of a restart that takes its time, on the restart's own thread.
void RestartThread() {
  CTRL_ShowProgress("<Disconnecting motion control>");
  Stop(startupStop);
  // The state is set once more, because a start or a homing that was just ending may have changed it.
  SetMachineState(MachineStateCode::booting);
  if (restart.cancel.wait(restartPauseMs)) return;
  CTRL_ShowProgress("<Restarting motion control>");
  Exclusively(StartMachine);
}

/// Sets the machine's state after a homing: ready, or still in need of a homing. Some states that have come
/// during the homing stay. An emergency stays until its button is released. Maintenance stays, because a
/// ready machine would begin to take care of its heads by itself. A halt by key stays only if the homing has
/// succeeded. Otherwise the machine needs another homing.
void SetStateAfterHoming(bool isHomed) {
  using enum MachineStateCode;
  MachineStateCode state = MachineState;
  while (state != emergency && state != maintenance && !(isHomed && state == halt)) {
    if (MachineState.compare_exchange(state, isHomed ? ready : initializationRequired)) return;
  }
}

}  // namespace

bool CTRL_Startup(unsigned kind) {
  switch (kind) {
    case startupPrepare:
      CTRL_ShowProgress("<Starting up>", true);
      ERR_RegisterMachineErrors();
      return false;
    case startupStart:
      return Exclusively(StartMachine);
    case startupRestart:
      restart.Begin("restart", PrepareRestart, RestartThread);
      return false;
    default:  // all other kinds up to `lastKind` are stops
      if (kind > lastKind) return false;
      restart.End();
      return Stop(kind);
  }
}

bool CTRL_IsRestarting() {
  return restart.Runs();
}

bool CTRL_HasLostBus() {
  return ThePlotter->MotionStarted && !ThePlotter->IsRunning() && TheBus.PendingError().code != 0;
}

bool CTRL_MayHome() {
  return !homing.Runs() && !restart.Runs() && !isChanging;
}

void CTRL_StartHomingThread() {
  if (!CTRL_MayHome()) return;
  // CTRL_HomingThread sets MotionBusy as well, but only once the new thread runs. Here the word is set before
  // this function returns.
  homing.Begin(
      "homing", [] { ThePlotter->MotionBusy = true; }, CTRL_HomingThread);
}

void CTRL_CancelHoming() {
  if (homing.Runs()) homing.cancel.set();
}

void CTRL_HomingThread() {
  ThePlotter->MotionBusy = true;
  const bool isHomed = CTRL_HomeMachine();
  // During a restart the state and the start-up page belong to the restart.
  if (!restart.Runs()) {
    SetStateAfterHoming(isHomed);
    CTRL_ShowProgress("");
  }
  ThePlotter->MotionBusy = false;
}

bool CTRL_HomeMachine() {
  const TWFmandate::Scope scope;  // the whole homing has one mandate, which the next stop ends
  const HomingPermit permit;
  return permit.IsGiven() && CTRL_EndLongFunctions() && HomeAllAxes(homing.cancel) && permit.Complete();
}
