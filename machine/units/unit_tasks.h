#pragma once

#include <cstdint>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/driver/axis_requests.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"

// The tasks of the smaller units. The automation cycle runs them. A task does nothing for a driver that the
// machine does not have.

/// Tells the PLCs of linked units, such as a dryer or a winder, how fast and in which direction the media
/// moves. Cycle thread.
void LINK_UpdateOutputs();

/// Connects the machine with its dryer, which is of one of two kinds. A dryer with a program of its own tells
/// of its troubles. They become warnings of the machine, and stop the feed. A dryer with a PLC is told how
/// the media moves.
class DRYER_LinkTask final : public UnitTask {
 public:
  void Run() override;

 private:
  /// Takes the warnings over from the dryer's program. Stops the feed once when a fault of the dryer begins,
  /// and again and again while a dryer with media in it is not ready.
  void FollowProgram();

  /// The dryer's roll had its greatest diameter in the last cycle. At first true, so that the first cycle
  /// clears a warning that stands since before a restart of machine control.
  bool wasRollFull_ = true;
  bool feedWasRefused_ = false;  ///< the feed was refused in the last cycle
  IntervalTimer refusal_;        ///< the time since a refused feed was last stopped
};

/// Watches the signals of the safety controller. Halts the carriage or the media while one of their covers is
/// open, and passes a request to pause on to the panel. Also switches the controller's service mode.
class COVERS_Task final : public UnitTask {
 public:
  void Run() override;

 private:
  /// Tells the safety controller, by its signal "ServiceMode", whether a service engineer of the maker is
  /// logged in. `SafetyWords::servicePulse` can take the signal away for half a second, but nothing in the
  /// program sets this word.
  void SetServiceMode();

  bool pauseWasRequested_ = false;  ///< a pause was requested in the last cycle
  IntervalTimer servicePulse_;
};

/// Cares for the belt's washer: lowers it when it has not been needed for some time, and runs its anti-foam
/// pump. Also stops the belt when the cooler of its motor is overloaded.
class WASHER_TimerTask final : public UnitTask {
 public:
  void Run() override;

 private:
  /// Stops the belt while the cooler of its motor is overloaded.
  void WatchCooler();
  /// Runs the anti-foam pump for the time that `Plotter.washer.antiFoamPulse` asks for.
  void PulseAntiFoam();

  bool overloadReported_ = false;  ///< the overload has been reported for the belt's present motion
  IntervalTimer idle_, pulse_;
};

/// Enters local mode when the media runs out during a job, so that the job pauses. A job that begins without
/// media is not watched.
class MEDIA_DetectTask final : public UnitTask {
 public:
  void Run() override;

 private:
  /// `init`: no job runs. `disabled`: the media is not watched until the job ends. `check`: there is media.
  /// `checkCount`: the media is gone, but perhaps only for a moment.
  enum class State { init, disabled, check, checkCount };
  TimedState<State> state_{"Media detect", "INIT, DISABLED, CHECK, CHECK COUNT"};
};

/// Tells other programs and the safety controller how fast the media moves, and whether it moves at all.
class MEDIA_SpeedTask final : public UnitTask {
 public:
  void Run() override;

 private:
  IntervalTimer period_;
};

/// Stops the carriage while the fold sensors see a fold on the belt that the heads would hit.
class FOLD_StopTask final : public UnitTask {
 public:
  void Run() override;

 private:
  bool reported_ = false;  ///< the error of the present fold has been reported
};

/// Switches the electrostatic bars at the media as the operator has set them. The bars go off when the
/// machine has neither printed nor fed media for some time.
class ESB_Task final : public UnitTask {
 public:
  void Run() override;

 private:
  IntervalTimer idle_;  ///< the time since the bars were last needed
};

/// Moves the heads up and down for as long as a service engineer wants (`PLOTTER::ZDurabilityRun`), and notes
/// how far they stop from their targets.
class ZAXIS_DurabilityTask final : public UnitTask {
 public:
  void Run() override;

 private:
  /// One round of the test: to the upper position, a pause, to position 0, and a pause. At position 0 the
  /// heads clear the wiper, wherever the wiper stands.
  enum class State { idle, toTop, atTop, toZero, atZero };

  /// Moves the heads to `target` (encoder counts), and enters the state `moving`.
  void StartStroke(std::int32_t target, State moving);
  /// Enters the state `arrived` when the stroke has ended. Ends the test with an error when that takes too
  /// long.
  void FollowStroke(State arrived);
  /// Stops the heads when they are on a stroke of this test, but not when somebody else has moved them since.
  /// So heads that are being lifted off a fold, for example, go on.
  void GiveUpStroke() const;
  /// Notes how far from its target the last stroke has ended.
  void NoteDeviation() const;

  TimedState<State> state_{"ZDurability", "Z_IDLE, Z_POS1, Z_PAUSE, Z_POS2, Z_END"};
  TWFmandate mandate_;       ///< dates from the moment at which the test was started
  std::int32_t target_ = 0;  ///< where the last stroke leads, in encoder counts
};
