// The moves of an MKT drive, and its jog-positions: jogs that are carried out as a move to the software
// limit.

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
      // These are the phases `waitMode`, `waitPower` and `waitSecondPower`. ServoDrive itself does the phases
      // of a halt and of the end.
      return PowerUpMove();
  }
}

// The beginning

void MKT::InitMove() {
  if (IsJogPosition()) {
    // Unlike a move, this jog is always allowed: the axis is referenced, and the goal is a software limit.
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
  // This only puts the goal into the process data. The drive takes the goal by the handshake that OfferGoal
  // begins.
  SendGoal();
  // With power and in position mode, the drive can take the goal at once.
  const bool hasPower = Shows(status::readyToMove) && (Control() & control::enabled) == control::enabled;
  if (hasPower && IsInMode(modePosition)) return OfferGoal();
  Go(Phase::waitMode);
}

void MKT::SendSpeed(std::int32_t speed) {
  Send(make_.sent.profileVelocity, ToDrive(speed));
  // The set-point of the velocity mode gets the same speed, which the monitors show as "Jog speed". A drive
  // in position mode ignores this set-point. A drive that is still in velocity mode does not get it, because
  // its motor would turn at once.
  if (IsInMode(modePosition)) Send(make_.sent.targetVelocity, ToDrive(speed));
}

void MKT::PowerUpMove() {
  constexpr int longestStepMs = 500;
  // A drive powers up in steps, each of which needs a control word of its own. The word for the first step is
  // called `shutDown`, because it also takes a running drive back to this step.
  // The bit `immediately` is for the goal that follows: it says how the drive takes the goal. GiveSetPoint
  // sets or clears this bit anew for each goal.
  switch (GetPhase()) {
    case Phase::waitMode:
      // First the drive changes its mode, for which LimitPowerUp gives it 10 s. Each of the two steps after
      // that may take 500 ms.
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
      // The phase is `waitSecondPower`, in which the drive switches on. After that only the motor's own power
      // is missing. It is ordered here, and StartMove waits for it.
      if (Shows(status::ready | status::switchedOn) && IsPowerStatusNew()) {
        ChangeControl(control::enableOperation);
        return Go(Phase::start);
      }
      if (HasLasted(longestStepMs)) FailByFault("Move wait power (2)");
  }
}

// The set-point

void MKT::StartMove() {
  constexpr int longestWaitMs = 4800;  // until the motor has power
  // The drive takes a goal only in position mode and while the motor has power. The drive was in this mode
  // before it powered up, so usually only the power is missing here.
  if (IsInMode(modePosition) && Shows(status::operationEnabled) && IsPowerStatusNew()) {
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
    // The drive can take a set-point now. Only the first set-point of a move may have to wait for the other
    // motor. A motor that has had a set-point turns already, and would go on to its former goal meanwhile.
    if (phase == Phase::waitStart && IsFreeForSetPoint()) {
      return givenSetPoints_ == 0 ? Start::ready : Start::none;
    }
    // The drive is on its way, or has just got its set-point.
    if (phase == Phase::run || (phase == Phase::waitStart && (Control() & control::start) != 0)) {
      return Start::none;
    }
  }
  // For any other jog or move that is requested, the motor needs more time: it still gets ready, or it is
  // stopping and has to end that first. Only a jog in the phase `run` is on its way already.
  const bool isJogDue = IsRequested(0, TWFmotion::jog) && phase != Phase::run;
  return isJogDue || IsRequested(0, TWFmotion::move) ? Start::preparing : Start::none;
}

void MKT::WaitForAcknowledge() {
  // On a machine that lifts its heads by two motors, both must begin together. While this motor has to wait
  // for the other one (DelayStart), its drive gets no set-point. A jog that is released meanwhile ends
  // without having moved anything.
  if (isStartDelayed_ && GetStart() == Start::ready) {
    if (IsReleased()) Go(Phase::end);
    return;
  }
  // If the goal has changed, HandOverGoal may send the new one. `isNew` is only needed to log that.
  const bool isNew = HasNewGoal();
  const bool isTaken =
      HandOverGoal("Error flag AND 500ms timer expired on MOVE_START_ACK", /*logsLabel=*/true);
  if (isNew && !HasNewGoal()) Log(logFaults, "MOVE_START_ACK: postion updated %d", goal_.target);
  if (!isTaken) return;
  // HandOverGoal may have left the goal's bit `relative` set. From now on the control word only orders power.
  SetControl(control::enabled);
  Go(Phase::run);
}

// Under way

void MKT::RunMove() {
  const TWFstopMode stop = axis_.stopRequest;
  if (stop == stopPlain) {
    // TWFdrv::Stop was called. The next request for a move or jog clears `stopRequest` again. A cleared bit
    // `noQuickStop` orders the quick stop.
    ChangeControl(0, control::noQuickStop);
    Log(logProgress, "MOVE_WAIT: QuickStop raised");
    return Go(Phase::quickStopAck);
  }
  // A move whose caller has given it up is halted here. So when IsReleased returns true below, the motion is
  // a jog to the software limit, and the jog was released.
  if (HaltIfAsked()) return;

  // TWFdrv::StopWith has stored its value in `stopDec`. Here that is a position, which becomes the move's new
  // goal.
  const bool stopsAtPosition = stop == stopWithValue;
  if (const Goal there{axis_.stopDec}; stopsAtPosition && goal_ != there) {
    goal_ = there;
    Log(logProgress, "MOVE_WAIT: QuickStop on position %d", goal_.target);
  }
  // The speed may change during a move. A jog to the software limit keeps its speed. But when it is to stop
  // at a position, it goes there like a move, and at the speed of a move.
  if (!IsJogPosition() || stopsAtPosition) SendSpeed(axis_.moveSpeed);
  if (HasNewGoal()) {
    Log(logSteps, "MOVE_WAIT: Move Target Updated: %d", goal_.target);
    SendGoal();
    return OfferGoal();
  }

  if (Shows(status::error)) return FailByFault("Move (MOVE_WAIT)");
  // A jog that was released before the software limit has to be stopped, even if the drive shows that it has
  // reached its target. A motor that is one unit beside the position window still counts as at the software
  // limit.
  const bool mustStop = IsJogPosition() && IsReleased() && DistanceTo(StatusPosition()) > positionWindow_ + 1;
  if (HasArrived() && !mustStop) return EndAtTarget();
  if (IsReleased() && !stopsAtPosition) {
    Log(logWords, "Jog Stop (QuickStop)");
    // The motor stops with power. Without power the brake would have to catch it.
    ChangeControl(0, control::noQuickStop);
    return Go(Phase::quickStopAck);
  }
  // With the time-out 0 the motor may take any time.
  if (axis_.timeout != 0 && IsStuck()) FailByMoveTimeout();
}

void MKT::EndAtTarget() {
  if (IsJogPosition()) {
    // The motor stands at the software limit for as long as the jog is held.
    if (IsReleased()) End();
    return;
  }
  // A motor that is far off its target gets some time to settle. After that the move fails.
  if (FailIfAstray()) return;
  // A motor that stands beside the position window, by more than one unit, only gets a line in the log. The
  // drive sends its position in two messages: with the status, and with the speed. The line is written only
  // when both positions lie outside the window.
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
  // running motor. But after 1 s the move ends in any case, and without an error.
  const bool isAcknowledged = !Shows(status::noQuickStop) && !Shows(status::operationEnabled);
  if (!isAcknowledged && !HasLasted(longestWaitMs)) return;
  Log(logProgress, "QuickStop ackowledged%s!", isAcknowledged ? "" : " TIMEOUT");
  End();
}
