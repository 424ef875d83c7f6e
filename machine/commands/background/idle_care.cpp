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

constexpr std::int64_t second = 1000, minute = 60 * second;

[[nodiscard]] bool HasPassed(const IntervalTimer& timer, ParmHandle interval, std::int64_t unit) {
  return timer.ElapsedMs() >= Parm(interval).GetInt() * unit;
}

void LockPanel(bool lock) {
  if (ThePanel != nullptr && ThePanel->IsInputEnabled() == lock) ThePanel->EnableInput(!lock);
}

[[nodiscard]] bool MayUseInk() {
  return !ErrorBoxOpen && !HasMachineWarning(warningInkEmpty | warningInkLow);
}

[[nodiscard]] bool IsOverCapping() {
  return actions::DistanceFromCapping() <= XCounts(0.5);
}

/// Somebody may be taking the heads out at this moment. A cleaning that waited for him would bring them back.
[[nodiscard]] bool RestsInCapping() {
  const std::unique_lock way(CTRL_WayOfHeads(), std::try_to_lock);
  return way.owns_lock() && IsOverCapping();
}

void CountHeaterDown() {
  // A job may begin or end the countdown at any moment.
  std::int32_t left = HeadHeaterCountdown;
  if (left <= 0 || !HeadHeaterCountdown.compare_exchange(left, left - 1) || left > 1) return;
  HEAD_ApplyHeaterSetpoints(false);
  TWFlogger::Printf(ControlLog(), "Head heater 24V off!");
}

[[nodiscard]] bool IsFitForCleaning(int ink) {
  // Where two inks share a main tank, the first speaks for both.
  ink = std::min(ink, TankPartnerOf(ink));
  return INK_IsUsable(ink) && Plotter.inkSupply.mainTankReserve[ink] == 0;
}

/// Returns whether any ink is selected. None is while nothing could bring their pressure back.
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
  for (IntervalTimer* timer : {&recirculation_, &cleaning_, &spitting_}) timer->Start();
}

IdleCare::~IdleCare() {
  RecirculationRunning = 0;
  Plotter.inkSupply.recirculationPulse = 0;
  ForgetSpitting();
}

void IdleCare::DoWhatIsDue() {
  CTRL_TellOfForgottenHeads();
  if (JobRuns() || RemoteMode) {
    recirculation_.Start();
    cleaning_.Start();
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
  constexpr int restoreMs = 9000;
  Pulse();
  const bool runs = RecirculationRunning != 0, pulses = Plotter.inkSupply.recirculationPulse != 0;
  const bool hasPmu = ModelIs(models::withPmu);
  if (!hasPmu) {
    if (pulseBegins_.Check(pulses) && runs) CTRL_OpenInkValves();
    if (pulseEnds_.Check(pulses) && runs) CTRL_CloseInkValves();
  } else if (recirculationBegins_.Check(runs)) {
    TWFlogger::Printf(ControlLog(), "Trig ON recirculation");
    CTRL_CloseInkValves();
  }

  const bool isRestored = hasPmu && ThePlotter->pmu.meniscus.GetValue() / 100 >= INK_TargetMeniscus() - 1;
  if (recirculationEnds_.Check(runs, isRestored, restoreMs)) {
    TWFlogger::Printf(ControlLog(), "Trig Off recirculation, so open valves %s",
                      isRestored ? "after pressure restored " : "for timeout");
    // A fill-up would press ink through them, and opens them itself at its end.
    if (ThePlotter->ink.fillUpMask == 0) CTRL_OpenInkValves();
  }
}

void IdleCare::Recirculate() {
  if (Plotter.inkSupply.recirculationOnIdle == 0 || !MayUseInk() || CTRL_RunsLongFunction()) {
    RecirculationRunning = 0;
  } else if (RecirculationRunning != 0) {
    if (!HasPassed(recirculation_, "InkSupply.Recirculation.OnIdleDuration", second)) return;
    RecirculationRunning = 0;
    TWFlogger::Printf(ControlLog(), "End recirculation");
  } else if (HasPassed(recirculation_, "InkSupply.Recirculation.OnIdleFreq", minute)) {
    TWFlogger::Printf(ControlLog(), "Start recirculation");
    recirculation_.Start();
    RecirculationRunning = 1;
  }
}

// Cleaning

void IdleCare::Clean() {
  const TWFmandate::Scope scope{TWFmandate()};  // before the machine is looked at
  if (MachineState != MachineStateCode::ready || CTRL_IsCoverOpen() ||
      !Parm("InkSupply.OnIdleCleaning.Enable").IsOn() || !MayUseInk() || RecirculationRunning != 0 ||
      CTRL_RunsLongFunction() || !HasPassed(cleaning_, "InkSupply.OnIdleCleaning.Freq", minute) ||
      !(RestsInCapping() || ControlSimulation)) {
    return;
  }
  // The selection is the operator's too, and a cleaning of theirs works with it.
  if (ThePlotter->ink.cleaningRunning == 0 && SelectForCleaning(true)) {
    TWFlogger::Printf(ControlLog(), "Execute cleaningOnIdle");
    LockPanel(true);
    if (!WIPING_CleanHeads(cleaningSoft)) CTRL_TellOfUncappedHeads();
    LockPanel(false);
    SelectForCleaning(false);
  }
  cleaning_.Start();
  ForgetSpitting();
}

// Spitting

void IdleCare::Spit() {
  if (SpittingRunning != 0) {
    FollowSpitting();
  } else if (Parm("InkSupply.Spitting.OnIdleCount").IsOn() && MayUseInk() && RecirculationRunning == 0 &&
             ThePlotter->ink.cleaningRunning == 0 && IsOverCapping() &&
             HasPassed(spitting_, "InkSupply.Spitting.OnIdleFreq", second)) {
    StartSpitting();
  }
  if (SpittingRunning == 0) LockPanel(false);
}

void IdleCare::StartSpitting() {
  constexpr int spittingsPerLine = 100;
  LockPanel(true);
  spitting_.Start();
  hasSpat_ = true;
  SpittingRunning = TWHC_Spitting(Spitting::start);
  if (SpittingRunning == 0) {
    TWFlogger::Printf(ControlLog(), "Execute spittingOnIdle error");
  } else if (++spittings_ % spittingsPerLine == 0) {
    TWFlogger::Printf(ControlLog(), "SpittingOnIdle Exec count:%d", spittings_);
  }
}

void IdleCare::FollowSpitting() {
  constexpr int withoutHeadsMs = 500, longestMs = 1000;
  const std::int64_t elapsedMs = spitting_.ElapsedMs();
  if (HeadSimulation ? elapsedMs >= withoutHeadsMs : TWHC_SpittingStatus()) {
    SpittingRunning = 0;
  } else if (elapsedMs >= longestMs) {
    TWFlogger::Printf(ControlLog(), "Abort spittingOnIdle%s", TWHC_Spitting(Spitting::abort) ? "" : " error");
    SpittingRunning = 0;
  }
}

void IdleCare::ForgetSpitting() {
  spitting_.Start();
  // A job spits too.
  if (std::exchange(hasSpat_, false) && SpittingRunning.exchange(0) != 0) LockPanel(false);
}
