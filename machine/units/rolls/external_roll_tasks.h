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

// The cyclic work of the external unwinder and winder. A dancer stands at 0 % when the media is slack and at
// 100 % when it is tight. A positive speed of the media pays it out.

/// The words of one of the two units, and what tells it from the other.
struct ExternalRoll {
  static ExternalRoll Unwinder(PLOTTER& plotter);
  static ExternalRoll Winder(PLOTTER& plotter);

  [[nodiscard]] double Dancer() const { return unit.dancer.GetValue(); }
  /// The drive's direction that pays the media out.
  [[nodiscard]] int PayOutDirection() const { return direction > 0 ? directionForward : directionReverse; }
  /// One step of a controller, which is told the belt's speed in m/s.
  [[nodiscard]] ExtRollSpeed ComputeSpeed(TWFpid& controller, double beltSpeed) const;
  /// `braking`: the deceleration, as a multiple of the acceleration.
  void Jog(int driveDirection, const ExtRollSpeed& motor, double braking = 1) const;
  /// Jogs the roll at the speed that job control has computed.
  void JogForJob() const;
  /// Clears the controller's history and switches it on.
  void Prepare(TWFpid& controller, double lowest, double highest, double kp, double ki, double kff) const;
  /// Warns while the safety controller tells of the unit's alarm, and answers whether it does. Cycle thread.
  bool WatchEmergency() const;

  PLOTTER& plotter;
  RollUnit& unit;
  ExtRollManager& manager;
  plat::Shared<std::int8_t>& direction;  ///< 1: the drive's forward pays out, -1: it winds, 0: not learned
  SafetyDevice& safety;
  const char* name;
  MachineError error;
  MachineWarning failureWarning, notReadyWarning;
  ParmHandle torqueTimeout;
};

/// Runs a driven roll: by its keys, from which it learns its direction, or in automatic mode by its dancer.
class ExtRollTask : public UnitTask {
 public:
  void Run() final;

 protected:
  using State = ExtRollManager::State;
  struct Traits {
    const char *beltLimitText, *printLimitText;
    double kp, kff;  ///< of the controller that follows the belt
  };
  ExtRollTask(const ExternalRoll& roll, const Traits& traits) : roll_(roll), traits_(traits) {}

  /// `isKeyPressed`: a key is pressed, also one that moves nothing because the belt feeds.
  virtual void WatchUnit(bool isKeyPressed) = 0;
  /// The dancer has fallen while the direction was known.
  virtual void OnMediaEnd() {}
  virtual void OnKeyJog() {}
  [[nodiscard]] virtual bool HasFoundSetPoint() const;
  virtual void FollowPrinting() = 0;
  /// Called in automatic mode while the belt stands, no job is at work and no key is pressed.
  virtual void OnBeltStanding() {}

  /// Keeps the roll at speed 0, under power.
  void Hold() const { drive_.Jog(true, keepValue, 0); }
  /// Holds the roll. False, and nothing is done, when a pause holds it already. Job control sets a paused
  /// roll off again at each advance, without Resume().
  bool Pause();
  /// Turns the roll at the speed that job control has computed.
  void Resume();

  const ExternalRoll roll_;
  const MachineAxis drive_ = roll_.unit.drive.Axis();
  const MachineAxis carriage_ = roll_.plotter.XAxis.Axis(), belt_ = roll_.plotter.YAxis.Axis();

  // Read anew in each cycle.
  double dancer_ = 0;
  int key_ = 0;  ///< 1 forward, -1 reverse

 private:
  void ReadKeys();
  void WatchUpperLimit();
  void Step();
  void Go(State state) { roll_.manager.state.Select(state); }

  void WaitForOrder();
  void StartKeyJog();
  void FollowKeyJog();
  [[nodiscard]] bool KeyWouldOverstretch() const;
  void KeepTorque();
  void HoldForAWhile();

  void OrderSearch();
  void StartSearch();
  void Search();
  void RunAutomatic();
  void FollowBelt();

  const Traits traits_;
  IntervalTimer controlTick_, searchTimer_, torqueTimer_;
  HeldKey heldKey_{TWFarea::media};
  int jogKey_ = 0;  ///< that began the jog
  double dancerAtKey_ = 0;
  DriveReset reset_;
  bool isPaused_ = false, isAtUpperLimit_ = false;
  Edge isAutoModeAsked_;  ///< its end ends a search; job control also searches without it
};

class EXTUNWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTUNWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit(bool isKeyPressed) override;
  void OnMediaEnd() override;
  void FollowPrinting() override;

  bool isAtLowerLimit_ = false;
};

class EXTWINDER_ManagerTask final : public ExtRollTask {
 public:
  explicit EXTWINDER_ManagerTask(PLOTTER& plotter);

 private:
  void WatchUnit(bool isKeyPressed) override;
  void OnKeyJog() override;
  [[nodiscard]] bool HasFoundSetPoint() const override;
  void FollowPrinting() override;
  void OnBeltStanding() override;
  [[nodiscard]] bool IsTooTight() const;
};

/// Ends a change of the rolls' mode when each driven roll is in the mode that it was asked for.
class EXTROLL_DoneTask final : public UnitTask {
 public:
  explicit EXTROLL_DoneTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
};

/// Warns when a unit that runs by itself is not ready or has failed, and stops the carriage at a failure.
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

/// Tells the units' PLCs how the media moves. They share their outputs, so one task serves both.
class EXTROLL_LinkTask final : public UnitTask {
 public:
  void Run() override;
};
using EXTUNWINDER_LinkTask = EXTROLL_LinkTask;
using EXTWINDER_LinkTask = EXTROLL_LinkTask;
