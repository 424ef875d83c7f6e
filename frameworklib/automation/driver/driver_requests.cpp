// The requests to a driver's axes: how callers make them, and how the driver's state machines take and end
// them.

#include <algorithm>
#include <utility>

#include "frameworklib/automation/driver/driver.h"

namespace {

/// Stores a value of a request in the axis's word. With `keepValue` the word keeps the value that it has.
template <class T>
void StoreUnlessKept(plat::Shared<T>& word, std::int32_t value) {
  if (value != keepValue) word = static_cast<T>(value);
}

}  // namespace

// Setting up

void TWFdrv::UseAxis(int axis, std::string_view name) {
  axes[axis].name = name;
  // The axis's event is set from the start, because an axis without a request is done.
  SetDoneEvent(axis, std::make_shared<plat::Event>(plat::Event::Reset::manual, /*initially_set=*/true));
}

void TWFdrv::ForwardAxis(int axis, const TWFdrvPtr& driver, int itsAxis) {
  forwarded_[axis] = {driver, &driver->RequestsOf(itsAxis)};
}

void TWFdrv::SetDoneEvent(int axis, std::shared_ptr<plat::Event> event) {
  RequestsOf(axis).SetDoneEvent(std::move(event));
}

std::shared_ptr<plat::Event> TWFdrv::DoneEvent(int axis) const {
  return RequestsOf(axis).DoneEvent();
}

TWFaxisRequests& TWFdrv::RequestsOf(int axis) const {
  return forwarded_[axis] != nullptr ? *forwarded_[axis] : requests_[axis];
}

void TWFdrv::EnterCycle() {
  // Whoever sees that IsInCycle is true may begin to wait for an axis. That wait would fail if the axis did
  // not know of the cycle yet. So the axes are told first, and `stage_`, which IsInCycle returns, follows.
  for (TWFaxisRequests& requests : requests_) requests.EnterCycle();
  stage_ = Stage::cycled;
}

void TWFdrv::LeaveCycle() {
  // `stage_` changes first, the other way round than in EnterCycle. So the axes know of the cycle for as long
  // as IsInCycle is true.
  stage_ = Stage::over;
  for (TWFaxisRequests& requests : requests_) requests.LeaveCycle();
}

// Requests

void TWFdrv::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) {
  // Ask calls the function below, which stores the values. That also happens when `on` is false, so the end
  // of a jog can bring a new deceleration with it. But when there is no jog to end, the values stay as they
  // are.
  RequestsOf(axis).Ask(TWFmotion::jog, on, [&](TWFaxis& values) {
    StoreUnlessKept(values.jogDirection, direction);
    StoreUnlessKept(values.jogSpeed, speed);
    StoreUnlessKept(values.jogAcc, acc);
    StoreUnlessKept(values.jogDec, dec);
  });
}

void TWFdrv::Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) {
  RequestsOf(axis).Ask(TWFmotion::torque, on, [&](TWFaxis& values) {
    StoreUnlessKept(values.torqueDirection, direction);
    StoreUnlessKept(values.torqueValue, torque);
    StoreUnlessKept(values.torqueRamp, ramp);
  });
}

bool TWFdrv::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                  std::int32_t dec, std::int32_t extra) {
  if (mode == moveStop) {
    // Nothing is to move. A caller that waits for this request waits until the axis stands.
    Stop(axis);
    RequestsOf(axis).AwaitRest();
    return true;
  }
  RequestsOf(axis).Ask(TWFmotion::move, true, [&](TWFaxis& values) {
    values.moveMode = static_cast<std::uint8_t>(mode);
    values.moveTarget = target;
    StoreUnlessKept(values.moveSpeed, speed);
    StoreUnlessKept(values.moveAcc, acc);
    StoreUnlessKept(values.moveDec, dec);
    StoreUnlessKept(values.moveExtra, extra);
  });
  return true;  // a driver that can refuse a move overrides this function
}

void TWFdrv::Home(int axis, std::int32_t value1, std::int32_t value2) {
  RequestsOf(axis).Ask(TWFmotion::home, true, [&](TWFaxis& values) {
    StoreUnlessKept(values.homeValue1, value1);
    StoreUnlessKept(values.homeValue2, value2);
  });
}

void TWFdrv::RequestAxisReset(int axis) {
  RequestsOf(axis).RequestReset();
}

void TWFdrv::Stop(int axis) {
  RequestsOf(axis).Stop(stopPlain, std::nullopt);
}

void TWFdrv::StopWith(int axis, std::int32_t dec) {
  RequestsOf(axis).Stop(stopWithValue, dec);
}

void TWFdrv::Abandon(int axis) {
  RequestsOf(axis).Abandon();
}

TWFdrv::Ticket TWFdrv::RequestOwn(int axis) {
  return RequestsOf(axis).Ask(TWFmotion::own, true, [](TWFaxis&) {});
}

void TWFdrv::Withdraw(int axis, Ticket ticket) {
  RequestsOf(axis).Withdraw(ticket);
}

// Questions

TWFaxisState TWFdrv::GetAxisState(int axis) const {
  if (axes[axis].fault != 0) return axisFault;
  // The motions are looked at in rising rank (see TWFmotion), from a jog to a homing. Otherwise the axis
  // could seem idle while a new move takes the place of a jog: a first look would find no move yet, and a
  // second look no jog any more. The kind TWFmotion::own is left out, because it stands for something else
  // than a motion of this axis, such as the setting of its encoder.
  const bool jogs = IsRequested(axis, TWFmotion::jog);
  const bool isUnderTorque = IsRequested(axis, TWFmotion::torque);
  const bool moves = IsRequested(axis, TWFmotion::move);
  // Several motions can be requested at once. A jog, for example, waits until the move before it has ended.
  // The result is then the first motion of this list that is requested: homing, jog, move, torque. The axis
  // carries them out in another order (see TWFmotion), so the motion that is returned may still be waiting.
  if (IsRequested(axis, TWFmotion::home)) return axisHoming;
  if (jogs) return axisJogging;
  if (moves) return axisMoving;
  return isUnderTorque ? axisUnderTorque : axisIdle;
}

bool TWFdrv::IsBusy(int axis) const {
  // The motions are looked at in rising rank (see TWFmotion), from a jog to a homing. Otherwise the axis
  // could seem idle while a new move takes the place of a jog: a first look would find no move yet, and a
  // second look no jog any more. The kind TWFmotion::own is left out, because it stands for something else
  // than a motion of this axis, such as the setting of its encoder.
  constexpr TWFmotion motions[] = {TWFmotion::jog, TWFmotion::torque, TWFmotion::move, TWFmotion::home};
  return std::ranges::any_of(motions, [&](TWFmotion motion) { return IsRequested(axis, motion); });
}

bool TWFdrv::IsRequested(int axis, TWFmotion motion) const {
  return CurrentRequest(axis, motion).on;
}

std::optional<int> TWFdrv::Outcome(int axis) const {
  return RequestsOf(axis).Outcome();
}

// State machines

std::optional<TWFdrv::Request> TWFdrv::NextRequest(int axis) {
  return RequestsOf(axis).Next();
}

TWFdrv::Request TWFdrv::CurrentRequest(int axis, TWFmotion motion) const {
  return RequestsOf(axis).Current(motion);
}

bool TWFdrv::TakeOver(int axis, Request& request) const {
  const Ticket before = request.ticket;
  request = CurrentRequest(axis, request.motion);
  return request.ticket > before;
}

void TWFdrv::LetWaitersGo(int axis, Ticket ticket) {
  RequestsOf(axis).LetWaitersGo(ticket);
}

void TWFdrv::Finish(int axis, Ticket ticket, int code) {
  RequestsOf(axis).Finish(ticket, code);
}
