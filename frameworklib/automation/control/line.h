#pragma once

#include "platform/threads/shared.h"

/// Makes y = x * gain + offset the straight line through (x1, y1) and (x2, y2). False, and nothing changes,
/// when the two points lie above each other.
inline bool SetLine(plat::Shared<double>& gain, plat::Shared<double>& offset, double x1, double y1, double x2,
                    double y2) {
  if (x1 == x2) return false;
  gain = (y2 - y1) / (x2 - x1);
  offset = y1 - gain * x1;
  return true;
}
