// How an MKT drive homes, jogs, halts and ends its motions. Moves have a file of their own.

#include <cstdlib>
#include <tuple>

#include "drivers/drives/mkt.h"
#include "drivers/drives/mkt_layout.h"

using namespace cia402;

namespace {

/// The longest time in ms until a drive shows that it has done a step of its power-up.
constexpr int longestPowerStepMs = 250;

}  // namespace

void MKT::Prepare(std::int32_t acceleration, std::int32_t deceleration) {
  currentLimit_ = static_cast<std::uint16_t>(axis_.currentLimit);
  Send(make_.sent.acceleration, ToDrive(acceleration));
  Send(make_.sent.deceleration, ToDrive(deceleration));
}

void MKT::ShutDown() {
  SetControl(control::shutDown);
  // The drive is to leave the mode of its last motion. If this order fails, that does no harm: Enable orders
  // the mode of the new motion afterwards.
  std::ignore = OrderMode(modeNone);
  Go(Phase::waitPower);
}

bool MKT::IsShutDown() {
  // Once the drive has had the time to answer the control word (IsStatusNew), the bit `ready` is enough.
  // Before that, the bit may be left over from the last motion, because a drive that has power shows it, too.
  // So it counts only when the drive shows no power, and is not still answering an order from before this
  // motion (IsPowerStatusNew).
  // IsStatusNew is called in any case, because its time begins with the first call in a phase.
  const bool isNew = IsStatusNew();
  return Shows(status::ready) && (isNew || (!Shows(status::switchedOn) && IsPowerStatusNew()));
}

bool MKT::Enable(Mode mode) {
  if (!IsShutDown() || !OrderMode(mode)) return false;
  SetControl(control::enabled);
  Go(Phase::waitSecondPower);
  return true;
}

// Homing

void MKT::PowerUpHoming() {
  constexpr int longestAttemptMs = 1000;
  switch (GetPhase()) {
    case Phase::init:
      return InitHoming();
    case Phase::waitPower:
      if (Enable(modeHoming)) {
        // The axis does not count as homed until this homing has succeeded. The last homing may have left a
        // mark in the drive, by which a restarted program would still take the axis for homed. So the mark is
        // deleted.
        axis_.refDone = 0;
        Write(mkt::object::mark, mkt::noMark);
        return Log(logSteps, "Home Driver Power");
      }
      if (HasLasted(longestAttemptMs)) RetryHoming();
      return;
    default:
      // The phase is `waitSecondPower`.
      if (Shows(status::enabled) && IsPowerStatusNew()) {
        Log(logSteps, "Home Driver Enabled");
        return Go(Phase::waitMode);
      }
      if (HasLasted(longestPowerStepMs)) FailByFault("Home wait power (2)");
  }
}

void MKT::InitHoming() {
  // The fast speed is for the way to the switch, the slow one for finding the exact position there.
  const std::int32_t fast = axis_.homeValue2, slow = axis_.homeValue1;
  const std::int32_t acceleration = axis_.homeAcc, deceleration = axis_.homeDec;
  Write(object::switchSearchSpeed, ToDrive(fast));
  Write(object::zeroSearchSpeed, ToDrive(slow));
  Prepare(acceleration, deceleration);
  Log(logProgress, "Home search started SpeedH=%d, SpeedL=%d, Acc=%d, Dec=%d", fast, slow, acceleration,
      deceleration);
  ShutDown();  // the first step of the power-up
}

void MKT::RetryHoming() {
  constexpr int mostRetries = 3;
  // OnEnd sets `homingRetries_` back to 0 at the end of each homing.
  if (homingRetries_ == mostRetries) return Fail(errorHomeNotStarted);
  // This control word lacks the bit `enableVoltage`, so it takes the voltage away. The program sends process
  // data only when they have changed. With this word in between, the next attempt sends its order anew.
  SetControl(control::noQuickStop);
  Log(logProgress, "Home wait power1 retry: %d", ++homingRetries_);
  Go(Phase::init);
}

void MKT::CompleteHoming() {
  if (axis_.fault != 0) return;
  axis_.refDone = 1;
  // The drive keeps this mark while the program restarts, so the axis still counts as homed then. When the
  // drive loses its mains, it forgets the mark.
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
      if (Enable(modeVelocity)) return Log(logSteps, "Jog Driver Power");
      if (HasLasted(longestPowerStepMs)) FailByFault("Jog wait power (1)");
      return;
    default:
      // The phase is `waitSecondPower`.
      if (Shows(status::enabled) && IsPowerStatusNew()) {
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

bool MKT::HasHalted() {
  // The target of a jog is a speed, so the drive shows "target reached" also while the motor runs at full
  // speed. If the halt ended then, the brake would catch the running motor. So the bit counts only if it was
  // off since the halt began, or if the motor hardly turns.
  const bool hasJustBegun = !HasLasted(1);  // 1 ms: true in the first cycle of the halt
  if (hasJustBegun) hasSlowedDown_ = false;
  hasSlowedDown_ = hasSlowedDown_ || !Shows(status::targetReached);
  const bool creeps = IsSpeedNew() && Creeps();
  return IsStatusNew() && Shows(status::targetReached) && (hasSlowedDown_ || creeps);
}

void MKT::OnEnd(TWFmotion motion) {
  if (motion == TWFmotion::home) {
    Log(logProgress, "Home Execution Done");
    // Every homing ends without power, because the motor could otherwise search on after a homing that has
    // failed. ServoDrive gives the idle axis its power back while the axis's word `power` is set.
    SwitchOff(control::shutDown);
    // The drive is to change to position mode already, so that a move that follows need not wait for that.
    std::ignore = OrderMode(modePosition);
    homingRetries_ = 0;
  } else if (motion == TWFmotion::move) {
    // A jog that was carried out as a move to the software limit counts as a move here. After such a jog the
    // monitors show "Move speed" as 0 again. No later motion depends on that, because each move sends a speed
    // of its own.
    if (IsJogPosition()) Send(make_.sent.profileVelocity, 0);
    Log(logFaults, "exec->%s=false", IsJogPosition() ? "jog" : "move");
    Log(logFaults, "Move End");
  }
}
