#pragma once

#include <cstdint>

#include "drivers/held_key.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/commands/drive_reset.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/external_rolls.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/warnings.h"

// The tasks here run or watch the external unwinder and the external winder. Their dancers stand at 0 % when
// the media is slack, and at 100 % when it is tight. A positive speed of the media means that the roll pays
// media out, and a negative one that it takes media up.

/// The words of the external unwinder or the external winder, and the values in which the two differ.
struct ExternalRoll {
  /// Returns references to the words of the external unwinder, with the name, the errors and the warnings by
  /// which the unwinder is reported.
  static ExternalRoll Unwinder(PLOTTER& plotter);
  /// Returns references to the words of the external winder, with the name, the errors and the warnings by
  /// which the winder is reported.
  static ExternalRoll Winder(PLOTTER& plotter);

  /// Returns the position of the dancer in %.
  [[nodiscard]] double Dancer() const { return unit.dancer.GetValue(); }
  /// Returns the direction in which the drive turns the roll to pay media out.
  [[nodiscard]] int PayOutDirection() const { return direction > 0 ? directionForward : directionReverse; }
  /// Returns the speed for the roll's motor, which `controller` computes from the dancer's position and from
  /// `beltSpeed` (m/s).
  [[nodiscard]] ExtRollSpeed ComputeSpeed(TWFpid& controller, double beltSpeed) const;
  /// Jogs the roll. The motor slows down `braking` times as fast as it speeds up.
  void Jog(int driveDirection, const ExtRollSpeed& motor, double braking = 1) const;
  /// Jogs the roll at the speed that job control has computed.
  void JogForJob() const;
  /// Prepares a controller for following the belt: clears its terms, sets its limits, its gains and the
  /// roll's set-point, and switches it on. `lowest` and `highest` limit the speed of the media, in % of the
  /// belt's highest speed. Also clears the speed that job control has computed, so that the roll does not
  /// begin with the speed of an earlier feed.
  void Prepare(TWFpid& controller, double lowest, double highest, double kp, double ki, double kff) const;
  /// Warns while the safety controller reports an alarm of the unit, and for a moment longer, as
  /// `safety.delay` says. Returns true while the warning stands. Cycle thread.
  bool WatchEmergency() const;

  PLOTTER& plotter;
  RollUnit& unit;
  ExtRollManager& manager;
  /// 1 when the roll pays media out as its drive turns forward, -1 when it does so in reverse, 0 when the
  /// direction is not known.
  plat::Shared<std::int8_t>& direction;
  SafetyDevice& safety;
  const char* name;
  MachineError error;
  MachineWarning failureWarning, notReadyWarning;
  ParmHandle torqueTimeout;  ///< how long the drive holds the roll after a jog, in ms
};

/// Runs the drive of an external roll. In manual mode the unit's keys jog the roll, and the first jog teaches
/// the roll's direction. In automatic mode the roll follows the belt and keeps its dancer at the set-point.
class ExtRollTask : public UnitTask {
 public:
  /// Does one cycle's work: reads dancer and keys, reacts to an alarm of the unit and to a dancer at its
  /// limit, and then does what the roll's state asks for.
  void Run() final;

 protected:
  using State = ExtRollManager::State;
  /// The values in which the tasks of the two rolls differ.
  struct Traits {
    BeltPull pull;  ///< where the belt pulls when it makes the media of this roll tighter
    /// What the log says when the media gets too tight because of the belt, and when it does so in a job that
    /// the roll follows.
    const char *beltLimitText, *printLimitText;
    /// The gains of the controller that follows the belt outside a job. Its output is the speed at which the
    /// roll pays media out. `kp` is negative, so that the roll pays out more, or takes up less, when the
    /// media is too tight. `kff` is 1 for the unwinder, which pays out what the belt takes, and -1 for the
    /// winder, which takes it up.
    double kp, kff;
  };
  ExtRollTask(const ExternalRoll& roll, const Traits& traits) : roll_(roll), traits_(traits) {}

  /// Switches the unit's warnings on and off. While the unit has an alarm, also stops the carriage, and the
  /// belt (unwinder) or the roll (winder). But nothing is stopped while a key moves the roll. Otherwise the
  /// alarm would end each jog of the winder by its keys. A key that only makes the belt faster or slower does
  /// not count here.
  virtual void WatchUnit() = 0;
  /// Called when the dancer has fallen to its lower end, which means that the media has ended.
  virtual void OnMediaEnd() {}
  /// Called in manual mode when a key is pressed, before its jog begins.
  virtual void OnKeyJog() {}
  /// Returns true when the search for the set-point is over.
  [[nodiscard]] virtual bool HasFoundSetPoint() const;
  /// Follows the dancer in a job: pauses the roll when it is ahead of the belt, and resumes it when the belt
  /// has caught up. Called in each cycle in which the job wants the roll to turn.
  virtual void FollowPrinting() = 0;
  /// Called in automatic mode while the belt stands, no job is at work and no key is pressed.
  virtual void OnBeltStanding() {}

  /// Lets the roll stand while its drive keeps it under power.
  void Hold() const;
  /// Lets the roll stand and returns true. Returns false and does nothing when the roll already stands
  /// because of an earlier pause. A paused roll can turn again without Resume, because job control sets it
  /// going at each advance.
  bool Pause();
  /// Turns the roll at the speed that job control has computed.
  void Resume();

  const ExternalRoll roll_;
  const MachineAxis drive_ = roll_.unit.drive.Axis();
  const MachineAxis carriage_ = roll_.plotter.XAxis.Axis(), belt_ = roll_.plotter.YAxis.Axis();

  // The next two members are read anew in each cycle.
  double dancer_ = 0;  ///< the position of the dancer, in %
  int key_ = 0;        ///< the key that moves the roll: 1 forward, -1 reverse, 0 none

 private:
  /// Takes the pressed key into `key_`. No key counts while the belt jogs, nor while a feed, a job or a move
  /// of the belt has the roll in automatic mode. While a feed or a job is prepared, no newly pressed key
  /// counts, but a jog that began before goes on.
  void ReadKeys();
  /// While the media is too tight, stops a belt that pulls at it. In a job that the roll follows, stops the
  /// roll instead, and the job ends. The limit is reported once, and again only after the dancer has left it.
  /// A belt that slackens the media is left alone, except that a forward feed is stopped once when the
  /// winder's media is too tight.
  void WatchUpperLimit();
  /// Does one cycle's work of the present state.
  void Step();
  void Go(State state) { roll_.manager.state.Select(state); }

  // The states of manual mode.
  /// Begins automatic mode when it is asked for, or a jog when a key is pressed.
  void WaitForOrder();
  /// Begins the jog of the pressed key.
  void StartKeyJog();
  /// Does one cycle's work of a jog by key. Learns the roll's direction from the dancer if the direction is
  /// not known, and ends the jog when the key is released.
  void FollowKeyJog();
  /// Returns true when the pressed key would tighten the media although the dancer has reached its set-point.
  [[nodiscard]] bool KeyWouldOverstretch() const;
  /// Waits until the roll was held for long enough, and then takes its drive's power away.
  void KeepTorque();
  /// Lets the roll stand under power. KeepTorque takes the power away later.
  void HoldForAWhile();

  // The states of automatic mode.
  void OrderSearch();
  /// Begins the search for the set-point: turns the roll in the direction that brings the dancer there.
  void StartSearch();
  /// Waits until the dancer has reached its set-point, and then begins to follow the belt. A search that
  /// takes 5 seconds, or that shows the roll's direction to be wrong, has failed. This raises an error.
  void Search();
  /// Does one cycle's work after the search: follows the belt, and holds the roll while the belt stands. Ends
  /// automatic mode when the roll's direction is not known, as after the media's end, or when a key counts
  /// (see ReadKeys).
  void RunAutomatic();
  /// Keeps the dancer at the set-point while the operator feeds the media.
  void FollowBelt();

  const Traits traits_;
  IntervalTimer controlTick_, searchTimer_, torqueTimer_;
  HeldKey heldKey_{TWFarea::media};
  int jogKey_ = 0;  ///< the key that has begun the jog
  /// The positions of the dancer when the jog began, and when the search for the set-point began.
  double dancerAtKey_ = 0, dancerAtSearch_ = 0;
  DriveReset reset_;
  bool isPaused_ = false;        ///< set by Pause; cleared by Resume, and when automatic mode begins
  bool isAtUpperLimit_ = false;  ///< true when the media is too tight and WatchUpperLimit has reacted to it
  /// Tells when automatic mode is taken back, which ends a search. A search goes on when automatic mode was
  /// never asked for, because a search can also be asked for by itself (ExtRollStep::searchSetPoint).
  Edge isAutoModeAsked_;
};

/// Runs the external unwinder when this program drives it.
class EXTUNWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTUNWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit() override;
  void OnMediaEnd() override;
  void FollowPrinting() override;

  bool isAtLowerLimit_ = false;  ///< set when the media's end is logged; cleared when the dancer rises again
};

/// Runs the external winder when this program drives it.
class EXTWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit() override;
  void OnKeyJog() override;
  [[nodiscard]] bool HasFoundSetPoint() const override;
  void FollowPrinting() override;
  void OnBeltStanding() override;
  /// Returns true when the dancer is so far above its set-point that the winder has to stop.
  [[nodiscard]] bool IsTooTight() const;
};

/// Watches how the external rolls change their mode.
class EXTROLL_DoneTask final : public UnitTask {
 public:
  explicit EXTROLL_DoneTask(PLOTTER& plotter) : plotter_(plotter) {}
  /// Sets RollModeEvent when each driven roll is in the mode that was asked for. The command that has asked
  /// for the mode ends with this event.
  void Run() override;

 private:
  PLOTTER& plotter_;
};

/// Watches an external unwinder or winder that runs by itself.
class ExtRollEmergencyTask : public UnitTask {
 public:
  /// Warns when the unit is not ready or has an alarm, and stops the carriage at an alarm.
  void Run() final;

 protected:
  explicit ExtRollEmergencyTask(const ExternalRoll& roll) : roll_(roll) {}

 private:
  const ExternalRoll roll_;
};

struct EXTUNWINDER_EmergencyTask final : ExtRollEmergencyTask {
  explicit EXTUNWINDER_EmergencyTask(PLOTTER& plotter)
      : ExtRollEmergencyTask(ExternalRoll::Unwinder(plotter)) {}
};

struct EXTWINDER_EmergencyTask final : ExtRollEmergencyTask {
  explicit EXTWINDER_EmergencyTask(PLOTTER& plotter) : ExtRollEmergencyTask(ExternalRoll::Winder(plotter)) {}
};

/// Tells the PLCs of linked units how the media moves. Both PLCs get the same words, so one task serves both.
class EXTROLL_LinkTask final : public UnitTask {
 public:
  void Run() override;
};
using EXTUNWINDER_LinkTask = EXTROLL_LinkTask;
using EXTWINDER_LinkTask = EXTROLL_LinkTask;
