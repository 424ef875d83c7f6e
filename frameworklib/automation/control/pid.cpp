#include "frameworklib/automation/control/pid.h"

#include <algorithm>
#include <cmath>

#include "frameworklib/automation/control/line.h"
#include "frameworklib/automation/control/registry.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

using Registry = TWFregistry<TWFpid>;

/// Copies the values of a history point or of a controller into a history point. Both sides may hold plain
/// numbers or words that threads share, so each value is first read as a plain number.
template <class From, class To>
void CopyValues(const From& from, To& to) {
  to.input = double{from.input};
  to.ff = double{from.ff};
  to.error = double{from.error};
  to.control = double{from.control};
  to.pTerm = double{from.pTerm};
  to.iTerm = double{from.iTerm};
  to.dTerm = double{from.dTerm};
  to.ffTerm = double{from.ffTerm};
}

}  // namespace

void TWFpid::Register(std::string_view name) {
  // The registry is the list of the controllers that the monitors show. A controller that is already in the
  // list keeps its name.
  if (Registry::With([&](Registry::List& all) { return std::ranges::count(all, this) != 0; })) return;
  name_ = name;
  logChannel_ = TWFlogger::RegisterChannel("PID: " + name_);
  if (!Registry::With([&](Registry::List& all) { return Registry::Append(all, this); })) {
    TWFlogger::Printf(logChannel_, "no room to show controller %s", name_.c_str());
  }
}

void TWFpid::Unregister() {
  Registry::Remove(this);
}

int TWFpid::Count() {
  return Registry::Count();
}

std::optional<TWFpidCopy> TWFpid::CopyAt(int index) {
  std::optional<TWFpidCopy> copy;
  Registry::Visit(index, [&](const TWFpid& pid) {
    // The values stand in the order of TWFpidCopy's members. The empty value is `now`, which is filled below.
    copy = {pid.name_,    pid.kp,       pid.ki,    pid.kd, pid.kff,   pid.setpointRaw,
            pid.setpoint, pid.inputRaw, pid.ffRaw, {},     pid.period};
    CopyValues(pid, copy->now);
  });
  return copy;
}

std::vector<TWFpidSample> TWFpid::HistoryAt(int index) {
  std::vector<TWFpidSample> samples;
  samples.reserve(historySize);
  Registry::Visit(index, [&](const TWFpid& pid) {
    // The loop takes all points that the ring still holds, from the oldest on.
    const std::uint32_t end = pid.historyCount;
    for (std::uint32_t n = end - std::min<std::uint32_t>(end, historySize); n != end; ++n) {
      const Sample& sample = pid.history[n % historySize];
      CopyValues(sample, samples.emplace_back());
      samples.back().wholeSecond = sample.wholeSecond;
    }
  });
  return samples;
}

void TWFpid::SetHistoryIntervalAt(int index, int ms) {
  Registry::Visit(index, [&](TWFpid& pid) { pid.historyInterval = ms; });
}

void TWFpid::SetLimits(double minimum, double maximum) {
  outMin = minimum;
  outMax = maximum;
}

void TWFpid::SetInputScale(double raw1, double value1, double raw2, double value2) {
  SetLine(ffGain, ffOffset, raw1, value1, raw2, value2);
}

void TWFpid::SetMeasurementScale(double raw1, double value1, double raw2, double value2) {
  SetLine(inGain, inOffset, raw1, value1, raw2, value2);
}

void TWFpid::SetOutputScale(double value1, double control1, double value2, double control2) {
  // The scale turns `control` into the output, so the control values are the x of its line.
  SetLine(outGain, outOffset, control1, value1, control2, value2);
}

void TWFpid::SetOption(int value) {
  if (value >= 0) option = value;
}

void TWFpid::Log() const {
  TWFlogger::Printf(logChannel_,
                    "IN: %5.2f, OUT: %5.2f, set: %5.2f, err: %5.2f(p=%5.2f,i=%5.2f,d=%5.2f,ff=%5.2f)",
                    inputRaw.load(), control.load(), setpointRaw.load(), error.load(), pTerm.load(),
                    iTerm.load(), dTerm.load(), ffTerm.load());
}

double TWFpid::Compute(double measurement, double feedForward) {
  ffRaw = feedForward;
  ff = feedForward * ffGain + ffOffset;
  return Step(measurement);
}

double TWFpid::ComputeSimple(double measurement) {
  ffRaw = 0;
  ff = 0;
  return Step(measurement);
}

double TWFpid::Step(double measurement) {
  inputRaw = measurement;
  input = measurement * inGain + inOffset;

  // `period` only tells the monitor how often the controller is computed. The history also goes on while the
  // controller is off.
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
  // The integral term adds up over all computations. The time between two of them does not count.
  iTerm = std::max<double>(iMin, std::min<double>(iMax, error * ki + iTerm));
  // With `zeroCrossReset` the integral term is cleared when the error is 0, was 0 the last time, or has
  // changed its sign. An error within the dead band counts as 0.
  const bool crossesZero = (previousError <= 0 && error >= 0) || (previousError >= 0 && error <= 0);
  if (zeroCrossReset && crossesZero) iTerm = 0;
  // The derivative term is 0 until the controller's owner sets both `kd` and `dFactor`.
  dTerm = (error - previousError) * dFactor * kd;
  // `control` is the sum of the terms within its limits, and `output` is the same value after its scale.
  control = std::max<double>(outMin, std::min<double>(outMax, pTerm + ffTerm + iTerm + dTerm));
  previousError = error.load();
  output = control * outGain + outOffset;
}

void TWFpid::TakeSamples(std::int64_t now) {
  // The interval is read only once, because the monitor may switch the history off meanwhile.
  const int interval = historyInterval;
  if (interval <= 0 || historyFrozen) return;
  if (lastSample_ == 0) {
    // The first interval begins now.
    lastSample_ = now;
    return;
  }
  const std::int64_t elapsed = (now - lastSample_) / plat::ticks_per_ms;
  if (elapsed < interval) return;
  lastSample_ = now;

  // When the last point is several intervals old, each of them gets a point with the present values. `end` is
  // the number of all points since the last reset, with these new ones. The history is a ring with
  // `historySize` places, so after a long pause only the newest points are written: `kept` is their number.
  const auto end = static_cast<std::uint32_t>(historyCount + elapsed / interval);
  const auto kept = static_cast<std::uint32_t>(std::min<std::int64_t>(elapsed / interval, historySize));
  // The monitor marks every full second of the history.
  const std::uint32_t samplesPerSecond = std::max(1, 1000 / interval);
  for (std::uint32_t n = end - kept; n != end; ++n) {
    Sample& sample = history[n % historySize];
    CopyValues(*this, sample);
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
