#include "drivers/units/roll_return_speed.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "model/parameters.h"

namespace {

// The lengths of the margins at the two ends of the roll's range, in units of its position.
int StartMargin() {
  return Parm("Motion.PressureRoll.StartMargin").GetInt();
}
int StopMargin() {
  return Parm("Motion.PressureRoll.StopMargin").GetInt();
}

// These return how far a position lies within the margin at one end of the range. The result is 0 or less
// outside of that margin.
std::int64_t DepthAtMinimum(std::int64_t position) {
  return std::int64_t{Parm("Motion.PressureRoll.MinRange").GetInt()} + StartMargin() - position;
}
std::int64_t DepthAtMaximum(std::int64_t position) {
  return position + StopMargin() - Parm("Motion.PressureRoll.MaxRange").GetInt();
}

/// Returns `step` * `depth` / `margin`, but at least `least` and at most `step`. So the return speed changes
/// by more when the roll has come further into the margin.
int PartOf(int step, std::int64_t depth, int margin, int least) {
  return static_cast<int>(
      std::min<std::int64_t>(std::max<std::int64_t>(step * depth / std::max(margin, 1), least), step));
}

}  // namespace

void RollReturnSpeed::Tune(bool isAdvancing) {
  constexpr int turning = 30;  // rpm; a roll that is slower than this is about to turn round
  // `compensation` is the speed that the roll is to have, in rpm. Above 0 the roll goes forward, towards its
  // maximum.
  const std::int32_t position = frame_.Axis().position, compensation = frame_.readings.compensationSpeed;

  // When the roll begins to go forward with an advance, its drift since the advance before tells how good the
  // return speed is. A roll that begins near the minimum also has to return slower. A roll at its home switch
  // learns nothing: it may have been stopped there, and then its drift says nothing about the return speed.
  if (compensation < 1 || !isAdvancing || frame_.Axis().homeInput != 0) {
    hasLearned_ = false;
  } else if (!std::exchange(hasLearned_, true)) {
    LearnFromDrift(position);
    if (const auto cut = SlowDown(position, /*least=*/1)) {
      frame_.driver.Log(logAlways, "return_speed-= %lf, dec=%d, delta=%d", frame_.returnSpeed.load(),
                        cut->rpm, cut->depth);
    }
  }

  // A roll that is about to turn round near the maximum has come too far, so it has to return faster.
  if (DepthAtMaximum(position) <= 0 || !isAdvancing) {
    hasSpedUp_ = false;
  } else if (compensation < turning && !std::exchange(hasSpedUp_, true)) {
    SpeedUp(DepthAtMaximum(position));
  }

  // A roll that is about to turn round near the minimum has gone back too far, so it has to return slower.
  // But the speed may stay as it is (`least` is 0) when the roll has hardly come into the margin.
  if (DepthAtMinimum(position) <= 0) {
    hasSlowedDown_ = false;
  } else if (compensation > -turning && !std::exchange(hasSlowedDown_, true)) {
    if (const auto cut = SlowDown(position, /*least=*/0)) {
      frame_.driver.Log(logAlways, "return_speed- = %lf,dec=%d,delta=%d", frame_.returnSpeed.load(), cut->rpm,
                        cut->depth);
    }
  }
}

void RollReturnSpeed::LearnFromDrift(std::int32_t position) {
  // A drift of `usualDrift` changes the speed by `usualCorrection` rpm. A larger drift changes it by more,
  // but less than in proportion, and by `largest` rpm at most.
  constexpr double usualDrift = 10'000, usualCorrection = 60, exponent = 0.6, largest = 80;
  const double drift = static_cast<double>(position) - std::exchange(lastStart_, position);
  const double size = std::min(std::pow(std::abs(drift) / usualDrift, exponent) * usualCorrection, largest);
  const std::int32_t correction = WholePart(std::copysign(size, drift));
  frame_.readings.correction = correction;
  frame_.returnSpeed = frame_.returnSpeed + correction;
  frame_.driver.Log(logAlways, "return speed: %d (correction: %d) (pos: %d, acc-dec: %d %d)",
                    WholePart(frame_.returnSpeed), correction, position, frame_.Axis().jogAcc.load(),
                    frame_.Axis().jogDec.load());
}

void RollReturnSpeed::SpeedUp(std::int64_t depth) {
  constexpr int fastest = 3000;  // rpm
  const int step = Parm("Motion.PressureRoll.ReturnSpeedInc").GetInt();
  // The speed stays as it is if the whole step would take it above `fastest`. Otherwise it is raised by the
  // part of the step that fits `depth`.
  if (frame_.returnSpeed + step > fastest) return;
  const int increase = PartOf(step, depth, StopMargin(), 1);
  frame_.returnSpeed = frame_.returnSpeed + increase;
  frame_.driver.Log(logAlways, "return_speed+= %lf,inc=%d,delta=%d,MargineMax:%d", frame_.returnSpeed.load(),
                    increase, static_cast<int>(depth), StopMargin());
}

std::optional<RollReturnSpeed::Cut> RollReturnSpeed::SlowDown(std::int32_t position, int least) {
  const std::int64_t depth = DepthAtMinimum(position);
  const int step = Parm("Motion.PressureRoll.ReturnSpeedDec").GetInt();
  // The speed stays as it is if the whole step would take it down to the slowest speed or below. Otherwise it
  // is lowered by the part of the step that fits `depth`.
  if (depth <= 0 || frame_.returnSpeed - step <= Parm("Motion.PressureRoll.SlowSpeed").GetInt())
    return std::nullopt;
  const Cut cut{PartOf(step, depth, StartMargin(), least), static_cast<int>(depth)};
  frame_.returnSpeed = frame_.returnSpeed - cut.rpm;
  return cut;
}
