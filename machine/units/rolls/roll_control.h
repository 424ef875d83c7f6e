#pragma once

#include <optional>

#include "drivers/held_key.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/reel_managers.h"

/// Runs the rolls of the VX4 family. Turns their keys into jogs, stops the belt when a dancer comes near its
/// end, keeps the rolls' warnings and runs their managers. Also sets RollModeEvent when all rolls are in the
/// mode that was asked for.
class ROLL_ControlTask final : public UnitTask {
 public:
  /// `feederSpeed` is the speed of the feeder's motor, in rpm, when the belt runs at its highest speed. The
  /// feeder is a driven roller between the belt and the winder of a big roll.
  ROLL_ControlTask(PLOTTER& plotter, BuiltinRolls rolls, double feederSpeed);
  /// Does one cycle's work for all rolls. The order of the steps matters: the managers run last, and so use
  /// the jogs and the requests of this cycle.
  void Run() override;

 private:
  /// Sets the winder's gear ratio, which depends on the winder's motor, and takes the selected unwinder into
  /// use. To be called in the first cycle, because the drives tell the type of the winder's motor and the
  /// position of the selector only after their initialisation.
  void TakeUpDrives();
  /// Changes to the other of two unwinders when the operator has turned the selector. The change waits until
  /// neither the belt nor the unwinder is asked to turn any more.
  void FollowUnwinderSelector();
  /// Puts the drive of the selected unwinder into the slot `UnwinderDrv`.
  void SelectUnwinder();
  /// Turns the unwinder's keys and the pages' requests into the jog that the unwinder's manager carries out.
  /// Two keys that are pressed together move nothing.
  void ReadUnwinderKeys();
  /// Turns the keys of both winders and the pages' requests into the jog that the winder's manager carries
  /// out. Keys that are pressed together move nothing, and neither does a key while the rolls are in
  /// automatic mode.
  void ReadWinderKeys();
  /// Selects the winder `which`, whose key is pressed, and returns true when this key may jog it. Once the
  /// winder's direction is known, the selected winder carries the media. The selection then stays as it is,
  /// and the keys of the other winder do nothing.
  [[nodiscard]] bool SelectWinderByKey(WinderSelector which);
  /// In an emergency, or while the unselected winder's drive has a fault, switches off the button that keeps
  /// this winder under power. The button is on the diagnostics page. An emergency or a fault takes the power
  /// away for good, so the button must not stay on. To be called in each cycle.
  void ClearButtonOfIdleWinder();
  /// Returns true when the program knows how tight the media is. The dancers of standard rolls are read by
  /// the I/O module, which a machine can lack.
  [[nodiscard]] bool KnowsDancers() const;
  /// Lets the rolls pull only gently on a machine whose dancers are not known.
  void LimitCurrents();
  /// Stops the belt when it has pulled a dancer to its upper end. Leaves alone the belt of a job whose rolls
  /// follow it, because GuardPrinting watches these.
  void GuardBelt();
  /// Reports a dancer that reaches the end of its range during a job.
  void GuardPrinting();
  /// Warns when the media is nearly used up. When it has ended, forgets the roll's direction, and aborts a
  /// job that runs in remote mode.
  void WatchMediaEnd();
  void UpdateWarnings();
  /// Does one cycle's work of each roll's manager. Then sets RollModeEvent if all rolls are in the mode that
  /// was asked for, which ends the command that has asked for the mode.
  void RunManagers();

  PLOTTER& plotter_;
  const BuiltinRolls rolls_;
  std::optional<ROLL_FeederManager> feeder_;
  ROLL_WinderManager winder_;
  ROLL_UnwinderManager unwinder_;

  // The keys of the unwinder and those of both winders.
  HeldKey unwinderKey_{TWFarea::media}, winderKey_{TWFarea::media};
  bool isFirstCycle_ = true;
  Edge selector_;                         ///< tells when the selector of two unwinders is turned
  bool isUnwinderSwitchPending_ = false;  ///< the selector was turned, and the change is still to come

  /// Tells when each dancer reaches its limit, so that the limit is reported only once.
  struct Limits {
    Edge unwinder, winder, feeder;
  };
  Limits inMotion_, inPrinting_;
  Edge feederSlack_;  ///< tells when the feeder's dancer reaches its lower end in a job
};
