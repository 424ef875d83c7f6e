// The motions of a servo drive that last for as long as they are asked for: jog and torque.

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

/// What differs between a jog and a torque.
struct ServoDrive::Held {
  const char* name;
  Mode mode;
  TWFdriverError notStarted;
  /// The labels for FailByFault in the phases `waitMode`, `waitStart` and `run`.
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
  // A released torque ends without waiting until the motor stands.
  if (phase == Phase::waitEnd && !isJog) return Go(Phase::end);

  // The motion follows the newest request. Whoever waits for that is let go, because the motion has begun.
  TakeOver(0, request_);
  if (request_.on) Signal(0, request_.ticket);
  StepHeld(isJog ? jog : torque);
}

void ServoDrive::StepHeld(const Held& held) {
  constexpr int longestStartMs = 500;
  switch (GetPhase()) {
    case Phase::init:
      // Speed or torque stays 0 until the drive is in the mode of this motion.
      TakeHeldValue();
      SendHeldValue(false);
      return PowerUpHeld();
    case Phase::waitMode:
      if (HaltIfAsked()) return;
      // The motor has not begun to turn, so a release ends the motion at once.
      if (IsReleased()) return Go(Phase::end);
      if (IsInMode(held.mode)) {
        Log(logSteps, "%s OpMode", held.name);
        TakeHeldValue();
        SendHeldValue(true);
        return Go(Phase::waitStart);
      }
      if (Shows(status::error)) return FailByFault(held.modeLabel);
      // The mode was ordered at the end of the power-up. This repeats the order if the drive has not
      // followed.
      std::ignore = OrderMode(held.mode);
      return LimitPowerUp(held.notStarted);
    case Phase::waitStart:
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
      // The drive still powers up. No motor turns yet that a release or a halt would have to stop.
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
  if (isJog) TendJog(GetPhase() == Phase::run);
}

void ServoDrive::WaitForJogEnd() {
  // After a short touch the drive may still show that the motor stands, because it has yet to begin to turn.
  // So only a new status tells the end.
  const bool isNew = IsStatusNew();
  if (!IsReleased()) {
    // The jog was requested again while the motor slows down.
    TakeHeldValue();
    SendHeldValue(true);
    return Go(Phase::run);
  }
  // A motor also stands after the drive has stopped it with an error. Then the motion has failed.
  const bool hasError = Shows(status::error);
  if (isNew && Shows(status::acknowledged) && !(hasError && HasStoppedItself())) return Go(Phase::end);
  if (hasError) return FailByFault("Jog wait end");
  if (HasJogEndTimedOut()) Fail(errorJogTimeout);
}

// Values

void ServoDrive::TakeHeldValue() {
  if (CurrentMotion() == TWFmotion::torque) {
    torque_ = axis_.torqueSetPoint;
    isForward_ = axis_.torqueDirection != directionReverse;
    return;
  }
  const std::int32_t speed = axis_.jogSpeed, highest = axis_.maxJogSpeed;
  // Without a `maxJogSpeed` the speed is not limited here.
  jogSpeed_ = highest != 0 ? std::min(speed, highest) : speed;
  isForward_ = axis_.jogDirection != directionReverse;
  isJogStepNew_ = false;  // a step that was set before this moment is not meant for this jog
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
  if (isJogStepNew_ && isJogStepNew_.exchange(false)) {
    // The step takes effect at once. A make that repeats steps does so one period later.
    adjustPeriod_.Reset();
    AdjustJogSpeed();
  } else if (!IsJogAdjusted() && wanted != jogSpeed_) {
    jogSpeed_ = WithinJogLimits(wanted);
    // The axis's word shall show the limited speed, unless another thread has asked for a new one since.
    std::ignore = axis_.jogSpeed.compare_exchange(wanted, jogSpeed_);
    Log(logWords, "Jog speed changed (%d)", jogSpeed_);
  }
  SendHeldValue(true);
}

void ServoDrive::SetJogStep(int /*axis*/, std::int32_t step) {
  jogStep_ = step;
  isJogStepNew_ = true;
}

void ServoDrive::AdjustJogSpeed() {
  const std::int64_t stepSize = 5 * std::int64_t{axis_.maxJogSpeed} / 512;  // about 1 % of the highest speed
  const std::int64_t stepped = std::abs(std::int64_t{jogSpeed_}) + jogStep_ * stepSize;
  // The limits may allow both signs, but a step never reverses the motor.
  const std::int32_t magnitude = std::max(WithinJogLimits(stepped), 0);
  axis_.jogSpeed = jogSpeed_ = jogSpeed_ < 0 ? -magnitude : magnitude;
  SendHeldValue(true);
}

std::int32_t ServoDrive::WithinJogLimits(std::int64_t speed) const {
  const std::int64_t lowest = axis_.minJogSpeed, highest = axis_.maxJogSpeed;
  // Unlike std::clamp, this also works when the lowest speed lies above the highest.
  return static_cast<std::int32_t>(std::min(std::max(speed, lowest), highest));
}
