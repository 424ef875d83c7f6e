#include "frameworklib/automation/driver/axis_requests.h"

#include <algorithm>
#include <span>
#include <utility>

#include "frameworklib/automation/driver/driver_errors.h"

namespace {

/// The motions that last for as long as they are asked for. The others come to an end by themselves.
constexpr TWFmotion heldMotions[] = {TWFmotion::torque, TWFmotion::jog};

/// The errors of abandoned motions, in the order of TWFmotion.
constexpr int timeouts[] = {errorHomeTimeout, errorMoveTimeout, errorTorqueTimeout, errorJogTimeout,
                            errorMoveTimeout};

}  // namespace

// Asking

bool TWFaxisRequests::Accept(TWFmotion motion, bool on) {
  if (stage_ == Stage::over) {
    // The cycle may have ended since the caller prepared its wait for this request. That wait fails here.
    TieWaitersOfThisThread({});
    return false;
  }
  ClearError();
  // An axis must not follow an earlier stop in its new motion. A homing and a driver's own requests follow no
  // stop.
  if (motion != TWFmotion::home && motion != TWFmotion::own) axis_.stopRequest = stopNone;
  // A request that was withdrawn before keeps its ticket until its motion has ended. So it can be withdrawn
  // once more, and the caller waits for that end.
  if (on || SlotOf(motion).request.ticket != 0) return true;
  // There is nothing to withdraw, so the caller has nothing to wait for.
  TieWaitersOfThisThread({});
  UpdateEvent();
  return false;
}

TWFticket TWFaxisRequests::Enter(TWFmotion motion, bool on) {
  const auto kind = static_cast<std::size_t>(motion);
  const bool isOutranked =
      std::ranges::any_of(std::span(slots_).first(kind), [](const Slot& slot) { return slot.request.on; });
  for (const TWFmotion held : heldMotions) {
    // A new motion withdraws a jog or torque of lower rank.
    if (on && motion < held) SlotOf(held).request.on = false;
    // Tasks repeat their jog in every cycle. While a request of higher rank waits for the axis, a repeated
    // jog counts as withdrawn. Otherwise that request would never begin.
    if (motion == held && running_ == held && isOutranked) on = false;
  }

  const TWFticket ticket = ++asked_ * kinds + kind;
  slots_[kind].request = {motion, ticket, on, axis_.moveMode, axis_.moveTarget, TWFmandate::Current()};
  slots_[kind].signalled = slots_[kind].abandoned = false;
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
    // Nobody waits for a request that was signalled, so its motion goes on.
    if (slot.request.ticket == 0 || slot.signalled) continue;
    slot.request.on = false;
    slot.signalled = slot.abandoned = true;
    if (axis_.errorCode == 0) axis_.errorCode = timeouts[kind];
    ReleaseWaiters(slot.request.ticket, timeouts[kind]);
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
  ClearError();
  for (Slot& slot : slots_) slot.signalled = false;
  TieWaitersOfThisThread(OpenTickets());
  UpdateEvent();
}

// Serving

std::optional<TWFrequest> TWFaxisRequests::Next() {
  const std::scoped_lock lock(mutex_);
  // The axis is idle, so a withdrawn request has no motion that the driver would have to end.
  for (Slot& slot : slots_) {
    if (slot.request.ticket != 0 && !slot.request.on) End(slot, 0);
  }
  const auto next = std::ranges::find_if(slots_, [](const Slot& slot) { return slot.request.on; });
  if (next == slots_.end()) return std::nullopt;
  // The axis may still show the error of its last motion. But an error that was stored since this request was
  // made belongs to the request, and makes it fail.
  if (failure_ == 0) ClearError();
  running_ = next->request.motion;
  return next->request;
}

TWFrequest TWFaxisRequests::Current(TWFmotion motion) const {
  const std::scoped_lock lock(mutex_);
  TWFrequest request = slots_[static_cast<std::size_t>(motion)].request;
  request.motion = motion;  // an empty slot does not name its kind
  return request;
}

void TWFaxisRequests::Signal(TWFticket ticket) {
  const std::scoped_lock lock(mutex_);
  Slot& slot = slots_[KindOf(ticket)];
  if (!slot.request.on || slot.signalled) return;
  ReleaseWaiters(ticket, failure_);
  // A newer request keeps its own waiters.
  if (ticket != slot.request.ticket) return;
  slot.signalled = true;
  UpdateEvent();
}

void TWFaxisRequests::Finish(TWFticket ticket, int code) {
  const std::scoped_lock lock(mutex_);
  Slot& slot = slots_[KindOf(ticket)];
  // The request has ended before.
  if (ticket <= slot.finished) return;
  if (code == 0 && slot.abandoned) code = timeouts[KindOf(ticket)];
  const int result = failure_ != 0 ? failure_ : code;
  if (failure_ == 0 && code != 0) axis_.errorCode = code;
  // A request may also be refused beside the motion that runs. The stored error then stays with that motion.
  if (!running_ || running_ == slot.request.motion) failure_ = 0;

  if (slot.request.on && slot.request.ticket != ticket) {
    // The newer request of this kind was not taken over, and is still to be done.
    if (running_ == slot.request.motion) running_.reset();
    slot.finished = ticket;
    return ReleaseWaiters(ticket, result);
  }
  // When no other request is left, the axis's error tells how this last request has ended.
  const bool isLast =
      std::ranges::none_of(slots_, [&](const Slot& other) { return &other != &slot && other.request.on; });
  if (isLast) axis_.errorCode = result;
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
  // From now on somebody will finish the requests that were made before, so the event can wait for them.
  if (IsUnderWay()) UpdateEvent();
}

void TWFaxisRequests::LeaveCycle() {
  const std::scoped_lock lock(mutex_);
  stage_ = Stage::over;
  // The waits fail before the requests are ended, because End would let them go with success.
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
  if (doneEvent_ == nullptr) return;
  // Without a cycle nobody would ever set the event again, so it stays set.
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
  next_ = std::exchange(requests_.waiters_, this);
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
