// The homing of a servo drive.

#include <tuple>
#include <utility>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

void ServoDrive::HomeFrom(const TWFdrvPtr& sensor) {
  HomeOnTheSpot({.sensor = sensor});
}

void ServoDrive::HomeOnTheSpot(HomePosition from) {
  // The position is stored and the homing requested under one lock. Otherwise the cycle could find the
  // request without its position, and begin a search for the home switch. While this lock is held, the lock
  // of the axis's requests is taken, too. Nobody takes the two in the opposite order, so no two threads can
  // block each other.
  wantedHomePosition_.with([&](std::optional<HomePosition>& wanted) {
    TWFdrv::Home(0, keepValue, keepValue);  // the axis's speeds stay as they are
    // By this ticket TakeHomePosition knows to which homing the position belongs.
    from.ticket = CurrentRequest(0, TWFmotion::home).ticket;
    wanted = std::move(from);
  });
}

/// Called when a homing begins. A homing on the spot turns nothing: it only gives the place where the motor
/// stands a new position, which HomeOnTheSpot has stored in `wantedHomePosition_`. Without such a position
/// the homing searches for the home switch.
void ServoDrive::TakeHomePosition() {
  homePosition_.reset();
  wantedHomePosition_.with([&](std::optional<HomePosition>& wanted) {
    if (!wanted) return;
    // Another thread may have requested a homing on the spot just after this homing was taken from the
    // requests. The position then belongs to that newer request, which has a higher ticket. So this homing
    // carries out the newer request in place of its own, and both requests end together. The position never
    // belongs to an older request, because no axis of the machine is homed both on the spot and by its home
    // switch.
    if (wanted->ticket > request_.ticket) TakeOver(0, request_);
    // The request names either a sensor or the position itself. A sensor's position is read only now, because
    // the motor may have turned since the request.
    homePosition_ = wanted->sensor ? wanted->sensor->axes[0].position.load() : wanted->position;
    wanted.reset();
  });
}

/// Called in each cycle of a homing. There are two kinds: a search for the home switch, and a homing on the
/// spot, which turns nothing and only gives the motor's place a new position. PowerUpHoming powers the drive
/// up, from the phase `init` on. That takes several cycles, and at the end PowerUpHoming enters the phase
/// `waitMode`.
void ServoDrive::StepHoming() {
  // If the homing was given up, FollowWithdrawal notes that. A search for the home switch then has to stop,
  // as in a halt.
  FollowWithdrawal();
  switch (GetPhase()) {
    case Phase::init:
      return SetHomePosition() ? PowerUpHoming() : Fail(errorHomeNotStarted);
    case Phase::waitMode:
      // Only a search for the home switch has to stop for a halt. Its motor does not turn yet, so the search
      // ends at once.
      if (MustHomingStop()) return EndHalted();
      if (IsInMode(modeHoming)) {
        Log(logSteps, "Home OpMode ok");
        SetControl(control::enabled | control::start);
        return Go(Phase::waitStart);
      }
      if (Shows(status::error)) return FailByFault(make_.homingModeLabel);
      // The mode was ordered at the end of the power-up. This repeats the order if the drive has not
      // followed.
      std::ignore = OrderMode(modeHoming);
      return LimitPowerUp(errorHomeNotStarted);
    case Phase::waitStart:
      return WaitForHomingStart();
    case Phase::run:
      return WaitForHomingEnd();
    case Phase::end:
      CompleteHoming();
      return End();
    default:
      // The drive still powers up. The phase `waitMode` looks for a halt, which is early enough, because the
      // motor does not turn before.
      return PowerUpHoming();
  }
}

bool ServoDrive::SetHomePosition() {
  if (!homePosition_) {
    // This homing searches for the home switch, and the drive needs its own method for that.
    // If `ownHomingMethod_` is still set after RestoreHomingMethod, the drive has refused to take this method
    // back. It would then home on the spot instead of searching, so the homing must not begin.
    RestoreHomingMethod();
    return !ownHomingMethod_;
  }
  // This is a homing on the spot: the drive turns nothing, and only gives the motor's place this position.
  // That is another method than the drive's own, which RestoreHomingMethod gives back at the end.
  // An MKT drive gets several attempts to power up, and this function is called at the beginning of each.
  // From the second attempt on the drive no longer has its own method, so the method is read only once.
  if (!ownHomingMethod_) ownHomingMethod_ = ReadNumber(object::homingMethod);
  return ownHomingMethod_ && Write(object::homingMethod, homingOnTheSpot) &&
         Write(make_.homePosition, *homePosition_);
}

void ServoDrive::WaitForHomingStart() {
  constexpr int longestWaitMs = 1600;
  if (Shows(status::error)) {
    Log(logFaults, "Homing Error");
    return Fail(errorHomeNotStarted);
  }
  // "Target reached" goes off when the homing begins. If a search for the home switch has to halt before
  // that, the next phase, `run`, halts the motor.
  if (!Shows(status::targetReached)) return Go(Phase::run);
  // A homing on the spot turns nothing, so it may be done before the drive has shown its beginning. Some
  // brands of drive (`showsHomingAttained`) then tell of the success by the bit `acknowledged`. This bit can
  // be left over from an earlier homing, so it counts only in a status that is newer than the order to begin.
  // Any other brand has to show the beginning. IsStatusNew is asked in each cycle, because its time begins
  // with the first call.
  const bool isNew = IsStatusNew();
  if (homePosition_ && make_.showsHomingAttained && isNew && Shows(status::acknowledged))
    return Go(Phase::end);
  if (!HasLasted(longestWaitMs)) return;
  Log(logFaults, "Home Execution Begin Timeout");
  Fail(errorHomeNotStarted);
}

void ServoDrive::WaitForHomingEnd() {
  const bool isHaltOrdered = (Control() & control::halt) != 0;
  if (Shows(status::error)) {
    // A motor that stands after an error also shows "target reached", so the error is looked for first. The
    // homing then fails with the same error as a homing that has not begun.
    Log(logFaults, "Homing Error");
    Fail(errorHomeNotStarted);
  } else if (Shows(status::targetReached)) {
    // In a halt "target reached" says no more than that the motor stands.
    isHaltOrdered ? EndHalted() : Go(Phase::end);
  } else if (HasLasted(axis_.timeout)) {  // no machine sets the time-out 0, which would be over at once
    Log(logFaults, "Home Execution Timeout");
    Fail(errorHomeTimeout);  // the motor does not search on, because each homing ends without power (OnEnd)
  } else if (MustHomingStop() && !isHaltOrdered) {
    // A homing has no phases for a halt. So this phase goes on until the drive shows that the motor stands.
    // The machine is told how fast the motor turned when the halt began.
    NoteStopSpeed();
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised!");
  }
}

void ServoDrive::RestoreHomingMethod() {
  // `ownHomingMethod_` holds the drive's own method when a homing on the spot has put another one in its
  // place. Otherwise the drive still has its own.
  if (!ownHomingMethod_) return;
  // The drive gives the position `homePosition` to the place where its next homing ends. After a search for
  // the home switch this position has to be 0.
  Write(make_.homePosition, 0);
  // If the drive refuses its own method, the next homing tries again.
  if (Write(object::homingMethod, *ownHomingMethod_)) ownHomingMethod_.reset();
}
