#include "machine/commands/background/idle_care.h"

#include <mutex>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "heads/heads.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/ink/ink_valves.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"

TWFflag RecirculationRunning, SpittingRunning;

namespace {

constexpr std::int64_t second = 1000, minute = 60 * second;  // in ms

/// Returns true when the timer has run for as long as the parameter `interval` says. `unit` is the unit of
/// the parameter, in ms.
[[nodiscard]] bool HasPassed(const IntervalTimer& timer, ParmHandle interval, std::int64_t unit) {
  return timer.ElapsedMs() >= Parm(interval).GetInt() * unit;
}

/// Locks the panel against the operator's touches, or unlocks it. No other part of the program locks the
/// panel in this way.
void LockPanel(bool lock) {
  if (ThePanel != nullptr && ThePanel->IsInputEnabled() == lock) ThePanel->EnableInput(!lock);
}

/// Returns true when the care of the heads may use ink. Returns false in an emergency, while the box of an
/// error is open, or while a main tank is empty or on its reserve.
[[nodiscard]] bool MayUseInk() {
  return Plotter.emergencyHalt == 0 && !ErrorBoxOpen && !HasMachineWarning(warningInkEmpty | warningInkLow);
}

/// Returns true when the heads are over the capping, which takes the ink that they spit. The carriage may
/// be up to 0.5 mm away from its capping position.
[[nodiscard]] bool IsOverCapping() {
  return actions::DistanceFromCapping() <= XCounts(0.5);
}

/// Returns true when the heads are over the capping and nobody is taking them out at this moment. A cleaning
/// that waited for that person would afterwards bring the heads back.
[[nodiscard]] bool RestsInCapping() {
  const std::unique_lock way(CTRL_WayOfHeads(), std::try_to_lock);
  return way.owns_lock() && IsOverCapping();
}

/// Takes one tick of 100 ms off the countdown of the heads' heaters, and switches the heaters off with the
/// last one.
void CountHeaterDown() {
  // A job may begin or end the countdown at this very moment. Then nothing is taken off.
  std::int32_t left = HeadHeaterCountdown;
  if (left <= 0 || !HeadHeaterCountdown.compare_exchange(left, left - 1) || left > 1) return;
  HEAD_ApplyHeaterSetpoints(false);
  TWFlogger::Printf(ControlLog(), "Head heater 24V off!");
}

/// Returns true when the ink is in service and its main tank is full enough for a cleaning.
[[nodiscard]] bool IsFitForCleaning(int ink) {
  // Where two inks share a main tank, the state of the first ink counts for both. For an ink with a tank of
  // its own, TankPartnerOf returns the ink itself.
  ink = std::min(ink, TankPartnerOf(ink));
  return INK_IsUsable(ink) && Plotter.inkSupply.mainTankReserve[ink] == 0;
}

/// Selects the inks for a cleaning: all that are fit for it, or none when `select` is false. Returns true
/// when any ink is selected. The operator's own selection on the cleaning page is lost. No ink is selected
/// while the pressure unit has a fault, because nothing could bring the ink's pressure back after the
/// cleaning.
bool SelectForCleaning(bool select) {
  bool any = false;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    const bool isSelected = select && ThePlotter->pmu.fault == 0 && IsFitForCleaning(ink);
    Parm("Color%dManualCleaning", ink).SetInt(isSelected);
    any = any || isSelected;
  }
  return any;
}

}  // namespace

IdleCare::IdleCare() {
  for (IntervalTimer* timer : {&sinceRecirculation_, &sinceCleaning_, &sinceSpitting_}) timer->Start();
}

IdleCare::~IdleCare() {
  RecirculationRunning = 0;
  Plotter.inkSupply.recirculationPulse = 0;
  ForgetSpitting();
}

void IdleCare::DoWhatIsDue() {
  CTRL_TellOfNotedHeads();  // the operator may not know yet that a stop has left heads uncapped
  // While a job runs or may begin at any moment, the ink is not recirculated and the heads are not cleaned.
  // The intervals of recirculation and cleaning begin anew afterwards. The countdown of the heads' heaters
  // stands still. But the heads still spit until a job runs.
  if (JobRuns() || RemoteMode) {
    sinceRecirculation_.Start();
    sinceCleaning_.Start();
    RecirculationRunning = 0;
  } else {
    CountHeaterDown();
    Recirculate();
    Clean();
  }
  if (JobRuns() || !HeadsAreReady() || !Parm("InkSupply.Spitting.OnIdleEnable").IsOn()) {
    ForgetSpitting();
  } else {
    Spit();
  }
}

// Recirculation

void IdleCare::Pulse() {
  const int onTicks = Parm("InkSupply.Recirculation.OnIdleDurationON").GetInt() * ticksPerSecond;
  const int offTicks = Parm("InkSupply.Recirculation.OnIdleDurationOFF").GetInt() * ticksPerSecond;
  const bool runs = RecirculationRunning != 0;
  Plotter.inkSupply.recirculationPulse = runs && pulseTicks_ < onTicks;
  pulseTicks_ = runs && pulseTicks_ < onTicks + offTicks ? pulseTicks_ + 1 : 0;
}

void IdleCare::FollowRecirculation() {
  constexpr int restoreMs = 9000;  // the longest wait for the ink's pressure after a recirculation
  Pulse();
  // A cleaning or a calibration of the pressure unit switches the valves itself, so this function leaves them
  // alone meanwhile. Afterwards it does what is still due.
  if (ThePlotter->ink.cleaningRunning != 0 || ThePlotter->pmu.calibrationHold != 0) return;
  const bool runs = RecirculationRunning != 0, pulses = Plotter.inkSupply.recirculationPulse != 0;
  const bool hasPmu = ModelIs(models::withPmu);
  // Without a pressure unit the valves are open during each pulse, and closed in the pauses. They stay open
  // when the recirculation ends during a pulse. With a pressure unit the valves are closed for the whole
  // recirculation.
  if (!hasPmu) {
    if (pulseBegins_.Check(pulses) && runs) CTRL_OpenInkValves();
    if (pulseEnds_.Check(pulses) && runs) CTRL_CloseInkValves();
  } else if (recirculationBegins_.Check(runs)) {
    TWFlogger::Printf(ControlLog(), "Trig ON recirculation");
    CTRL_CloseInkValves();
  }

  // The valves open again `restoreMs` after the end of the recirculation. With a pressure unit they open
  // earlier if the ink is back under its vacuum. The sensor gives the vacuum as a positive number, in
  // hundredths of a mbar, and 1 mbar less than the target is enough.
  const bool isRestored = hasPmu && ThePlotter->pmu.meniscus.GetValue() / 100 >= INK_TargetMeniscus() - 1;
  if (recirculationEnds_.Check(runs, isRestored, restoreMs)) {
    TWFlogger::Printf(ControlLog(), "Trig Off recirculation, so open valves %s",
                      isRestored ? "after pressure restored " : "for timeout");
    CTRL_OpenInkValves();
  }
}

void IdleCare::Recirculate() {
  if (Plotter.inkSupply.recirculationOnIdle == 0 || !MayUseInk() || CTRL_RunsLongFunction() ||
      ThePlotter->ink.cleaningRunning != 0) {
    RecirculationRunning = 0;
  } else if (RecirculationRunning != 0) {
    if (!HasPassed(sinceRecirculation_, "InkSupply.Recirculation.OnIdleDuration", second)) return;
    RecirculationRunning = 0;
    TWFlogger::Printf(ControlLog(), "End recirculation");
  } else if (HasPassed(sinceRecirculation_, "InkSupply.Recirculation.OnIdleFreq", minute)) {
    TWFlogger::Printf(ControlLog(), "Start recirculation");
    sinceRecirculation_.Start();
    RecirculationRunning = 1;
  }
}

// Cleaning

void IdleCare::Clean() {
  // The mandate is taken before the state of the machine is looked at. So a stop that comes right after that
  // look still keeps the cleaning from moving anything.
  const TWFmandate::Scope scope{TWFmandate()};
  // While the machine's control is only simulated (`ControlSimulation`), nothing moves. So it does not matter
  // then where the carriage is.
  if (MachineState != MachineStateCode::ready || CTRL_IsCoverOpen() ||
      !Parm("InkSupply.OnIdleCleaning.Enable").IsOn() || !MayUseInk() || RecirculationRunning != 0 ||
      CTRL_RunsLongFunction() || !HasPassed(sinceCleaning_, "InkSupply.OnIdleCleaning.Freq", minute) ||
      !(RestsInCapping() || ControlSimulation)) {
    return;
  }
  // A cleaning that the operator has begun uses the selection of the inks. So nothing is selected here while
  // such a cleaning runs, and the interval begins anew.
  if (ThePlotter->ink.cleaningRunning == 0 && SelectForCleaning(true)) {
    TWFlogger::Printf(ControlLog(), "Execute cleaningOnIdle");
    LockPanel(true);
    if (!WIPING_CleanHeads(cleaningSoft)) CTRL_TellOfUncappedHeads();
    LockPanel(false);
    SelectForCleaning(false);
  }
  sinceCleaning_.Start();
  ForgetSpitting();  // the next spitting is due a whole interval after the cleaning
}

// Spitting

void IdleCare::Spit() {
  // "OnIdleCount" is the count that the heads' controllers get for each spitting. 0 would mean no spitting.
  if (SpittingRunning != 0) {
    FollowSpitting();
  } else if (Parm("InkSupply.Spitting.OnIdleCount").IsOn() && MayUseInk() && RecirculationRunning == 0 &&
             ThePlotter->ink.cleaningRunning == 0 && IsOverCapping() &&
             HasPassed(sinceSpitting_, "InkSupply.Spitting.OnIdleFreq", second)) {
    StartSpitting();
  }
  // The panel may still be locked for a spitting that has ended, or has failed to begin.
  if (SpittingRunning == 0) LockPanel(false);
}

void IdleCare::StartSpitting() {
  constexpr int spittingsPerLine = 100;  // the log tells only of each hundredth one
  LockPanel(true);
  sinceSpitting_.Start();
  hasSpat_ = true;  // tells ForgetSpitting that this spitting is not one of a job
  SpittingRunning = TWHC_Spitting(Spitting::start);
  if (SpittingRunning == 0) {
    TWFlogger::Printf(ControlLog(), "Execute spittingOnIdle error");
  } else if (++spittings_ % spittingsPerLine == 0) {
    TWFlogger::Printf(ControlLog(), "SpittingOnIdle Exec count:%d", spittings_);
  }
}

void IdleCare::FollowSpitting() {
  // TWHC_SpittingStatus returns true when all heads are done. Simulated heads tell nothing, so their spitting
  // just takes half a second.
  constexpr int simulatedMs = 500, longestMs = 1000;
  const std::int64_t elapsedMs = sinceSpitting_.ElapsedMs();
  if (HeadSimulation ? elapsedMs >= simulatedMs : TWHC_SpittingStatus()) {
    SpittingRunning = 0;
  } else if (elapsedMs >= longestMs) {
    TWFlogger::Printf(ControlLog(), "Abort spittingOnIdle%s", TWHC_Spitting(Spitting::abort) ? "" : " error");
    SpittingRunning = 0;
  }
}

void IdleCare::ForgetSpitting() {
  sinceSpitting_.Start();
  // A job's spitting sets `SpittingRunning` too, and is left alone.
  if (std::exchange(hasSpat_, false) && SpittingRunning.exchange(0) != 0) LockPanel(false);
}
