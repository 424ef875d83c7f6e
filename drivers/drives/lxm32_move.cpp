// The moves and jog-positions of a Lexium 32.

#include <cstdlib>
#include <tuple>
#include <utility>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/lxm32_layout.h"

using namespace cia402;

void LXM32::StepMove() {
  if (GetPhase() == Phase::init) return InitMove();
  // The position register was set for the goal before.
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
      return StopQuickly();
  }
}

// The beginning

void LXM32::InitMove() {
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
  if (!IsJogPosition()) Send(make_.sent.profileVelocity, axis_.moveSpeed);
}

// Position registers

void LXM32::StartPositionRegister() {
  StopPositionRegisters();
  const bool goesForward = goal_.target > (goal_.isRelative ? 0 : StatusPosition());
  PositionRegister& chosen = goesForward ? forwardRegister_ : reverseRegister_;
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
  // Where the counter wraps on the way, the mark does too, and is then not ahead.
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
  constexpr int longestErrorMs = 500;
  if (Shows(status::readyToMove) && OrderMode(modePosition)) {
    Log(logSteps, "Move Driver Power");
    return Go(Phase::start);
  }
  if (Shows(status::error) && HasLasted(longestErrorMs)) return FailByFault("Move (MOVE_WAIT_POWER)");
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

void LXM32::OfferGoal() {
  Go(Phase::waitStart);
  WaitForAcknowledge();
}

void LXM32::WaitForAcknowledge() {
  constexpr int longestStaleRegisterMs = 3000;
  SendMoveSpeed();
  if (IsFreeForSetPoint() && HasPassedAnticipation()) {
    // The status may still be that of the register's former value.
    if (!HasLasted(longestStaleRegisterMs)) return;
    Log(logFaults, "Move reg_mask Timeout!");
    return Fail(errorMoveNotStarted);
  }
  const bool isNew = HasNewGoal();
  const bool isTaken = IsGoalTaken("Move (MOVE_START_ACK)", false);
  if (isNew && !HasNewGoal()) Log(logSteps, "Move Target Updated: %d", goal_.target);
  if (!isTaken) return;

  Log(logSteps, "Move Target Ack %d", StatusPosition());
  const std::int64_t target = std::int64_t{goal_.target} + (goal_.isRelative ? origin_ : 0);
  const auto counted = static_cast<std::int32_t>(axis_.Way(0, target));
  lastRequestedPosition_.set(IsJogPosition() ? std::nullopt : std::optional(counted));
  Go(Phase::run);
}

// Under way

void LXM32::RunMove() {
  SendMoveSpeed();
  const bool hasArrived = HasArrived() && !IsJogPosition();
  if (isMoveCutShort_ && !IsJogPosition()) Withdraw(0, CurrentRequest(0, TWFmotion::move).ticket);
  if (IsHaltAsked()) {
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised! (%d)", axis_.resetRequest.load());
    AwaitStop(Phase::haltAck);
  } else if (HasNewGoal()) {
    OfferGoal();
  } else if (Shows(lxm32::statusHalt)) {
    Log(logFaults, "Halt status!");
    AwaitStop(Phase::haltWait);
  } else if (!IsReleased() && Shows(status::error)) {
    return FailByFault("Move (MOVE_WAIT)");
  } else if (hasArrived) {
    return EndAtTarget();
  } else if (IsStuck()) {
    return FailByMoveTimeout();
  } else if (IsReleased()) {
    // The motor slows down by the jog's ramp first: a quick stop from full speed would be harsh.
    Log(logWords, "JogStop!");
    AwaitStop(Phase::quickStopAck);
    Send(make_.sent.profileVelocity, 1);
  }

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
    // The position may still settle.
    return Log(logFaults, "Warning: Move TARGET but position out of window DIFF:%lld",
               static_cast<long long>(miss));
  }
  Log(logProgress, "Move Target Reached POS:%d ENC:%d RT_ENC:%d DIFF:%lld", goal_.target, StatusPosition(),
      livePosition_.load(), static_cast<long long>(miss));
  End();
}

void LXM32::StopQuickly() {
  // After a short touch the last speed may be from before the motor turned.
  const bool hasSlowedDown = IsSpeedNew() || IsStatusNew(JogRampMs(axis_.jogSpeed));
  const bool creeps = hasSlowedDown && Creeps();
  if (Shows(status::error) && HasStoppedItself()) return FailByFault("Move (MOVE_QUICKSTOP_ACK)");
  if (GetPhase() == Phase::quickStopAck && IsFreeForSetPoint()) GiveSetPoint(true);
  if (GetPhase() == Phase::quickStopWait && !Shows(status::noQuickStop)) {
    ChangeControl(control::noQuickStop);
    return End();
  }
  if (GetPhase() == Phase::quickStopAck && creeps) {
    Log(logWords, "JogStop ackowledged!");
    ChangeControl(0, control::noQuickStop | control::start | control::immediately);
    return Go(Phase::quickStopWait);
  }
  LimitStop(errorJogTimeout);
}
