#include "machine/units/rolls/vxk_unwinder.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "platform/number.h"

namespace {

// Limits and step of the target torque, in %.
constexpr double lowestTarget = 20, highestTarget = 100, targetStep = 5;

bool AreCoversOpen() {
  return Plotter.carriageHalt != 0 || Plotter.media.halt != 0;
}

double Distance(const TWFaxis& axis, std::int32_t from, std::int32_t to) {
  return std::abs(static_cast<double>(axis.Way(from, to)));
}

}  // namespace

void VXK_UnwinderTask::Run() {
  FollowJogKeys();
  if (belt_.State() == axisHoming) marks_.reset();  // the belt's position is set anew
  if (Plotter.emergencyHalt != 0) {
    drive_->power = 0;
    if (Parm("UnwinderOn").IsOn()) Parm("UnwinderOn").SetInt(0);  // the roll is not held again afterwards
    return;
  }
  FollowHalts();
  if (drive_->errorCode != 0) ResetFault();

  const VxkWords& selectors = plotter_.vxk;
  const int direction = selectors.unwinderForward - selectors.unwinderReverse;
  if (direction == 0) ForgetDirection();
  if (isStoppedByCover_) {
    Stop();
    search_.Go(Search::idle);
  } else if (direction == 0) {
    JogByKeys();
  } else if (selectors.unwinderFeed != 0) {
    Feed(direction);
  } else {
    VXK_UnwinderTension(direction);
  }
}

void VXK_UnwinderTask::FollowJogKeys() {
  const bool isStopped = Plotter.emergencyHalt != 0 || AreCoversOpen() || drive_->fault != 0;
  jogsByKey_ = jogKey_.Moves(Key() != 0, isStopped);
}

int VXK_UnwinderTask::Key() const {
  const bool forward = roll_.jogForward != 0 || roll_.jogForwardRequest != 0;
  const bool reverse = roll_.jogReverse != 0 || roll_.jogReverseRequest != 0;
  return forward - reverse;
}

void VXK_UnwinderTask::FollowHalts() {
  constexpr int afterClosingMs = 1500;
  const bool isHalted = AreCoversOpen();
  if (isHalted) isStoppedByCover_ = true;
  if (closedTimer_.TickIfEnabled(isStoppedByCover_ && !isHalted, afterClosingMs)) isStoppedByCover_ = false;
}

void VXK_UnwinderTask::ResetFault() {
  // The error code stays until the next request.
  constexpr int pauseMs = 1000;
  if (wasReset_ && resetTimer_.ElapsedMs() < pauseMs) return;
  drive_.driver->ResetFault();
  wasReset_ = true;
  resetTimer_.Start();
}

void VXK_UnwinderTask::Stop() const {
  if (drive_.IsJogging()) drive_.Jog(false);
  if (drive_.driver->IsTorqueActive()) drive_.driver->Torque(false, keepValue, keepValue, keepValue);
  drive_->power = 0;
}

void VXK_UnwinderTask::Jog(bool forward, std::int32_t speed) const {
  drive_.Jog(true, forward ? directionForward : directionReverse, speed, acceleration, deceleration);
}

void VXK_UnwinderTask::JogByKeys() const {
  constexpr int speed = 100;
  const int key = jogsByKey_ ? Key() : 0;
  // A roll that the diagnostics page has enabled is held between two jogs, until it fails or loses its power.
  const bool isHeldByHand = Parm("UnwinderOn").IsOn() && drive_->errorCode == 0;
  if (key == 0 && !isHeldByHand) return Stop();

  const int wanted = key == 0 ? 0 : speed;
  const bool isSo = drive_.IsBusy() && drive_->jogSpeed == wanted &&
                    (key == 0 || (drive_->jogDirection == directionForward) == (key > 0));
  if (!isSo) Jog(key >= 0, wanted);
}

void VXK_UnwinderTask::ForgetDirection() {
  searchedDirection_ = 0;
  wasFeeding_ = false;
  search_.Go(Search::idle);
  SetMachineWarning(warningBuiltinUnwinderNotReady, false);
  Plotter.unwinder.targetTorque = 5;
  // The keys may turn the roll now, or somebody change it.
  roll_.startDiameter = 0;
  roll_.torqueCorrection = 1;
  marks_.reset();
}

// Feeding

void VXK_UnwinderTask::Feed(int direction) {
  roll_.tensionMode = 0;
  if (!std::exchange(wasFeeding_, true)) {
    TWFlogger::Printf(AutomatLog(), "Unwinder disable torque mode to enter in fold mode");
    marks_.reset();
    drive_.driver->Torque(false, keepValue, keepValue, keepValue);
  }
  if (direction != searchedDirection_) {
    SetMachineWarning(warningBuiltinUnwinderNotReady, true);
    SearchLoop(direction);
  } else if (!belt_ || HasMachineWarning(warningBuiltinUnwinderNotReady) || drive_->ready == 0) {
    drive_->power = 0;
  } else {
    KeepLoop();
  }
}

/// Lifts the loop off its sensor and lowers it onto it again, which only works in the right direction.
void VXK_UnwinderTask::SearchLoop(int direction) {
  constexpr int speed = 50, longestMs = 3000;
  const bool isLoopDown = roll_.lowerSensor != 0;
  switch (search_.Get()) {
    case Search::idle:
      Jog(isLoopDown ? direction < 0 : direction > 0, speed);
      return search_.Go(isLoopDown ? Search::open : Search::close);
    case Search::open:
      if (!isLoopDown) {
        drive_->jogSpeed = -drive_->jogSpeed;
        return search_.Go(Search::close);
      }
      break;
    case Search::close:
      if (isLoopDown) {
        drive_.Jog(false);
        return search_.Go(Search::done);
      }
      break;
    case Search::done:
    case Search::error:
      drive_.Jog(false);
      SetMachineWarning(warningBuiltinUnwinderNotReady, search_.Is(Search::error));
      searchedDirection_ = direction;
      return search_.Go(Search::idle);
  }
  if (search_.HasLasted(longestMs)) search_.Go(Search::error);
}

void VXK_UnwinderTask::KeepLoop() {
  AdaptFeedSpeed();
  drive_->power = 1;
  Jog(plotter_.vxk.unwinderForward != 0, roll_.lowerSensor != 0 ? 0 : feedSpeed_);
}

void VXK_UnwinderTask::AdaptFeedSpeed() {
  if (roll_.lowerSensor != 0) {
    constexpr int slowest = 300, atFullAdvance = 1100;  // rpm
    constexpr double headLength = 108;                  // mm
    const double advance = YLength(CurrentJob.firstAdvance);
    const double fullAdvance = Parm("HeadsLayout.HeadsPerColor").GetInt() * headLength;
    feedSpeed_ = std::max(slowest, plat::to_integer<int>(atFullAdvance * advance / fullAdvance).value_or(0));
    if (std::exchange(isFeedSpeedNew_, false)) {
      TWFlogger::Printf(AutomatLog(), "Initial unwinder speed=%d, y_advance_mm=%.2f", feedSpeed_, advance);
    }
    return;
  }
  // The loop is up: the roll falls behind the belt.
  constexpr int stepMs = 500, step = 50, fastest = 2600;
  const TWFaxisState state = belt_.State();
  const bool isBeltRunning =
      (state == axisJogging && belt_.IsJogging()) || (state == axisMoving && belt_.IsMoving());
  if (isBeltRunning && speedStepTimer_.Tick(stepMs) && drive_->jogSpeed < fastest) feedSpeed_ += step;
  isFeedSpeedNew_ = true;
}

// Tension

void VXK_UnwinderTask::VXK_UnwinderTension(int direction) {
  constexpr std::int32_t ramp = 10000;
  TWFdrv& driver = *drive_.driver;
  roll_.tensionMode = 1;
  wasFeeding_ = false;
  search_.Go(Search::idle);
  if (drive_->fault != 0) return driver.Torque(false, directionReverse, 0, ramp);

  const TWFdirection pull = direction > 0 ? directionForward : directionReverse;
  if (!driver.IsTorqueActive() && !TheApp->debugAutomation && !TheApp->noAutomation) {
    driver.Torque(true, pull, 0, ramp);
  }
  StepTargetByKeys(direction);
  if (JobRuns()) {
    EstimateDiameter();
  } else {
    drive_->torqueDirection = pull;
  }

  const double correction = std::clamp<double>(roll_.torqueCorrection, 0.1, 1);
  roll_.torqueCorrection = correction;
  VXK_SetUnwinderTorque(
      plat::clamp_to_integer<int>(std::max(lowestTarget, Plotter.unwinder.targetTorque * correction)));
  VXK_CheckUnwinderDirection();
}

void VXK_UnwinderTask::StepTargetByKeys(int direction) {
  const double before = Plotter.unwinder.targetTorque;
  double target = std::clamp(before, lowestTarget, highestTarget);
  const bool isMore = Key() > 0, isLess = Key() < 0;
  if (!std::exchange(wasKeyPressed_, isMore || isLess)) {
    if (isMore) {
      target += targetStep;
      TWFlogger::Printf(AutomatLog(), "direction: %d, Torque %d%%", direction, static_cast<int>(target));
    }
    if (isLess) {
      target -= targetStep;
      TWFlogger::Printf(AutomatLog(), "direction: %d, Torque: %d%%", direction, static_cast<int>(target));
    }
  }
  // Only a change is written, as the operator may be entering a target.
  target = std::clamp(target, lowestTarget, highestTarget);
  if (target != before) Plotter.unwinder.targetTorque = target;
}

/// Estimates the diameter from how far belt and roll have turned, whenever both rest between two passes.
void VXK_UnwinderTask::EstimateDiameter() {
  constexpr int rollAtRest = 16, beltAtRest = 5;  // rpm
  constexpr double shortestWay = 1500;            // counts
  constexpr int settlingSteps = 2, settlingMs = 100;
  const TWFaxis& belt = belt_.Words();
  const bool standStill =
      belt.ended != 0 && std::abs(drive_->speed) < rollAtRest && belt.speed < beltAtRest && JobIsPrinting();
  // Each drive tells its state, speed and position in messages of their own, and one may be late.
  if (!restTimer_.TickIfEnabled(standStill, settlingMs)) return;

  const Marks now{belt.position, drive_->position};
  if (!marks_) marks_ = now;
  const double beltWay = Distance(belt, marks_->belt, now.belt);
  const double rollWay = Distance(drive_.Words(), marks_->roll, now.roll);
  if (beltWay <= shortestWay || rollWay <= shortestWay) return;
  marks_ = now;
  TWFlogger::Printf(AutomatLog(), "+++++ *** delta_b=%.0f delta_u=%.0f", beltWay, rollWay);

  if (roll_.torqueCorrectionCount > settlingSteps) {
    TakeDiameter(YLength(beltWay) / (rollWay / roll_.countsPerRevolution) / std::numbers::pi);
  }
  roll_.torqueCorrectionCount.fetch_add(1);
  const double correction = roll_.torqueCorrection;
  TWFlogger::Printf(AutomatLog(), "+++++ *** K Torque correction = %.3f Torque=%.3f, %d", correction,
                    Plotter.unwinder.targetTorque * correction, drive_->torqueSetPoint.load());
}

/// The torque shrinks with the roll, so that the media's tension stays.
void VXK_UnwinderTask::TakeDiameter(double diameter) const {
  constexpr double smallest = 50;  // mm
  const std::int32_t start = roll_.startDiameter;
  if (start == 0) {
    roll_.torqueCorrection = 1;
    if (diameter > smallest) {
      roll_.startDiameter = plat::clamp_to_integer<std::int32_t>(diameter);
      TWFlogger::Printf(AutomatLog(), "+++++ *** Unwinder StartDiameter=%.2lf             INIT", diameter);
    } else {
      TWFlogger::Printf(AutomatLog(), "+++++ WRONG  Unwinder StartDiameter=%.2lf  WROMG   INIT", diameter);
    }
  } else if (diameter > smallest) {
    roll_.diameter.SetValue(diameter);
    roll_.torqueCorrection = diameter / start;
    TWFlogger::Printf(AutomatLog(), "+++++ *** Unwinder diameter=%.2lf StartDiameter=%d CALCULATE", diameter,
                      start);
  } else {
    TWFlogger::Printf(AutomatLog(), "+++++ WRONG  Unwinder KCalc=%.2lf  WROMG   CALCULATE", diameter);
  }
}

void VXK_UnwinderTask::VXK_SetUnwinderTorque(int percent) {
  // The drive counts in 0.1 % of its own torque, of which 16 % are the unwinder's 100.
  constexpr int cyclesPerLine = 500;
  const int wanted = plat::clamp_to_integer<int>(percent * 1.6);
  const int limit = std::max(0, plat::clamp_to_integer<int>(Plotter.unwinder.maxTargetTorque * 10));
  if (wanted > limit && ++clampedCycles_ == cyclesPerLine) {
    clampedCycles_ = 0;
    if (limit > 0) {
      TWFlogger::Printf(AutomatLog(), "ERROR Unwind TORQUE VALUE over MAX : %d MAX: %d ", wanted, limit);
    } else {
      TWFlogger::Printf(AutomatLog(), "ERROR Unwind TORQUE VALUE negative : %d", wanted);
    }
  }
  const bool mayPull = MachineState == MachineStateCode::ready && Plotter.emergencyHalt == 0 && !ErrorBoxOpen;
  drive_->torqueSetPoint = mayPull ? std::min(wanted, limit) : 0;
}

/// A roll that keeps turning while the belt stands pulls the wrong way, or has no media to pull at.
void VXK_UnwinderTask::VXK_CheckUnwinderDirection() {
  constexpr int sampleMs = 1000, mostSeconds = 14;
  constexpr double freeRun = 0.05;  // revolutions a sample
  if (belt_.IsJogging() || JobIsPrinting() || !freeRunTimer_.Tick(sampleMs)) return;

  const std::int32_t position = drive_->position, before = std::exchange(freeRunMark_, position);
  if (before == 0) return;
  if (Distance(drive_.Words(), before, position) / roll_.countsPerRevolution <= freeRun) {
    freeRunSeconds_ = 0;
    return;
  }
  TWFlogger::Printf(AutomatLog(), "CheckTorqueDirOk,FreeRevCounter:%d", ++freeRunSeconds_);
  if (freeRunSeconds_ <= mostSeconds) return;
  TheApp->RaiseErrorText(errorUnwinderDirection, {});
  freeRunSeconds_ = 0;
  freeRunMark_ = 0;
  TWFlogger::Printf(AutomatLog(), "ERROR: CheckTorqueDirOk Wrong direction detected");
}
