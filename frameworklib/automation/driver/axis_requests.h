#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "frameworklib/automation/driver/axis.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/mutex.h"
#include "platform/threads/wait.h"

/// The kinds of request to an axis, the highest rank first. An idle axis begins with the request of the
/// highest rank. `own` is whatever else a driver does with the axis while its callers wait.
enum class TWFmotion : std::uint8_t { home, move, torque, jog, own };

/// The number of one request to one axis. 0 stands for no request.
using TWFticket = std::uint64_t;

/// One request, as the driver's state machine carries it out.
struct TWFrequest {
  TWFmotion motion = TWFmotion::home;
  TWFticket ticket = 0;
  bool on = false;  ///< false: the request is withdrawn, and the driver has to end the motion
  // The mode and target of a move. They belong to this ticket, while the axis's words may already hold those
  // of the next request.
  std::uint8_t mode = moveAbsolute;
  std::int32_t target = 0;
  TWFmandate mandate{};  ///< the right to move of whoever has made the request
};

/// The requests to one axis, at most one of each kind, and those who wait for them. Drivers and their callers
/// use this class through TWFdrv, whose header explains how a request is carried out.
///
/// Any thread. The cycle takes the lock too, so it is held for a few stores only, and nothing allocates.
class TWFaxisRequests {
  static constexpr std::size_t kinds = 5;  ///< the number of kinds in TWFmotion

 public:
  explicit TWFaxisRequests(TWFaxis& axis) : axis_(axis) {}

  /// Sets the event that TWFdrv::DoneEvent explains. To be called before the cycle starts.
  void SetDoneEvent(std::shared_ptr<plat::Event> event) { doneEvent_ = std::move(event); }
  [[nodiscard]] const std::shared_ptr<plat::Event>& DoneEvent() const { return doneEvent_; }

  // For callers who want something of the axis.
  /// Makes a request, and returns its ticket. `storeValues` writes the request's values into the axis's words
  /// under the same lock. With `on` false the request only withdraws the one of its kind that is under way.
  /// Returns 0 when none is under way then, or when the cycle has ended.
  template <class F>
  TWFticket Ask(TWFmotion motion, bool on, F&& storeValues) {
    const std::scoped_lock lock(mutex_);
    if (!Accept(motion, on)) return 0;
    storeValues(axis_);
    return Enter(motion, on);
  }
  /// Withdraws the request, unless a newer one of its kind has taken its place.
  void Withdraw(TWFticket ticket);
  /// Withdraws all requests that the axis is not done with. Whoever still waits for them is let go with a
  /// failure.
  void Abandon();
  /// Notes the stop for the driver, with the number for `stopWithValue`, and withdraws the jog.
  void Stop(TWFstopMode mode, std::optional<std::int32_t> value);
  /// Makes the caller's wait last until all motions under way have ended, also those that Signal has let go.
  /// To be called after a stop.
  void AwaitRest();
  void RequestReset() { axis_.resetRequest = 1; }

  // For the driver. TWFdrv explains these functions, and calls Next NextRequest and Current CurrentRequest.
  [[nodiscard]] std::optional<TWFrequest> Next();
  [[nodiscard]] TWFrequest Current(TWFmotion motion) const;
  void Signal(TWFticket ticket);
  void Finish(TWFticket ticket, int code);
  void StoreError(int code);
  [[nodiscard]] std::optional<int> Outcome() const;

  void EnterCycle();
  void LeaveCycle();

  /// One thread's wait for one axis. At first it is a wait for all requests that the axis is not done with.
  /// When the thread then makes a request to the axis, before it first calls Look, the wait is for that
  /// request alone. The waiter keeps the result, whatever is asked of the axis afterwards.
  class Waiter {
   public:
    /// `wake` is set when the wait is over. It may be null.
    Waiter(TWFaxisRequests& requests, plat::Event* wake);
    ~Waiter();
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    /// `hasFailed` is also true while the wait goes on and the axis has an error.
    struct State {
      bool isOver = false, hasFailed = false;
    };
    [[nodiscard]] State Look();

   private:
    friend TWFaxisRequests;
    using Tickets = std::array<TWFticket, kinds>;

    // To be called under the lock.
    /// Makes this a wait for these requests, by kind. Without any the wait is over.
    void Await(const Tickets& tickets);
    /// Notes that the request `upTo` has ended, and with it all older ones of its kind.
    void Release(TWFticket upTo, bool failed);
    [[nodiscard]] bool IsOver() const { return awaited_ == Tickets{}; }

    TWFaxisRequests& requests_;
    plat::Event* const wake_;
    /// The thread whose next request is the one to wait for. No thread from the first Look on, because a
    /// stepped cycle (see TWFauto::Pace) makes its requests on the same thread.
    std::thread::id asker_ = std::this_thread::get_id();
    Waiter* next_ = nullptr;  ///< the next one in the list of the axis's waiters
    Tickets awaited_{};       ///< the requests that have not ended yet, by kind
    bool hasFailed_ = false;
  };

 private:
  /// The newest request of one kind.
  struct Slot {
    TWFrequest request;
    bool signalled = false;  ///< the request goes on, but nobody need wait for it
    bool abandoned = false;  ///< the request fails, however the driver ends it
    TWFticket finished = 0;  ///< the last ticket of this kind that has ended
  };

  // To be called under the lock.
  /// Returns true when the request can be entered. Otherwise ends the caller's wait for it.
  [[nodiscard]] bool Accept(TWFmotion motion, bool on);
  /// Makes the request the newest of its kind, and returns its ticket.
  TWFticket Enter(TWFmotion motion, bool on);
  /// Empties the slot, and lets its waiters go with `code` as the result. 0 stands for success.
  void End(Slot& slot, int code);
  /// Clears the error that the axis shows. The error of a motion under way stays in `failure_`.
  void ClearError();
  /// Sets the axis's event when the axis is done, else resets it.
  void UpdateEvent();
  /// Turns the waits that this thread has just prepared (see Waiter) into waits for these requests.
  void TieWaitersOfThisThread(const Waiter::Tickets& tickets);
  /// Ends the waits for the request `upTo` and for all older ones of its kind.
  void ReleaseWaiters(TWFticket upTo, int code);
  /// Returns the requests that somebody may have to wait for: those that have neither ended nor been
  /// signalled.
  [[nodiscard]] Waiter::Tickets OpenTickets() const;
  /// Returns true while any request has not ended.
  [[nodiscard]] bool IsUnderWay() const;
  [[nodiscard]] bool IsDone() const { return OpenTickets() == Waiter::Tickets{}; }

  /// Returns the kind of a request, which its ticket holds as a remainder.
  [[nodiscard]] static std::size_t KindOf(TWFticket ticket) { return ticket % kinds; }
  [[nodiscard]] Slot& SlotOf(TWFmotion motion) { return slots_[static_cast<std::size_t>(motion)]; }

  TWFaxis& axis_;
  std::shared_ptr<plat::Event> doneEvent_;

  mutable plat::Mutex mutex_;
  enum class Stage : std::uint8_t { before, cycled, over };  ///< as in TWFdrv
  Stage stage_ = Stage::before;
  std::array<Slot, kinds> slots_;
  std::uint64_t asked_ = 0;           ///< the number of requests so far
  std::optional<TWFmotion> running_;  ///< the motion that the driver has begun and not finished
  /// The error of the running motion, or 0. The axis's own `errorCode` does not do for this, because a new
  /// request clears it before the motion has ended.
  int failure_ = 0;
  Waiter* waiters_ = nullptr;  ///< the first one of a list
};
