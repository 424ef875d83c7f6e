#pragma once

// Functions with which machine control makes requests to axes, and waits for their end. Any thread may call
// them, but the cycle only with `noWait`. A driver may be missing (null). Every wait ends when the cycle
// ends.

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

/// How long to wait: milliseconds, `noWait` or plat::forever. A bool does not compile, because `true` would
/// otherwise mean 1 ms.
struct TWFtimeout {
  constexpr TWFtimeout(int milliseconds) : ms(milliseconds) {}
  TWFtimeout(const plat::Shared<int>& word) : ms(word) {}
  TWFtimeout(std::same_as<bool> auto) = delete;

  int ms;
};
inline constexpr int noWait = 0;

/// How a request or a wait has ended. `axisFailed`: an error was stored for the request, the driver refused
/// it, no cycle runs the driver, or the caller's mandate to move has ended. `axisStarted`: the request was
/// made, but not waited for.
enum TWFaxisResult { axisNoDriver = -2, axisFailed = -1, axisTimeout = 0, axisDone = 1, axisStarted = 2 };

// These make a request with the parameters of TWFdrv::Home, Jog or Move. With `noWait` they return at once.
// Otherwise they wait, and return the result of this very request, whatever others ask of the axis meanwhile.
// When the driver takes a newer request of the same kind over, both requests have the newer one's result. A
// jog is done when it has started. The request that ends a jog is done when the axis stands.
TWFaxisResult TWFauto_Home(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, std::int32_t value1,
                           std::int32_t value2);
TWFaxisResult TWFauto_Jog(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, bool on, int direction,
                          std::int32_t speed, std::int32_t acc, std::int32_t dec);
TWFaxisResult TWFauto_Move(TWFtimeout timeout, const TWFdrvPtr& driver, int axis, int mode,
                           std::int32_t position, std::int32_t speed, std::int32_t acc, std::int32_t dec,
                           std::int32_t extra);
/// Requests a move of axis 0 without waiting for it.
TWFaxisResult TWFauto_StartMove(const TWFdrvPtr& driver, int mode, std::int32_t position, std::int32_t speed,
                                std::int32_t acc, std::int32_t dec, std::int32_t extra);

/// One axis in a list such as `{belt, {washer, 3}}`. A driver alone stands for its axis 0.
struct TWFaxisRef {
  template <std::convertible_to<TWFdrvPtr> Pointer>
  TWFaxisRef(Pointer ofDriver, int index = 0) : driver(std::move(ofDriver)), axis(index) {}

  TWFdrvPtr driver;
  int axis;
};

// These wait for the requests that are under way at the call, until one of the axes is done, or all are. An
// axis that is already done at the call counts as failed if its last error is still stored. An error of any
// axis makes the result `axisFailed`, also when the time is over. Only the first 32 axes of a list count.
enum class TWFwaitFor { any, all };
TWFaxisResult TWFauto_WaitAxisArray(TWFtimeout timeout, std::span<const TWFaxisRef> axes, TWFwaitFor which);
inline TWFaxisResult TWFauto_WaitAxis(TWFtimeout timeout, std::initializer_list<TWFaxisRef> axes) {
  return TWFauto_WaitAxisArray(timeout, axes, TWFwaitFor::any);
}
inline TWFaxisResult TWFauto_WaitAllAxes(TWFtimeout timeout, std::initializer_list<TWFaxisRef> axes) {
  return TWFauto_WaitAxisArray(timeout, axes, TWFwaitFor::all);
}
/// Waits for the axis without a time limit. Returns false when the axis has failed, has a fault or is
/// missing, or when the caller's mandate to move ends during the wait.
bool TWFauto_WaitAxisDone(const TWFdrvPtr& driver, int axis);
inline bool TWFauto_WaitDone(const TWFdrvPtr& driver) {
  return TWFauto_WaitAxisDone(driver, 0);
}

/// Returns true when the driver shows the axis as ready (TWFaxis::ready). Returns false also for a missing
/// driver.
[[nodiscard]] bool TWFauto_AxisReady(const TWFdrvPtr& driver, int axis);
/// Returns a mask in which bit i tells whether the i-th axis is ready.
[[nodiscard]] std::uint32_t TWFauto_AxisMask(std::initializer_list<TWFaxisRef> axes);
/// Returns a mask in which bit i tells whether axis 0 of the i-th driver is ready.
[[nodiscard]] std::uint32_t TWFauto_DriverMask(std::initializer_list<TWFdrvPtr> drivers);
