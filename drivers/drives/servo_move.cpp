// What the moves of all servo drives have in common: where a move goes, and which newer request changes that.

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

/// Does the part of a move that is the same for all brands of drive, and leaves the rest to StepMove.
/// StepMove powers the drive up, gives it the goal (phase `waitStart`) and watches the motor (phase `run`),
/// and itself goes on from one of these phases to the next.
void ServoDrive::StepPositioning() {
  switch (GetPhase()) {
    case Phase::haltAck:
    case Phase::haltWait:
      return StepHalt();
    case Phase::end:
      // The position comes with the status. The drive is asked for both once more, so that the axis gets the
      // position at which the move has ended. The end of the move does not wait for the answer.
      device->RequestPDO(make_.received.status.pdo);
      return End();
    case Phase::init:
      StepMove();
      // A jog lasts until it is released, so whoever requests one waits only for its beginning. This also
      // holds for a jog that is carried out as a move to the software limit, so he is let go now. If the jog
      // has failed to begin, it is over by now, and its phase is `idle`.
      if (IsJogPosition() && GetPhase() != Phase::idle) LetWaitersGo(0, request_.ticket);
      return;
    case Phase::quickStopAck:
    case Phase::quickStopWait:
      // A quick stop takes no newer request over. Such a request is the next motion.
      return StepMove();
    default:
      break;
  }
  // Since the last cycle the present request may have been withdrawn, and a newer move may have been
  // requested.
  IsJogPosition() ? FollowJogPosition() : FollowWithdrawal();
  FollowMoveRequest();
  const bool isUnderWay = GetPhase() == Phase::waitStart || GetPhase() == Phase::run;
  // Before the phase `waitStart` the drive has no set-point, so the motor stands. The motion then ends at
  // once when its request was withdrawn (IsReleased), or when it has to halt.
  if (!isUnderWay && IsReleased()) return Go(Phase::end);
  if (!isUnderWay && IsHaltAsked()) return EndHalted();
  // Later the motor may turn, so the drive has to halt it. In the phase `waitStart` the drive gets this order
  // here, and in the phase `run` it gets the order from StepMove. StepMove also stops the motor of a jog that
  // was released. So a jog that is released in `waitStart` first goes on to `run`. But if the motor still
  // waits to begin together with a second motor (MKT::DelayStart), the jog ends without having moved
  // anything.
  if (GetPhase() == Phase::waitStart && HaltIfAsked()) return;
  StepMove();
}

// Requests

/// Called when a move begins, or a jog that is carried out as a move. Also called when a newer move takes the
/// motion over.
void ServoDrive::TakeGoal() {
  // What was noted for the former goal no longer counts: whether those who wait for the move were let go
  // early (`isMoveSignalled_`), and for how long the motor has been off the goal (`astray_`).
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
    // `isForward_` is the direction of the present motion. A jog in the other direction is the next motion,
    // and this one ends as if it had been released.
    request_.on = false;
    return;
  }
  // When the jog was released, `now.on` is false. StepPositioning or StepMove then ends the motion.
  request_ = now;
  // If the jog was requested anew in the same direction, it just goes on. Whoever has requested it waits only
  // for the beginning of a jog, so he is let go now. In all other cycles nobody waits any more, and this does
  // nothing.
  if (request_.on) LetWaitersGo(0, request_.ticket);
}

/// Looks whether a newer move is requested. The motion under way is a move, or a jog that is carried out as a
/// move to the software limit. If the motor can go on to the goal of the newer move, the motion under way
/// takes this goal over. Otherwise the newer move waits until the motion has ended. A move under way also
/// takes over a relative goal. The drive then decides from where the distance counts (see NoteTakenGoal).
void ServoDrive::FollowMoveRequest() {
  // The motion under way does not take over a move that has to be refused. Such a move fails when its turn
  // comes.
  const Request move = CurrentRequest(0, TWFmotion::move);
  if (!move.on || move.ticket == request_.ticket || RefusalOf(move)) return;
  if (IsJogPosition()) {
    // Only an absolute move takes the place of a jog. A relative move waits until the jog has ended. If a
    // homing is requested, too, an absolute move also has to wait, because a homing has the higher rank.
    if (move.mode != moveAbsolute || IsRequested(0, TWFmotion::home)) return;
    // The jog ends, and the motor goes on to the target of the move.
    Finish(0, request_.ticket);
  } else if (isMoveSignalled_ && move.mode != moveAbsolute && goal_ == Goal{move.target, true}) {
    // An equal request usually only repeats the one under way, and this move then serves for both. But
    // SignalMove has already let go whoever waited for this move, before its end. So the equal request is one
    // more step of the same length, which begins when this move has ended.
    return;
  }
  // The former move needs no Finish of its own: the Finish of the newer move also lets those go who still
  // wait for the former one. StepMove then gives the new goal to the drive, unless the drive already has the
  // same goal.
  request_ = move;
  TakeGoal();
}

std::optional<TWFdriverError> ServoDrive::RefusalOf(const Request& move) const {
  // Only absolute moves are refused. The machine moves only its belt by distances, and the belt has no
  // software limits. On some machines the belt's drive may go to any position, even before a homing. The
  // machine's configuration has cleared `needsReference_` for that.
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
  // A relative move by 0 has no way to go, so it ends here. An absolute move is carried out even if the axis
  // already stands at its target.
  if (goal_ != Goal{0, true}) return true;
  Go(Phase::end);
  Log(samePositionLevel, "Move RELATIVE on same position");
  return false;
}

void ServoDrive::SignalMove() {
  isMoveSignalled_ = true;
  LetWaitersGo(0, request_.ticket);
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
  // NoteTakenGoal works out from `origin_` where a relative move will end. That is possible only for the
  // first set-point of a move, which it knows by `givenSetPoints_`.
  ++givenSetPoints_;
  origin_ = StatusPosition();
  // `immediately` and `relative` may still be set from the former set-point, so both are cleared first.
  ChangeControl(
      control::start | (immediately ? control::immediately : 0) | (goal_.isRelative ? control::relative : 0),
      control::immediately | control::relative);
}

bool ServoDrive::HandOverGoal(const char* label, bool logsLabel) {
  // This is a handshake of four steps: the program sets the bit `start`, the drive shows `acknowledged`, the
  // program clears `start`, and the drive clears `acknowledged`. As long as the drive has not answered the
  // program's latest step, this function only looks whether that takes too long.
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
  // The drive has taken the set-point. It can get another one only after `start` was cleared.
  ChangeControl(0, control::start | control::immediately);
  NoteTakenGoal();
  // If a newer move has changed the goal meanwhile, the handshake begins again with the new goal.
  return !HasNewGoal();
}

void ServoDrive::NoteTakenGoal() {
  // The drive may still show that it has reached its former goal. HasArrived must not take that at once for
  // the end of this move.
  hasLeftTarget_ = !Shows(status::targetReached);
  // A drive that gets a second set-point is already under way. If that set-point is a distance, the drive may
  // count it from the motor's place or from the former target. So the end of the move is not known then.
  const bool isKnown = !sentGoal_.isRelative || givenSetPoints_ == 1;
  // The distance counts from where the set-point was given. By now the motor may have turned for a while.
  const std::int64_t origin = sentGoal_.isRelative ? origin_ : 0;
  destination_ = isKnown ? std::optional(origin + sentGoal_.target) : std::nullopt;
  // From here on IsStuck watches whether the motor gets on.
  lastProgress_ = axis_.position;
  sinceProgress_.Start();
}

/// Called by HandOverGoal in each cycle in which the drive's answer is still missing. In the log `label`
/// names the step that has failed. With `logsLabel` the label also gets a line of its own, as in the log of
/// the MKT drives.
void ServoDrive::LimitAcknowledge(const char* label, bool logsLabel) {
  // Both times begin anew with each step of the handshake. Before `errorCountsAfterMs` the drive's error bit
  // may still be left over from a former motion.
  constexpr int longestWaitMs = 1600, errorCountsAfterMs = 500;
  // A drive without immediate set-points takes a new one only when it has reached the former one. Until then
  // it may go on showing `acknowledged`, although the program has cleared `start`.
  const bool waitsForFormerGoal = !hasImmediateSetPoints_ && (Control() & control::start) == 0;
  if (waitsForFormerGoal) {
    // The way to the former goal may take as long as a whole move, so the move fails only if the motor no
    // longer gets on. A fault of the drive still ends the move, because Process looks for a fault in each
    // cycle.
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
  // While the motor makes `scaling.revolutions` revolutions, its position changes by `scaling.units`.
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
  // The drive takes a set-point at the rising edge of this bit, so the bit has to go off before the next
  // set-point.
  ChangeControl(0, control::start);
  // After a failure the drive may still have a target, or may just be taking one. Without power a motor that
  // was blocked does not go on to that target when somebody frees it. A drive that shows its target as
  // reached has no way left to go, and keeps its power here. So does a drive that stops by itself after an
  // error: it has dropped its target, and needs its power until the motor stands.
  // HasArrived is meant for the phase `run`, so in any other phase the target counts as not reached.
  const bool hasArrived = GetPhase() == Phase::run && HasArrived();
  if (hasFailed && givenSetPoints_ != 0 && !hasArrived && !HasStoppedItself()) SwitchOff();
}

bool ServoDrive::HasArrived() {
  // When the drive has taken a goal, it may still show that it has reached its former goal. So "target
  // reached" counts only after the bit has been off, or in a new status. IsStatusNew is asked in each cycle,
  // because its time begins with the first call.
  const bool isNew = IsStatusNew();
  if (!Shows(status::targetReached)) {
    hasLeftTarget_ = true;
    // FailIfAstray measures with `astray_` how long the motor has been off a target that the drive shows as
    // reached. The drive shows none now.
    astray_.Reset();
    return false;
  }
  return hasLeftTarget_ || isNew;
}

bool ServoDrive::FailIfAstray() {
  constexpr int longestSettlingMs = 500, longestStartMs = 2500, partsOfRevolution = 20;
  const Scaling scaling = GetScaling();
  // The drive sends its position in two kinds of message, and the last message of either kind may be old. So
  // the position that is nearer to the target counts.
  const std::int64_t miss = std::min(DistanceTo(StatusPosition()), DistanceTo(axis_.position));
  // Up to a twentieth of a revolution beside the target still counts as at the target.
  const bool isAtTarget = miss * partsOfRevolution * scaling.revolutions <= scaling.units;
  if (isAtTarget) return false;
  // Usually the motor has `longestSettlingMs` to settle. But while `hasLeftTarget_` is false, the drive has
  // shown "target reached" ever since it took the goal. Perhaps it was lost from its bus, and sends no new
  // status any more. So it gets `longestStartMs`, in which the bus can report the loss first.
  if (astray_.Tick(hasLeftTarget_ ? longestSettlingMs : longestStartMs)) {
    Log(logFaults, "Move TARGET but position is off by %lld", static_cast<long long>(miss));
    Fail(errorMoveTimeout);
  }
  return true;
}

std::int64_t ServoDrive::DistanceTo(std::int32_t position) const {
  return destination_ ? std::abs(axis_.Way(position, *destination_)) : 0;
}
