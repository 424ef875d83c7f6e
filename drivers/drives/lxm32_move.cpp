// The moves and jog-positions of a Lexium 32.

#include <cstdlib>
#include <tuple>
#include <utility>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/lxm32_layout.h"

using namespace cia402;

void LXM32::StepMove() {
  if (GetPhase() == Phase::init) return InitMove();
  // The drive may have been told to report when the motor is near to its goal. If the goal has changed, that
  // report no longer counts.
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
      // Only the two phases of a quick stop are left, in which the motor of a released jog-position stops.
      // ServoDrive does the phases of a halt and of the end.
      return StopQuickly();
  }
}

// The beginning

void LXM32::InitMove() {
  // A drive that still halts, or that cannot be switched on, takes no move. A Lexium 32 that is merely
  // switched off does not show `disabled`, and gets its power below.
  if (Shows(status::disabled) || Shows(lxm32::statusHalt)) {
    Log(logProgress, "Drive Halted");
    return Fail(errorDriverHalted);
  }
  TakeCurrentLimit();
  anticipationMask_ = 0;  // PrepareMove sets it again if this move is to tell when it is nearly at its target
  if (IsJogPosition()) {
    PrepareJogPosition();
  } else {
    Log(logProgress, "%s Move to Pos=%d Speed=%d Enc=%d Acc,Dec=%d,%d", goal_.isRelative ? "Rel" : "Abs",
        goal_.target, axis_.moveSpeed.load(), axis_.position.load(), axis_.moveAcc.load(),
        axis_.moveDec.load());
    // A move that is not allowed, and a relative move by 0, end in AdmitMove.
    if (!AdmitMove(/*samePositionLevel=*/logRegisters)) return;
    PrepareMove();
  }
  // With power and in the right mode, the drive can take the goal at once.
  const bool isReady = Shows(status::readyToMove) && IsInMode(modePosition);
  SetControl(control::enabled | control::immediately | (goal_.isRelative ? control::relative : 0));
  SendGoal();
  // SendGoal has only written the goal into the process data. The drive heeds the goal when OfferGoal offers
  // it: now, or after the power-up.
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
  // The drive reports when the motor passes `mark`. A move forward puts `mark` into register 1, which reports
  // a motor that passes upwards. A move in reverse needs register 2, which reports one that passes downwards.
  const auto mark = static_cast<std::int32_t>(goesForward ? target - distance : target + distance);
  Send(goesForward ? lxm32::register1 : lxm32::register2, mark);

  // `mark` does not lie ahead when the whole way is shorter than `distance`, or when `mark` lies beyond the
  // end of the position counter's range and has run over. The driver then ignores the register, so those who
  // wait for the move wait for its end.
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
  // At first the drive's error bit may still be left over from a former motion. So the bit only counts when
  // this time in ms has passed since it was first seen. HasLasted is not called before, and it counts from
  // its first call in this phase.
  constexpr int errorCountsAfterMs = 500;
  if (Shows(status::readyToMove) && OrderMode(modePosition)) {
    Log(logSteps, "Move Driver Power");
    return Go(Phase::start);
  }
  if (Shows(status::error) && HasLasted(errorCountsAfterMs)) return FailByFault("Move (MOVE_WAIT_POWER)");
  LimitPowerUp(errorMoveNotStarted);  // ends the move with this error when the power-up takes too long
}

void LXM32::StartMove() {
  constexpr int longestWaitMs = 1600;
  // Speed and goal may have changed while the drive powered up.
  SendMoveSpeed();
  SendGoal();
  if (IsInMode(modePosition)) {
    Log(logSteps, "Move Start");
    return OfferGoal();
  }
  // The mode was ordered at the end of the power-up. This repeats the order if the drive has not followed.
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
    // The drive has yet to get the goal, but already reports that the motor is near to its target. It may
    // still compare the motor's position with the mark that Anticipate has set for a former move. So the goal
    // waits, because those who wait for the move would otherwise be let go at once.
    if (!HasLasted(longestStaleRegisterMs)) return;
    Log(logFaults, "Move reg_mask Timeout!");
    return Fail(errorMoveNotStarted);
  }
  const bool isNew = HasNewGoal();
  // HandOverGoal does the next step of the handshake, and returns true when the drive has taken the newest
  // goal. If the goal has changed since it was sent, this call may send the new one.
  const bool isTaken = HandOverGoal("Move (MOVE_START_ACK)", /*logsLabel=*/false);
  if (isNew && !HasNewGoal()) Log(logSteps, "Move Target Updated: %d", goal_.target);
  if (!isTaken) return;

  Log(logSteps, "Move Target Ack %d", StatusPosition());
  // The target of a move, but not that of a jog-position, is noted. So the command
  // "MoveToLastRequestedPosition" of SetConfig can bring the axis there later. A relative goal counts from
  // `origin_`, the position at which the drive got the goal. The drive's counter may run over on the way.
  // `counted` is the target as the drive will then show it.
  const std::int64_t target = std::int64_t{goal_.target} + (goal_.isRelative ? origin_ : 0);
  const auto counted = static_cast<std::int32_t>(axis_.Way(0, target));
  lastRequestedPosition_.set(IsJogPosition() ? std::nullopt : std::optional(counted));
  Go(Phase::run);
}

// Under way

void LXM32::RunMove() {
  SendMoveSpeed();
  // HasArrived stands first, because it has to be called in each cycle: it also notes that the drive has left
  // its former target. A jog-position is a jog carried out as a move to the software limit. It does not end
  // when it arrives, but stays at the limit until it is released or times out.
  const bool hasArrived = HasArrived() && !IsJogPosition();
  // The command "CutMoveShort" of SetConfig ends the move by withdrawing its request. IsHaltAsked below does
  // not notice that yet, because the driver looks for a withdrawn request only at the beginning of a cycle.
  // So the next cycle halts the motor.
  Withdraw(0, cutMove_);
  if (IsHaltAsked()) {
    // The reason is the command Halt, an axis reset, or a request that was withdrawn before this cycle.
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised! (%d)", axis_.resetRequest.load());
    AwaitStop(Phase::haltAck);
  } else if (HasNewGoal()) {
    // A newer move has taken this motion over, so the drive gets the goal of the newer one.
    OfferGoal();
  } else if (Shows(lxm32::statusHalt)) {
    // The drive halts although the program has not ordered that.
    Log(logFaults, "Halt status!");
    AwaitStop(Phase::haltWait);
  } else if (!IsReleased() && Shows(status::error)) {
    // An error after the release of a jog is left to StopQuickly.
    return FailByFault("Move (MOVE_WAIT)");
  } else if (hasArrived) {
    return EndAtTarget();
  } else if (IsStuck()) {
    return FailByMoveTimeout();
  } else if (IsReleased()) {
    // The jog was released, or is now requested in the other direction. The motor first slows down by the
    // jog's ramp, because a quick stop from full speed would be harsh. So the drive gets a speed of 1 rpm,
    // and StopQuickly orders the quick stop when the motor is slow enough.
    Log(logWords, "JogStop!");
    AwaitStop(Phase::quickStopAck);
    constexpr int slowRpm = 1;
    Send(make_.sent.profileVelocity, slowRpm);
  }

  // Those who wait for the move may go on as soon as the motor is near enough to its target. That also holds
  // in a cycle in which the motor begins to stop.
  if (!HasPassedAnticipation()) return;
  anticipationMask_ = 0;  // so that whoever waits is let go only once
  SignalMove();
  Log(logFaults, "Move Anticipation reg_mask=%d, pos_reg_1=%d, pos_reg_2=%d", Received(lxm32::registerStatus),
      Sent(lxm32::register1), Sent(lxm32::register2));
}

void LXM32::EndAtTarget() {
  // The motor may still be far from the target that the drive shows as reached. Then the move goes on. If the
  // motor stays that far away, FailIfAstray ends the move with an error.
  if (FailIfAstray()) return;
  // This check is enough for a relative move, which ends now. An absolute move also waits until the motor has
  // settled.
  if (goal_.isRelative) {
    Log(logProgress, "Move Target Reached POS:%d ENC:%d RT_ENC:%d", goal_.target, StatusPosition(),
        livePosition_.load());
    return End();
  }
  const std::int64_t miss = DistanceTo(axis_.position);
  if (miss > standstillWindow_ && std::exchange(lastMiss_, miss) != miss) {
    // As long as the distance from the target changes, the motor may still settle. Once the distance stays
    // the same, the move ends although the motor stands a little beside its target.
    return Log(logFaults, "Warning: Move TARGET but position out of window DIFF:%lld",
               static_cast<long long>(miss));
  }
  Log(logProgress, "Move Target Reached POS:%d ENC:%d RT_ENC:%d DIFF:%lld", goal_.target, StatusPosition(),
      livePosition_.load(), static_cast<long long>(miss));
  End();
}

void LXM32::StopQuickly() {
  // The last speed that the drive has told may be from before the motor turned. So a low speed counts only
  // when the drive has had the time to tell a newer one (IsSpeedNew), or when the jog's ramp has had the time
  // to slow the motor down.
  const bool isSpeedValid = IsSpeedNew() || IsStatusNew(JogRampMs(axis_.jogSpeed));
  const bool creeps = isSpeedValid && Creeps();
  // The drive may have stopped the motor by itself, for example at a limit switch. The motion then fails,
  // because that is not the stop that was asked for.
  if (Shows(status::error) && HasStoppedItself()) return FailByFault("Move (MOVE_QUICKSTOP_ACK)");
  // In the phase `quickStopAck` the motor slows down. The drive gets its goal once more, now with the low
  // speed that RunMove has sent. After that IsFreeForSetPoint returns false, so this happens only once.
  if (GetPhase() == Phase::quickStopAck && IsFreeForSetPoint()) GiveSetPoint(/*immediately=*/true);
  if (GetPhase() == Phase::quickStopWait && !Shows(status::noQuickStop)) {
    // This is the end: the drive shows the quick stop, which the code below has ordered in an earlier cycle.
    // So the drive has dropped its target, and the order can be taken back. Setting the bit `noQuickStop`
    // does that.
    ChangeControl(control::noQuickStop);
    return End();
  }
  if (GetPhase() == Phase::quickStopAck && creeps) {
    // The motor is slow enough for the quick stop, which keeps it from going on to the software limit.
    // Clearing the bit `noQuickStop` orders the quick stop. The other two bits belong to the set-point.
    Log(logWords, "JogStop ackowledged!");
    ChangeControl(0, control::noQuickStop | control::start | control::immediately);
    return Go(Phase::quickStopWait);
  }
  LimitStop(errorJogTimeout);
}
