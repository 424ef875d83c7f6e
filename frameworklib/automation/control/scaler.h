#pragma once

// Straight lines between the 16-bit word of an analog channel and what it measures or sets. Any thread: the
// cycle copies the word and pages calibrate. A number that does not fit the word keeps its low 16 bits, so
// that a negative one arrives as such; NaN and infinity give 0.

#include <cstdint>

#include "platform/threads/shared.h"

/// The scale of an input: value = raw * gain + offset.
class Scaler {
 public:
  /// Lays the line through two points. False, and nothing changes, when their raw values are equal.
  bool Calibrate(int raw1, int value1, int raw2, int value2);
  /// The raw values that Percent takes for its ends.
  void SetRange(int low, int high);
  void SetRangeValues(int lowValue, int highValue) { SetRange(ToRaw(lowValue), ToRaw(highValue)); }

  [[nodiscard]] double GetValue() const { return raw_ * gain_ + offset_; }
  /// Makes the input read `value`, in place of a device. Returns the raw value.
  double SetValue(double value);
  /// Where the raw value lies in its range; from the high end when the gain is not positive. Not finite for
  /// an empty range.
  [[nodiscard]] double Percent() const;

  // In raw counts, truncated; 0 when the gain is 0.
  [[nodiscard]] int ToRaw(double value) const { return ThresholdCounts(value - offset_); }
  /// The counts of a difference between two values.
  [[nodiscard]] int ThresholdCounts(double delta) const;

  [[nodiscard]] int GetRaw() const { return raw_; }
  [[nodiscard]] bool IsRawZero() const { return raw_ == 0; }
  /// For TWFdrv::BindAnalogIn.
  [[nodiscard]] plat::Shared<std::uint16_t>& RawPtr() { return raw_; }

 private:
  plat::Shared<double> offset_ = 0, gain_ = 1;
  plat::Shared<std::uint16_t> raw_ = 0;
  plat::Shared<std::uint16_t> low_ = 0, span_ = 0xFFFF;
};

/// The scale of an output: raw = value * gain + offset.
class OutputScaler {
 public:
  /// Lays the line through two points. False, and nothing changes, when their values are equal.
  bool Calibrate(int value1, int raw1, int value2, int raw2);

  // These return the raw value.
  int SetValue(double value);
  int SetInt(int value) { return SetValue(value); }

  [[nodiscard]] int GetRaw() const { return raw_; }
  /// For TWFdrv::BindAnalogOut.
  [[nodiscard]] plat::Shared<std::uint16_t>& RawPtr() { return raw_; }

 private:
  plat::Shared<double> offset_ = 0, gain_ = 1;
  plat::Shared<std::uint16_t> raw_ = 0;
};
