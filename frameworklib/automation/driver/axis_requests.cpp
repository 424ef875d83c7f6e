// Requests to axes, and waiting for their end.

#include <algorithm>
#include <array>

#include "frameworklib/automation/automation.h"

namespace {

constexpr std::size_t maxWaits = 32;

[[nodiscard]] bool HasFailed(const TWFaxisRef& axis) {
  return !axis.driver->IsInCycle() || axis.driver->axes[axis.axis].errorCode != 0;
}

TWFaxisResult WaitAfterRequest(int timeout, const TWFdrvPtr& driver, int axis) {
  if (timeout == 0) return axisStarted;
  const TWFaxisRef one{driver, axis};
  return TWFauto_WaitAxes(timeout, std::span(&one, 1), true);
}

}  // namespace

TWFaxisResult TWFauto_Home(int timeout, const TWFdrvPtr& driver, int axis, std::int32_t value1,
                           std::int32_t value2) {
  if (driver == nullptr) return axisNoDriver;
  driver->Home(axis, value1, value2);
  return WaitAfterRequest(timeout, driver, axis);
}

TWFaxisResult TWFauto_Jog(int timeout, const TWFdrvPtr& driver, int axis, bool on, int direction,
                          std::int32_t speed, std::int32_t acc, std::int32_t dec) {
  if (driver == nullptr) return axisNoDriver;
  driver->Jog(axis, on, direction, speed, acc, dec);
  return WaitAfterRequest(timeout, driver, axis);
}

TWFaxisResult TWFauto_Move(int timeout, const TWFdrvPtr& driver, int axis, int mode, std::int32_t position,
                           std::int32_t speed, std::int32_t acc, std::int32_t dec, std::int32_t extra) {
  if (driver == nullptr) return axisNoDriver;
  driver->Move(axis, mode, position, speed, acc, dec, extra);
  return WaitAfterRequest(timeout, driver, axis);
}

TWFaxisResult TWFauto_WaitAxes(int timeout, std::span<const TWFaxisRef> axes, bool all) {
  std::array<plat::Waitable*, maxWaits> events;
  std::size_t count = 0;
  bool anyDone = false;
  bool anyDriver = false;
  for (const TWFaxisRef& axis : axes) {
    if (axis.driver == nullptr) continue;
    anyDriver = true;
    if (!axis.driver->IsInCycle()) return axisFailed;
    const auto& event = axis.driver->axes[axis.axis].doneEvent;
    if (event == nullptr) {
      anyDone = true;
    } else if (count < maxWaits) {
      events[count++] = event.get();
    }
  }
  if (!anyDriver) return axisNoDriver;

  const auto list = std::span(events).first(count);
  const bool isOver = count == 0 || (!all && anyDone) ||
                      (all ? plat::wait_all(list, timeout) : plat::wait_any(list, timeout).has_value());
  // A driver that leaves the cycle lets its waiters go.
  if (std::ranges::any_of(axes, [](const TWFaxisRef& axis) { return axis.driver && HasFailed(axis); })) {
    return axisFailed;
  }
  return isOver ? axisDone : axisTimeout;
}

bool TWFauto_WaitAxisDone(const TWFdrvPtr& driver, int axis) {
  const TWFaxisRef one{driver, axis};
  return TWFauto_WaitAxes(plat::forever, std::span(&one, 1), true) == axisDone &&
         driver->axes[axis].fault == 0;
}

std::uint32_t TWFauto_AxisMask(std::span<const TWFaxisRef> axes) {
  std::uint32_t mask = 0;
  for (std::size_t i = 0; i < std::min(axes.size(), maxWaits); ++i) {
    if (axes[i].driver != nullptr && axes[i].driver->axes[axes[i].axis].ready != 0) mask |= 1u << i;
  }
  return mask;
}
