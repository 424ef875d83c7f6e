#include "machine/commands/measuring/encoder_tracker.h"

#include <cstdlib>

#include "machine/inside/machine_axis.h"
#include "machine/measures.h"
#include "machine/plotter.h"

void WrapCounter::SetPosition(std::int64_t count) {
  turns_ = count / range_;
  last_ = count % range_;
  offset_ = 0;
}

std::int64_t WrapCounter::Update(std::int32_t raw) {
  // A large step is a jump: the encoder has passed the upper or the lower end of its range, or it was reset.
  if (std::abs(raw - last_) > range_ / 4) {
    if (last_ > 0 && raw < 0) {
      ++turns_;  // over the upper end of the range
    } else if (last_ < 0 && raw > 0) {
      --turns_;  // over the lower end
    } else {
      offset_ += last_;  // a reset: the encoder begins anew at 0, so its last count is added from now on
    }
  }
  last_ = raw;
  return Value();
}

void EncoderTracker::Start(plat::Shared<float>& variable, std::int32_t count) {
  Stop();
  const TWFdrvPtr belt = ThePlotter->YAxis.Get();
  TWFanswer answer;
  if (belt == nullptr || !belt->GetInfo("EncoderRange", {}, answer)) return;
  // The drive answers with its highest count. Below 0 the encoder counts about as far.
  counter_.SetRange(2 * answer.Integer(0).value_or(0) + 1);
  counter_.SetPosition(count);
  countAtStart_ = counter_.Value();
  valueAtStart_ = variable;
  variable_ = &variable;
}

void EncoderTracker::Update(std::int32_t count) {
  if (variable_ == nullptr) return;
  const auto way = static_cast<double>(counter_.Update(count) - countAtStart_);
  *variable_ = static_cast<float>(valueAtStart_ + YLength(way) / 1000);
}

void EncoderTracker::Reset() {
  if (variable_ != nullptr) *variable_ = 0;
  valueAtStart_ = 0;
  countAtStart_ = counter_.Value();
}
