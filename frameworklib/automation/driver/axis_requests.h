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
/// highest rank. `own` is whatever else a driver does with the axis while its callers wait, such as setting
/// an encoder.
enum class TWFmotion : std::uint8_t { home, move, torque, jog, own };

/// The number of one request to one axis. A newer request has a higher number. 0 stands for no request.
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

/// The requests to one axis, at most one of each kind, and the threads that wait for them. Drivers and their
/// callers use this class through TWFdrv, whose header explains how a request is carried out.
///
/// A request begins with Ask, and the driver takes it with Next. Finish ends the request and lets go the
/// threads that wait for it. LetWaitersGo frees them earlier, while the motion goes on: the request then
/// counts as *signalled*, and the axis as *done*.
///
/// Any thread may call these functions. The automation cycle takes the lock too. So the lock is held for a
/// few stores only, and no memory is allocated meanwhile.
class TWFaxisRequests {
  static constexpr std::size_t kinds = 5;  ///< the number of kinds in TWFmotion

 public:
  explicit TWFaxisRequests(TWFaxis& axis) : axis_(axis) {}

  /// Gives the axis the event that is set while the axis is done (see TWFdrv::DoneEvent). To be called before
  /// the cycle starts.
  void SetDoneEvent(std::shared_ptr<plat::Event> event) { doneEvent_ = std::move(event); }
  [[nodiscard]] const std::shared_ptr<plat::Event>& DoneEvent() const { return doneEvent_; }

  // For those who want the axis to do something.
  /// Makes a request, and returns its ticket. `storeValues` writes the request's values into the axis's words
  /// under the same lock. With `on` false the new request only withdraws the present request of its kind.
  /// Returns 0 when there is nothing to withdraw, or when the automation cycle has ended.
  template <class F>
  TWFticket Ask(TWFmotion motion, bool on, F&& storeValues) {
    const std::scoped_lock lock(mutex_);
    // Accept prepares the axis for the request, for example by clearing the error of its last motion. Accept
    // returns false when the automation cycle has ended, or when there is nothing to withdraw. It has then
    // also ended the caller's wait for this request.
    if (!Accept(motion, on)) return 0;
    storeValues(axis_);
    // Enter gives the request its ticket and its place among the requests of the axis. It copies some of the
    // values that have just been stored, so it comes last.
    return Enter(motion, on);
  }
  /// Withdraws the request, unless a newer one of its kind has taken its place.
  void Withdraw(TWFticket ticket);
  /// Withdraws all requests that somebody may still wait for, and lets the waiting threads go with a failure.
  /// The driver then ends the motions. To be called when a wait for the axis is given up, or the axis has to
  /// halt. A motion whose waiting threads were already let go, such as a started jog of a servo drive, goes
  /// on: it has to be withdrawn first.
  void Abandon();
  /// Tells the driver how the axis is to stop, and withdraws a jog. `value` is the number that comes with
  /// `stopWithValue`.
  void Stop(TWFstopMode mode, std::optional<std::int32_t> value);
  /// Does not wait itself, but makes the wait that the caller has prepared (see Waiter) last until all
  /// motions under way have ended. Motions whose waiting threads were already let go count, too. To be called
  /// after a stop.
  void AwaitRest();
  void RequestReset() { axis_.resetRequest = 1; }

  // For the driver, whose state machines call these functions through TWFdrv.
  /// Returns the request that the idle axis has to begin with, which is the one of the highest rank. Returns
  /// nothing when there is none. Ends the requests that were withdrawn before they began.
  [[nodiscard]] std::optional<TWFrequest> Next();
  /// Returns the newest request of this kind. Its ticket is 0 when the axis has none.
  [[nodiscard]] TWFrequest Current(TWFmotion motion) const;
  /// Lets go whoever waits for this request, while its motion goes on. The driver calls this function for
  /// example when a jog has started or a move is nearly there. Does nothing when the request was withdrawn
  /// meanwhile.
  void LetWaitersGo(TWFticket ticket);
  /// Ends this request, and also a newer one of its kind that is already withdrawn. The request has failed
  /// when an error was stored while it was under way, when Abandon has given it up, or when `code` is not 0.
  void Finish(TWFticket ticket, int code);
  /// Stores an error, with which the motion under way will fail.
  void StoreError(int code);
  /// Returns the axis's last error or 0. Returns nothing while somebody may have to wait for the axis.
  [[nodiscard]] std::optional<int> Outcome() const;

  /// Called when the automation cycle begins to run the driver, so that requests are carried out from now on.
  void EnterCycle();
  /// Called when no cycle runs the driver any more, or none ever will. Ends all requests, and lets go whoever
  /// waits for them with a failure. Later requests are refused.
  void LeaveCycle();

  /// One thread's wait for one axis. At first it is a wait for all requests that the axis is not done with.
  /// When the thread then makes a request to the axis, before it first calls Look, the wait is for that
  /// request alone. The waiter keeps the result, whatever is asked of the axis afterwards.
  class Waiter {
   public:
    /// Begins to wait for all requests that the axis is not done with. `wake` is set when the last of them
    /// lets the thread go, but not when there is nothing to wait for. So the thread has to call Look before
    /// it sleeps. `wake` may be null.
    Waiter(TWFaxisRequests& requests, plat::Event* wake);
    ~Waiter();
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    /// How a wait stands. `hasFailed` is also true while the wait goes on and the axis has an error.
    struct State {
      bool isOver = false, hasFailed = false;
    };
    /// Returns how the wait stands. From the first call on, new requests of this thread no longer change what
    /// is waited for.
    [[nodiscard]] State Look();

   private:
    friend TWFaxisRequests;
    using Tickets = std::array<TWFticket, kinds>;

    // To be called under the lock of the axis's requests.
    /// Sets the requests that this object waits for, at most one of each kind. The wait is over when
    /// all tickets are 0. It fails at once when no cycle runs the driver, or the driver does not serve the
    /// axis.
    void Await(const Tickets& tickets);
    /// Ends the wait for the request `upTo` and for all older ones of its kind. `failed` says whether that
    /// request has failed.
    void Release(TWFticket upTo, bool failed);
    [[nodiscard]] bool IsOver() const { return awaited_ == Tickets{}; }

    TWFaxisRequests& requests_;
    plat::Event* const wake_;
    /// The thread whose next request this object waits for. Empty from the first Look on, because in tests
    /// the automation cycle can run on the waiting thread, and the cycle's requests must not change the wait.
    std::thread::id asker_ = std::this_thread::get_id();
    Waiter* next_ = nullptr;  ///< the next one in the list of the axis's waiters
    Tickets awaited_{};       ///< the requests that are still waited for, by kind; 0 for none
    bool hasFailed_ = false;
  };

 private:
  /// The newest request of one kind.
  struct Slot {
    TWFrequest request;
    bool signalled = false;  ///< true when whoever waited for the request was let go before its end
    bool abandoned = false;  ///< true when the request is to fail, however the driver ends it
    TWFticket finished = 0;  ///< the last ticket of this kind that has ended
  };

  // The following functions are to be called under the lock.
  /// Returns true when the request can be entered. Otherwise ends the caller's wait for it.
  [[nodiscard]] bool Accept(TWFmotion motion, bool on);
  /// Makes the request the newest of its kind, and returns its ticket.
  TWFticket Enter(TWFmotion motion, bool on);
  /// Empties the slot, and lets its waiters go with `code` as the result. 0 stands for success.
  void End(Slot& slot, int code);
  /// Clears the error that the axis shows. The error of a motion under way stays in `failure_`.
  void ClearError();
  /// Sets the axis's event when the axis is done, and resets it otherwise. Threads wait for this event, which
  /// TWFdrv::DoneEvent hands out.
  void UpdateEvent();
  /// Turns the waits that this thread has just prepared (see Waiter) into waits for these requests. When
  /// all tickets are 0, the waits are over.
  void TieWaitersOfThisThread(const Waiter::Tickets& tickets);
  /// Ends the waits for the request `upTo` and for all older ones of its kind.
  void ReleaseWaiters(TWFticket upTo, int code);
  /// Returns the requests that somebody may have to wait for: those that have neither ended nor been
  /// signalled.
  [[nodiscard]] Waiter::Tickets OpenTickets() const;
  /// Returns true while any request has not ended.
  [[nodiscard]] bool IsUnderWay() const;
  /// Returns true when nobody has to wait for the axis, though the motion of a signalled request may go on.
  [[nodiscard]] bool IsDone() const { return OpenTickets() == Waiter::Tickets{}; }

  /// Returns the kind of a request, which its ticket holds as a remainder.
  [[nodiscard]] static std::size_t KindOf(TWFticket ticket) { return ticket % kinds; }
  [[nodiscard]] Slot& SlotOf(TWFmotion motion) { return slots_[static_cast<std::size_t>(motion)]; }

  TWFaxis& axis_;
  std::shared_ptr<plat::Event> doneEvent_;

  mutable plat::Mutex mutex_;
  /// Says whether a cycle runs the driver: not yet, now, or not any more.
  enum class Stage : std::uint8_t { before, cycled, over };
  Stage stage_ = Stage::before;
  std::array<Slot, kinds> slots_;
  std::uint64_t asked_ = 0;           ///< the number of requests so far
  std::optional<TWFmotion> running_;  ///< the motion that the driver has begun and not finished
  /// The error of the running motion, or 0. The axis's own `errorCode` does not do for this, because a new
  /// request clears it before the motion has ended.
  int failure_ = 0;
  Waiter* waiters_ = nullptr;  ///< the first waiter of the axis, whose `next_` leads to the others
};
