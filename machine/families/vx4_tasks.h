#pragma once

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"
#include "model/words/machine_state.h"

class PLOTTER;

/// The operator's keys: feed (a long press feeds backwards), pause, halt and restore. While the media is fed,
/// the rolls' keys change the belt's speed.
class VX4_MediaMoveTask final : public UnitTask {
 public:
  explicit VX4_MediaMoveTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  enum class State { idle, pressed, waitRelease, moving, stop };

  void AdjustBeltSpeed();
  void FollowFeedKey();
  void FollowHaltKeys();

  PLOTTER& plotter_;
  TimedState<State> state_{"Media move", "IDLE,PRESSED,WAIT RELEASE,MOVING,STOP"};
  int speedStep_ = 0;
  HeldKey feedKey_;
  TWFmandate pressMandate_;  ///< taken as the feed key is pressed, which acts only later: released or held
  Edge pause_;
  MachineStateCode stateBeforeHalt_ = MachineStateCode::initializationRequired;
};

/// Opens as many zones of the vacuum plate as its level says.
class VX4_VacuumZonesTask final : public UnitTask {
 public:
  VX4_VacuumZonesTask(PLOTTER& plotter, bool isWide) : plotter_(plotter), isWide_(isWide) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  const bool isWide_;
};

/// Reports a supply whose phases are out of sequence.
class VX4_PhaseCheckTask final : public UnitTask {
 public:
  explicit VX4_PhaseCheckTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  IntervalTimer timer_;
};

/// Switches the vacuum of an external feeder, which hangs on the dryer's outputs. When the vacuum comes on, a
/// winder whose direction is not known is jogged until the direction is learned.
class VX4_ExternalFeederTask final : public UnitTask {
 public:
  explicit VX4_ExternalFeederTask(PLOTTER& plotter) : plotter_(plotter) {}
  /// Ends the winder's jog, so that a restart does not leave it jogging.
  ~VX4_ExternalFeederTask() override;
  void Run() override;

 private:
  void JogWinder(bool on);

  PLOTTER& plotter_;
  bool isLearning_ = false;
  TWFmandate mandate_;  ///< of the learning
  IntervalTimer learning_;
};
