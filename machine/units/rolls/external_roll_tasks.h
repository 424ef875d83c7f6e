#pragma once

#include <cstdint>

#include "drivers/held_key.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/commands/drive_reset.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/external_rolls.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/warnings.h"

// The tasks here run or watch the external unwinder and the external winder. Their dancers stand at 0 % when
// the media is slack, and at 100 % when it is tight. A positive speed of the media means that the roll pays
// media out, and a negative one that it takes media up.

/// The words of the external unwinder or the external winder, and the values in which the two differ.
struct ExternalRoll {
  static ExternalRoll Unwinder(PLOTTER& plotter);
  static ExternalRoll Winder(PLOTTER& plotter);

  /// Returns the position of the dancer in %.
  [[nodiscard]] double Dancer() const { return unit.dancer.GetValue(); }
  /// Returns the direction in which the drive turns the roll to pay media out.
  [[nodiscard]] int PayOutDirection() const { return direction > 0 ? directionForward : directionReverse; }
  /// Computes the controller once and returns the speed for the roll's motor. `beltSpeed` is in m/s.
  [[nodiscard]] ExtRollSpeed ComputeSpeed(TWFpid& controller, double beltSpeed) const;
  /// Jogs the roll. Its deceleration is the acceleration of `motor` multiplied by `braking`.
  void Jog(int driveDirection, const ExtRollSpeed& motor, double braking = 1) const;
  /// Jogs the roll at the speed that job control has computed.
  void JogForJob() const;
  /// Prepares a controller for following the belt: clears its terms, sets its limits, its gains and the
  /// roll's set-point, and switches it on. `lowest` and `highest` limit the speed of the media, in % of the
  /// belt's highest speed. Also clears the speed that job control has computed.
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
  void Run() final;

 protected:
  using State = ExtRollManager::State;
  /// The values in which the tasks of the two rolls differ.
  struct Traits {
    /// What the log says when the media gets too tight during a jog of the belt, and during a job.
    const char *beltLimitText, *printLimitText;
    double kp, kff;  ///< the gains of the controller that follows the belt outside a job
  };
  ExtRollTask(const ExternalRoll& roll, const Traits& traits) : roll_(roll), traits_(traits) {}

  /// Keeps the warnings of the unit, and stops what an alarm concerns. `isKeyPressed` is also true for a key
  /// that moves nothing because the belt jogs.
  virtual void WatchUnit(bool isKeyPressed) = 0;
  /// Called when the dancer has fallen to its lower end, which means that the media has ended.
  virtual void OnMediaEnd() {}
  /// Called in manual mode when a key is pressed, before a jog begins.
  virtual void OnKeyJog() {}
  /// Returns true when the search for the set-point is over.
  [[nodiscard]] virtual bool HasFoundSetPoint() const;
  /// Follows the dancer in a job: pauses the roll when it is ahead of the belt, and resumes it when the belt
  /// has caught up. Called in each cycle in which the job wants the roll to turn.
  virtual void FollowPrinting() = 0;
  /// Called in automatic mode while the belt stands, no job is at work and no key is pressed.
  virtual void OnBeltStanding() {}

  /// Lets the roll stand while its drive keeps it under power.
  void Hold() const { drive_.Jog(true, keepValue, 0); }
  /// Lets the roll stand and returns true. Returns false and does nothing when the roll already stands
  /// because of an earlier pause. A paused roll can turn again without Resume, because job control sets it
  /// going at each advance.
  bool Pause();
  /// Turns the roll at the speed that job control has computed.
  void Resume();

  const ExternalRoll roll_;
  const MachineAxis drive_ = roll_.unit.drive.Axis();
  const MachineAxis carriage_ = roll_.plotter.XAxis.Axis(), belt_ = roll_.plotter.YAxis.Axis();

  // These two are read anew in each cycle.
  double dancer_ = 0;  ///< the position of the dancer, in %
  int key_ = 0;        ///< the key that moves the roll: 1 forward, -1 reverse, 0 none

 private:
  void ReadKeys();
  /// Stops the belt's jog, or the roll in a job, when the media gets too tight.
  void WatchUpperLimit();
  /// Does one cycle's work of the present state.
  void Step();
  void Go(State state) { roll_.manager.state.Select(state); }

  // The states of manual mode.
  /// Begins automatic mode when it is asked for, or a jog when a key is pressed.
  void WaitForOrder();
  void StartKeyJog();
  void FollowKeyJog();
  /// Returns true when the pressed key would tighten the media although the dancer has reached its set-point.
  [[nodiscard]] bool KeyWouldOverstretch() const;
  /// Waits until the roll was held for long enough, and then takes its drive's power away.
  void KeepTorque();
  /// Lets the roll stand under power, which KeepTorque ends later.
  void HoldForAWhile();

  // The states of automatic mode.
  void OrderSearch();
  void StartSearch();
  void Search();
  void RunAutomatic();
  /// Keeps the dancer at the set-point while the operator feeds the media.
  void FollowBelt();

  const Traits traits_;
  IntervalTimer controlTick_, searchTimer_, torqueTimer_;
  HeldKey heldKey_{TWFarea::media};
  int jogKey_ = 0;          ///< the key that has begun the jog
  double dancerAtKey_ = 0;  ///< the position of the dancer when the jog began
  DriveReset reset_;
  bool isPaused_ = false;        ///< Pause was called, and Resume was not called since
  bool isAtUpperLimit_ = false;  ///< the media is too tight, and this was reported
  /// Tells when automatic mode is no longer asked for, which ends a search. A search for job control runs
  /// without automatic mode, so only this change counts.
  Edge isAutoModeAsked_;
};

/// Runs the external unwinder when this program drives it.
class EXTUNWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTUNWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit(bool isKeyPressed) override;
  void OnMediaEnd() override;
  void FollowPrinting() override;

  bool isAtLowerLimit_ = false;  ///< the media has ended, and this was logged
};

/// Runs the external winder when this program drives it.
class EXTWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit(bool isKeyPressed) override;
  void OnKeyJog() override;
  [[nodiscard]] bool HasFoundSetPoint() const override;
  void FollowPrinting() override;
  void OnBeltStanding() override;
  /// Returns true when the dancer is so far above its set-point that the winder has to stop.
  [[nodiscard]] bool IsTooTight() const;
};

/// Sets RollModeEvent when each driven roll is in the mode that was asked for.
class EXTROLL_DoneTask final : public UnitTask {
 public:
  explicit EXTROLL_DoneTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
};

/// Watches a unit that runs by itself: warns when the unit is not ready or has an alarm, and stops the
/// carriage at an alarm.
class ExtRollEmergencyTask : public UnitTask {
 public:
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
