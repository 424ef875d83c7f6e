// The moves of a servo drive, as far as the makes do them alike: where a move goes, and which newer request
// changes that.

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

void ServoDrive::StepPositioning() {
  switch (GetPhase()) {
    case Phase::haltAck:
    case Phase::haltWait:
      return StepHalt();
    case Phase::end:
      // The position comes with the status. The drive is asked for both once more, so that the axis has the
      // position at which the move has ended.
      device->RequestPDO(make_.received.status.pdo);
      return End();
    case Phase::init:
      StepMove();
      // Whoever waits for a jog is let go when the jog begins.
      if (IsJogPosition() && GetPhase() != Phase::idle) Signal(0, request_.ticket);
      return;
    case Phase::quickStopAck:
    case Phase::quickStopWait:
      // A quick stop takes no newer request over. Such a request is the next motion.
      return StepMove();
    default:
      break;
  }
  IsJogPosition() ? FollowJogPosition() : FollowWithdrawal();
  FollowMoveRequest();
  const bool isUnderWay = GetPhase() == Phase::waitStart || GetPhase() == Phase::run;
  // Before the drive has a set-point the motor stands, so a release or halt ends the motion at once.
  if (!isUnderWay && IsReleased()) return Go(Phase::end);
  if (!isUnderWay && IsHaltAsked()) return EndHalted();
  // In the phase `run` StepMove begins a halt by itself.
  if (GetPhase() == Phase::waitStart && HaltIfAsked()) return;
  StepMove();
}

// Requests

void ServoDrive::TakeGoal() {
  isMoveSignalled_ = false;
  astray_.Reset();
  if (IsJogPosition()) {
    isForward_ = axis_.jogDirection != directionReverse;
    goal_ = {isForward_ ? axis_.maxPosition : axis_.minPosition};
  } else {
    goal_ = {request_.target, request_.mode != moveAbsolute};
  }
}

void ServoDrive::FollowJogPosition() {
  const Request now = CurrentRequest(0, TWFmotion::jog);
  if (now.on && (axis_.jogDirection != directionReverse) != isForward_) {
    // A jog in the other direction is the next motion. This one ends as if it had been released.
    request_.on = false;
    return;
  }
  request_ = now;
  if (request_.on) Signal(0, request_.ticket);
}

/// Gives the motion under way the goal of a newer move, if the two go together. Any other move waits until
/// the motion has ended.
void ServoDrive::FollowMoveRequest() {
  // A move that has to be refused is not taken over either. It fails when its turn comes.
  const Request move = CurrentRequest(0, TWFmotion::move);
  if (!move.on || move.ticket == request_.ticket || RefusalOf(move)) return;
  if (IsJogPosition()) {
    // A requested homing has the higher rank, so the move has to wait for it.
    if (move.mode != moveAbsolute || IsRequested(0, TWFmotion::home)) return;
    // The jog ends, and the motor goes on to the target of the move.
    Finish(0, request_.ticket);
  } else if (isMoveSignalled_ && move.mode != moveAbsolute && goal_ == Goal{move.target, true}) {
    // Whoever has waited for the move under way has been let go. So an equal request is no repetition, but
    // one more step of the same length.
    return;
  }
  request_ = move;
  TakeGoal();
}

std::optional<TWFdriverError> ServoDrive::RefusalOf(const Request& move) const {
  if (move.mode != moveAbsolute || !needsReference_) return std::nullopt;
  if (axis_.refDone == 0) return errorHomeNotExecuted;
  if (HasSoftwareLimits() && (move.target < axis_.minPosition || move.target > axis_.maxPosition)) {
    return errorPositionOutOfRange;
  }
  return std::nullopt;
}

bool ServoDrive::AdmitMove(LogLevel samePositionLevel) {
  if (const auto refusal = RefusalOf(request_)) {
    Fail(*refusal);
    return false;
  }
  // Only a relative move by 0 ends at once. An absolute move to the present position is carried out.
  if (goal_ != Goal{0, true}) return true;
  Go(Phase::end);
  Log(samePositionLevel, "Move RELATIVE on same position");
  return false;
}

void ServoDrive::SignalMove() {
  isMoveSignalled_ = true;
  Signal(0, request_.ticket);
}

// The set-point

void ServoDrive::SendGoal() {
  sentGoal_ = goal_;
  Send(make_.sent.targetPosition, goal_.target);
}

bool ServoDrive::IsFreeForSetPoint() const {
  return (Control() & control::start) == 0 && !Shows(status::acknowledged);
}

void ServoDrive::GiveSetPoint(bool immediately) {
  SendGoal();
  ++givenSetPoints_;
  origin_ = StatusPosition();
  ChangeControl(
      control::start | (immediately ? control::immediately : 0) | (goal_.isRelative ? control::relative : 0),
      control::immediately | control::relative);
}

bool ServoDrive::IsGoalTaken(const char* label, bool logsLabel) {
  const bool isGiven = (Control() & control::start) != 0;
  if (Shows(status::acknowledged) != isGiven) {
    LimitAcknowledge(label, logsLabel);
    return false;
  }
  // The drive has answered, so the next step of the handshake gets the full time.
  state_.ResetTimer();
  if (!isGiven) {
    // The first set-point of a move always takes effect at once.
    GiveSetPoint(givenSetPoints_ == 0 || hasImmediateSetPoints_);
    return false;
  }
  ChangeControl(0, control::start | control::immediately);
  NoteTakenGoal();
  return !HasNewGoal();
}

void ServoDrive::NoteTakenGoal() {
  hasLeftTarget_ = !Shows(status::targetReached);
  // A drive that gets a second set-point is under way. It may count a relative distance from the motor's
  // place, or from the target before.
  const bool isKnown = !sentGoal_.isRelative || givenSetPoints_ == 1;
  // The distance counts from where the set-point was given. By now the motor may have turned for a while.
  const std::int64_t origin = sentGoal_.isRelative ? origin_ : 0;
  destination_ = isKnown ? std::optional(origin + sentGoal_.target) : std::nullopt;
  lastProgress_ = axis_.position;
  sinceProgress_.Start();
}

void ServoDrive::LimitAcknowledge(const char* label, bool logsLabel) {
  constexpr int longestWaitMs = 1600, errorCountsAfterMs = 500;
  const bool waitsForFormerGoal = !hasImmediateSetPoints_ && (Control() & control::start) == 0;
  if (waitsForFormerGoal) {
    // The drive is free for this set-point when it has reached the one before, which may take as long as a
    // move.
    if (IsStuck()) FailByMoveTimeout();
  } else if (HasLasted(longestWaitMs)) {
    Log(logFaults, "Move Begin Timeout!");
    Fail(errorMoveNotStarted);
  } else if (Shows(status::error) && HasLasted(errorCountsAfterMs)) {
    if (logsLabel) Log(logFaults, "%s", label);
    FailByFault(label);
  }
}

bool ServoDrive::IsStuck() {
  const Scaling scaling = GetScaling();
  const std::int32_t position = axis_.position;
  const std::int64_t way = std::abs(std::int64_t{position} - lastProgress_);
  const bool hasMadeRevolution = way * scaling.revolutions >= scaling.units;
  if (hasMadeRevolution) {
    lastProgress_ = position;
    sinceProgress_.Start();
  }
  return sinceProgress_.ElapsedMs() >= axis_.timeout;
}

void ServoDrive::FailByMoveTimeout() {
  Log(logFaults, "Move Timeout!");
  Fail(errorMoveTimeout);
}

void ServoDrive::DropSetPoint(bool hasFailed) {
  // The drive takes a set-point at the rising edge of this bit, so the bit has to go off before the next.
  ChangeControl(0, control::start);
  // After a failure the drive may still have a target, or may just be taking one. Without power a motor that
  // was blocked does not go on to that target when somebody frees it. But a drive that has stopped by itself
  // has dropped its target, and needs its power to stop the motor.
  const bool hasArrived = GetPhase() == Phase::run && HasArrived();
  if (hasFailed && givenSetPoints_ != 0 && !hasArrived && !HasStoppedItself()) SwitchOff();
}

bool ServoDrive::HasArrived() {
  // When the drive has taken a goal, it may still show that it has reached the one before. So "target
  // reached" counts only after the bit has been off, or in a new status. IsStatusNew is asked in each cycle,
  // because its time begins with the first call.
  const bool isNew = IsStatusNew();
  if (!Shows(status::targetReached)) {
    hasLeftTarget_ = true;
    astray_.Reset();
    return false;
  }
  return hasLeftTarget_ || isNew;
}

bool ServoDrive::IsAstray() {
  constexpr int longestSettlingMs = 500, longestStartMs = 2500, partsOfRevolution = 20;
  const Scaling scaling = GetScaling();
  // The position comes in two kinds of message, and the last of either may be old. So the nearer one counts.
  const std::int64_t miss = std::min(DistanceTo(StatusPosition()), DistanceTo(axis_.position));
  const bool isAtTarget = miss * partsOfRevolution * scaling.revolutions <= scaling.units;
  if (isAtTarget) return false;
  // A drive that has never left its former target may be lost from its bus. It gets more time, so that the
  // bus reports the loss first.
  if (astray_.Tick(hasLeftTarget_ ? longestSettlingMs : longestStartMs)) {
    Log(logFaults, "Move TARGET but position is off by %lld", static_cast<long long>(miss));
    Fail(errorMoveTimeout);
  }
  return true;
}

std::int64_t ServoDrive::DistanceTo(std::int32_t position) const {
  return destination_ ? std::abs(axis_.Way(position, *destination_)) : 0;
}
