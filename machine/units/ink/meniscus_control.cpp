#include "machine/units/ink/meniscus_control.h"

#include <algorithm>
#include <cmath>

#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/words/job_state.h"

namespace {

// All pressures are a vacuum in mbar.
constexpr int leastVacuum = 100;          ///< what the vacuum tank needs before the control begins
constexpr double highestOutput = 150;     ///< the highest set point for the regulator
constexpr double largestCorrection = 20;  ///< a larger correction is cut to this, and counts as too large
constexpr int largestTargetStep = 9;      ///< when the target changes by more, the correction begins anew

constexpr int periodMs = 2000;     ///< the time from one correction to the next
constexpr int settlingMs = 3000;   ///< the time that the pressure gets to settle after a pause
constexpr int mostOverflows = 10;  ///< how many corrections in a row may be too large

/// Returns true when the tanks are connected with the vacuum. The pressure unit has one valve for all inks.
bool NegativeValveIsOpen() {
  return Plotter.inkSupply.negativeValve[0];
}

}  // namespace

bool MeniscusControl::Run(bool unitRuns) {
  const int target = INK_TargetMeniscus();
  // The operator can switch the controller off. The regulator then gets the target without a correction. But
  // while the operator calibrates the meniscus sensor, he sets the pressure himself.
  if (!pmu_.controller.enabled) {
    if (!pmu_.calibrationHold) pmu_.SetMeniscusOutputMbar(target);
    PID_ResetState(pmu_.controller);
    overflows_ = 0;
    return true;
  }

  switch (state_.Get()) {
    case State::waiting:
      if (!unitRuns || pmu_.negativeTank.GetValue() < leastVacuum) break;
      pmu_.SetMeniscusOutputMbar(target);
      state_.Go(State::init);
      break;
    case State::init:
      // The regulator has just been set to the target. Its first correction follows after two periods at the
      // earliest: one passes in this state, and one in `running`.
      SetUpController();
      if (state_.After(periodMs)) state_.Go(State::running);
      break;
    case State::running:
      if (!MustPause()) return Control(target);
      state_.Go(State::paused);
      break;
    case State::paused:
      if (!MustPause()) state_.Go(State::disabled);
      break;
    case State::disabled:
      // The pause is over, but the pressure first gets some time to settle under vacuum. For that only the
      // valve matters. The state `running` looks for all reasons to pause before it corrects anything.
      if (!NegativeValveIsOpen()) {
        state_.Go(State::paused);
      } else if (state_.After(settlingMs)) {
        state_.Go(State::running);
      }
      break;
  }
  return true;
}

bool MeniscusControl::MustPause() const {
  // During a pause the regulator keeps its last set point, or gets one from the fill-up, the fault or the
  // calibration that has caused the pause.
  return JobRuns() || !NegativeValveIsOpen() || ThePlotter->ink.fillUpMask != 0 || pmu_.fault ||
         pmu_.calibrationHold;
}

void MeniscusControl::SetUpController() {
  // The target goes straight to the regulator, as the controller's feed-forward. The integral term alone
  // makes up for the regulator's error.
  TWFpid& pid = pmu_.controller;
  pid.kp = 0;
  pid.ki = 0.1;
  pid.kff = 1;
  pid.SetLimits(0, highestOutput);
  PID_ResetState(pid);
}

bool MeniscusControl::Control(int target) {
  TWFpid& pid = pmu_.controller;
  // The correction was found for the old target. After a large change of the target it begins anew at 0.
  if (std::abs(target - lastTarget_) > largestTargetStep) PID_ResetState(pid);
  PID_SetSetPoint(pid, target);
  lastTarget_ = target;
  // A correction is due once in each period, when `After` returns true.
  if (!state_.After(periodMs)) return true;

  pmu_.SetMeniscusOutputMbar(pid.Compute(pmu_.MeniscusMbar(), target));
  // The regulator's set point is the target plus the integral term, so this term is the correction. When it
  // was too large, that is counted, and the next correction begins at the limit.
  overflows_ = std::abs(pid.iTerm) > largestCorrection ? overflows_ + 1 : 0;
  pid.iTerm = std::clamp<double>(pid.iTerm, -largestCorrection, largestCorrection);

  // The statistics keep the lowest and the highest reading, in 1/100 mbar.
  const auto reading = plat::clamp_to_integer<std::int32_t>(pmu_.meniscus.GetValue());
  if (reading < pmu_.lowestMeniscus) pmu_.lowestMeniscus = reading;
  if (reading > pmu_.highestMeniscus) pmu_.highestMeniscus = reading;

  if (overflows_ > mostOverflows) {
    overflows_ = 0;
    PID_ResetState(pid);
    return false;
  }
  if (Overflows()) {  // the last correction was too large, so the controller's values are logged
    TWFlogger::Printf(AutomatLog(), "Fb: %.2f, Diff: %.2f, Int: %.2f, out: %.2f", pmu_.MeniscusMbar(),
                      pid.error.load(), pid.iTerm.load(), pmu_.meniscusOutput.GetRaw() / 100.0);
  }
  return true;
}
