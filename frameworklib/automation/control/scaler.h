#pragma once

// Scales between the 16-bit word of an analog channel (the raw value) and what the channel measures or sets.
// Each scale is a straight line. Any thread may use a scale: the cycle copies the word while pages calibrate.
// When a number does not fit into the word, its low 16 bits are stored. So a negative number reaches the
// device as a signed 16-bit number. NaN and infinity become 0.

#include <cstdint>

#include "platform/threads/shared.h"

/// The scale of an input: value = raw * gain + offset.
class Scaler {
 public:
  /// Lays the scale through two points. Returns false and changes nothing when the two raw values are equal.
  bool Calibrate(int raw1, int value1, int raw2, int value2);
  /// Sets the range for Percent by the raw values at its two ends.
  void SetRange(int low, int high);
  /// Sets the range for Percent by what the channel measures at the two ends. `lowValue` is the value at the
  /// end with the lower raw value. With a negative gain that is the higher one of the two values.
  void SetRangeValues(int lowValue, int highValue) { SetRange(ToRaw(lowValue), ToRaw(highValue)); }

  /// Returns the value that the channel measures.
  [[nodiscard]] double GetValue() const { return raw_ * gain_ + offset_; }
  /// Stores the raw value at which the input reads `value`, as if a device had sent it. Returns the raw
  /// value.
  double SetValue(double value);
  /// Returns where the input stands in its range, in percent. With a negative gain the value falls while the
  /// raw value rises, so 0 % is then the highest raw value of the range. The result is not finite when the
  /// range is empty.
  [[nodiscard]] double Percent() const;

  // These return raw counts without a fraction, or 0 when the gain is 0.
  /// Returns the raw value at which the channel measures `value`.
  [[nodiscard]] int ToRaw(double value) const { return ThresholdCounts(value - offset_); }
  /// Returns how many raw counts make a difference of `delta` between two values.
  [[nodiscard]] int ThresholdCounts(double delta) const;

  [[nodiscard]] int GetRaw() const { return raw_; }
  [[nodiscard]] bool IsRawZero() const { return raw_ == 0; }
  /// Returns the raw word, to be bound by TWFdrv::BindAnalogIn.
  [[nodiscard]] plat::Shared<std::uint16_t>& RawPtr() { return raw_; }

 private:
  plat::Shared<double> offset_ = 0, gain_ = 1;
  plat::Shared<std::uint16_t> raw_ = 0;
  plat::Shared<std::uint16_t> low_ = 0, span_ = 0xFFFF;  ///< the raw range: its lower end and its length
};

/// The scale of an output: raw = value * gain + offset.
class OutputScaler {
 public:
  /// Lays the scale through two points. Returns false and changes nothing when the two values are equal.
  bool Calibrate(int value1, int raw1, int value2, int raw2);

  // These set the output to `value` and return the raw value.
  int SetValue(double value);
  int SetInt(int value) { return SetValue(value); }

  [[nodiscard]] int GetRaw() const { return raw_; }
  /// Returns the raw word, to be bound by TWFdrv::BindAnalogOut.
  [[nodiscard]] plat::Shared<std::uint16_t>& RawPtr() { return raw_; }

 private:
  plat::Shared<double> offset_ = 0, gain_ = 1;
  plat::Shared<std::uint16_t> raw_ = 0;
};
