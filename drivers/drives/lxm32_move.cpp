// The moves and jog-positions of a Lexium 32.

#include <cstdlib>
#include <tuple>
#include <utility>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/lxm32_layout.h"

using namespace cia402;

void LXM32::StepMove() {
  if (GetPhase() == Phase::init) return InitMove();
  // The position register was set for the former goal, so it does not tell when the motor is near to the new
  // one.
  if (HasNewGoal()) anticipationMask_ = 0;
  switch (GetPhase()) {
    case Phase::waitPower:
      return WaitForMovePower();
    case Phase::start:
      return StartMove();
    case Phase::waitStart:
      return WaitForAcknowledge();
    case Phase::run:
      return RunMove();
    default:
      // Only the two phases of a quick stop are left.
      return StopQuickly();
  }
}

// The beginning

void LXM32::InitMove() {
  // The drive still halts, or cannot be switched on.
  if (Shows(status::disabled) || Shows(lxm32::statusHalt)) {
    Log(logProgress, "Drive Halted");
    return Fail(errorDriverHalted);
  }
  TakeCurrentLimit();
  anticipationMask_ = 0;
  if (IsJogPosition()) {
    PrepareJogPosition();
  } else {
    Log(logProgress, "%s Move to Pos=%d Speed=%d Enc=%d Acc,Dec=%d,%d", goal_.isRelative ? "Rel" : "Abs",
        goal_.target, axis_.moveSpeed.load(), axis_.position.load(), axis_.moveAcc.load(),
        axis_.moveDec.load());
    if (!AdmitMove(logRegisters)) return;
    PrepareMove();
  }
  // With power and in the right mode, the drive can take the goal at once.
  const bool isReady = Shows(status::readyToMove) && IsInMode(modePosition);
  SetControl(control::enabled | control::immediately | (goal_.isRelative ? control::relative : 0));
  SendGoal();
  isReady ? OfferGoal() : Go(Phase::waitPower);
}

void LXM32::PrepareMove() {
  StartPositionRegister();
  SendMoveSpeed();
  SendRamps(axis_.moveAcc, axis_.moveDec, RampsOf::move);
  if (const std::int32_t distance = axis_.moveExtra; anticipates_ && distance != 0) Anticipate(distance);
}

void LXM32::PrepareJogPosition() {
  const std::int32_t speed = axis_.jogSpeed, acceleration = axis_.jogAcc, deceleration = axis_.jogDec;
  StopPositionRegisters();
  Send(make_.sent.profileVelocity, speed);
  SendRamps(acceleration, deceleration, RampsOf::move);
  Log(logProgress, "%s JogPos Request Speed=%d Acc,Dec=%d,%d Target=%d", DirectionName(axis_.jogDirection),
      speed, acceleration, deceleration, goal_.target);
}

void LXM32::SendMoveSpeed() {
  // A jog-position keeps the speed that it began with.
  if (!IsJogPosition()) Send(make_.sent.profileVelocity, axis_.moveSpeed);
}

// Position registers

void LXM32::StartPositionRegister() {
  StopPositionRegisters();
  const bool goesForward = goal_.target > (goal_.isRelative ? 0 : StatusPosition());
  PositionRegister& chosen = goesForward ? forwardRegister_ : reverseRegister_;
  // With analog outputs, the process data have no place for the commands to the registers.
  if (hasAnalogOutputs_ || !chosen.isEnabled) return;
  WriteIfChanged(chosen.writtenA, chosen.valueA);
  WriteIfChanged(chosen.writtenB, chosen.valueB);
  Send(chosen.command, lxm32::startRegister);
}

void LXM32::StopPositionRegisters() {
  if (hasAnalogOutputs_) return;
  Send(forwardRegister_.command, lxm32::stopRegister);
  Send(reverseRegister_.command, lxm32::stopRegister);
}

void LXM32::Anticipate(std::int64_t distance) {
  const std::int32_t here = StatusPosition();
  const std::int64_t target = std::int64_t{goal_.target} + (goal_.isRelative ? here : 0);
  const bool goesForward = target > here;
  // If the position counter runs over on the way, so does the mark. The mark then does not lie ahead, and the
  // move does not anticipate its end.
  const auto mark = static_cast<std::int32_t>(goesForward ? target - distance : target + distance);
  Send(goesForward ? lxm32::register1 : lxm32::register2, mark);

  const bool isAhead = goesForward ? mark > here : mark < here;
  if (!isAhead) {
    if (goesForward) Log(logProgress, "Anticipation aborted for pos<ant");
    return;
  }
  anticipationMask_ = goesForward ? lxm32::passedRegister1 : lxm32::passedRegister2;
  if (!goal_.isRelative && goesForward) Log(logRegisters, "Position register");
}

bool LXM32::HasPassedAnticipation() const {
  return (Received(lxm32::registerStatus) & anticipationMask_) != 0;
}

// The set-point

void LXM32::WaitForMovePower() {
  constexpr int errorCountsAfterMs = 500;
  if (Shows(status::readyToMove) && OrderMode(modePosition)) {
    Log(logSteps, "Move Driver Power");
    return Go(Phase::start);
  }
  if (Shows(status::error) && HasLasted(errorCountsAfterMs)) return FailByFault("Move (MOVE_WAIT_POWER)");
  LimitPowerUp(errorMoveNotStarted);
}

void LXM32::StartMove() {
  constexpr int longestWaitMs = 1600;
  SendMoveSpeed();
  SendGoal();
  if (IsInMode(modePosition)) {
    Log(logSteps, "Move Start");
    return OfferGoal();
  }
  std::ignore = OrderMode(modePosition);
  if (!HasLasted(longestWaitMs)) return;
  Log(logFaults, "Move Execution OpMode Not Set!");
  ReportRefusedMode();
  Fail(errorMoveNotStarted);
}

/// Gives the drive the goal in this cycle already, if the drive is free for it.
void LXM32::OfferGoal() {
  Go(Phase::waitStart);
  WaitForAcknowledge();
}

void LXM32::WaitForAcknowledge() {
  constexpr int longestStaleRegisterMs = 3000;
  SendMoveSpeed();
  if (IsFreeForSetPoint() && HasPassedAnticipation()) {
    // The drive may still compare the position with the register's former value. So the goal waits. Otherwise
    // those who wait for the move would be let go at once.
    if (!HasLasted(longestStaleRegisterMs)) return;
    Log(logFaults, "Move reg_mask Timeout!");
    return Fail(errorMoveNotStarted);
  }
  const bool isNew = HasNewGoal();
  // If the goal has changed, IsGoalTaken may send the new one.
  const bool isTaken = IsGoalTaken("Move (MOVE_START_ACK)", false);
  if (isNew && !HasNewGoal()) Log(logSteps, "Move Target Updated: %d", goal_.target);
  if (!isTaken) return;

  Log(logSteps, "Move Target Ack %d", StatusPosition());
  // The drive's counter may run over on the way. `counted` is the target as the drive will then show it.
  const std::int64_t target = std::int64_t{goal_.target} + (goal_.isRelative ? origin_ : 0);
  const auto counted = static_cast<std::int32_t>(axis_.Way(0, target));
  lastRequestedPosition_.set(IsJogPosition() ? std::nullopt : std::optional(counted));
  Go(Phase::run);
}

// Under way

void LXM32::RunMove() {
  SendMoveSpeed();
  // HasArrived has to be called in each cycle, so it stands first. A jog-position stays at its limit until it
  // is released or times out.
  const bool hasArrived = HasArrived() && !IsJogPosition();
  // To cut a move short, its request is withdrawn. The next cycle then halts the motor.
  if (isMoveCutShort_ && !IsJogPosition()) Withdraw(0, CurrentRequest(0, TWFmotion::move).ticket);
  if (IsHaltAsked()) {
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised! (%d)", axis_.resetRequest.load());
    AwaitStop(Phase::haltAck);
  } else if (HasNewGoal()) {
    OfferGoal();
  } else if (Shows(lxm32::statusHalt)) {
    // The drive halts although the program has not ordered that.
    Log(logFaults, "Halt status!");
    AwaitStop(Phase::haltWait);
  } else if (!IsReleased() && Shows(status::error)) {
    return FailByFault("Move (MOVE_WAIT)");
  } else if (hasArrived) {
    return EndAtTarget();
  } else if (IsStuck()) {
    return FailByMoveTimeout();
  } else if (IsReleased()) {
    // The jog was released, or is now requested in the other direction. The motor first slows down by the
    // jog's ramp, because a quick stop from full speed would be harsh. At 1 rpm it is slow enough for that.
    Log(logWords, "JogStop!");
    AwaitStop(Phase::quickStopAck);
    constexpr int slowRpm = 1;
    Send(make_.sent.profileVelocity, slowRpm);
  }

  // The motor is near enough to its target that those who wait may go on.
  if (!HasPassedAnticipation()) return;
  anticipationMask_ = 0;
  SignalMove();
  Log(logFaults, "Move Anticipation reg_mask=%d, pos_reg_1=%d, pos_reg_2=%d", Received(lxm32::registerStatus),
      Sent(lxm32::register1), Sent(lxm32::register2));
}

void LXM32::EndAtTarget() {
  if (IsAstray()) return;
  if (goal_.isRelative) {
    Log(logProgress, "Move Target Reached POS:%d ENC:%d RT_ENC:%d", goal_.target, StatusPosition(),
        livePosition_.load());
    return End();
  }
  const std::int64_t miss = DistanceTo(axis_.position);
  if (miss > standstillWindow_ && std::exchange(lastMiss_, miss) != miss) {
    // As long as the distance from the target changes, the motor may still settle.
    return Log(logFaults, "Warning: Move TARGET but position out of window DIFF:%lld",
               static_cast<long long>(miss));
  }
  Log(logProgress, "Move Target Reached POS:%d ENC:%d RT_ENC:%d DIFF:%lld", goal_.target, StatusPosition(),
      livePosition_.load(), static_cast<long long>(miss));
  End();
}

void LXM32::StopQuickly() {
  // The last speed that the drive has told may be from before the motor turned. So it counts only when it is
  // new, or when the motor has had the time for its ramp.
  const bool hasSlowedDown = IsSpeedNew() || IsStatusNew(JogRampMs(axis_.jogSpeed));
  const bool creeps = hasSlowedDown && Creeps();
  if (Shows(status::error) && HasStoppedItself()) return FailByFault("Move (MOVE_QUICKSTOP_ACK)");
  // The drive gets its goal once more, now with the lower speed.
  if (GetPhase() == Phase::quickStopAck && IsFreeForSetPoint()) GiveSetPoint(true);
  if (GetPhase() == Phase::quickStopWait && !Shows(status::noQuickStop)) {
    // The drive shows the quick stop. So it has dropped its target, and the order can be taken back.
    ChangeControl(control::noQuickStop);
    return End();
  }
  if (GetPhase() == Phase::quickStopAck && creeps) {
    // The motor is slow enough now. The quick stop keeps it from going on to the limit.
    Log(logWords, "JogStop ackowledged!");
    ChangeControl(0, control::noQuickStop | control::start | control::immediately);
    return Go(Phase::quickStopWait);
  }
  LimitStop(errorJogTimeout);
}
