// The moves of a servo drive, as far as the makes agree: where to go, and which newer request changes that.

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
      device->RequestPDO(make_.received.status.pdo);
      return End();
    case Phase::init:
      StepMove();
      if (IsJogPosition() && GetPhase() != Phase::idle) Signal(0, request_.ticket);
      return;
    case Phase::quickStopAck:
    case Phase::quickStopWait:
      return StepMove();
    default:
      break;
  }
  IsJogPosition() ? FollowJogPosition() : FollowWithdrawal();
  FollowMoveRequest();
  const bool isUnderWay = GetPhase() == Phase::waitStart || GetPhase() == Phase::run;
  if (!isUnderWay && IsReleased()) return Go(Phase::end);
  if (!isUnderWay && IsHaltAsked()) return EndHalted();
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
    // A jog the other way is the next motion, and ends this one.
    request_.on = false;
    return;
  }
  request_ = now;
  if (request_.on) Signal(0, request_.ticket);
}

/// Gives this motion the goal of a newer move, if it can take that over. Any other move waits for its end.
void ServoDrive::FollowMoveRequest() {
  const Request move = CurrentRequest(0, TWFmotion::move);
  if (!move.on || move.ticket == request_.ticket || RefusalOf(move)) return;
  if (IsJogPosition()) {
    if (move.mode != moveAbsolute || IsRequested(0, TWFmotion::home)) return;
    Finish(0, request_.ticket);
  } else if (isMoveSignalled_ && move.mode != moveAbsolute && goal_ == Goal{move.target, true}) {
    // The caller of the move under way has gone on, so this is no repetition but one more step of the same
    // length.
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
  state_.ResetTimer();
  if (!isGiven) {
    GiveSetPoint(givenSetPoints_ == 0 || hasImmediateSetPoints_);
    return false;
  }
  ChangeControl(0, control::start | control::immediately);
  NoteTakenGoal();
  return !HasNewGoal();
}

void ServoDrive::NoteTakenGoal() {
  hasLeftTarget_ = !Shows(status::targetReached);
  // A drive that is under way may count a relative way from its place, or from the target before.
  const bool isKnown = !sentGoal_.isRelative || givenSetPoints_ == 1;
  // Not from the present position: by now the motor may have turned for a while.
  const std::int64_t origin = sentGoal_.isRelative ? origin_ : 0;
  destination_ = isKnown ? std::optional(origin + sentGoal_.target) : std::nullopt;
  lastProgress_ = axis_.position;
  sinceProgress_.Start();
}

void ServoDrive::LimitAcknowledge(const char* label, bool logsLabel) {
  constexpr int longestWaitMs = 1600, longestErrorMs = 500;
  const bool isQueued = !hasImmediateSetPoints_ && (Control() & control::start) == 0;
  if (isQueued) {
    // The drive is free for this set-point when it has reached the one before.
    if (IsStuck()) FailByMoveTimeout();
  } else if (HasLasted(longestWaitMs)) {
    Log(logFaults, "Move Begin Timeout!");
    Fail(errorMoveNotStarted);
  } else if (Shows(status::error) && HasLasted(longestErrorMs)) {
    if (logsLabel) Log(logFaults, "%s", label);
    FailByFault(label);
  }
}

bool ServoDrive::IsStuck() {
  const Scaling scaling = GetScaling();
  const std::int32_t position = axis_.position;
  const std::int64_t way = std::abs(std::int64_t{position} - lastProgress_);
  if (way * scaling.revolutions >= scaling.units) {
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
  // The drive takes the next set-point by this bit's rising edge.
  ChangeControl(0, control::start);
  // Without power a blocked motor does not go on to the target of a failed move, and the drive takes no
  // set-point that it was just given. A drive that stops by itself has dropped its set-point, and needs its
  // power to stop.
  const bool hasArrived = GetPhase() == Phase::run && HasArrived();
  if (hasFailed && givenSetPoints_ != 0 && !hasArrived && !HasStoppedItself()) SwitchOff();
}

bool ServoDrive::HasArrived() {
  // The drive may still show the end of the motion before when it has taken the goal.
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
  const std::int64_t miss = std::min(DistanceTo(StatusPosition()), DistanceTo(axis_.position));
  if (miss * partsOfRevolution * scaling.revolutions <= scaling.units) return false;
  // A drive that has not moved at all may be lost. It gets more time, so that its bus tells of that first.
  if (astray_.Tick(hasLeftTarget_ ? longestSettlingMs : longestStartMs)) {
    Log(logFaults, "Move TARGET but position is off by %lld", static_cast<long long>(miss));
    Fail(errorMoveTimeout);
  }
  return true;
}

std::int64_t ServoDrive::DistanceTo(std::int32_t position) const {
  return destination_ ? std::abs(axis_.Way(position, *destination_)) : 0;
}
