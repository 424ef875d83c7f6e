// The moves of a servo drive, as far as the makes agree: where to go, and which newer request changes that.

#include <cstdlib>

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
  const bool hasSetPoint = GetPhase() == Phase::waitStart || GetPhase() == Phase::run;
  if (IsReleased() && !hasSetPoint) return Go(Phase::end);
  StepMove();
}

// Requests

void ServoDrive::TakeGoal() {
  isMoveSignalled_ = false;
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
    // The other way is the next request.
    request_.on = false;
    return;
  }
  request_ = now;
  if (request_.on) Signal(0, request_.ticket);
}

/// A move that is not taken over waits for the end of this one.
void ServoDrive::FollowMoveRequest() {
  const Request move = CurrentRequest(0, TWFmotion::move);
  if (!move.on || move.ticket == request_.ticket || RefusalOf(move)) return;
  if (IsJogPosition()) {
    if (move.mode != moveAbsolute || IsRequested(0, TWFmotion::home)) return;
    Finish(0, request_.ticket);
  } else if (isMoveSignalled_ && move.mode != moveAbsolute && goal_ == Goal{move.target, true}) {
    // Its caller has gone on, so this is no repetition but one more step of the same length.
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

void ServoDrive::SendGoal(unsigned controlBits) {
  sentGoal_ = goal_;
  Send(make_.sent.targetPosition, goal_.target);
  if (controlBits == 0) return;
  ChangeControl(controlBits | (goal_.isRelative ? control::relative : 0), control::relative);
}

void ServoDrive::LimitAcknowledge(const char* label, bool logsLabel) {
  constexpr int longestWaitMs = 1600, longestErrorMs = 500;
  if (HasLasted(longestWaitMs)) {
    Log(logFaults, "Move Begin Timeout!");
    Fail(errorMoveNotStarted);
  } else if (Shows(status::error) && HasLasted(longestErrorMs)) {
    if (logsLabel) Log(logFaults, "%s", label);
    FailByFault(label);
  }
}

void ServoDrive::FailByMoveTimeout() {
  Log(logFaults, "Move Timeout!");
  Fail(errorMoveTimeout);
}

void ServoDrive::DropSetPoint(bool hasFailed) {
  // The drive takes the next one by this bit's rising edge.
  ChangeControl(0, control::start);
  // A motor that was blocked must not go on to the target of a move that has failed.
  if (hasFailed && GetPhase() == Phase::run && !Shows(status::targetReached)) SwitchOff();
}

std::int64_t ServoDrive::DistanceTo(std::int32_t position) const {
  return std::abs(std::int64_t{goal_.target} - position);
}
