#include "frameworklib/automation/driver/axis_requests.h"

#include <algorithm>
#include <span>
#include <utility>

#include "frameworklib/automation/driver/driver_errors.h"

namespace {

/// The motions that last for as long as they are asked for. The others come to an end by themselves.
constexpr TWFmotion heldMotions[] = {TWFmotion::torque, TWFmotion::jog};

/// The errors with which abandoned requests fail, in the order of TWFmotion. A driver's own requests share
/// the error of the moves.
constexpr int timeoutErrors[] = {errorHomeTimeout, errorMoveTimeout, errorTorqueTimeout, errorJogTimeout,
                                 errorMoveTimeout};

}  // namespace

// Asking

// With `on` false the request starts nothing, but withdraws a jog or torque.
bool TWFaxisRequests::Accept(TWFmotion motion, bool on) {
  if (stage_ == Stage::over) {
    // No cycle will carry the request out. The caller may already have prepared its wait for the request.
    // `{}` leaves that wait without any request, so it is over. Without a cycle it counts as failed.
    TieWaitersOfThisThread({});
    return false;
  }
  // Each request clears the error that the axis still shows.
  ClearError();
  // An earlier stop must not end the new motion, so it is forgotten here. This also happens when a jog or
  // torque is only withdrawn. A homing or a driver's own request can't be ended by the stop, because the
  // drivers do not look at `stopRequest` during these two. So the stop stays, and a move that is still under
  // way can obey it.
  if (motion != TWFmotion::home && motion != TWFmotion::own) axis_.stopRequest = stopNone;
  // A request that was withdrawn before keeps its ticket until its motion has ended. So it can be withdrawn
  // once more, and the caller waits for that end.
  if (on || SlotOf(motion).request.ticket != 0) return true;
  // There is nothing to withdraw, so the caller's wait is over here too. While a cycle runs the driver, it
  // counts as a success. The axis's event is set, unless somebody may have to wait for another request.
  TieWaitersOfThisThread({});
  UpdateEvent();
  return false;
}

TWFticket TWFaxisRequests::Enter(TWFmotion motion, bool on) {
  const auto kind = static_cast<std::size_t>(motion);
  // TWFmotion and `slots_` begin with the highest rank. So the slots before `kind` are those of higher rank.
  const bool isOutranked =
      std::ranges::any_of(std::span(slots_).first(kind), [](const Slot& slot) { return slot.request.on; });
  // The held motions are torque and jog, which last until they are withdrawn.
  for (const TWFmotion held : heldMotions) {
    // A new motion withdraws a jog or torque of lower rank.
    if (on && motion < held) SlotOf(held).request.on = false;
    // Tasks repeat the request for their jog in every cycle. While a request of higher rank waits for the
    // axis, a repeated jog counts as withdrawn. Otherwise the jog would go on, and the other request would
    // never begin.
    if (motion == held && running_ == held && isOutranked) on = false;
  }

  // The ticket is higher than all earlier ones, and KindOf can read the request's kind from it.
  const TWFticket ticket = ++asked_ * kinds + kind;
  // The request takes the place of the former one of its kind. With `on` false the driver only has to end the
  // motion. `signalled` would say that whoever waits for the request was already let go, and `abandoned` that
  // the request was given up.
  slots_[kind].request = {motion, ticket, on, axis_.moveMode, axis_.moveTarget, TWFmandate::Current()};
  slots_[kind].signalled = slots_[kind].abandoned = false;
  // If the caller has prepared a wait for the axis, that is now a wait for this request alone.
  Waiter::Tickets tickets{};
  tickets[kind] = ticket;
  TieWaitersOfThisThread(tickets);
  UpdateEvent();
  return ticket;
}

void TWFaxisRequests::Withdraw(TWFticket ticket) {
  const std::scoped_lock lock(mutex_);
  TWFrequest& request = slots_[KindOf(ticket)].request;
  if (request.ticket == ticket) request.on = false;
}

void TWFaxisRequests::Abandon() {
  const std::scoped_lock lock(mutex_);
  for (std::size_t kind = 0; kind < kinds; ++kind) {
    Slot& slot = slots_[kind];
    // The ticket 0 stands for no request. Nobody waits any more for a signalled request, so it is not given
    // up, and its motion goes on.
    if (slot.request.ticket == 0 || slot.signalled) continue;
    // The driver still has to end the motion, but whoever has waited for the request is let go now. The
    // request fails with the time-out error for this kind of motion.
    slot.request.on = false;
    slot.signalled = slot.abandoned = true;
    if (axis_.errorCode == 0) axis_.errorCode = timeoutErrors[kind];
    ReleaseWaiters(slot.request.ticket, timeoutErrors[kind]);
  }
  UpdateEvent();
}

void TWFaxisRequests::Stop(TWFstopMode mode, std::optional<std::int32_t> value) {
  const std::scoped_lock lock(mutex_);
  if (value) axis_.stopDec = *value;
  axis_.stopRequest = mode;
  SlotOf(TWFmotion::jog).request.on = false;
}

void TWFaxisRequests::AwaitRest() {
  const std::scoped_lock lock(mutex_);
  // The axis may still show an earlier error. If that stayed, the caller's wait would count it as its own.
  ClearError();
  // Requests whose waiting threads were already let go are waited for once more, until their motions end.
  for (Slot& slot : slots_) slot.signalled = false;
  TieWaitersOfThisThread(OpenTickets());
  UpdateEvent();
}

// Serving

std::optional<TWFrequest> TWFaxisRequests::Next() {
  const std::scoped_lock lock(mutex_);
  // The axis is idle, so a withdrawn request has no motion that the driver would have to end. The request
  // ends here, which counts as a success.
  for (Slot& slot : slots_) {
    if (slot.request.ticket != 0 && !slot.request.on) End(slot, 0);
  }
  const auto next = std::ranges::find_if(slots_, [](const Slot& slot) { return slot.request.on; });
  if (next == slots_.end()) return std::nullopt;
  // The axis may still show the error of its last motion, which is cleared here. But `failure_` holds an
  // error that was stored since this request was made. That error stays, and makes the request fail.
  if (failure_ == 0) ClearError();
  // This motion counts as running until its request ends.
  running_ = next->request.motion;
  return next->request;
}

TWFrequest TWFaxisRequests::Current(TWFmotion motion) const {
  const std::scoped_lock lock(mutex_);
  TWFrequest request = slots_[static_cast<std::size_t>(motion)].request;
  request.motion = motion;  // an empty slot does not name its kind
  return request;
}

void TWFaxisRequests::LetWaitersGo(TWFticket ticket) {
  const std::scoped_lock lock(mutex_);
  Slot& slot = slots_[KindOf(ticket)];
  // The slot holds the newest request of this kind, which may be newer than `ticket`. If it is withdrawn,
  // whoever waits for it or for an older one waits until the motion has ended. If it is signalled, nobody
  // waits for any of them any more.
  if (!slot.request.on || slot.signalled) return;
  // If an error was stored for the motion (`failure_`), the waits fail.
  ReleaseWaiters(ticket, failure_);
  // When a newer request has taken this one's place, the axis is not done: others may wait for that request.
  if (ticket != slot.request.ticket) return;
  slot.signalled = true;
  UpdateEvent();
}

void TWFaxisRequests::Finish(TWFticket ticket, int code) {
  const std::scoped_lock lock(mutex_);
  Slot& slot = slots_[KindOf(ticket)];
  // A request that has already ended is not ended again.
  if (ticket <= slot.finished) return;
  // An abandoned request has failed, even when the driver has ended its motion without an error.
  if (code == 0 && slot.abandoned) code = timeoutErrors[KindOf(ticket)];
  // `failure_` is the error that was stored while the request was under way, or 0. Such an error is the
  // request's result, whatever `code` says.
  const int result = failure_ != 0 ? failure_ : code;
  // The axis shows `code` as its error at once, even when other requests are still to be carried out. An
  // error in `failure_` was already shown when it was stored.
  if (failure_ == 0 && code != 0) axis_.errorCode = code;
  // The stored error is now the request's result, so it is cleared. But while a motion of another kind runs
  // (`running_`), the error stays, because that motion has to fail with it.
  if (!running_ || running_ == slot.request.motion) failure_ = 0;

  if (slot.request.on && slot.request.ticket != ticket) {
    // The slot holds a newer request of this kind, whose values the driver has not carried out. So only the
    // older request ends here, and the newer one is still to be done.
    if (running_ == slot.request.motion) running_.reset();
    slot.finished = ticket;
    return ReleaseWaiters(ticket, result);
  }
  // When no other request is left, the axis's error tells how this last request has ended. So a success
  // clears the error of an earlier request.
  const bool isLast =
      std::ranges::none_of(slots_, [&](const Slot& other) { return &other != &slot && other.request.on; });
  if (isLast) axis_.errorCode = result;
  // The slot may hold a newer request that was withdrawn. That request ends here as well.
  End(slot, result);
}

void TWFaxisRequests::End(Slot& slot, int code) {
  if (running_ == slot.request.motion) running_.reset();
  slot = {.request = {}, .finished = slot.request.ticket};
  UpdateEvent();
  ReleaseWaiters(slot.finished, code);
}

void TWFaxisRequests::StoreError(int code) {
  const std::scoped_lock lock(mutex_);
  axis_.errorCode = failure_ = code;
}

void TWFaxisRequests::ClearError() {
  axis_.errorCode = 0;
  axis_.errorWord = 0;
  if (!IsUnderWay()) failure_ = 0;
}

std::optional<int> TWFaxisRequests::Outcome() const {
  const std::scoped_lock lock(mutex_);
  if (!IsDone()) return std::nullopt;
  return axis_.errorCode;
}

void TWFaxisRequests::EnterCycle() {
  const std::scoped_lock lock(mutex_);
  stage_ = Stage::cycled;
  // From now on the driver carries out the requests that were made before the cycle began. So the event is
  // reset until they are done.
  if (IsUnderWay()) UpdateEvent();
}

void TWFaxisRequests::LeaveCycle() {
  const std::scoped_lock lock(mutex_);
  stage_ = Stage::over;
  // The waits fail before the requests are ended, because End would let them go with success. An empty slot
  // has the ticket 0, with which Release does nothing.
  for (Waiter* waiter = waiters_; waiter != nullptr; waiter = waiter->next_) {
    for (const Slot& slot : slots_) waiter->Release(slot.request.ticket, true);
  }
  for (Slot& slot : slots_) {
    if (slot.request.ticket != 0) End(slot, 0);
  }
  UpdateEvent();
}

bool TWFaxisRequests::IsUnderWay() const {
  return std::ranges::any_of(slots_, [](const Slot& slot) { return slot.request.ticket != 0; });
}

TWFaxisRequests::Waiter::Tickets TWFaxisRequests::OpenTickets() const {
  Waiter::Tickets tickets{};
  std::ranges::transform(slots_, tickets.begin(),
                         [](const Slot& slot) { return slot.signalled ? 0 : slot.request.ticket; });
  return tickets;
}

void TWFaxisRequests::UpdateEvent() {
  if (doneEvent_ == nullptr) return;  // the driver does not use this axis
  // While no cycle runs the driver, no request is carried out, and nobody would set the event again. So the
  // event stays set.
  if (IsDone() || stage_ != Stage::cycled) {
    doneEvent_->set();
  } else {
    doneEvent_->reset();
  }
}

// Waiting

void TWFaxisRequests::TieWaitersOfThisThread(const Waiter::Tickets& tickets) {
  for (Waiter* waiter = waiters_; waiter != nullptr; waiter = waiter->next_) {
    if (waiter->asker_ == std::this_thread::get_id()) waiter->Await(tickets);
  }
}

void TWFaxisRequests::ReleaseWaiters(TWFticket upTo, int code) {
  for (Waiter* waiter = waiters_; waiter != nullptr; waiter = waiter->next_) waiter->Release(upTo, code != 0);
}

TWFaxisRequests::Waiter::Waiter(TWFaxisRequests& requests, plat::Event* wake)
    : requests_(requests), wake_(wake) {
  const std::scoped_lock lock(requests_.mutex_);
  next_ = std::exchange(requests_.waiters_, this);  // this object now begins the list of the axis's waiters
  Await(requests_.OpenTickets());
  // With nothing to wait for, the result is that of the axis's last motion.
  if (IsOver() && requests_.axis_.errorCode != 0) hasFailed_ = true;
}

TWFaxisRequests::Waiter::~Waiter() {
  const std::scoped_lock lock(requests_.mutex_);
  Waiter** link = &requests_.waiters_;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

void TWFaxisRequests::Waiter::Await(const Tickets& tickets) {
  // A wait that nobody would end fails at once: no cycle runs the driver, or the driver does not serve the
  // axis, which then has no event.
  hasFailed_ = requests_.stage_ != Stage::cycled || (requests_.doneEvent_ == nullptr && tickets != Tickets{});
  awaited_ = hasFailed_ ? Tickets{} : tickets;
}

void TWFaxisRequests::Waiter::Release(TWFticket upTo, bool failed) {
  TWFticket& awaited = awaited_[KindOf(upTo)];
  if (awaited == 0 || awaited > upTo) return;
  awaited = 0;
  hasFailed_ = hasFailed_ || failed;
  if (IsOver() && wake_ != nullptr) wake_->set();
}

TWFaxisRequests::Waiter::State TWFaxisRequests::Waiter::Look() {
  const std::scoped_lock lock(requests_.mutex_);
  asker_ = {};  // what this thread asks of the axis from now on has nothing to do with this wait
  return {IsOver(), hasFailed_ || (!IsOver() && requests_.axis_.errorCode != 0)};
}
