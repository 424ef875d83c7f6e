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
/// thread may ask.
[[nodiscard]] bool PMU_HasPrecisionSensor();

/// Runs the pressure unit: keeps its pressure tank and its vacuum tank within their limits, and holds the
/// meniscus at its target. When a tank is low, a tank cycle begins: the pump goes on, fills one tank or both,
/// and goes off again. A fault shuts the unit down until the operator resets it.
class PMU_CycleTask final : public UnitTask {
 public:
  PMU_CycleTask();
  void Run() override;

 private:
  /// The unit is set up in the first three states. In `start` the pump runs up, and in the next two states it
  /// fills a tank.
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
    const plat::Shared<std::int32_t>&low, &high;  ///< the limits between which the tank is kept
    TWFflag& valve;
    /// Statistics: how often the valve was switched, and how long the pump last ran until the tank was full,
    /// in s.
    plat::Shared<std::int32_t>&operations, &lastCycle;
    int leastRise;     ///< by how much the reading has to rise to count as progress
    PmuTank id;        ///< names this tank in an error
    PmuError timeout;  ///< the error when filling the tank takes too long
    State filling;     ///< the state in which this tank is filled
  };

  // The states. Each function does the work of one cycle in its state.
  /// Sets up the meniscus sensor once the machine has started.
  void Configure();
  /// Clears the fault, and decides whether the meniscus sensor has to be calibrated first.
  void Initialize();
  /// Vents the carriage tanks, and takes what the standard sensor then reads as its zero.
  void CalibrateZero();
  /// Watches the tanks while the pump stands.
  void Idle();
  /// Lets the pump run up, and then begins to fill the tank that is low.
  void Start();
  /// Fills the vacuum tank. Then goes on with the pressure tank if that has to be filled too.
  void RunNegative();
  /// Fills the pressure tank, and interrupts that whenever the vacuum tank is low.
  void RunPositive();
  /// Switches everything off after a fault.
  void ShutDown();
  /// Waits until the operator has reset the fault, and then sets the unit up again.
  void WaitForReset();

  /// Sets up the precise meniscus sensor. Its scale is fixed, so it needs no calibration on the machine.
  void UsePrecisionSensor(TWFdrv* board);
  /// Sets up the standard meniscus sensor, and reads its stored calibration, which CalibrateZero needs.
  void UseStandardSensor(TWFdrv* board);
  /// Copies the raw value of the meniscus sensor that the board has into `PmuWords::meniscus`.
  void ReadMeniscus();
  /// Raises an error when ink has got into the degasser's vacuum trap.
  void WatchDegasserTrap();
  /// Raises an error when the pressure tank gets its air from outside, and this air is missing.
  void WatchExternalAir();
  /// Opens the inlets of the heads as soon as the vacuum can hold the ink.
  void OpenInkValvesOnceSafe();

  /// Switches the pump of the two tanks, and counts that.
  void SetPump(bool on);
  /// Switches the pump off, and closes the valves of both tanks.
  void StopTankCycle();
  /// Opens the valve of a tank, and enters the state in which the tank is filled.
  void BeginFilling(const Tank& tank);
  /// Raises an error and has the unit shut down when the tank takes too long to fill, or when its reading
  /// does not rise. Called in each cycle while the tank is filled.
  void WatchFilling(const Tank& tank);
  /// Closes the valve of a tank that is full, and notes how long the pump has run until then.
  void CloseFullTank(const Tank& tank);
  /// Switches the pump off. `last` is the tank that was filled last.
  void EndCycle(const Tank& last);

  /// Raises an error, and has the unit shut down. `detail` is the second sub-code of the error.
  void Fail(PmuError error, int detail = 0);
  /// Chooses the text that the panel shows about the unit.
  void ShowStatus();

  PmuWords& pmu_;
  const Tank negative_, positive_;
  TimedState<State> state_{
      "PMU status", "CONFIG, INIT, CALIBRATING, IDLE, START, RUN NEGATIVE, RUN_POSITIVE, FAULT, WAIT RESET"};
  MeniscusControl meniscus_{pmu_};

  bool hasPrecisionSensor_ = false;
  bool opensInkValves_ = false;  ///< the heads' inlets are still to be opened after a start of the unit
  bool trapWasSet_ = false;      ///< `degasserTrap` in the last cycle
  /// True when the air from outside has had time to come back after an emergency, so that missing air is a
  /// fault.
  bool airWatched_ = false;
  /// The times since the end of the emergency, and since the air from outside has been missing.
  IntervalTimer airArming_, airMissing_;

  // These members belong to the tank cycle that runs.
  std::int64_t cycleStartMs_ = 0;
  /// True when the filling of the pressure tank was interrupted to fill the vacuum tank first. The filling of
  /// the pressure tank goes on afterwards.
  bool positiveFollows_ = false;
  int notedReading_ = 0;  ///< the tank's reading from which the next progress counts, in mbar
  IntervalTimer withoutProgress_;
};
