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

/// One point of a controller's history. The members are those of TWFpid with the same names; `ff` is the
/// feed-forward. `Word` says whether they are plain values or words that threads share.
template <template <class> class Word>
struct TWFpidSampleOf {
  Word<double> input{}, ff{}, error{}, control{}, pTerm{}, iTerm{}, dTerm{}, ffTerm{};
  Word<bool> wholeSecond{};  ///< this point stands at a full second of the history, which the monitor marks
};
using TWFpidSample = TWFpidSampleOf<std::type_identity_t>;

/// What the monitors show of a controller, copied at one time. The members are those of TWFpid with the same
/// names.
struct TWFpidCopy {
  std::string name;
  double kp = 0, ki = 0, kd = 0, kff = 0;
  double setpointRaw = 0, setpoint = 0, inputRaw = 0, ffRaw = 0;
  TWFpidSample now;  ///< the present values
  std::int64_t period = 0;
};

/// A PID controller with feed-forward, scales, limits, and a history for its monitor. It brings a measurement
/// to its set point: `Compute` compares the two and returns the new output. The feed-forward is another
/// input, such as the belt's speed, to which the output answers at once. Machine tasks own the controllers
/// and compute them on the automation cycle. Any thread may read the words and set the gains.
class TWFpid {
 public:
  using Word = plat::Shared<double>;

  TWFpid() = default;
  explicit TWFpid(std::string_view name) { Register(name); }
  ~TWFpid() { Unregister(); }
  TWFpid(const TWFpid&) = delete;
  TWFpid& operator=(const TWFpid&) = delete;

  /// Gives the controller a name and shows it to the monitors. A controller that is already shown keeps its
  /// first name.
  void Register(std::string_view name);
  /// Takes the controller away from the monitors.
  void Unregister();

  /// Switches the controller on or off. While it is off, Compute returns the last output.
  void SetEnabled(bool on) { enabled = on; }
  /// Sets the limits of `control`, which is the output before its scale.
  void SetLimits(double minimum, double maximum);
  // Each scale is a straight line through two points. A call changes nothing when there is no such line:
  // when both points have the same raw value, or in SetOutputScale the same control value.
  /// Sets the scale of the feed-forward, in spite of the name. The scale of `input`, which is the
  /// measurement, is set by SetMeasurementScale.
  void SetInputScale(double raw1, double value1, double raw2, double value2);
  /// Sets the scale of the measurement. PID_SetSetPoint uses this scale too, but the present set point stays
  /// as it is.
  void SetMeasurementScale(double raw1, double value1, double raw2, double value2);
  /// Sets the scale of the output. (0, 0, 2000, 100) means that 2000 rpm are 100 % of `control`.
  void SetOutputScale(double value1, double control1, double value2, double control2);
  /// Stores a number for the controller's owner. A value below 0 is ignored.
  void SetOption(int value);

  /// Computes the controller once and returns the new output. The gains `ki` and `kd` count for each call,
  /// not for a second, so the controller depends on how often it is computed. Cycle thread.
  double Compute(double measurement, double feedForward);
  /// Does the same as Compute, but without any feed-forward: even the offset of its scale is left out.
  double ComputeSimple(double measurement);
  /// Writes the present values into the controller's log channel.
  void Log() const;

  // These functions are for the monitors. Any thread may call them. `index` is the controller's place in the
  // order of registration. For an index without a controller they return nothing and change nothing.
  [[nodiscard]] static int Count();
  /// Returns the name, gains and present values of the controller with this index, or nothing when there is
  /// no such controller.
  [[nodiscard]] static std::optional<TWFpidCopy> CopyAt(int index);
  /// Returns the history of the controller with this index, with the oldest point first. Returns an empty
  /// list when there is no such controller.
  [[nodiscard]] static std::vector<TWFpidSample> HistoryAt(int index);
  /// Sets the time between two points of the history, in ms. 0 switches the history off.
  static void SetHistoryIntervalAt(int index, int ms);

  [[nodiscard]] const std::string& Name() const { return name_; }

  plat::Shared<bool> enabled = false;
  /// While true, the integral term is cleared when the error is 0, was 0 in the last computation, or has
  /// changed its sign.
  plat::Shared<bool> zeroCrossReset = false;
  /// The gains: proportional, integral, derivative and feed-forward. The derivative term is also multiplied
  /// by `dFactor`, so it is 0 until the owner sets `kd` and `dFactor`.
  Word kp = 0, ki = 0, kd = 0, kff = 0, dFactor = 0;
  Word deadBand = 0;                                       ///< an error that is smaller than this counts as 0
  Word outMin = 0, outMax = 100, iMin = -100, iMax = 100;  ///< the limits of `control` and `iTerm`
  /// The scales of measurement and set point (in), feed-forward (ff) and output (out).
  Word inGain = 1, inOffset = 0, ffGain = 1, ffOffset = 0, outGain = 1, outOffset = 0;

  // Set point, measurement (`input`) and feed-forward, each as it was given (raw) and after its scale.
  Word setpointRaw = 0, setpoint = 0, inputRaw = 0, input = 0, ffRaw = 0, ff = 0;
  Word control = 0, output = 0;  ///< the result within the limits, before and after its scale
  Word error = 0, previousError = 0;
  Word pTerm = 0, iTerm = 0, dTerm = 0, ffTerm = 0;  ///< the terms whose sum is the result
  plat::Shared<int> option = 0;           ///< a number for the owner, which the controller does not use
  plat::Shared<std::int64_t> period = 0;  ///< the time between the last two computations, in ticks of 100 ns

  static constexpr std::size_t historySize = 350;
  using Sample = TWFpidSampleOf<plat::Shared>;
  /// A ring with the last points of the history. Point n lies at n modulo historySize.
  std::array<Sample, historySize> history{};
  plat::Shared<std::uint32_t> historyCount = 0;  ///< how many points there were since PID_ResetState
  plat::Shared<int> historyInterval = 0;         ///< the ms between two points, up to 1000; 0: no history
  plat::Shared<bool> historyFrozen = false;      ///< while true, the history gets no new points

 private:
  /// Takes the measurement, computes the controller if it is enabled, and returns the output.
  double Step(double measurement);
  /// Computes the four terms from the present inputs. Their sum within the limits becomes `control`, from
  /// which the scale gives `output`.
  void Control();
  /// Adds a point to the history for each interval (`historyInterval`) that has passed since the last point.
  void TakeSamples(std::int64_t now);

  std::string name_;
  plat::Shared<int> logChannel_ = 0;
  /// When the controller was last computed, and when the history last got points, on plat::ticks(). Cycle
  /// thread.
  std::int64_t lastTime_ = 0, lastSample_ = 0;
};

/// Sets the point to which the controller brings the measurement. `value` has the unit of the measurement.
void PID_SetSetPoint(TWFpid& pid, double value);
/// Clears the proportional, integral and derivative terms and the history. The last error stays, and the next
/// derivative term is computed from it.
void PID_ResetState(TWFpid& pid);
