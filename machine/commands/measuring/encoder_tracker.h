#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

/// Follows an encoder's count beyond the ends of its range. One thread at a time.
class WrapCounter {
 public:
  /// The number of counts that the encoder has.
  void SetRange(std::int64_t range) { range_ = range; }
  void SetPosition(std::int64_t count);
  /// To be called before the count has changed by a quarter of the range. Returns the value.
  std::int64_t Update(std::int32_t raw);
  [[nodiscard]] std::int64_t Value() const { return turns_ * range_ + last_ + offset_; }

 private:
  std::int64_t range_ = 1, turns_ = 0, last_ = 0;
  std::int64_t offset_ = 0;  ///< what the encoder had counted each time that it began anew
};

/// Adds the belt's way to a variable, in metres. One thread at a time.
class EncoderTracker {
 public:
  /// Stays inactive on a machine without a drive for its belt.
  void Start(plat::Shared<float>& variable, std::int32_t count);
  void Stop() { variable_ = nullptr; }
  void Update(std::int32_t count);
  /// The variable counts from 0 again.
  void Reset();

 private:
  plat::Shared<float>* variable_ = nullptr;  ///< null while it is inactive
  float valueAtStart_ = 0;
  std::int64_t countAtStart_ = 0;
  WrapCounter counter_;
};
