#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

/// Follows the count of an encoder beyond the ends of its range, where the encoder begins anew at the other
/// end. Only one thread at a time may use an object.
class WrapCounter {
 public:
  /// Sets how many different counts the encoder has.
  void SetRange(std::int64_t range) { range_ = range; }
  /// Begins to follow the encoder, which is at `count` now.
  void SetPosition(std::int64_t count);
  /// Takes over what the encoder reads now, and returns the count without the limits of the range. To be
  /// called before the encoder has moved on by a quarter of its range. When the count has changed by more
  /// than that since the last call, the encoder counts as having jumped: to the other end of its range, or
  /// back to 0.
  std::int64_t Update(std::int32_t raw);
  /// Returns the count as SetPosition or Update has left it.
  [[nodiscard]] std::int64_t Value() const { return turns_ * range_ + last_ + offset_; }

 private:
  std::int64_t range_ = 1;
  std::int64_t turns_ = 0;   ///< how often the upper end was passed, less how often the lower end was
  std::int64_t last_ = 0;    ///< what the encoder read last
  std::int64_t offset_ = 0;  ///< the counts that the encoder has lost by resets, added up
};

/// Adds up in a variable how far the belt moves, in metres. Only one thread at a time may use an object.
class EncoderTracker {
 public:
  /// Begins to add to `variable` how far the belt moves from now on, in metres. `count` is the belt's present
  /// position in encoder counts. On a machine without a drive for its belt nothing is added.
  void Start(plat::Shared<float>& variable, std::int32_t count);
  /// Stops adding. The variable keeps its value.
  void Stop() { variable_ = nullptr; }
  /// Brings the variable up to date. `count` is the belt's present position.
  void Update(std::int32_t count);
  /// Sets the variable to 0. The belt's further movements are added from there.
  void Reset();

 private:
  plat::Shared<float>* variable_ = nullptr;  ///< null while nothing is added
  /// The values of the variable and of the belt's position when the object was started or reset.
  float valueAtStart_ = 0;
  std::int64_t countAtStart_ = 0;
  WrapCounter counter_;
};
