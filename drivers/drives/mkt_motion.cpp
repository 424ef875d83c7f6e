// How an MKT drive powers up, in two steps, and ends its motions.

#include "drivers/drives/mkt.h"
#include "drivers/drives/mkt_layout.h"

using namespace cia402;

namespace {

constexpr int longestPowerStepMs = 250;

}  // namespace

void MKT::Prepare(std::int32_t acceleration, std::int32_t deceleration) {
  currentLimit_ = static_cast<std::uint16_t>(axis_.currentLimit);
  Send(make_.sent.acceleration, ToDrive(acceleration));
  Send(make_.sent.deceleration, ToDrive(deceleration));
}

void MKT::ShutDown() {
  SetControl(control::shutDown);
  Send(mkt::requestedMode, modeNone);
  Go(Phase::waitPower);
}

void MKT::Enable(Mode mode) {
  SetControl(control::enabled);
  Send(mkt::requestedMode, mode);
  Go(Phase::waitSecondPower);
}

// Homing

void MKT::PowerUpHoming() {
  constexpr int longestAttemptMs = 1000;
  switch (GetPhase()) {
    case Phase::init:
      return InitHoming();
    case Phase::waitPower:
      if (Shows(status::ready)) {
        axis_.refDone = 0;
        Write(mkt::object::mark, mkt::noMark);
        Log(logSteps, "Home Driver Power");
        return Enable(modeHoming);
      }
      if (HasLasted(longestAttemptMs)) RetryHoming();
      return;
    default:
      if (Shows(status::enabled)) {
        Log(logSteps, "Home Driver Enabled");
        return Go(Phase::waitMode);
      }
      if (HasLasted(longestPowerStepMs)) FailByFault("Home wait power (2)");
  }
}

void MKT::InitHoming() {
  const std::int32_t fast = axis_.homeValue2, slow = axis_.homeValue1;
  const std::int32_t acceleration = axis_.homeAcc, deceleration = axis_.homeDec;
  Write(object::switchSearchSpeed, ToDrive(fast));
  Write(object::zeroSearchSpeed, ToDrive(slow));
  Prepare(acceleration, deceleration);
  Log(logProgress, "Home search started SpeedH=%d, SpeedL=%d, Acc=%d, Dec=%d", fast, slow, acceleration,
      deceleration);
  ShutDown();
}

void MKT::RetryHoming() {
  constexpr int mostRetries = 3;
  if (homingRetries_ == mostRetries) return Fail(errorHomeNotStarted);
  SetControl(control::noQuickStop);  // without voltage, so that the next attempt is a change
  Log(logProgress, "Home wait power1 retry: %d", ++homingRetries_);
  Go(Phase::init);
}

void MKT::CompleteHoming() {
  if (axis_.fault != 0) return;
  axis_.refDone = 1;
  Write(mkt::object::mark, mkt::markHomed);
}

// Jog

void MKT::PowerUpHeld() {
  switch (GetPhase()) {
    case Phase::init:
      Prepare(axis_.jogAcc, axis_.jogDec);
      Log(logProgress, "%s Jog Request Speed=%d MaxCurrent=%d, Acc=%d, Dec=%d",
          DirectionName(axis_.jogDirection), axis_.jogSpeed.load(), currentLimit_, axis_.jogAcc.load(),
          axis_.jogDec.load());
      return ShutDown();
    case Phase::waitPower:
      if (Shows(status::ready)) {
        Log(logSteps, "Jog Driver Power");
        return Enable(modeVelocity);
      }
      if (HasLasted(longestPowerStepMs)) FailByFault("Jog wait power (1)");
      return;
    default:
      if (Shows(status::enabled)) {
        Log(logSteps, "Jog Driver Enabled");
        return Go(Phase::waitMode);
      }
      if (HasLasted(longestPowerStepMs)) FailByFault("Jog wait power (2)");
  }
}

bool MKT::HasJogEndTimedOut() {
  constexpr int longestStopMs = 5000;
  if (!HasLasted(longestStopMs)) return false;
  Log(logFaults, "Jog Execution End Timeout!");
  return true;
}

// Ends

void MKT::OnEnd(TWFmotion machine) {
  if (machine == TWFmotion::home) {
    Log(logProgress, "Home Execution Done");
    SetControl(control::shutDown);
    Send(mkt::requestedMode, modePosition);
    homingRetries_ = 0;
  } else if (machine == TWFmotion::move) {
    if (IsJogPosition()) Send(make_.sent.profileVelocity, 0);
    Log(logFaults, "exec->%s=false", IsJogPosition() ? "jog" : "move");
    Log(logFaults, "Move End");
  }
}
