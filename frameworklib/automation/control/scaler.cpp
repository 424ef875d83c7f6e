#include "frameworklib/automation/control/scaler.h"

#include "frameworklib/automation/control/line.h"
#include "platform/number.h"

namespace {

/// Returns the low 16 bits of the number's whole part; 0 for NaN and infinity.
std::uint16_t LowWord(double number) {
  return static_cast<std::uint16_t>(plat::to_integer<std::int64_t>(number).value_or(0));
}

}  // namespace

bool Scaler::Calibrate(int raw1, int value1, int raw2, int value2) {
  return SetLine(gain_, offset_, raw1, value1, raw2, value2);
}

void Scaler::SetRange(int low, int high) {
  low_ = static_cast<std::uint16_t>(low);
  span_ = static_cast<std::uint16_t>(std::int64_t{high} - low);
}

double Scaler::SetValue(double value) {
  return raw_ = LowWord((value - offset_) / gain_);
}

double Scaler::Percent() const {
  const double percent = (raw_ - low_) * 100.0 / span_;
  // With a negative gain the value falls while the raw value rises. So 0 % is then the highest raw value.
  return gain_ > 0 ? percent : 100 - percent;
}

int Scaler::ThresholdCounts(double delta) const {
  const double gain = gain_;
  return gain != 0 ? plat::clamp_to_integer<int>(delta / gain) : 0;
}

bool OutputScaler::Calibrate(int value1, int raw1, int value2, int raw2) {
  return SetLine(gain_, offset_, value1, raw1, value2, raw2);
}

int OutputScaler::SetValue(double value) {
  return raw_ = LowWord(value * gain_ + offset_);
}
