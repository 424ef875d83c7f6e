#include "frameworklib/automation/driver/axis_waits.h"

#include <algorithm>
#include <array>
#include <optional>

#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"

namespace {

constexpr std::size_t maxItems = 32;  ///< the most axes that one list can hold

/// Returns a mask with a bit for each item that is ready. The first item has bit 0.
template <class Item, class F>
std::uint32_t MaskOf(std::initializer_list<Item> items, F&& isReady) {
  std::uint32_t mask = 0;
  for (std::size_t i = 0; i < std::min(items.size(), maxItems); ++i) {
    if (isReady(items.begin()[i])) mask |= 1u << i;
  }
  return mask;
}

}  // namespace

/// One thread's wait for one or more axes. `For` adds the axis before it makes the request. So the wait
/// cannot miss the end of a request that is very short.
///
/// The wait fails when an axis has an error, or when the thread's mandate to move ends. A wait for the end of
/// a motion, such as a released jog, goes on after a stop. But it fails, too, when the mandate is withdrawn
/// because the work was called off.
class TWFaxisWait {
 public:
  explicit TWFaxisWait(TWFtimeout timeout) : timeout_(timeout.ms) {
    if (timeout_ != noWait) wake_.emplace();
  }

  void Add(TWFdrv& driver, int axis) {
    if (count_ < maxItems) waiters_[count_++].emplace(driver.RequestsOf(axis), wake_ ? &*wake_ : nullptr);
  }

  /// Says whether the request that is waited for starts a motion or ends one.
  enum class Effect { starts, ends };
  /// Waits until one of the axes is done, or all are.
  TWFaxisResult Wait(TWFwaitFor which, Effect effect = Effect::starts) {
    if (count_ == 0) return axisNoDriver;
    const std::int64_t end = plat::ticks_ms() + timeout_;  // has no meaning for a wait without a time limit
    // When the time is over, the axes are looked at once more.
    bool isLastLook = timeout_ == noWait;
    while (true) {
      std::size_t over = 0;
      bool hasFailed = false;
      for (auto& waiter : std::span(waiters_).first(count_)) {
        const auto state = waiter->Look();
        over += state.isOver;
        hasFailed = hasFailed || state.hasFailed;
      }
      // Also an axis that shows an error is waited for until it is done.
      if (which == TWFwaitFor::all ? over == count_ : over > 0) return hasFailed ? axisFailed : axisDone;
      if (isLastLook) return hasFailed ? axisFailed : axisTimeout;
      // A stop ends the wait for a motion that was started. The wait for the end of a motion goes on after a
      // stop, unless the work was called off.
      const TWFmandate mandate = TWFmandate::Current();
      if (effect == Effect::starts ? mandate.HasEnded() : mandate.IsWithdrawn()) return axisFailed;
      const auto left = static_cast<int>(std::max<std::int64_t>(end - plat::ticks_ms(), 0));
      isLastLook = !Sleep(timeout_ < 0 ? plat::forever : left);
    }
  }

  /// Makes a request by calling `ask`, and waits for the request's end. `ask` returns false when the driver
  /// refuses the request.
  template <class F>
  static TWFaxisResult For(TWFtimeout timeout, TWFdrv* driver, int axis, Effect effect, F&& ask) {
    if (driver == nullptr) return axisNoDriver;
    // Only a request that begins a motion needs the mandate, at which Begin looks.
    const bool begins = effect == Effect::starts;
    const auto request = [&] { return begins ? Begin(*driver, axis, ask) : ask(); };
    if (timeout.ms == noWait) return request() ? axisStarted : axisFailed;
    // Before the cycle begins, a request that is to be waited for is not made. The wait would fail at once,
    // but the request would stay, and move the axis later.
    if (begins && !driver->IsInCycle()) return axisFailed;
    // The wait is prepared before the request is made. So it cannot miss the end of a very short request.
    TWFaxisWait wait(timeout);
    wait.Add(*driver, axis);
    if (!request()) return axisFailed;
    const TWFaxisResult result = wait.Wait(TWFwaitFor::all, effect);
    // After a stop, or when the operator has let go of the arrow that he held, a motion that is not done must
    // not go on.
    if (begins && result != axisDone && !TWFmandate::Current().Holds()) TakeBack(*driver, axis);
    return result;
  }

 private:
  /// Makes a request that begins a motion, if the thread's mandate holds. The mandate is looked at again
  /// after the request. A stop in between may have come too early to end the request, which is then taken
  /// back here.
  template <class F>
  static bool Begin(TWFdrv& driver, int axis, F&& ask) {
    const TWFmandate mandate = TWFmandate::Current();
    if (!mandate.Holds()) {
      // If this thread has no mandate at all, the log names the thread.
      mandate.TellIfMissing(driver.Name());
      return false;
    }
    const bool isTaken = ask();
    if (mandate.Holds()) return isTaken;
    TakeBack(driver, axis);
    return false;
  }

  /// Ends what was requested of the axis. Abandon passes over a jog that has started, so the jog is released
  /// first.
  static void TakeBack(TWFdrv& driver, int axis) {
    driver.Jog(axis, false, keepValue, keepValue, keepValue, keepValue);
    driver.Abandon(axis);
  }

  /// Waits until an axis wakes this thread. Returns false when `ms` milliseconds have passed without that.
  /// Waits for 20 ms at a time, and then returns true if time is left, so that the caller can look at its
  /// mandate. `ms` is negative for a wait without a time limit.
  bool Sleep(int ms) {
    constexpr int sliceMs = 20;
    const bool isSlice = ms < 0 || ms > sliceMs;
    const int slice = isSlice ? sliceMs : ms;
    // On the panel's thread the windows go on repainting meanwhile.
    return Upward.Wait(*wake_, slice) || isSlice;
  }

  const int timeout_;
  /// Keeps the mandate that the thread has now, as long as the wait lasts. This is for tests, whose thread
  /// plays the operator and usually gets a new mandate each time that it asks for its mandate. With a new
  /// mandate at each look the wait would not notice a stop.
  const TWFmandate::Scope scope_;
  std::optional<plat::Event> wake_;  ///< set when an axis is done; not needed with `noWait`
  std::array<std::optional<TWFaxisRequests::Waiter>, maxItems> waiters_;
  std::size_t count_ = 0;
};

using enum TWFaxisWait::Effect;

TWFaxisResult TWFauto_Home(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, std::int32_t value1,
                           std::int32_t value2) {
  return TWFaxisWait::For(timeout, driver.get(), axis, starts, [&] {
    driver->Home(axis, value1, value2);
    return true;
  });
}

TWFaxisResult TWFauto_Jog(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, bool on, int direction,
                          std::int32_t speed, std::int32_t acc, std::int32_t dec) {
  return TWFaxisWait::For(timeout, driver.get(), axis, on ? starts : ends, [&] {
    driver->Jog(axis, on, direction, speed, acc, dec);
    return true;
  });
}

TWFaxisResult TWFauto_Move(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, int mode,
                           std::int32_t position, std::int32_t speed, std::int32_t acc, std::int32_t dec,
                           std::int32_t extra) {
  return TWFaxisWait::For(timeout, driver.get(), axis, mode == moveStop ? ends : starts,
                          [&] { return driver->Move(axis, mode, position, speed, acc, dec, extra); });
}

TWFaxisResult TWFauto_StartMove(const TWFdrvPtr& driver, int mode, std::int32_t position, std::int32_t speed,
                                std::int32_t acc, std::int32_t dec, std::int32_t extra) {
  return TWFauto_Move(noWait, driver, 0, mode, position, speed, acc, dec, extra);
}

TWFaxisResult TWFdrv::RunOwnRequest(int axis, TWFtimeout timeout) {
  Ticket ticket = 0;
  // The request counts as the start of a motion, so it needs the mandate of the caller. The function that
  // makes the request always returns true, because the wait finds out by itself when the request fails.
  const TWFaxisResult result = TWFaxisWait::For(timeout, this, axis, starts, [&] {
    ticket = RequestOwn(axis);
    return true;
  });
  // Withdraw does nothing when the request has ended or was never made. With `noWait` the request was only
  // started, and goes on.
  if (result != axisStarted) Withdraw(axis, ticket);
  return result;
}

TWFaxisResult TWFauto_WaitAxisArray(TWFtimeout timeout, std::span<const TWFaxisRef> axes, TWFwaitFor which) {
  TWFaxisWait wait(timeout);
  for (const TWFaxisRef& item : axes) {
    if (item.driver != nullptr) wait.Add(*item.driver, item.axis);
  }
  return wait.Wait(which);
}

bool TWFauto_WaitAxisDone(const TWFdrvPtr& driver, int axis) {
  return TWFauto_WaitAxis(plat::forever, {{driver, axis}}) == axisDone && driver->axes[axis].fault == 0;
}

bool TWFauto_AxisReady(const TWFdrvPtr& driver, int axis) {
  return driver != nullptr && driver->axes[axis].ready != 0;
}

std::uint32_t TWFauto_AxisMask(std::initializer_list<TWFaxisRef> axes) {
  return MaskOf(axes, [](const TWFaxisRef& item) { return TWFauto_AxisReady(item.driver, item.axis); });
}

std::uint32_t TWFauto_DriverMask(std::initializer_list<TWFdrvPtr> drivers) {
  return MaskOf(drivers, [](const TWFdrvPtr& driver) { return TWFauto_AxisReady(driver, 0); });
}
