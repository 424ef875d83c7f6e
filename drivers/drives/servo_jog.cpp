// The motions of a servo drive that last for as long as they are asked for: jog and torque.

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

/// What differs between the two held motions, jog and torque. They are called held because each lasts until
/// its request is withdrawn.
struct ServoDrive::Held {
  const char* name;
  Mode mode;
  TWFdriverError notStarted;  ///< the error when the drive does not begin the motion
  /// What the log says when the drive shows an error in the phases `waitMode`, `waitStart` and `run`.
  const char *modeLabel, *startLabel, *runLabel;
};

void ServoDrive::FollowHeldRequest() {
  static constexpr Held jog = {
      .name = "Jog",
      .mode = modeVelocity,
      .notStarted = errorJogNotStarted,
      .modeLabel = "Jog wait opmode",
      .startLabel = "Jog wait exec",
      .runLabel = "Jog wait release",
  };
  static constexpr Held torque = {
      .name = "Torque",
      .mode = modeTorque,
      .notStarted = errorTorqueNotStarted,
      .modeLabel = "Torque wait opmode",
      .startLabel = "Torque wait exec",
      .runLabel = "Torque wait release",
  };
  const bool isJog = CurrentMotion() == TWFmotion::jog;
  const Phase phase = GetPhase();
  if (phase == Phase::haltAck || phase == Phase::haltWait) return StepHalt();
  // A motion at its end takes no newer request over. Such a request is the next motion.
  if (phase == Phase::end) {
    Log(logProgress, "%s", isJog ? make_.jogEndText : "Torque Execution done");
    return End();
  }
  // A released torque ends at once, and its motor runs out without torque. Only a jog waits until the motor
  // stands.
  if (phase == Phase::waitEnd && !isJog) return Go(Phase::end);

  // The motion follows the newest request, which can also be the release. A jog or torque lasts until it is
  // released, so whoever requests one does not wait for its end. He is let go in the first cycle, while the
  // drive still powers up. In later cycles this lets go whoever has requested the same motion anew, and
  // otherwise does nothing.
  TakeOver(0, request_);
  if (request_.on) LetWaitersGo(0, request_.ticket);
  StepHeld(isJog ? jog : torque);
}

void ServoDrive::StepHeld(const Held& held) {
  constexpr int longestStartMs = 500;
  // What a release or a halt does depends on how far the motion has got:
  // - While the drive powers up, either of them ends the motion at once.
  // - In `waitMode` a release still does so, because the motor does not turn yet. But the drive has its power
  //   by now. From here on a halt is an order to the drive, and the motion ends when the drive has carried it
  //   out.
  // - In `waitStart` the drive already has its speed or torque. So a release waits for the phase `run`, which
  //   takes the speed or torque back.
  switch (GetPhase()) {
    case Phase::init:
      // The speed or torque that is sent stays 0 until the drive is in the mode of this motion. PowerUpHeld
      // powers the drive up, which takes several cycles, and then enters the phase `waitMode`. That phase
      // takes the value once more and sends it.
      TakeHeldValue();
      SendHeldValue(false);
      return PowerUpHeld();
    case Phase::waitMode:
      if (HaltIfAsked()) return;
      if (IsReleased()) return Go(Phase::end);
      if (IsInMode(held.mode)) {
        Log(logSteps, "%s OpMode", held.name);
        TakeHeldValue();  // the speed or torque may have changed while the drive powered up
        SendHeldValue(true);
        return Go(Phase::waitStart);
      }
      if (Shows(status::error)) return FailByFault(held.modeLabel);
      // The mode was ordered at the end of the power-up. This repeats the order if the drive has not
      // followed.
      std::ignore = OrderMode(held.mode);
      return LimitPowerUp(held.notStarted);
    case Phase::waitStart:
      // The drive has already shown the mode, so this phase usually lasts one cycle. It lasts longer only if
      // the drive has left the mode again.
      if (HaltIfAsked()) return;
      if (IsInMode(held.mode)) return Go(Phase::run);
      if (Shows(status::error)) return FailByFault(held.startLabel);
      if (!HasLasted(longestStartMs)) return;
      if (CurrentMotion() == TWFmotion::jog) Log(logFaults, "Jog Execution Begin Timeout!");
      return Fail(held.notStarted);
    case Phase::run:
      return RunHeld(held);
    case Phase::waitEnd:
      return WaitForJogEnd();
    default:
      // The drive still powers up.
      if (IsReleased()) return Go(Phase::end);
      return IsHaltAsked() ? EndHalted() : PowerUpHeld();
  }
}

void ServoDrive::RunHeld(const Held& held) {
  const bool isJog = CurrentMotion() == TWFmotion::jog;
  if (HaltIfAsked()) {
    // From now on StepHalt waits until the drive has stopped the motor.
  } else if (IsReleased()) {
    SendHeldValue(false);
    Log(logWords, "%s stop", held.name);
    Go(Phase::waitEnd);
  } else if (Shows(status::error)) {
    return FailByFault(held.runLabel);
  } else {
    isJog ? FollowJogSpeed() : FollowTorque();
  }
  // A brand of drive may adjust a running jog in TendJog, as the LXM32 does with new ramps. If the jog was
  // halted or released in this cycle, the phase is no longer `run`, and TendJog is told so.
  if (isJog) TendJog(GetPhase() == Phase::run);
}

void ServoDrive::WaitForJogEnd() {
  // In a jog the drive is in velocity mode, in which the bit `acknowledged` says that the motor stands. After
  // a short touch the drive may still show this bit from before the motor began to turn. So the bit counts
  // only in a status that is newer than the order to stop. IsStatusNew is asked in each cycle, because its
  // time begins with the first call.
  const bool isNew = IsStatusNew();
  if (!IsReleased()) {
    // The jog was requested again while the motor still slows down, and FollowHeldRequest has taken the new
    // request over. So the jog goes on.
    TakeHeldValue();
    SendHeldValue(true);
    return Go(Phase::run);
  }
  // If the drive has stopped the motor by itself because of an error, the jog has failed. Any other error no
  // longer counts once the motor stands.
  const bool hasError = Shows(status::error);
  if (isNew && Shows(status::acknowledged) && !(hasError && HasStoppedItself())) return Go(Phase::end);
  if (hasError) return FailByFault("Jog wait end");
  if (HasJogEndTimedOut()) Fail(errorJogTimeout);
}

// Values

/// Takes the speed or torque and the direction from the axis's words, but sends nothing to the drive yet.
/// Called at the beginning of a jog or torque, when a released jog goes on after all, and in each cycle of a
/// running torque.
void ServoDrive::TakeHeldValue() {
  if (CurrentMotion() == TWFmotion::torque) {
    torque_ = axis_.torqueSetPoint;
    isForward_ = axis_.torqueDirection != directionReverse;
    return;
  }
  const std::int32_t speed = axis_.jogSpeed, highest = axis_.maxJogSpeed;
  // At the beginning of a jog `minJogSpeed` does not count, and neither does a `maxJogSpeed` of 0. A later
  // change of the speed is limited by WithinJogLimits, for which 0 is the highest speed. So an axis whose
  // speed may change during a jog needs a `maxJogSpeed`. Otherwise the change can stop its motor.
  jogSpeed_ = highest != 0 ? std::min(speed, highest) : speed;
  isForward_ = axis_.jogDirection != directionReverse;
  // The setting "AdjustJogSpeed" is a step by which a running jog gets faster or slower. FollowJogSpeed
  // applies a new step once. A step that was set before now does not count as new, so an MKT does not apply
  // it to this jog. An LXM32 applies it all the same, because it repeats each step every 50 ms until the
  // setting is 0 (TendJog).
  isJogStepNew_ = false;
}

void ServoDrive::SendHeldValue(bool isOn) {
  const std::int64_t sign = !isOn ? 0 : isForward_ ? 1 : -1;
  if (CurrentMotion() == TWFmotion::jog) {
    Send(make_.sent.targetVelocity, sign * ToDrive(jogSpeed_));
  } else {
    Send(make_.sent.targetTorque, sign * torque_);
  }
}

void ServoDrive::FollowTorque() {
  const std::int32_t before = torque_;
  TakeHeldValue();
  SendHeldValue(true);
  if (torque_ != before) Log(logWords, "Torque changed (%d)", torque_);
}

void ServoDrive::FollowJogSpeed() {
  isForward_ = axis_.jogDirection != directionReverse;
  std::int32_t wanted = axis_.jogSpeed;
  // The plain look comes first, so that the exchange is made only when there is a new step.
  if (isJogStepNew_ && isJogStepNew_.exchange(false)) {
    // The setting "AdjustJogSpeed" of SetConfig has set a new step, by which the jog gets faster or slower at
    // once. An LXM32 then repeats the step every 50 ms, and the time until the first repetition begins now.
    adjustPeriod_.Reset();
    AdjustJogSpeed();
  } else if (!IsJogAdjusted() && wanted != jogSpeed_) {
    // While no step is set (IsJogAdjusted), the jog follows the axis's word `jogSpeed`.
    jogSpeed_ = WithinJogLimits(wanted);
    // The word shall show the limited speed, unless another thread has asked for a new speed since.
    std::ignore = axis_.jogSpeed.compare_exchange(wanted, jogSpeed_);
    Log(logWords, "Jog speed changed (%d)", jogSpeed_);
  }
  // The jog's direction may have changed, too, and a running motor then turns round. So the speed is sent
  // with its direction in each cycle.
  SendHeldValue(true);
}

void ServoDrive::SetJogStep(int /*axis*/, std::int32_t step) {
  jogStep_ = step;
  isJogStepNew_ = true;
}

void ServoDrive::AdjustJogSpeed() {
  // `jogStep_` says by how many units of `stepSize` the jog gets faster, or slower if it is negative.
  const std::int64_t stepSize = 5 * std::int64_t{axis_.maxJogSpeed} / 512;  // about 1 % of the highest speed
  const std::int64_t stepped = std::abs(std::int64_t{jogSpeed_}) + jogStep_ * stepSize;
  // A negative speed turns the motor against the jog's direction. The step changes only how fast the motor
  // turns, and never reverses it. So the speed keeps its sign, and the magnitude does not go below 0, even if
  // the limits allow that.
  const std::int32_t magnitude = std::max(WithinJogLimits(stepped), 0);
  // The axis's word `jogSpeed` gets the new speed as well, because the jog follows this word again once
  // "AdjustJogSpeed" sets step 0.
  axis_.jogSpeed = jogSpeed_ = jogSpeed_ < 0 ? -magnitude : magnitude;
  SendHeldValue(true);
}

std::int32_t ServoDrive::WithinJogLimits(std::int64_t speed) const {
  const std::int64_t lowest = axis_.minJogSpeed, highest = axis_.maxJogSpeed;
  // Unlike std::clamp, this also has a result when the lowest speed lies above the highest: the highest.
  return static_cast<std::int32_t>(std::min(std::max(speed, lowest), highest));
}
