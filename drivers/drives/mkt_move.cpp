// The moves and jog-positions of an MKT drive.

#include "drivers/drives/mkt.h"
#include "drivers/drives/mkt_layout.h"

using namespace cia402;

void MKT::StepMove() {
  switch (GetPhase()) {
    case Phase::init:
      return InitMove();
    case Phase::start:
      return StartMove();
    case Phase::waitStart:
      return WaitForAcknowledge();
    case Phase::run:
      return RunMove();
    case Phase::quickStopAck:
      return WaitForQuickStop();
    default:
      // These are the phases `waitMode`, `waitPower` and `waitSecondPower`.
      return PowerUpMove();
  }
}

// The beginning

void MKT::InitMove() {
  if (IsJogPosition()) {
    Prepare(axis_.jogAcc, axis_.jogDec);
    SendSpeed(axis_.jogSpeed);
    Log(logProgress, "%s JogPos Request Speed=%d, Acc=%d, Dec=%d, Target=%d",
        DirectionName(axis_.jogDirection), axis_.jogSpeed.load(), axis_.jogAcc.load(), axis_.jogDec.load(),
        goal_.target);
  } else {
    Log(logProgress, "%s Move to Pos=%d Speed=%d, Enc=%d, Acc=%d, Dec=%d", goal_.isRelative ? "Rel" : "Abs",
        goal_.target, axis_.moveSpeed.load(), axis_.position.load(), axis_.moveAcc.load(),
        axis_.moveDec.load());
    // AdmitMove ends a move that is not allowed, or that has no way to go.
    if (!AdmitMove(logProgress)) return;
    Prepare(axis_.moveAcc, axis_.moveDec);
    SendSpeed(axis_.moveSpeed);
  }
  SendGoal();
  // With power and in position mode, the drive can take the goal at once.
  const bool hasPower = Shows(status::readyToMove) && (Control() & control::enabled) == control::enabled;
  if (hasPower && IsInMode(modePosition)) return OfferGoal();
  Go(Phase::waitMode);
}

void MKT::SendSpeed(std::int32_t speed) {
  Send(make_.sent.profileVelocity, ToDrive(speed));
  // In position mode the set-point of the velocity mode gets the same speed. A drive that is still in
  // velocity mode does not get it, because the motor would turn at this speed at once.
  if (IsInMode(modePosition)) Send(make_.sent.targetVelocity, ToDrive(speed));
}

void MKT::PowerUpMove() {
  constexpr int longestStepMs = 500;
  // The bit `immediately` has no effect on the power-up. GiveSetPoint sets or clears it for the goal.
  switch (GetPhase()) {
    case Phase::waitMode:
      if (!OrderMode(modePosition) || !IsInMode(modePosition)) return LimitPowerUp(errorMoveNotStarted);
      SetControl(control::shutDown | control::immediately);
      return Go(Phase::waitPower);
    case Phase::waitPower:
      if (IsShutDown()) {
        SetControl(control::switchedOn | control::immediately);
        return Go(Phase::waitSecondPower);
      }
      if (!HasLasted(longestStepMs)) return;
      Log(logFaults, "---------------------> MOVE_WAIT_POWER_1 timeout");
      return FailByFault("Move wait power (1)");
    default:
      // The phase is `waitSecondPower`.
      if (Shows(status::ready | status::switchedOn) && IsPowerNew()) {
        ChangeControl(control::enableOperation);
        return Go(Phase::start);
      }
      if (HasLasted(longestStepMs)) FailByFault("Move wait power (2)");
  }
}

// The set-point

void MKT::StartMove() {
  constexpr int longestWaitMs = 4800;
  if (IsInMode(modePosition) && Shows(status::operationEnabled) && IsPowerNew()) {
    return OfferGoal();
  }
  if (!HasLasted(longestWaitMs)) return;
  Log(logFaults, "Move Execution OpMode Not Set!");
  Fail(errorMoveNotStarted);
}

void MKT::OfferGoal() {
  Go(Phase::waitStart);
  WaitForAcknowledge();
}

MKT::Start MKT::GetStart() const {
  const Phase phase = GetPhase();
  if (CurrentMotion() == TWFmotion::move) {
    // The drive can take a set-point now. A motor that turns already is not to wait: it would go on to its
    // former goal.
    if (phase == Phase::waitStart && IsFreeForSetPoint()) {
      return givenSetPoints_ == 0 ? Start::ready : Start::none;
    }
    // The drive is on its way, or has just got its set-point.
    if (phase == Phase::run || (phase == Phase::waitStart && (Control() & control::start) != 0)) {
      return Start::none;
    }
  }
  // What else is requested still has to get ready. A jog in the phase `run` turns the motor already.
  const bool isJogDue = IsRequested(0, TWFmotion::jog) && phase != Phase::run;
  return isJogDue || IsRequested(0, TWFmotion::move) ? Start::preparing : Start::none;
}

void MKT::WaitForAcknowledge() {
  // This motor has to wait for the other one (DelayStart), so its drive gets no set-point. A jog that is
  // released meanwhile ends without having moved anything.
  if (isStartDelayed_ && GetStart() == Start::ready) {
    if (IsReleased()) Go(Phase::end);
    return;
  }
  // If the goal has changed, IsGoalTaken may send the new one.
  const bool isNew = HasNewGoal();
  const bool isTaken = IsGoalTaken("Error flag AND 500ms timer expired on MOVE_START_ACK", true);
  if (isNew && !HasNewGoal()) Log(logFaults, "MOVE_START_ACK: postion updated %d", goal_.target);
  if (!isTaken) return;
  SetControl(control::enabled);
  Go(Phase::run);
}

// Under way

void MKT::RunMove() {
  const TWFstopMode stop = axis_.stopRequest;
  if (stop == stopPlain) {
    ChangeControl(0, control::noQuickStop);
    Log(logProgress, "MOVE_WAIT: QuickStop raised");
    return Go(Phase::quickStopAck);
  }
  if (HaltIfAsked()) return;

  // TWFdrv::StopWith has stored its value in `stopDec`. Here that is a position, which becomes the move's new
  // goal.
  const bool stopsAtPosition = stop == stopWithValue;
  if (const Goal there{axis_.stopDec}; stopsAtPosition && goal_ != there) {
    goal_ = there;
    Log(logProgress, "MOVE_WAIT: QuickStop on position %d", goal_.target);
  }
  // The speed may change during a move. A jog-position keeps its speed, unless it is to stop at a position.
  if (!IsJogPosition() || stopsAtPosition) SendSpeed(axis_.moveSpeed);
  if (HasNewGoal()) {
    Log(logSteps, "MOVE_WAIT: Move Target Updated: %d", goal_.target);
    SendGoal();
    return OfferGoal();
  }

  if (Shows(status::error)) return FailByFault("Move (MOVE_WAIT)");
  // A jog-position that was released before its limit has to be stopped, even if the drive shows that it has
  // reached its target. One unit beside the position window still counts as at the limit.
  const bool mustStop = IsJogPosition() && IsReleased() && DistanceTo(StatusPosition()) > positionWindow_ + 1;
  if (HasArrived() && !mustStop) return EndAtTarget();
  if (IsReleased() && !stopsAtPosition) {
    Log(logWords, "Jog Stop (QuickStop)");
    // The motor stops with power. Without power the brake would have to catch it.
    ChangeControl(0, control::noQuickStop);
    return Go(Phase::quickStopAck);
  }
  if (axis_.timeout != 0 && IsStuck()) FailByMoveTimeout();
}

void MKT::EndAtTarget() {
  if (IsJogPosition()) {
    // A jog-position stands at its limit for as long as it is held.
    if (IsReleased()) End();
    return;
  }
  // A motor that is far off its target gets some time to settle. After that the move fails.
  if (IsAstray()) return;
  // A motor that stands beside the position window, by more than one unit, only gets a line in the log.
  const long long statusMiss = DistanceTo(StatusPosition()), miss = DistanceTo(axis_.position);
  if (statusMiss > positionWindow_ + 1 && miss > positionWindow_ + 1) {
    Log(logProgress, ".Warning: Move TARGET but position out of window DIFF1:%lld, diff2:%lld", statusMiss,
        miss);
  }
  Log(logProgress, "Move Target Reached POS:%d RT_ENC:%d DIFF:%lld", goal_.target, axis_.position.load(),
      miss);
  End();
}

void MKT::WaitForQuickStop() {
  constexpr int longestWaitMs = 1000;
  // The drive gives up its power when the motor stands. If the move ended earlier, the brake would catch the
  // running motor.
  const bool isAcknowledged = !Shows(status::noQuickStop) && !Shows(status::operationEnabled);
  if (!isAcknowledged && !HasLasted(longestWaitMs)) return;
  Log(logProgress, "QuickStop ackowledged%s!", isAcknowledged ? "" : " TIMEOUT");
  End();
}
