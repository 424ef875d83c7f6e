#pragma once

#include <cstdint>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"
#include "machine/units/ink/meniscus_control.h"
#include "machine/units/ink/pmu_words.h"
#include "model/codes/machine_errors.h"

class TWFdrv;

/// True when the pressure unit has the meniscus sensor that needs no calibration. Any thread.
[[nodiscard]] bool PMU_HasPrecisionSensor();

/// Keeps the pressure unit's two tanks within their limits and the meniscus at its target.
class PMU_CycleTask final : public UnitTask {
 public:
  PMU_CycleTask();
  void Run() override;

 private:
  enum class State { config, init, calibrating, idle, start, runNegative, runPositive, fault, waitReset };

  /// The pressure tank or the vacuum tank. One pump fills both, one at a time.
  struct Tank {
    [[nodiscard]] bool IsLow() const { return sensor.GetValue() < low; }
    [[nodiscard]] bool IsFull() const { return sensor.GetValue() >= high; }
    [[nodiscard]] int Reading() const;
    void SetValve(bool open) const;

    const Scaler& sensor;
    const plat::Shared<std::int32_t>&low, &high;
    TWFflag& valve;
    plat::Shared<std::int32_t>&operations, &lastCycle;
    int leastRise;  ///< mbar that count as progress
    PmuTank id;
    PmuError timeout;
    State filling;
  };

  // The states.
  void Configure();
  void Initialize();
  void CalibrateZero();
  void Idle();
  void Start();
  void RunNegative();
  void RunPositive();
  void ShutDown();
  void WaitForReset();

  void UsePrecisionSensor(TWFdrv* board);
  void UseStandardSensor(TWFdrv* board);
  void ReadMeniscus();
  void WatchDegasserTrap();
  void WatchExternalAir();
  void OpenInkValvesOnceSafe();

  void SetPump(bool on);
  void StopTankCycle();
  void BeginFilling(const Tank& tank);
  void WatchFilling(const Tank& tank);
  void CloseFullTank(const Tank& tank);
  void EndCycle(const Tank& last);

  void Fail(PmuError error, int detail = 0);
  void ShowStatus();

  PmuWords& pmu_;
  const Tank negative_, positive_;
  TimedState<State> state_{
      "PMU status", "CONFIG, INIT, CALIBRATING, IDLE, START, RUN NEGATIVE, RUN_POSITIVE, FAULT, WAIT RESET"};
  MeniscusControl meniscus_{pmu_};

  bool hasPrecisionSensor_ = false;
  bool opensInkValves_ = false;
  bool trapWasSet_ = false;
  bool airWatched_ = false;
  IntervalTimer airArming_, airMissing_;

  // Of the tank cycle under way.
  std::int64_t cycleStartMs_ = 0;
  bool positiveFollows_ = false;
  int notedReading_ = 0;
  IntervalTimer withoutProgress_;
};
