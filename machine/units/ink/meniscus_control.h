#pragma once

#include "drivers/timed_state.h"
#include "machine/units/ink/pmu_words.h"

/// Holds the meniscus, the ink's surface in the nozzles, at its target pressure. The pressure regulator does
/// not hold exactly the vacuum that it is set to. So the controller corrects the regulator's set point until
/// the meniscus sensor reads the target. The task of the pressure unit runs this controller in each cycle.
class MeniscusControl {
 public:
  explicit MeniscusControl(PmuWords& pmu) : pmu_(pmu) {}

  /// Does the work of one cycle. `unitRuns` is false until the pressure unit has been set up. Returns false
  /// when the pressure cannot be held.
  [[nodiscard]] bool Run(bool unitRuns);
  /// Returns true when the last correction was larger than a sound machine needs.
  [[nodiscard]] bool Overflows() const { return overflows_ != 0; }

 private:
  enum class State {
    waiting,   ///< waits until the pressure unit is set up and its tank has enough vacuum
    init,      ///< the controller gets its settings
    running,   ///< the controller corrects the regulator's set point
    paused,    ///< the controller corrects nothing, for example during a job or a fill-up of an ink
    disabled,  ///< the pause is over, but the pressure still needs time to settle
  };

  /// Returns true while the sensor's reading must not change the regulator's set point.
  [[nodiscard]] bool MustPause() const;
  /// Sets the gains and limits of the controller.
  void SetUpController();
  /// Computes the regulator's set point anew every 2 s, so that the meniscus comes to `target` (vacuum in
  /// mbar). Returns false when too many corrections in a row were too large.
  [[nodiscard]] bool Control(int target);

  PmuWords& pmu_;
  TimedState<State> state_{"PID Meniscus", "WAITING, INIT, RUNNING, PAUSED, DISABLED"};
  int lastTarget_ = 0;  ///< the target in the last cycle, in mbar
  int overflows_ = 0;   ///< how many corrections in a row were too large
};
