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

/// Runs one roll by its dancer. In automatic mode it first brings the dancer to its set-point, then holds it
/// there with a controller whose feed-forward is the belt's speed. Speeds are the motor's rpm, and signed.
/// Made by the configuration; after that only the cycle uses it.
class RollManager {
 public:
  /// The settings of a jog by key. The drive gets them back after automatic mode.
  static constexpr std::int32_t jogSpeed = 300, jogDeceleration = 3000;
  static constexpr std::int32_t maxSpeed = 2000;

  virtual ~RollManager() = default;

  /// Does nothing without a drive.
  void Step();
  /// The roll is in the mode that is asked of it, or has no drive.
  [[nodiscard]] bool IsDone() const;

 protected:
  enum class State { idle, run, searchT0, waitRelease, waitEnd, waitEnd2, enterAuto, waitAuto, automatic };
  struct Description {
    std::string_view title, controller;
    MachineError error;
    std::int32_t jogAcceleration;
    std::int32_t automaticRamps;
  };
  static constexpr int controlPeriodMs = 5;
  static constexpr int middle = 50;  ///< % of the dancer's range

  /// `fullSpeed`: the motor's rpm at 100 % of the controller.
  RollManager(const Description& description, PLOTTER& plotter, RollUnit& roll, const DriverSlot& slot,
              double fullSpeed);

  /// Called in the states of a jog by key, and in idle unless automatic mode is to begin.
  virtual void StepManual() {}
  virtual void PrepareSearch() = 0;
  virtual void Search() = 0;
  virtual void Regulate() = 0;

  /// Gives the drive the controller's speed, times `direction`; speed 0 when a number is not finite.
  void Steer(double beltSpeed, int direction);
  void SteerInSearch(int direction);
  [[nodiscard]] bool IsDancerWithin(int percent) const;
  [[nodiscard]] bool HasSearchTimedOut();
  void EndSearch();
  void FailSearch(int sub2 = 0);
  /// The speed of the belt's motor; 0 while nothing is asked of the belt.
  [[nodiscard]] double BeltSpeed() const;
  [[nodiscard]] bool HasBeltEnded() const;

  const Description description_;
  PLOTTER& plotter_;
  RollUnit& roll_;
  MachineAxis drive_;  ///< taken from `slot_` anew in each step
  TWFpid controller_;
  TimedState<State> state_;
  IntervalTimer controlPeriod_;

 private:
  void BeginSearch();
  void LeaveAutomaticMode();

  const DriverSlot& slot_;
};

/// Runs the feeder, a roller between the belt and a big roll's winder, which has no keys.
class ROLL_FeederManager final : public RollManager {
 public:
  static constexpr std::int32_t jogAcceleration = 2500;

  ROLL_FeederManager(PLOTTER& plotter, double fullSpeed);

 private:
  void StepManual() override;
  void PrepareSearch() override;
  void Search() override;
  void Regulate() override;
};
