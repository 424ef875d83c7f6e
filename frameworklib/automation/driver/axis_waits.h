#pragma once

// Requests to axes with a wait for their end, for machine control. Any thread; the cycle only with `noWait`.
// Every driver may be missing, and every wait ends with the cycle.

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <utility>

#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

class TWFdrv;
using TWFdrvPtr = std::shared_ptr<TWFdrv>;

/// Milliseconds, `noWait` or plat::forever; never a bool.
struct TWFtimeout {
  constexpr TWFtimeout(int milliseconds) : ms(milliseconds) {}
  TWFtimeout(const plat::Shared<int>& word) : ms(word) {}
  TWFtimeout(std::same_as<bool> auto) = delete;

  int ms;
};
inline constexpr int noWait = 0;

/// `axisFailed`: an error was stored for the request, the driver refused it, no cycle runs the driver, or the
/// caller's mandate to move has ended.
enum TWFaxisResult { axisNoDriver = -2, axisFailed = -1, axisTimeout = 0, axisDone = 1, axisStarted = 2 };

// Requests. With `noWait` they answer `axisStarted` at once, else the result of this very request, whatever
// others ask of the axis meanwhile. A request that a newer one of its kind replaces shares the newer one's
// result. A jog or a torque is done when it has started; the request that ends it is done when the axis
// stands.
TWFaxisResult TWFauto_Home(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, std::int32_t value1,
                           std::int32_t value2);
TWFaxisResult TWFauto_Jog(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, bool on, int direction,
                          std::int32_t speed, std::int32_t acc, std::int32_t dec);
TWFaxisResult TWFauto_Move(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, int mode,
                           std::int32_t position, std::int32_t speed, std::int32_t acc, std::int32_t dec,
                           std::int32_t extra);
/// TWFauto_Move of axis 0, without a wait.
TWFaxisResult TWFauto_StartMove(const TWFdrvPtr& driver, int mode, std::int32_t position, std::int32_t speed,
                                std::int32_t acc, std::int32_t dec, std::int32_t extra);

/// An item of a list of axes, as in `{belt, {washer, 3}}`: a driver alone stands for its axis 0.
struct TWFaxisRef {
  template <std::convertible_to<TWFdrvPtr> Pointer>
  TWFaxisRef(Pointer ofDriver, int index = 0) : driver(std::move(ofDriver)), axis(index) {}

  TWFdrvPtr driver;
  int axis;
};

// Waits for the requests that are under way at the call. An axis that is done already has failed if its last
// error is still stored. An error on any of the axes is `axisFailed`, also at the time-out. Only the first 32
// items of a list count.
enum class TWFwaitFor { any, all };
TWFaxisResult TWFauto_WaitAxisArray(TWFtimeout timeout, std::span<const TWFaxisRef> axes, TWFwaitFor which);
inline TWFaxisResult TWFauto_WaitAxis(TWFtimeout timeout, std::initializer_list<TWFaxisRef> axes) {
  return TWFauto_WaitAxisArray(timeout, axes, TWFwaitFor::any);
}
inline TWFaxisResult TWFauto_WaitAllAxes(TWFtimeout timeout, std::initializer_list<TWFaxisRef> axes) {
  return TWFauto_WaitAxisArray(timeout, axes, TWFwaitFor::all);
}
/// Waits without a time-out. False when the axis failed or has a fault.
bool TWFauto_WaitAxisDone(const TWFdrvPtr& driver, int axis);
inline bool TWFauto_WaitDone(const TWFdrvPtr& driver) {
  return TWFauto_WaitAxisDone(driver, 0);
}

[[nodiscard]] bool TWFauto_AxisReady(const TWFdrvPtr& driver, int axis);
/// Bit i: the i-th axis is ready.
[[nodiscard]] std::uint32_t TWFauto_AxisMask(std::initializer_list<TWFaxisRef> axes);
/// Bit i: axis 0 of the i-th driver is ready.
[[nodiscard]] std::uint32_t TWFauto_DriverMask(std::initializer_list<TWFdrvPtr> drivers);
