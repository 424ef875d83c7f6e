#pragma once

#include <cstdint>
#include <string_view>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

class PLOTTER;
struct RollUnit;

/// Runs the drive of one roll. In manual mode the roll stands or is jogged by its keys. In automatic mode the
/// roll keeps the media tight: the manager first searches the set-point, which means that it turns the roll
/// until the dancer stands there. Then a controller holds the dancer at the set-point. The belt's speed is
/// the controller's feed-forward, so the roll follows the belt before the dancer has to move.
///
/// All speeds are those of the motor in rpm, and negative in reverse. The configuration of the machine makes
/// the managers; after that only the automation cycle uses them.
class RollManager {
 public:
  /// Speed (rpm) and deceleration (rpm per second) of a usual jog by key. The drive gets both back after
  /// automatic mode, which uses values of its own.
  static constexpr std::int32_t jogSpeed = 300, jogDeceleration = 3000;
  /// The highest speed of a roll's motor in either direction, in rpm.
  static constexpr std::int32_t maxSpeed = 2000;

  virtual ~RollManager() = default;

  /// Does the work of one cycle: changes the mode when `EnableAutoMode` of the roll asks for it, and moves
  /// the roll as its mode requires. Does nothing while the roll has no drive.
  void Step();
  /// Returns true when the roll has reached the mode that `EnableAutoMode` asks for. Also true for a roll
  /// without a drive, so that a wait for all rolls can end.
  [[nodiscard]] bool IsDone() const;
  /// Returns true while the roll is in automatic mode. The search for the set-point belongs to this mode.
  [[nodiscard]] bool IsAutomatic() const { return state_.Get() >= State::enterAuto; }

 protected:
  /// The states of a roll, in an order that matters: from `enterAuto` on the roll is in automatic mode.
  /// `enterAuto` and `waitAuto` search the set-point, and `automatic` holds the dancer there. The states from
  /// `run` to `waitEnd2` are the steps of a jog by key. But `searchT0` is never entered, and only the
  /// monitors' list of the states names it.
  enum class State { idle, run, searchT0, waitRelease, waitEnd, waitEnd2, enterAuto, waitAuto, automatic };
  /// The values in which the managers of the rolls differ.
  struct Description {
    std::string_view title, controller;  ///< names of the manager and its controller on the monitors
    MachineError error;                  ///< reported when the search for the set-point fails
    std::int32_t jogAcceleration;        ///< the acceleration of a jog by key, in rpm per second
    /// The acceleration and the deceleration in automatic mode, in rpm per second.
    std::int32_t automaticRamps;
  };
  /// Milliseconds between two computations of the speed, once the set-point is found.
  static constexpr int controlPeriodMs = 5;
  /// The set-point in the middle of the dancer's range, in %.
  static constexpr int middle = 50;

  /// `fullSpeed` is the speed of the motor in rpm when the controller's output is 100 %.
  RollManager(const Description& description, PLOTTER& plotter, RollUnit& roll, const DriverSlot& slot,
              double fullSpeed);

  /// Does one cycle's work of manual mode, such as a jog by key. Called in each cycle until automatic mode
  /// begins.
  virtual void StepManual() {}
  /// Prepares the controller for the search: its gains, and its set-point if that can change. Called once
  /// before each search.
  virtual void PrepareSearch() = 0;
  /// Does one cycle's work of the search: turns the roll towards the set-point, and calls EndSearch or
  /// FailSearch when the search is over.
  virtual void Search() = 0;
  /// Does one cycle's work after the search: holds the dancer at its set-point.
  virtual void Regulate() = 0;

  /// Computes the roll's speed from the dancer's position and the belt's speed, and gives it to the drive.
  /// `direction` is 1, or -1 for a roll that was put in the other way round. The roll stands when the
  /// dancer's position, `kp` or `kff` is not a finite number.
  void Steer(double beltSpeed, int direction);
  /// Steers the roll every 10 ms by the dancer alone, without the belt's speed. To be called in each cycle of
  /// the search.
  void SteerInSearch(int direction);
  /// Returns true when the dancer is less than `percent` of its range away from the set-point.
  [[nodiscard]] bool IsDancerWithin(int percent) const;
  /// Returns true when the search has taken 10 seconds. The time starts with the first call in each search.
  [[nodiscard]] bool HasSearchTimedOut();
  /// Ends a search that has succeeded. From the next cycle on, Regulate holds the dancer.
  void EndSearch();
  /// Ends a search that has failed: returns the roll to manual mode, reports the error and has the panel stop
  /// the media feed. `sub2` is the second sub-code of the error.
  void FailSearch(int sub2 = 0);
  /// Returns the speed of the belt's motor in rpm, or 0 while nothing is asked of the belt.
  [[nodiscard]] double BeltSpeed() const;
  /// Returns true when the belt's drive reports that its motion has ended.
  [[nodiscard]] bool HasBeltEnded() const;

  const Description description_;
  PLOTTER& plotter_;
  RollUnit& roll_;
  /// The roll's drive. Each step takes it from `slot_` anew, because the operator can change to another
  /// winder or unwinder.
  MachineAxis drive_;
  /// Computes the speed of the roll's motor in rpm, from the dancer's position in % and the belt's speed.
  TWFpid controller_;
  TimedState<State> state_;
  IntervalTimer controlPeriod_;  ///< fires when the speed is to be computed again

 private:
  /// Begins automatic mode with the search for the set-point, in which the roll turns until the dancer stands
  /// there.
  void BeginSearch();
  /// Stops the roll, gives the drive the settings of a jog by key again, and returns to manual mode.
  void LeaveAutomaticMode();

  const DriverSlot& slot_;
};

/// Runs the feeder, a driven roller between the belt and the winder of a big roll. The feeder has no keys, so
/// this manager moves the feeder in automatic mode only.
class ROLL_FeederManager final : public RollManager {
 public:
  /// The acceleration of a jog that a button of the diagnostics page begins, in rpm per second.
  static constexpr std::int32_t jogAcceleration = 2500;

  ROLL_FeederManager(PLOTTER& plotter, double fullSpeed);

 private:
  void StepManual() override;
  void PrepareSearch() override;
  void Search() override;
  void Regulate() override;
};
