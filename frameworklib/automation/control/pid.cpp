#include "frameworklib/automation/control/pid.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

constexpr std::size_t maxControllers = 128;

/// Never destroyed: controllers in static objects leave it at the program's end.
plat::Guarded<std::vector<TWFpid*>>& Registry() {
  static auto& registry = *new plat::Guarded<std::vector<TWFpid*>>;
  return registry;
}

/// The straight line through (x1, y1) and (x2, y2).
void SetLine(TWFpid::Word& gain, TWFpid::Word& offset, double x1, double y1, double x2, double y2) {
  gain = (y2 - y1) / (x2 - x1);
  offset = y1 - gain * x1;
}

}  // namespace

void TWFpid::Register(std::string_view name) {
  const bool isFull = Registry().with([&](std::vector<TWFpid*>& all) {
    if (std::ranges::find(all, this) != all.end()) return false;
    name_ = name;
    if (all.size() >= maxControllers) return true;
    all.push_back(this);
    return false;
  });
  if (isFull) TWFlogger::Printf(0, "no room to show controller %s", name_.c_str());
}

void TWFpid::Unregister() {
  Registry().with([&](std::vector<TWFpid*>& all) { std::erase(all, this); });
}

void TWFpid::ForEach(const std::function<void(TWFpid&)>& look) {
  Registry().with([&](std::vector<TWFpid*>& all) {
    for (TWFpid* const pid : all) look(*pid);
  });
}

void TWFpid::SetLimits(double minimum, double maximum) {
  outMin = minimum;
  outMax = maximum;
}

void TWFpid::SetInputScale(double raw1, double value1, double raw2, double value2) {
  SetLine(ffGain, ffOffset, raw1, value1, raw2, value2);
}

void TWFpid::SetOutputScale(double value1, double control1, double value2, double control2) {
  SetLine(outGain, outOffset, control1, value1, control2, value2);
}

double TWFpid::Compute(double measurement, double feedForward) {
  inputRaw = measurement;
  input = measurement * inGain + inOffset;
  ffRaw = feedForward;
  ff = feedForward * ffGain + ffOffset;

  const std::int64_t now = plat::ticks();
  if (enabled) {
    Control();
    period = now - lastTime_;
    lastTime_ = now;
  }
  TakeSamples(now);
  return output;
}

void TWFpid::Control() {
  ffTerm = ff * kff;
  error = setpoint - input;
  if (std::abs(deadBand) > std::abs(error)) error = 0;
  pTerm = error * kp;
  iTerm = std::max<double>(iMin, std::min<double>(iMax, error * ki + iTerm));
  const bool crossesZero = (previousError <= 0 && error >= 0) || (previousError >= 0 && error <= 0);
  if (zeroCrossReset && crossesZero) iTerm = 0;
  dTerm = (error - previousError) * dFactor * kd;
  control = std::max<double>(outMin, std::min<double>(outMax, pTerm + ffTerm + iTerm + dTerm));
  previousError = error.load();
  output = control * outGain + outOffset;
}

void TWFpid::TakeSamples(std::int64_t now) {
  const int interval = historyInterval;  // the monitor may switch it off meanwhile
  if (interval <= 0 || historyFrozen) return;
  if (lastSample_ == 0) {
    lastSample_ = now;
    return;
  }
  const std::int64_t elapsed = (now - lastSample_) / (plat::ticks_per_second / 1000);
  if (elapsed < interval) return;
  lastSample_ = now;

  // Missed intervals get the present values. Of a long pause only the last ones are kept.
  const auto end = static_cast<std::uint32_t>(historyCount + elapsed / interval);
  const auto kept = static_cast<std::uint32_t>(std::min<std::int64_t>(elapsed / interval, historySize));
  const std::uint32_t samplesPerSecond = std::max(1, 1000 / interval);
  for (std::uint32_t n = end - kept; n != end; ++n) {
    Sample& sample = history[n % historySize];
    sample.input = input.load();
    sample.ff = ff.load();
    sample.error = error.load();
    sample.control = control.load();
    sample.pTerm = pTerm.load();
    sample.iTerm = iTerm.load();
    sample.dTerm = dTerm.load();
    sample.ffTerm = ffTerm.load();
    sample.wholeSecond = n % samplesPerSecond == 0;
  }
  historyCount = end;
}

void PID_SetSetPoint(TWFpid& pid, double value) {
  pid.setpointRaw = value;
  pid.setpoint = value * pid.inGain + pid.inOffset;
}

void PID_ResetState(TWFpid& pid) {
  pid.pTerm = 0;
  pid.iTerm = 0;
  pid.dTerm = 0;
  pid.historyCount = 0;
}
