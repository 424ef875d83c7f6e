#pragma once

#include <optional>

#include "drivers/held_key.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/reel_managers.h"

/// The rolls of the VX4 family: turns keys into jog commands, stops the belt before a dancer reaches its end,
/// keeps the rolls' warnings, runs their managers and tells when they have changed their mode.
class ROLL_ControlTask final : public UnitTask {
 public:
  /// `feederSpeed`: the feeder's rpm at the belt's highest speed.
  ROLL_ControlTask(PLOTTER& plotter, BuiltinRolls rolls, double feederSpeed);
  void Run() override;

 private:
  void TakeUpDrives();
  void FollowUnwinderSelector();
  void SelectUnwinder();
  void ReadUnwinderKeys();
  void ReadWinderKeys();
  /// Whether that winder may follow its keys. They also select it, while the direction is not learned.
  [[nodiscard]] bool ClaimWinder(WinderSelector which);
  void FollowWinderWithoutWeb();
  void LimitCurrents();
  void GuardBeltJog();
  void GuardPrinting();
  void WatchMediaEnd();
  void UpdateWarnings();
  void RunManagers();

  PLOTTER& plotter_;
  const BuiltinRolls rolls_;
  std::optional<ROLL_FeederManager> feeder_;
  ROLL_WinderManager winder_;
  ROLL_UnwinderManager unwinder_;

  HeldKey unwinderKey_{TWFarea::media}, winderKey_{TWFarea::media};
  bool isFirstCycle_ = true;
  Edge selector_;
  bool isUnwinderSwitchPending_ = false;

  /// Each limit is reported once for as long as it stands.
  struct Limits {
    Edge unwinder, winder, feeder;
  };
  Limits inJog_, inPrinting_;
  Edge feederSlack_;
};
