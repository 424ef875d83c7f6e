#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/shared.h"

/// A PID controller with feed-forward, scaling, limits and a history for its monitor. Machine tasks hold one
/// and compute it on the automation cycle; any thread may read its words and set its gains.
class TWFpid {
 public:
  using Word = plat::Shared<double>;

  TWFpid() = default;
  explicit TWFpid(std::string_view name) { Register(name); }
  ~TWFpid() { Unregister(); }
  TWFpid(const TWFpid&) = delete;
  TWFpid& operator=(const TWFpid&) = delete;

  /// Names it and shows it to the monitors. The first name stays.
  void Register(std::string_view name);
  void Unregister();
  /// Shows `look` every registered controller, in order of registration. Meanwhile none can come or go, so it
  /// must neither wait nor register.
  static void ForEach(const std::function<void(TWFpid&)>& look);

  void SetEnabled(bool on) { enabled = on; }
  void SetLimits(double minimum, double maximum);
  // Two points of a straight line each.
  /// Of the feed-forward input.
  void SetInputScale(double raw1, double value1, double raw2, double value2);
  void SetOutputScale(double value1, double control1, double value2, double control2);

  /// Cycle thread. While disabled, the last output stays.
  double Compute(double measurement, double feedForward = 0);

  [[nodiscard]] const std::string& Name() const { return name_; }

  plat::Shared<bool> enabled = false;
  plat::Shared<bool> zeroCrossReset = false;  ///< the integral is cleared when the error changes its sign
  Word kp = 0, ki = 0, kd = 0, kff = 0, dFactor = 0;
  Word deadBand = 0;  ///< smaller errors count as none
  Word outMin = 0, outMax = 100, iMin = -100, iMax = 100;
  Word inGain = 1, inOffset = 0, ffGain = 1, ffOffset = 0, outGain = 1, outOffset = 0;

  // As given, and scaled.
  Word setpointRaw = 0, setpoint = 0, inputRaw = 0, input = 0, ffRaw = 0, ff = 0;
  Word control = 0, output = 0;  ///< within the limits, and scaled
  Word error = 0, previousError = 0;
  Word pTerm = 0, iTerm = 0, dTerm = 0, ffTerm = 0;
  plat::Shared<std::int64_t> period = 0;  ///< ticks between the last two computations

  static constexpr std::size_t historySize = 350;
  struct Sample {
    Word input, ff, error, control, pTerm, iTerm, dTerm, ffTerm;
    plat::Shared<bool> wholeSecond;
  };
  /// Sample n lies at n modulo historySize.
  std::array<Sample, historySize> history{};
  plat::Shared<std::uint32_t> historyCount = 0;  ///< samples ever taken
  plat::Shared<int> historyInterval = 0;         ///< ms, up to 1000; 0: no history
  plat::Shared<bool> historyFrozen = false;

 private:
  void Control();
  void TakeSamples(std::int64_t now);

  std::string name_;
  std::int64_t lastTime_ = 0, lastSample_ = 0;  ///< cycle thread
};

void PID_SetSetPoint(TWFpid& pid, double value);
/// The next computation starts without history.
void PID_ResetState(TWFpid& pid);
