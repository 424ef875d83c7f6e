#pragma once

#include <cstdint>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"
#include "machine/units/ink/meniscus_control.h"
#include "machine/units/ink/pmu_words.h"
#include "model/codes/machine_errors.h"

class TWFdrv;

/// Returns true when the pressure unit has the precise meniscus sensor, which needs no calibration. Any
/// thread.
[[nodiscard]] bool PMU_HasPrecisionSensor();

/// Runs the pressure unit: keeps its pressure tank and its vacuum tank within their limits, and holds the
/// meniscus at its target. When a tank is low, a tank cycle begins: the pump goes on, fills one tank or both,
/// and goes off again. A fault shuts the unit down until the operator resets it.
class PMU_CycleTask final : public UnitTask {
 public:
  PMU_CycleTask();
  void Run() override;

 private:
  /// In `start` the pump runs up, and in the next two states it fills a tank.
  enum class State { config, init, calibrating, idle, start, runNegative, runPositive, fault, waitReset };

  /// The pressure tank or the vacuum tank, with the words that belong to it. One pump fills both tanks, one
  /// at a time. All readings are in mbar, and a higher reading means a fuller tank.
  struct Tank {
    [[nodiscard]] bool IsLow() const { return sensor.GetValue() < low; }
    [[nodiscard]] bool IsFull() const { return sensor.GetValue() >= high; }
    [[nodiscard]] int Reading() const;
    /// Opens or closes the valve between the tank and the pump, and counts that.
    void SetValve(bool open) const;

    const Scaler& sensor;
    const plat::Shared<std::int32_t>&low, &high;  ///< the limits
    TWFflag& valve;
    plat::Shared<std::int32_t>&operations, &lastCycle;  ///< statistics
    int leastRise;     ///< by how much the reading has to rise to count as progress
    PmuTank id;        ///< names this tank in an error
    PmuError timeout;  ///< the error when filling the tank takes too long
    State filling;     ///< the state in which this tank is filled
  };

  // The states. Each function does the work of one cycle in its state.
  /// Sets up the meniscus sensor once the machine has started.
  void Configure();
  void Initialize();
  /// Vents the carriage tanks, and takes what the standard sensor then reads as its zero.
  void CalibrateZero();
  /// Watches the tanks while the pump stands.
  void Idle();
  void Start();
  void RunNegative();
  void RunPositive();
  /// Switches everything off after a fault.
  void ShutDown();
  void WaitForReset();

  void UsePrecisionSensor(TWFdrv* board);
  /// Also reads the calibration of this sensor.
  void UseStandardSensor(TWFdrv* board);
  void ReadMeniscus();
  void WatchDegasserTrap();
  /// Raises an error when the air from outside is missing.
  void WatchExternalAir();
  /// Opens the inlets of the heads as soon as the vacuum can hold the ink.
  void OpenInkValvesOnceSafe();

  void SetPump(bool on);
  void StopTankCycle();
  /// Opens the valve of a tank, and enters the state in which the tank is filled.
  void BeginFilling(const Tank& tank);
  /// Fails when a tank takes too long to fill, or its reading does not rise.
  void WatchFilling(const Tank& tank);
  void CloseFullTank(const Tank& tank);
  /// Switches the pump off. `last` is the tank that was filled last.
  void EndCycle(const Tank& last);

  /// Raises an error, and has the unit shut down. `detail` is the second sub-code of the error.
  void Fail(PmuError error, int detail = 0);
  void ShowStatus();

  PmuWords& pmu_;
  const Tank negative_, positive_;
  TimedState<State> state_{
      "PMU status", "CONFIG, INIT, CALIBRATING, IDLE, START, RUN NEGATIVE, RUN_POSITIVE, FAULT, WAIT RESET"};
  MeniscusControl meniscus_{pmu_};

  bool hasPrecisionSensor_ = false;
  bool opensInkValves_ = false;  ///< the heads' inlets are still to be opened after a start of the unit
  bool trapWasSet_ = false;      ///< `degasserTrap` in the last cycle
  /// True when the air from outside has had time to come back after an emergency.
  bool airWatched_ = false;
  IntervalTimer airArming_, airMissing_;

  // These members belong to the tank cycle that runs.
  std::int64_t cycleStartMs_ = 0;
  /// True when the vacuum tank has interrupted the filling of the pressure tank, which then goes on.
  bool positiveFollows_ = false;
  int notedReading_ = 0;  ///< the reading from which the next progress counts, in mbar
  IntervalTimer withoutProgress_;
};
