// The motions of a servo drive that last for as long as they are asked for: jog and torque.

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

/// Where a jog and a torque differ.
struct ServoDrive::Held {
  const char* name;
  Mode mode;
  TWFdriverError notStarted;
  const char *modeLabel, *startLabel, *runLabel;  ///< for a fault in that phase
};

void ServoDrive::FollowHeldRequest() {
  static constexpr Held jog = {
      "Jog", modeVelocity, errorJogNotStarted, "Jog wait opmode", "Jog wait exec", "Jog wait release",
  };
  static constexpr Held torque = {
      "Torque",
      modeTorque,
      errorTorqueNotStarted,
      "Torque wait opmode",
      "Torque wait exec",
      "Torque wait release",
  };
  const bool isJog = CurrentMotion() == TWFmotion::jog;
  const Phase phase = GetPhase();
  if (phase == Phase::haltAck || phase == Phase::haltWait) return StepHalt();
  // What is asked for from here on is the next request.
  if (phase == Phase::end) {
    Log(logProgress, "%s", isJog ? make_.jogEndText : "Torque Execution done");
    return End();
  }
  if (phase == Phase::waitEnd && !isJog) return Go(Phase::end);

  TakeOver(0, request_);
  if (request_.on) Signal(0, request_.ticket);
  StepHeld(isJog ? jog : torque);
}

void ServoDrive::StepHeld(const Held& held) {
  constexpr int longestStartMs = 500;
  switch (GetPhase()) {
    case Phase::init:
      TakeHeldValue();
      SendHeldValue(false);
      return PowerUpHeld();
    case Phase::waitMode:
      if (HaltIfAsked()) return;
      if (IsReleased()) return Go(Phase::end);
      if (IsInMode(held.mode)) {
        Log(logSteps, "%s OpMode", held.name);
        TakeHeldValue();
        SendHeldValue(true);
        return Go(Phase::waitStart);
      }
      if (Shows(status::error)) return FailByFault(held.modeLabel);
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
      if (IsReleased()) return Go(Phase::end);
      return IsHaltAsked() ? EndHalted() : PowerUpHeld();
  }
}

void ServoDrive::RunHeld(const Held& held) {
  const bool isJog = CurrentMotion() == TWFmotion::jog;
  if (HaltIfAsked()) {
    // The drive stops by itself.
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
  // After a short touch the drive may still show the motor as standing, and turn it in a moment.
  const bool isNew = IsStatusNew();
  if (!IsReleased()) {
    TakeHeldValue();
    SendHeldValue(true);
    return Go(Phase::run);
  }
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
  jogSpeed_ = highest != 0 ? std::min(speed, highest) : speed;
  isForward_ = axis_.jogDirection != directionReverse;
  isJogStepNew_ = false;  // a step from before was not meant for this jog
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
    adjustPeriod_.Reset();
    AdjustJogSpeed();
  } else if (!IsJogAdjusted() && wanted != jogSpeed_) {
    jogSpeed_ = WithinJogLimits(wanted);
    // A speed that another thread has asked for since stays.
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
  const std::int64_t stepSize = 5 * std::int64_t{axis_.maxJogSpeed} / 512;  // about 1 %
  const std::int64_t stepped = std::abs(std::int64_t{jogSpeed_}) + jogStep_ * stepSize;
  // A step never reverses the motor, even where the limits have both signs.
  const std::int32_t magnitude = std::max(WithinJogLimits(stepped), 0);
  axis_.jogSpeed = jogSpeed_ = jogSpeed_ < 0 ? -magnitude : magnitude;
  SendHeldValue(true);
}

std::int32_t ServoDrive::WithinJogLimits(std::int64_t speed) const {
  const std::int64_t lowest = axis_.minJogSpeed, highest = axis_.maxJogSpeed;
  return static_cast<std::int32_t>(std::min(std::max(speed, lowest), highest));
}
