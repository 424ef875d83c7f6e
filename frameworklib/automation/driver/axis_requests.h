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

/// The kinds of request, by rank: an idle axis begins with the first that is asked for. `own` is whatever
/// else a driver does with the axis while its callers wait.
enum class TWFmotion : std::uint8_t { home, move, torque, jog, own };

/// Names one request to one axis. 0: none.
using TWFticket = std::uint64_t;

struct TWFrequest {
  TWFmotion motion = TWFmotion::home;
  TWFticket ticket = 0;
  bool on = false;  ///< false: withdrawn; the driver has to end the motion
  // For a move. Both belong to this ticket, while the axis's words may already be those of the next request.
  std::uint8_t mode = moveAbsolute;
  std::int32_t target = 0;
  TWFmandate mandate{};  ///< of whoever has asked
};

/// The requests to one axis, one of each kind at most, and those who wait for them. Drivers and their callers
/// reach it through TWFdrv, whose header tells the protocol.
///
/// Any thread. The lock is held for a few stores only, and nothing allocates: the cycle takes it too.
class TWFaxisRequests {
  static constexpr std::size_t kinds = 5;

 public:
  explicit TWFaxisRequests(TWFaxis& axis) : axis_(axis) {}

  /// Before the cycle starts.
  void SetDoneEvent(std::shared_ptr<plat::Event> event) { doneEvent_ = std::move(event); }
  [[nodiscard]] const std::shared_ptr<plat::Event>& DoneEvent() const { return doneEvent_; }

  // For those who ask.
  /// Lets `storeValues` write the axis's words and enters the request, in one step. With `on` false it
  /// withdraws the one under way. 0 when there is nothing to do, or no cycle any more to do it.
  template <class F>
  TWFticket Ask(TWFmotion motion, bool on, F&& storeValues) {
    const std::scoped_lock lock(mutex_);
    if (!Accept(motion, on)) return 0;
    storeValues(axis_);
    return Enter(motion, on);
  }
  /// Does nothing when a newer request has taken its place.
  void Withdraw(TWFticket ticket);
  /// Withdraws all that the axis is not done with. Whoever still waits for it is let go with a failure.
  void Abandon();
  void Stop(TWFstopMode mode, std::optional<std::int32_t> value);
  /// After a stop: the axis is not done until all that is under way has ended.
  void AwaitRest();
  void RequestReset() { axis_.resetRequest = 1; }

  // For the driver.
  [[nodiscard]] std::optional<TWFrequest> Next();
  [[nodiscard]] TWFrequest Current(TWFmotion motion) const;
  void Signal(TWFticket ticket);
  void Finish(TWFticket ticket, int code);
  void StoreError(int code);
  [[nodiscard]] std::optional<int> Outcome() const;

  void EnterCycle();
  void LeaveCycle();

  /// Waits for the requests that the axis is not done with when the waiter is made. If its thread makes a
  /// request to the axis before the first Look, it waits for that request alone. It keeps the result,
  /// whatever is asked afterwards.
  class Waiter {
   public:
    /// `wake`, if any, is set when the wait is over.
    Waiter(TWFaxisRequests& requests, plat::Event* wake);
    ~Waiter();
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    struct State {
      bool isOver = false, hasFailed = false;
    };
    [[nodiscard]] State Look();

   private:
    friend TWFaxisRequests;
    using Tickets = std::array<TWFticket, kinds>;

    // To be called under the lock.
    void Await(const Tickets& tickets);
    void Release(TWFticket upTo, bool failed);
    [[nodiscard]] bool IsOver() const { return awaited_ == Tickets{}; }

    TWFaxisRequests& requests_;
    plat::Event* const wake_;
    /// The thread whose next request the waiter takes for its own. None from the first Look on, as a stepped
    /// cycle makes requests on the same thread.
    std::thread::id asker_ = std::this_thread::get_id();
    Waiter* next_ = nullptr;
    Tickets awaited_{};  ///< by kind
    bool hasFailed_ = false;
  };

 private:
  struct Slot {
    TWFrequest request;
    bool signalled = false;  ///< it goes on, but nobody need wait for it
    bool abandoned = false;  ///< it fails, however the driver ends it
    TWFticket finished = 0;  ///< the last ticket of this kind that has ended
  };

  // To be called under the lock.
  [[nodiscard]] bool Accept(TWFmotion motion, bool on);
  TWFticket Enter(TWFmotion motion, bool on);
  void End(Slot& slot, int code);
  void ClearError();
  void UpdateEvent();
  void TieWaitersOfThisThread(const Waiter::Tickets& tickets);
  void ReleaseWaiters(TWFticket upTo, int code);
  [[nodiscard]] Waiter::Tickets OpenTickets() const;
  [[nodiscard]] bool IsUnderWay() const;
  [[nodiscard]] bool IsDone() const { return OpenTickets() == Waiter::Tickets{}; }

  /// Tickets grow, and each tells its kind.
  [[nodiscard]] static std::size_t KindOf(TWFticket ticket) { return ticket % kinds; }
  [[nodiscard]] Slot& SlotOf(TWFmotion motion) { return slots_[static_cast<std::size_t>(motion)]; }

  TWFaxis& axis_;
  std::shared_ptr<plat::Event> doneEvent_;

  mutable plat::Mutex mutex_;
  enum class Stage : std::uint8_t { before, cycled, over };
  Stage stage_ = Stage::before;
  std::array<Slot, kinds> slots_;
  std::uint64_t asked_ = 0;
  std::optional<TWFmotion> running_;  ///< what the driver has begun and not finished
  /// The error of the motion that runs. Unlike the axis's word it outlasts a request that comes before the
  /// motion has ended.
  int failure_ = 0;
  Waiter* waiters_ = nullptr;
};
