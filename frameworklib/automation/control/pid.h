#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/threads/shared.h"

/// One point of a controller's history.
template <template <class> class Word>
struct TWFpidSampleOf {
  Word<double> input{}, ff{}, error{}, control{}, pTerm{}, iTerm{}, dTerm{}, ffTerm{};
  Word<bool> wholeSecond{};
};
using TWFpidSample = TWFpidSampleOf<std::type_identity_t>;

/// What the monitors show of a controller, as it was at one time. The names are those of TWFpid.
struct TWFpidCopy {
  std::string name;
  double kp = 0, ki = 0, kd = 0, kff = 0;
  double setpointRaw = 0, setpoint = 0, inputRaw = 0, ffRaw = 0;
  TWFpidSample now;
  std::int64_t period = 0;
};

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

  /// Names the controller and shows it to the monitors. The first name stays.
  void Register(std::string_view name);
  void Unregister();

  void SetEnabled(bool on) { enabled = on; }
  void SetLimits(double minimum, double maximum);
  // Each scale is a straight line through two points. Two points that lie above each other change nothing.
  /// Scales the feed-forward alone.
  void SetInputScale(double raw1, double value1, double raw2, double value2);
  /// Scales the measurement, and set points that are given from now on.
  void SetMeasurementScale(double raw1, double value1, double raw2, double value2);
  /// "100 % are 2000 rpm" is (0, 0, 2000, 100).
  void SetOutputScale(double value1, double control1, double value2, double control2);
  /// A value below 0 is ignored.
  void SetOption(int value);

  /// Cycle thread. While disabled, the last output stays.
  double Compute(double measurement, double feedForward);
  /// Like Compute, but without any feed-forward term: even the offset of its scale is left out.
  double ComputeSimple(double measurement);
  /// Writes the present values on the controller's channel.
  void Log() const;

  // For the monitors, any thread: the registered controllers by their index, in order of registration. An
  // index without a controller gives nothing and changes nothing.
  [[nodiscard]] static int Count();
  [[nodiscard]] static std::optional<TWFpidCopy> CopyAt(int index);
  /// The oldest sample first.
  [[nodiscard]] static std::vector<TWFpidSample> HistoryAt(int index);
  static void SetHistoryIntervalAt(int index, int ms);

  [[nodiscard]] const std::string& Name() const { return name_; }

  plat::Shared<bool> enabled = false;
  plat::Shared<bool> zeroCrossReset = false;  ///< the integral is cleared when the error changes its sign
  Word kp = 0, ki = 0, kd = 0, kff = 0, dFactor = 0;
  Word deadBand = 0;  ///< smaller errors count as none
  Word outMin = 0, outMax = 100, iMin = -100, iMax = 100;
  Word inGain = 1, inOffset = 0, ffGain = 1, ffOffset = 0, outGain = 1, outOffset = 0;

  // Each value as it was given, and scaled.
  Word setpointRaw = 0, setpoint = 0, inputRaw = 0, input = 0, ffRaw = 0, ff = 0;
  Word control = 0, output = 0;  ///< within the limits, and scaled
  Word error = 0, previousError = 0;
  Word pTerm = 0, iTerm = 0, dTerm = 0, ffTerm = 0;
  plat::Shared<int> option = 0;           ///< for its owner; no part of the computation
  plat::Shared<std::int64_t> period = 0;  ///< ticks between the last two computations

  static constexpr std::size_t historySize = 350;
  using Sample = TWFpidSampleOf<plat::Shared>;
  /// Sample n lies at n modulo historySize.
  std::array<Sample, historySize> history{};
  plat::Shared<std::uint32_t> historyCount = 0;  ///< samples ever taken
  plat::Shared<int> historyInterval = 0;         ///< ms, up to 1000; 0: no history
  plat::Shared<bool> historyFrozen = false;

 private:
  double Step(double measurement);
  void Control();
  void TakeSamples(std::int64_t now);

  std::string name_;
  plat::Shared<int> logChannel_ = 0;
  std::int64_t lastTime_ = 0, lastSample_ = 0;  ///< cycle thread
};

void PID_SetSetPoint(TWFpid& pid, double value);
/// Clears the integral and the monitors' history. The last error stays, for the derivative term.
void PID_ResetState(TWFpid& pid);
