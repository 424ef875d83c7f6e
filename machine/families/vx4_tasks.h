#pragma once

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"
#include "model/words/machine_state.h"

class PLOTTER;

/// Serves the operator's keys for feed, pause and halt, and the restore key, which ends a halt. A short press
/// of the feed key feeds the media forward, a long press backward. While the media is fed, the rolls' keys
/// make the belt faster or slower.
class VX4_MediaMoveTask final : public UnitTask {
 public:
  explicit VX4_MediaMoveTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  enum class State {
    idle,
    pressed,      ///< the feed key is held, and has not begun a feed yet
    waitRelease,  ///< a long press has begun a feed backward, and the key is still held
    moving,       ///< the media is fed, and the next press stops it
    stop,         ///< a press has stopped the feed, and the key is still held
  };

  void AdjustBeltSpeed();
  void FollowFeedKey();
  void FollowHaltKeys();

  PLOTTER& plotter_;
  TimedState<State> state_{"Media move", "IDLE,PRESSED,WAIT RELEASE,MOVING,STOP"};
  int speedStep_ = 0;  ///< what the belt's drive was told last: 1 faster, -1 slower, 0 keep the speed
  HeldKey feedKey_;
  /// Taken when the feed key is pressed. The press acts later, when the key is released or has been held for
  /// long. A stop in the meantime ends the mandate, and then the press begins no feed.
  TWFmandate pressMandate_;
  Edge pause_;
  /// The machine's state that the restore key brings back.
  MachineStateCode stateBeforeHalt_ = MachineStateCode::initializationRequired;
};

/// Opens as many zones of the vacuum plate as the selected vacuum level asks for.
class VX4_VacuumZonesTask final : public UnitTask {
 public:
  VX4_VacuumZonesTask(PLOTTER& plotter, bool isWide) : plotter_(plotter), isWide_(isWide) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  const bool isWide_;
};

/// Raises an error when the phases of the power supply are out of sequence, but only once in a run of the
/// program.
class VX4_PhaseCheckTask final : public UnitTask {
 public:
  explicit VX4_PhaseCheckTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  IntervalTimer timer_;
};

/// Switches the vacuum of the external feeder that stands at the winder. On a machine with such a feeder, the
/// outputs of the dryer's fan and heater switch this vacuum. When the vacuum is switched on, a winder whose
/// direction is not known is jogged until the direction is learned.
class VX4_ExternalFeederTask final : public UnitTask {
 public:
  explicit VX4_ExternalFeederTask(PLOTTER& plotter) : plotter_(plotter) {}
  /// Ends the winder's jog. Otherwise the winder would go on jogging after a restart of the machine.
  ~VX4_ExternalFeederTask() override;
  void Run() override;

 private:
  /// Begins or ends the jog by which the winder's direction is learned.
  void JogWinder(bool on);

  PLOTTER& plotter_;
  bool isLearning_ = false;  ///< the winder is jogged to learn its direction
  TWFmandate mandate_;       ///< taken when the learning jog began; a stop ends the mandate and so the jog
  IntervalTimer learningTimer_;
};
