#include "machine/units/rolls/vxk_unwinder.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "platform/number.h"

namespace {

// The limits of the torque that the operator can ask for, and the step of a key. All are in % of the
// unwinder's highest torque.
constexpr double lowestTarget = 20, highestTarget = 100, targetStep = 5;

bool AreCoversOpen() {
  return Plotter.carriageHalt != 0 || Plotter.media.halt != 0;
}

/// Returns how far the axis has turned between two positions, in encoder counts.
double Distance(const TWFaxis& axis, std::int32_t from, std::int32_t to) {
  return std::abs(static_cast<double>(axis.Way(from, to)));
}

}  // namespace

void VXK_UnwinderTask::Run() {
  FollowBelt();
  FollowJogKeys();
  // A homing sets the belt's position anew, so the noted positions no longer tell how far the belt has moved.
  if (belt_.State() == axisHoming) marks_.reset();
  if (Plotter.emergencyHalt != 0) {
    // The roll stops without a request, because the drive's command "Halt" is bound to `emergencyHalt`.
    drive_->power = 0;
    // The button on the diagnostics page goes off, so that the drive does not hold the roll again afterwards.
    if (Parm("UnwinderOn").IsOn()) Parm("UnwinderOn").SetInt(0);
    return;
  }
  FollowHalts();
  if (drive_->errorCode != 0) ResetFault();

  const int direction = SelectedDirection();
  if (direction == 0) ForgetDirection();
  if (isStoppedByCover_) {
    Stop();
    // If the cover has interrupted SearchLoop, the search begins anew afterwards.
    search_.Go(Search::idle);
  } else if (direction == 0) {
    JogByKeys();
  } else if (plotter_.vxk.unwinderFeed != 0) {
    Feed(direction);
  } else {
    VXK_UnwinderTension(direction);
  }
}

void VXK_UnwinderTask::FollowBelt() {
  // The time in ms for which the idle drive usually keeps its power. The drive takes longer to get its power
  // than a short press of a key lasts. So the first of several short presses may not turn the roll, but the
  // next ones do.
  constexpr int usualPowerTimeout = 500;
  const bool isPulled = ROLL_AreInUse() || belt_.IsBusy() || belt_.IsJogging();
  if (std::exchange(isPulled_, isPulled) == isPulled) return;
  drive_.driver->SetConfig("PowerTimeout", {isPulled ? 0 : usualPowerTimeout});
}

void VXK_UnwinderTask::FollowJogKeys() {
  const bool isStopped = Plotter.emergencyHalt != 0 || AreCoversOpen() || drive_->fault != 0;
  // While the selector names a direction, the keys don't jog the roll, but can change its torque
  // (StepTargetByKeys). A key that is still held when the selector goes to its middle has to be released
  // before it jogs the roll.
  jogsByKey_ = jogKey_.MayMove(Key() != 0, isStopped || SelectedDirection() != 0);
}

int VXK_UnwinderTask::SelectedDirection() const {
  return plotter_.vxk.unwinderForward - plotter_.vxk.unwinderReverse;
}

int VXK_UnwinderTask::Key() const {
  const bool forward = roll_.jogForward != 0 || roll_.jogForwardRequest != 0;
  const bool reverse = roll_.jogReverse != 0 || roll_.jogReverseRequest != 0;
  return forward - reverse;
}

void VXK_UnwinderTask::FollowHalts() {
  // For this time all covers have to be closed before the roll may turn again.
  constexpr int afterClosingMs = 1500;
  const bool isHalted = AreCoversOpen();
  if (isHalted) isStoppedByCover_ = true;
  if (closedTimer_.TickIfEnabled(isStoppedByCover_ && !isHalted, afterClosingMs)) isStoppedByCover_ = false;
}

void VXK_UnwinderTask::ResetFault() {
  // The error code stays until the next motion is requested, so this function is called in every cycle.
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
  constexpr int speed = 100;  // rpm
  // A key that was down when a stop came or ended does not count. It first has to be released.
  const int key = jogsByKey_ ? Key() : 0;
  // The belt would tear the web of a roll that its drive holds. A drive that has failed does not hold its
  // roll either.
  const bool isHeldByButton = Parm("UnwinderOn").IsOn() && !isPulled_ && drive_->errorCode == 0;
  if (key == 0 && !isHeldByButton) return Stop();

  // A new request in every cycle is not needed while the drive does what is wanted.
  const int wanted = key == 0 ? 0 : speed;
  const bool isUnderWay = drive_.IsBusy() && drive_->jogSpeed == wanted &&
                          (key == 0 || (drive_->jogDirection == directionForward) == (key > 0));
  if (!isUnderWay) Jog(key >= 0, wanted);
}

void VXK_UnwinderTask::ForgetDirection() {
  searchedDirection_ = 0;
  plotter_.vxk.unwinderFeedDirection = 0;
  wasFeeding_ = false;
  search_.Go(Search::idle);
  loopDownAt_.reset();
  // The warning stands when SearchLoop has failed or was broken off. Without a direction there is no such
  // search.
  SetMachineWarning(warningBuiltinUnwinderNotReady, false);
  // The operator's target is forgotten too. When the roll next pulls at the media, StepTargetByKeys raises
  // any target below `lowestTarget`, such as this one, to `lowestTarget`.
  Plotter.unwinder.targetTorque = 5;
  // The keys may turn the roll now, or somebody may change it. So nothing that was measured counts any
  // longer.
  roll_.startDiameter = 0;
  roll_.torqueCorrection = 1;
  marks_.reset();
}

// Feeding

void VXK_UnwinderTask::Feed(int direction) {
  roll_.tensionMode = 0;
  if (!std::exchange(wasFeeding_, true)) {
    TWFlogger::Printf(AutomatLog(), "Unwinder disable torque mode to enter in fold mode");
    // The diameter is not estimated while the roll feeds. The estimate begins anew when the roll pulls by its
    // torque again.
    marks_.reset();
    drive_.driver->Torque(false, keepValue, keepValue, keepValue);
  }
  // The search begins anew when the selector names another direction.
  if (direction != searchedDirection_) {
    // The roll does not count as ready before the search has succeeded.
    SetMachineWarning(warningBuiltinUnwinderNotReady, true);
    plotter_.vxk.unwinderFeedDirection = 0;
    // The search turns the roll slowly. A belt that runs faster, and has already used up the loop, would tear
    // the web. So the search waits until the belt stands. Until then the roll has no power, and the belt
    // pulls the web off it. A search that is under way when the belt sets off has `longestPullMs` left to
    // succeed. This time begins only when the belt has taken `spareWeb` out of a loop that was down.
    constexpr int longestPullMs = 200;
    constexpr double spareWeb = 100;  // mm
    const std::int32_t position = Plotter.YEncoderPosition;
    if (roll_.lowerSensor != 0) loopDownAt_ = position;
    const bool hasSpareWeb =
        loopDownAt_ && std::abs(belt_.Words().Way(*loopDownAt_, position)) < YCounts(spareWeb);
    const bool isPulled = !hasSpareWeb && belt_.IsBusy(), isSearching = !search_.Is(Search::idle);
    if (pullTimer_.TickIfEnabled(isPulled && isSearching, longestPullMs)) search_.Go(Search::error);
    isPulled && !isSearching ? Stop() : SearchLoop(direction);
  } else if (!belt_ || HasMachineWarning(warningBuiltinUnwinderNotReady) || drive_->ready == 0) {
    // The roll can't feed. The search has failed, the belt has no drive, or the roll's drive reports a fault
    // or a warning.
    drive_->power = 0;
  } else {
    KeepLoop();
  }
}

void VXK_UnwinderTask::SearchLoop(int direction) {
  constexpr int speed = 50;        // rpm
  constexpr int longestMs = 3000;  // how long each step may take
  const bool isLoopDown = roll_.lowerSensor != 0;
  switch (search_.Get()) {
    case Search::idle:
      // A roll that turns in the selected direction pays media out and so lowers the loop.
      Jog(isLoopDown ? direction < 0 : direction > 0, speed);
      return search_.Go(isLoopDown ? Search::lift : Search::lower);
    case Search::lift:
      if (!isLoopDown) {
        // The roll turns back, with the same speed.
        drive_->jogSpeed = -drive_->jogSpeed;
        return search_.Go(Search::lower);
      }
      break;
    case Search::lower:
      if (isLoopDown) {
        drive_.Jog(false);
        return search_.Go(Search::done);
      }
      break;
    case Search::done:
    case Search::error:
      drive_.Jog(false);
      SetMachineWarning(warningBuiltinUnwinderNotReady, search_.Is(Search::error));
      if (search_.Is(Search::done)) plotter_.vxk.unwinderFeedDirection = direction;
      // Feed does not search again until the operator has turned the selector.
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
    // The loop of media between roll and belt hangs down to its sensor, so the roll stands. The speed at
    // which it will turn next is in proportion to the job's first advance, but never below `slowest`. It is
    // `atFullAdvance` for an advance by the whole length of a colour's heads.
    constexpr int slowest = 300, atFullAdvance = 1100;  // rpm
    constexpr double headLength = 108;                  // mm
    const double advance = YLength(CurrentJob.firstAdvance);
    const double fullAdvance = Parm("HeadsLayout.HeadsPerColor").GetInt() * headLength;
    feedSpeed_ = std::max(slowest, plat::to_integer<int>(atFullAdvance * advance / fullAdvance).value_or(0));
    if (std::exchange(isSpeedToBeLogged_, false)) {
      TWFlogger::Printf(AutomatLog(), "Initial unwinder speed=%d, y_advance_mm=%.2f", feedSpeed_, advance);
    }
    return;
  }
  // The loop is up, which means that the roll is slower than the belt. So the roll gets faster step by step
  // while the belt runs.
  constexpr int stepMs = 500;
  constexpr int step = 50, fastest = 2600;  // rpm
  const TWFaxisState state = belt_.State();
  // True while the belt jogs or moves. During a fault or a homing `state` is neither of the two values below.
  // IsJogging and IsMoving only matter when the motion has ended since `state` was read.
  const bool isBeltRunning =
      (state == axisJogging && belt_.IsJogging()) || (state == axisMoving && belt_.IsMoving());
  if (isBeltRunning && speedStepTimer_.Tick(stepMs) && drive_->jogSpeed < fastest) feedSpeed_ += step;
  isSpeedToBeLogged_ = true;
}

// Tension

void VXK_UnwinderTask::VXK_UnwinderTension(int direction) {
  constexpr std::int32_t ramp = 10000;  // in the drive's unit for the slope of its torque
  TWFdrv& driver = *drive_.driver;
  roll_.tensionMode = 1;
  wasFeeding_ = false;
  search_.Go(Search::idle);
  // This ends the torque. The direction does not matter here, because it is set anew when the torque is
  // switched on.
  if (drive_->fault != 0) return driver.Torque(false, directionReverse, 0, ramp);

  // Here the selector names the direction in which the roll pulls at the media. For a roll that feeds the
  // same selector names the direction in which the roll pays media out. So the operator has to turn this
  // selector too when he changes between feeding and pulling.
  const TWFdirection pull = direction > 0 ? directionForward : directionReverse;
  // The drive begins without torque, and VXK_SetUnwinderTorque then raises it. This request also ends the jog
  // of a roll that has fed until now. A program that runs without devices asks for no torque.
  if (!driver.IsTorqueActive() && !TheApp->debugAutomation && !TheApp->noAutomation) {
    driver.Torque(true, pull, 0, ramp);
  }
  StepTargetByKeys(direction);
  // In a job the roll pulls on in the direction in which it has begun, and outside a job it follows the
  // selector.
  if (JobRuns()) {
    EstimateDiameter();
  } else {
    drive_->torqueDirection = pull;
  }

  // The roll only gets smaller than its start diameter, so a correction above 1 comes from an inexact
  // estimate.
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
  // Only a new press counts, not a key that is held.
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
  // Only a change is written, because the operator may just be entering a target.
  target = std::clamp(target, lowestTarget, highestTarget);
  if (target != before) Plotter.unwinder.targetTorque = target;
}

void VXK_UnwinderTask::EstimateDiameter() {
  constexpr int rollAtRest = 16, beltAtRest = 5;  // rpm
  constexpr double shortestWay = 1500;            // encoder counts
  constexpr int lastUnused = 2, settlingMs = 100;
  const TWFaxis& belt = belt_.Words();
  // A belt that runs back has a negative speed. Then only `ended` tells whether the belt stands.
  const bool standStill =
      belt.ended != 0 && std::abs(drive_->speed) < rollAtRest && belt.speed < beltAtRest && JobIsPrinting();
  // Each drive tells its state, its speed and its position in separate messages, and one of them may be late.
  // So belt and roll have to rest for a moment before their positions count.
  if (!restTimer_.TickIfEnabled(standStill, settlingMs)) return;

  const Marks now{belt.position, drive_->position};
  if (!marks_) marks_ = now;
  const double beltWay = Distance(belt, marks_->belt, now.belt);
  const double rollWay = Distance(drive_.Words(), marks_->roll, now.roll);
  // Short ways add up until they are long enough for an estimate.
  if (beltWay <= shortestWay || rollWay <= shortestWay) return;
  marks_ = now;
  TWFlogger::Printf(AutomatLog(), "+++++ *** delta_b=%.0f delta_u=%.0f", beltWay, rollWay);

  // The first three measurements after PLOTTER_ResetUnwinderTorque are not used. The count begins at 0.
  if (roll_.torqueCorrectionCount > lastUnused) {
    TakeDiameter(YLength(beltWay) / (rollWay / roll_.countsPerRevolution) / std::numbers::pi);
  }
  roll_.torqueCorrectionCount.fetch_add(1);
  const double correction = roll_.torqueCorrection;
  TWFlogger::Printf(AutomatLog(), "+++++ *** K Torque correction = %.3f Torque=%.3f, %d", correction,
                    Plotter.unwinder.targetTorque * correction, drive_->torqueSetPoint.load());
}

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
    // The torque shrinks with the roll, so that the tension of the media stays the same.
    roll_.torqueCorrection = diameter / start;
    TWFlogger::Printf(AutomatLog(), "+++++ *** Unwinder diameter=%.2lf StartDiameter=%d CALCULATE", diameter,
                      start);
  } else {
    TWFlogger::Printf(AutomatLog(), "+++++ WRONG  Unwinder KCalc=%.2lf  WROMG   CALCULATE", diameter);
  }
}

void VXK_UnwinderTask::VXK_SetUnwinderTorque(int percent) {
  // The drive counts its torque in 0.1 % of what the motor can give. The unwinder's highest torque, which is
  // 100 % here, is 16 % of that. `maxTargetTorque` is in % of what the motor can give.
  constexpr double countsPerPercent = 1.6;
  constexpr int cyclesPerLine = 500;  // the log tells only of each 500th cycle with too high a torque
  const int wanted = plat::clamp_to_integer<int>(percent * countsPerPercent);
  const int limit = std::max(0, plat::clamp_to_integer<int>(Plotter.unwinder.maxTargetTorque * 10));
  if (wanted > limit && ++clampedCycles_ == cyclesPerLine) {
    clampedCycles_ = 0;
    if (limit > 0) {
      TWFlogger::Printf(AutomatLog(), "ERROR Unwind TORQUE VALUE over MAX : %d MAX: %d ", wanted, limit);
    } else {
      // The text says "negative", but it is the limit that is 0. So the roll does not pull at all.
      TWFlogger::Printf(AutomatLog(), "ERROR Unwind TORQUE VALUE negative : %d", wanted);
    }
  }
  const bool mayPull = MachineState == MachineStateCode::ready && Plotter.emergencyHalt == 0 && !ErrorBoxOpen;
  drive_->torqueSetPoint = mayPull ? std::min(wanted, limit) : 0;
}

void VXK_UnwinderTask::VXK_CheckUnwinderDirection() {
  constexpr int sampleMs = 1000, mostSeconds = 14;
  constexpr double freeRun = 0.05;  // revolutions in a second; a roll that turns less counts as standing
  // While the belt jogs or a job prints, the roll has to turn. It also turns when the belt makes a single
  // move outside a job, but such a move usually ends before `mostSeconds` are over.
  if (belt_.IsJogging() || JobIsPrinting() || !freeRunTimer_.Tick(sampleMs)) return;

  const std::int32_t position = drive_->position, before = std::exchange(freeRunMark_, position);
  // 0 means that no position was noted before, so there is nothing to compare with.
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
