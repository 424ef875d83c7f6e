#pragma once

#include "frameworklib/automation/driver/driver.h"

/// Returns true from the moment when the axis is asked to move or jog in reverse until it stands again. Also
/// returns true while the request still waits for its turn. A missing driver (null) moves nothing. The washer
/// asks this of the belt, because it must not touch a belt that runs back.
[[nodiscard]] inline bool GoesInReverse(const TWFdrv* driver, int axis) {
  if (driver == nullptr) return false;
  const TWFaxis& words = driver->axes[axis];
  if (driver->CurrentRequest(axis, TWFmotion::jog).ticket != 0 && words.jogDirection == directionReverse) {
    return true;
  }
  const TWFrequest move = driver->CurrentRequest(axis, TWFmotion::move);
  const std::int64_t way = move.mode == moveAbsolute ? words.Way(words.position, move.target) : move.target;
  return move.ticket != 0 && way < 0;
}
