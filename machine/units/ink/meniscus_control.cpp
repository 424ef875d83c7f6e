#include "machine/units/ink/meniscus_control.h"

#include <algorithm>
#include <cmath>

#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/words/job_state.h"

namespace {

// mbar
constexpr int leastVacuum = 100;  ///< in the tank, for the regulator to work with
constexpr double highestOutput = 150, largestCorrection = 20;
constexpr int largestTargetStep = 9;  ///< when the target changes by more, the correction begins anew

constexpr int periodMs = 2000, settlingMs = 3000;
constexpr int mostOverflows = 10;

bool NegativeValveIsOpen() {
  return Plotter.inkSupply.negativeValve[0];
}

}  // namespace

bool MeniscusControl::Run(bool unitRuns) {
  const int target = INK_TargetMeniscus();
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
  return JobRuns() || !NegativeValveIsOpen() || ThePlotter->ink.fillUpMask != 0 || pmu_.fault ||
         pmu_.calibrationHold;
}

// The target goes straight to the regulator; the integral alone makes up for the regulator's error.
void MeniscusControl::SetUpController() {
  TWFpid& pid = pmu_.controller;
  pid.kp = 0;
  pid.ki = 0.1;
  pid.kff = 1;
  pid.SetLimits(0, highestOutput);
  PID_ResetState(pid);
}

bool MeniscusControl::Control(int target) {
  TWFpid& pid = pmu_.controller;
  if (std::abs(target - lastTarget_) > largestTargetStep) PID_ResetState(pid);
  PID_SetSetPoint(pid, target);
  lastTarget_ = target;
  if (!state_.After(periodMs)) return true;

  pmu_.SetMeniscusOutputMbar(pid.Compute(pmu_.MeniscusMbar(), target));
  overflows_ = std::abs(pid.iTerm) > largestCorrection ? overflows_ + 1 : 0;
  pid.iTerm = std::clamp<double>(pid.iTerm, -largestCorrection, largestCorrection);

  const auto reading = plat::clamp_to_integer<std::int32_t>(pmu_.meniscus.GetValue());
  if (reading < pmu_.lowestMeniscus) pmu_.lowestMeniscus = reading;
  if (reading > pmu_.highestMeniscus) pmu_.highestMeniscus = reading;

  if (overflows_ > mostOverflows) {
    overflows_ = 0;
    PID_ResetState(pid);
    return false;
  }
  if (Overflows()) {
    TWFlogger::Printf(AutomatLog(), "Fb: %.2f, Diff: %.2f, Int: %.2f, out: %.2f", pmu_.MeniscusMbar(),
                      pid.error.load(), pid.iTerm.load(), pmu_.meniscusOutput.GetRaw() / 100.0);
  }
  return true;
}
