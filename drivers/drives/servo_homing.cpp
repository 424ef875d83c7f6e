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
  // request without its position, and begin a search for the home switch. The only other lock that is taken
  // meanwhile is that of the requests.
  wantedHomePosition_.with([&](std::optional<HomePosition>& wanted) {
    TWFdrv::Home(0, keepValue, keepValue);
    from.ticket = CurrentRequest(0, TWFmotion::home).ticket;
    wanted = std::move(from);
  });
}

void ServoDrive::TakeHomePosition() {
  homePosition_.reset();
  wantedHomePosition_.with([&](std::optional<HomePosition>& wanted) {
    if (!wanted) return;
    // The homing that begins may have been requested before this position. Then it takes over the newer
    // request, to which the position belongs.
    if (wanted->ticket > request_.ticket) TakeOver(0, request_);
    homePosition_ = wanted->sensor ? wanted->sensor->axes[0].position.load() : wanted->position;
    wanted.reset();
  });
}

void ServoDrive::StepHoming() {
  FollowWithdrawal();
  switch (GetPhase()) {
    case Phase::init:
      return SetHomePosition() ? PowerUpHoming() : Fail(errorHomeNotStarted);
    case Phase::waitMode:
      // The motor does not turn yet, so there is nothing to halt.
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
      // The drive still powers up.
      return PowerUpHoming();
  }
}

bool ServoDrive::SetHomePosition() {
  if (!homePosition_) {
    RestoreHomingMethod();
    // A drive that still lacks its own method would not search, but home on the spot.
    return !ownHomingMethod_;
  }
  // A make may try its power-up several times, and then enters the phase `init` each time. After the first
  // time the drive no longer has its own method, so the method is read only once.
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
  // "Target reached" goes off when the homing begins.
  if (!Shows(status::targetReached)) return Go(Phase::run);
  // A homing on the spot may be done before the drive has shown its beginning. Then only `acknowledged` tells
  // of its success. But that bit can also be left over from the homing before, so it counts only in a new
  // status.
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
    // A motor that stands after an error also shows "target reached", so the error is looked for first.
    Log(logFaults, "Homing Error");
    Fail(errorHomeNotStarted);
  } else if (Shows(status::targetReached)) {
    // In a halt "target reached" says no more than that the motor stands.
    isHaltOrdered ? EndHalted() : Go(Phase::end);
  } else if (HasLasted(axis_.timeout)) {
    Log(logFaults, "Home Execution Timeout");
    Fail(errorHomeTimeout);
  } else if (MustHomingStop() && !isHaltOrdered) {
    NoteStopSpeed();
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised!");
  }
}

void ServoDrive::RestoreHomingMethod() {
  if (!ownHomingMethod_) return;
  // A search gives position 0 to the place that it finds.
  Write(make_.homePosition, 0);
  // If the drive refuses its own method, the next homing tries again.
  if (Write(object::homingMethod, *ownHomingMethod_)) ownHomingMethod_.reset();
}
