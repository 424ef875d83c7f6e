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
  /// called before the encoder has moved on by a quarter of its range, because a larger step counts as a
  /// jump.
  std::int64_t Update(std::int32_t raw);
  /// Returns the count as SetPosition or Update has left it.
  [[nodiscard]] std::int64_t Value() const { return turns_ * range_ + last_ + offset_; }

 private:
  std::int64_t range_ = 1;
  std::int64_t turns_ = 0;   ///< how often the encoder has run through its whole range
  std::int64_t last_ = 0;    ///< what the encoder read last
  std::int64_t offset_ = 0;  ///< the sum of what the encoder had counted each time that it was reset
};

/// Adds the way of the belt to a variable, in metres. Only one thread at a time may use an object.
class EncoderTracker {
 public:
  /// Begins to add the way that the belt moves from now on. `count` is the belt's present position in encoder
  /// counts. Does nothing on a machine without a drive for its belt.
  void Start(plat::Shared<float>& variable, std::int32_t count);
  /// Stops adding. The variable keeps its value.
  void Stop() { variable_ = nullptr; }
  /// Brings the variable up to date. `count` is the belt's present position.
  void Update(std::int32_t count);
  /// Sets the variable to 0, from where it goes on.
  void Reset();

 private:
  plat::Shared<float>* variable_ = nullptr;  ///< null while nothing is added
  /// The variable, and the belt's position, when the object was started or reset.
  float valueAtStart_ = 0;
  std::int64_t countAtStart_ = 0;
  WrapCounter counter_;
};
