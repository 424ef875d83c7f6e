// The homing of a servo drive.

#include <tuple>
#include <utility>

#include "drivers/drives/servo_drive.h"

using namespace cia402;

void ServoDrive::HomeFrom(const TWFdrvPtr& sensor) {
  HomeOnTheSpot({.sensor = sensor});
}

void ServoDrive::HomeOnTheSpot(HomePosition from) {
  // Position and request come in one step, or the cycle could begin a search for the home switch. The only
  // lock that is taken inside is that of the requests.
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
      if (MustHomingStop()) return EndHalted();
      if (IsInMode(modeHoming)) {
        Log(logSteps, "Home OpMode ok");
        SetControl(control::enabled | control::start);
        return Go(Phase::waitStart);
      }
      if (Shows(status::error)) return FailByFault(make_.homingModeLabel);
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
      return PowerUpHoming();
  }
}

/// Gives the drive the method and the position of a homing on the spot, or its own method back for a search.
/// False when the drive has not taken them, and would home in the wrong way.
bool ServoDrive::SetHomePosition() {
  if (!homePosition_) {
    RestoreHomingMethod();
    return !ownHomingMethod_;
  }
  // When a power-up is tried again, the drive's own method was already replaced at the first attempt.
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
  if (!Shows(status::targetReached)) return Go(Phase::run);
  // A homing that turns nothing may be done at once. But the bit can also be left over from the homing
  // before.
  const bool isNew = IsStatusNew();
  if (homePosition_ && make_.showsHomingAttained && isNew && Shows(status::acknowledged))
    return Go(Phase::end);
  if (!HasLasted(longestWaitMs)) return;
  Log(logFaults, "Home Execution Begin Timeout");
  Fail(errorHomeNotStarted);
}

void ServoDrive::WaitForHomingEnd() {
  const bool isHalted = (Control() & control::halt) != 0;
  if (Shows(status::error)) {
    // A motor that stands after an error also shows "target reached", so the error is looked for first.
    Log(logFaults, "Homing Error");
    Fail(errorHomeNotStarted);
  } else if (Shows(status::targetReached)) {
    // In a halt "target reached" says no more than that the motor stands.
    isHalted ? EndHalted() : Go(Phase::end);
  } else if (HasLasted(axis_.timeout)) {
    Log(logFaults, "Home Execution Timeout");
    Fail(errorHomeTimeout);
  } else if (MustHomingStop() && !isHalted) {
    NoteStopSpeed();
    ChangeControl(control::halt);
    Log(logFaults, "Halt raised!");
  }
}

void ServoDrive::RestoreHomingMethod() {
  if (!ownHomingMethod_) return;
  Write(make_.homePosition, 0);
  if (Write(object::homingMethod, *ownHomingMethod_)) ownHomingMethod_.reset();
}
