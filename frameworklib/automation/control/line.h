#pragma once

#include "platform/threads/shared.h"

/// Sets `gain` and `offset` so that y = x * gain + offset is the straight line through (x1, y1) and (x2, y2).
/// Returns false and changes nothing when x1 equals x2, because there is no such line then.
inline bool SetLine(plat::Shared<double>& gain, plat::Shared<double>& offset, double x1, double y1, double x2,
                    double y2) {
  if (x1 == x2) return false;
  gain = (y2 - y1) / (x2 - x1);
  offset = y1 - gain * x1;
  return true;
}
