#pragma once

#include "frameworklib/core/exchange/shared_variable.h"

// Shared variables by which the machine's other programs follow what the machine does. Any thread.

enum FeedDirection : int { feedingReverse = -1, feedingStopped = 0, feedingForward = 1 };

/// The direction of the media feed that an operator has started: a FeedDirection. The advances of a job do
/// not count.
extern TWFvar<int> MediaFeeding;
extern TWFvar<float> MediaFeedingSpeed;  ///< the belt's present speed in m/s
extern TWFvar<double> MediaFeedForward;  ///< the belt's present speed in % of its highest speed
/// 1 while any motion of the belt is requested or under way. Only machines with a safety controller, which
/// gets this value, keep it up to date.
extern TWFvar<unsigned char> MediaIsMoving;
extern TWFvar<float> AverageProductionSpeed;  ///< the media's mean speed while the job prints, in m/s
extern TWFvar<bool> PrintingON;  ///< true while a job prints, but false during a pause or a cleaning

/// Returns true while a media feed runs, in either direction.
[[nodiscard]] inline bool MediaIsFed() {
  return MediaFeeding.Value() != feedingStopped;
}
