#pragma once

#include "frameworklib/core/exchange/shared_variable.h"

// Shared variables by which the machine's other programs follow what it does. Any thread.

enum FeedDirection : int { feedingReverse = -1, feedingStopped = 0, feedingForward = 1 };

extern TWFvar<int> MediaFeeding;         ///< a FeedDirection
extern TWFvar<float> MediaFeedingSpeed;  ///< m/s
extern TWFvar<double> MediaFeedForward;  ///< the belt's speed in % of its range
extern TWFvar<unsigned char> MediaIsMoving;
extern TWFvar<float> AverageProductionSpeed;  ///< m/s
extern TWFvar<bool> PrintingON;

/// A feed runs, in either direction.
[[nodiscard]] inline bool MediaIsFed() {
  return MediaFeeding.Value() != feedingStopped;
}
