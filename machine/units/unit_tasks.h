#pragma once

#include <cstdint>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/driver/axis_requests.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"

// The tasks of the smaller units. Each does without a driver that the machine lacks.

/// Tells the PLCs of linked units how the media moves. Cycle thread.
void LINK_UpdateOutputs();

/// Takes the warnings of the dryer's program over, or tells the dryer's PLC how the media moves.
class DRYER_LinkTask final : public UnitTask {
 public:
  void Run() override;

 private:
  void FollowProgram();

  bool feedWasRefused_ = false;
  IntervalTimer refusal_;
};

/// Halts what an open cover concerns; serves the safety controller's pause request and service mode.
class COVERS_Task final : public UnitTask {
 public:
  void Run() override;

 private:
  void SetServiceMode();

  bool pauseWasRequested_ = false;
  IntervalTimer servicePulse_;
};

/// Lowers a washer that stands idle, pulses its anti-foam pump, and stops the belt when its cooler fails.
class WASHER_TimerTask final : public UnitTask {
 public:
  void Run() override;

 private:
  void WatchCooler();
  void PulseAntiFoam();

  bool overloadReported_ = false;
  IntervalTimer idle_, pulse_;
};

/// Enters local mode when the media runs out during a job.
class MEDIA_DetectTask final : public UnitTask {
 public:
  void Run() override;

 private:
  enum class State { init, disabled, check, checkCount };
  TimedState<State> state_{"Media detect", "INIT, DISABLED, CHECK, CHECK COUNT"};
};

/// Tells the machine's other programs how fast the media moves.
class MEDIA_SpeedTask final : public UnitTask {
 public:
  void Run() override;

 private:
  IntervalTimer period_;
};

/// Stops the carriage when there is a fold on the belt.
class FOLD_StopTask final : public UnitTask {
 public:
  void Run() override;

 private:
  bool reported_ = false;
};

/// Switches the electrostatic bars.
class ESB_Task final : public UnitTask {
 public:
  void Run() override;

 private:
  IntervalTimer idle_;
};

/// Moves the carriage up and down for as long as the operator asks, and notes how well it arrives.
class ZAXIS_DurabilityTask final : public UnitTask {
 public:
  void Run() override;

 private:
  enum class State { idle, toTop, atTop, toZero, atZero };

  void StartStroke(std::int32_t target, State moving);
  void FollowStroke(State arrived);
  void GiveUpStroke() const;
  void NoteDeviation() const;

  TimedState<State> state_{"ZDurability", "Z_IDLE, Z_POS1, Z_PAUSE, Z_POS2, Z_END"};
  TWFmandate mandate_;  ///< of the moment at which the test was begun
  std::int32_t target_ = 0;
};
