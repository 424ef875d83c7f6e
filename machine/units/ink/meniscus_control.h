#pragma once

#include "drivers/timed_state.h"
#include "machine/units/ink/pmu_words.h"

/// Trims the pressure regulator until the meniscus sensor reads the target. Part of the pressure unit's task.
class MeniscusControl {
 public:
  explicit MeniscusControl(PmuWords& pmu) : pmu_(pmu) {}

  /// `unitRuns`: the pressure unit is configured and calibrated. False when the pressure cannot be held.
  [[nodiscard]] bool Run(bool unitRuns);
  /// The last correction was more than a sound machine needs.
  [[nodiscard]] bool Overflows() const { return overflows_ != 0; }

 private:
  enum class State { waiting, init, running, paused, disabled };

  [[nodiscard]] bool MustPause() const;
  void SetUpController();
  [[nodiscard]] bool Control(int target);

  PmuWords& pmu_;
  TimedState<State> state_{"PID Meniscus", "WAITING, INIT, RUNNING, PAUSED, DISABLED"};
  int lastTarget_ = 0;
  int overflows_ = 0;  ///< in a row
};
