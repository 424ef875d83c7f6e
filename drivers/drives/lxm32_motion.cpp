// How a Lexium 32 powers up, jogs, halts and ends its motions. Moves have a file of their own.

#include <algorithm>
#include <cstdlib>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/lxm32_layout.h"

using namespace cia402;

namespace {

/// Milliseconds after which the drive's error bit counts, from when the driver first sees the bit during a
/// power-up. Before that, the bit may still be left over from a former motion.
constexpr int staleErrorMs = 250;

}  // namespace

// What a motion begins with

void LXM32::TakeCurrentLimit() {
  const auto limit = static_cast<std::uint16_t>(axis_.currentLimit);
  if (limit == currentLimit_) return;
  currentLimit_ = limit;
  WriteCurrentLimit();
}

/// Writes the limit of the motor's current into the drive. An axis without a limit gets the motor's highest
/// current.
void LXM32::WriteCurrentLimit() {
  Write(lxm32::object::currentLimit,
        currentLimit_ != 0 ? currentLimit_ / lxm32::limitUnitsPerCurrentUnit : highestCurrent_);
}

void LXM32::SendRamps(std::int32_t acceleration, std::int32_t deceleration, RampsOf motion) {
  if (!anticipates_) {
    Send(make_.sent.acceleration, acceleration);
    Send(make_.sent.deceleration, deceleration);
    return;
  }
  // With the option "EnableAnticipation" the process data carry two positions in place of the ramps. So the
  // ramps are written as objects, and only after a change.
  const auto write = [&](KeptObject& ramp, std::int32_t value, const char* ofJog, const char* ofMove) {
    const auto before = static_cast<std::int32_t>(ramp.value);
    if (value == before) return;
    if (motion == RampsOf::jog) Log(logWords, "Jog %s changed from %d to %d", ofJog, before, value);
    if (motion == RampsOf::move) Log(logProgress, "%s changed %d -> %d", ofMove, before, value);
    Write(ramp, value);
  };
  write(acceleration_, acceleration, "acceleration", "Acceleration");
  write(deceleration_, deceleration, "deceleration", "Deceleration");
}

// Homing

void LXM32::PowerUpHoming() {
  if (GetPhase() == Phase::init) {
    // A speed of 0 is not sent, so the drive keeps the speed that it has.
    const std::int32_t fast = axis_.homeValue2, slow = axis_.homeValue1;
    const std::int32_t acceleration = axis_.homeAcc, deceleration = axis_.homeDec;
    TakeCurrentLimit();
    if (fast != 0) Write(object::switchSearchSpeed, fast);
    if (slow != 0) Write(object::zeroSearchSpeed, slow);
    SendRamps(acceleration, deceleration, RampsOf::other);
    // This one order is enough. The drive goes through the steps of its power-up by itself.
    SetControl(control::enabled);
    Log(logProgress, "Home search started SpeedH=%d, SpeedL=%d Acc,Dec=%d,%d", fast, slow, acceleration,
        deceleration);
    return Go(Phase::waitPower);
  }
  // OrderMode returns false when the drive has not taken the order. The next cycle then repeats the order.
  if (Shows(status::readyToMove) && OrderMode(modeHoming)) {
    Log(logSteps, "Home Driver Power");
    return Go(Phase::waitMode);
  }
  // At first the drive's error bit may still be left over from a former motion. So the bit only counts when
  // `staleErrorMs` have passed since it was first seen. HasLasted is not called before, and it counts from
  // its first call in this phase.
  if (Shows(status::error) && HasLasted(staleErrorMs)) return FailByFault("Home");
  LimitPowerUp(errorHomeNotStarted);  // ends the homing with this error when the power-up takes too long
}

void LXM32::CompleteHoming() {
  Log(logProgress, "Home Execution Ended");
}

// Jog and torque

void LXM32::PowerUpHeld() {
  constexpr int longestJogPowerUpMs = 2500;
  const bool isJog = CurrentMotion() == TWFmotion::jog;
  if (GetPhase() == Phase::init) {
    TakeCurrentLimit();
    isJog ? InitJog() : InitTorque();
    // This one order is enough. The drive goes through the steps of its power-up by itself.
    SetControl(control::enabled);
    return Go(Phase::waitPower);
  }
  const bool hasPower = Shows(status::enabled);
  if (hasPower && OrderMode(isJog ? modeVelocity : modeTorque)) {
    Log(logSteps, "%s Driver Power", isJog ? "Jog" : "Torque");
    return Go(Phase::waitMode);
  }
  // A jog fails when the drive has no power after `longestJogPowerUpMs`.
  if (isJog && !hasPower && HasLasted(longestJogPowerUpMs)) return FailByFault("Jog wait power");
  // A torque may wait for its power until it is released or halted, or until the drive shows an error. At
  // first the error bit may still be left over from a former motion. So it only counts when `staleErrorMs`
  // have passed since it was first seen: HasLasted counts from its first call in this phase, and a torque
  // does not call it before.
  if (!isJog && Shows(status::error) && HasLasted(staleErrorMs)) return FailByFault("Torque wait power");
  // When the drive has power, it only has to take the order for the operating mode. If that takes too long,
  // jog and torque fail alike.
  if (hasPower) LimitPowerUp(isJog ? errorJogNotStarted : errorTorqueNotStarted);
}

void LXM32::InitJog() {
  const std::int32_t acceleration = axis_.jogAcc, deceleration = axis_.jogDec;
  SendRamps(acceleration, deceleration, RampsOf::other);
  Log(logProgress, "%s Jog Request Speed=%d MaxCurrent=%d, Acc,Dec=%d,%d", DirectionName(axis_.jogDirection),
      axis_.jogSpeed.load(), currentLimit_, acceleration, deceleration);
}

void LXM32::InitTorque() {
  const std::int32_t slope = axis_.torqueRamp;
  WriteIfChanged(torqueSlope_, slope);
  Log(logProgress, "%s Torque Percent=%d Acc,Dec=%d", DirectionName(axis_.torqueDirection),
      axis_.torqueSetPoint.load(), slope);
}

void LXM32::TendJog(bool isHeld) {
  constexpr int adjustEveryMs = 50;
  // The setting "AdjustJogSpeed" sets a step by which the jog gets faster or slower. This repeats the step
  // until the setting is 0.
  if (adjustPeriod_.TickIfEnabled(isHeld && IsJogAdjusted(), adjustEveryMs)) {
    AdjustJogSpeed();
    Log(logWords, "Jog speed adjusted %d", Sent(make_.sent.targetVelocity));
  }
  SendRamps(axis_.jogAcc, axis_.jogDec, RampsOf::jog);
}

bool LXM32::HasJogEndTimedOut() {
  // The motor gets the time of its ramp and a little more, but never less than `shortestMs`.
  constexpr std::int64_t shortestMs = 1000, marginMs = 250;
  const std::int32_t speed = JogSpeed();
  if (!HasLasted(std::max(shortestMs, JogRampMs(speed) + marginMs))) return false;
  Log(logFaults, "Jog Execution End Timeout! (speed=%lld, acc=%d)", std::abs(static_cast<long long>(speed)),
      axis_.jogDec.load());
  return true;
}

std::int64_t LXM32::JogRampMs(std::int32_t speed) const {
  const std::int32_t deceleration = axis_.jogDec;
  return deceleration > 0 ? 1000 * std::abs(std::int64_t{speed}) / deceleration : 0;
}

// The end of a motion

bool LXM32::HasHalted() {
  // The drive first shows that it halts the motor (phase `haltAck`), and then that the motion has ended
  // (phase `haltWait`).
  if (GetPhase() == Phase::haltWait) return Shows(lxm32::statusEnded);
  if (Shows(lxm32::statusHalt)) {
    Log(logProgress, "Halt ackowledged!");
    Go(Phase::haltWait);
  }
  return false;
}

void LXM32::OnEnd(TWFmotion motion) {
  // "MoveToLastRequestedPosition" goes back to the target of the last move. A jog takes the axis away from
  // that target on purpose, and after a homing the same position would be another place. So the target is
  // forgotten after both.
  if (motion == TWFmotion::jog || motion == TWFmotion::home) lastRequestedPosition_.set(std::nullopt);
  // Every homing ends without power, because the motor could otherwise search on after a homing that has
  // failed. ServoDrive gives the idle axis its power back while the axis's word `power` is set.
  if (motion == TWFmotion::home) return SwitchOff();
  // The command "MoveToLastPositionIfWithinRange" of SetConfig can bring the axis back to this place later.
  endPosition_ = StatusPosition();
  if (motion != TWFmotion::move) return;
  StopPositionRegisters();
  Log(logFaults, "Move End");
}
