#pragma once

#include <cstdint>
#include <optional>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"

/// Runs the VXK family's own unwinder. Two selectors on the keypad tell in which direction the roll turns and
/// whether it feeds. Without a direction the roll's keys jog it. A roll that feeds turns whenever the belt
/// has used up the loop of media between them, so that the loop always hangs down to its sensor. A roll that
/// does not feed is pulled by the belt, and its drive holds the media tight by its torque.
class VXK_UnwinderTask final : public UnitTask {
 public:
  /// To be made after the drives of the belt and the unwinder.
  explicit VXK_UnwinderTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

  /// The ramps of the unwinder's jogs, in rpm per second.
  static constexpr std::int32_t acceleration = 1600, deceleration = 3100;

 private:
  /// The states of the search for the loop, in which the roll shows that it turns the right way. `lift`
  /// raises the loop off its sensor, and `lower` lets it down onto the sensor. The monitors call these two
  /// OPEN and CLOSE.
  enum class Search { idle, lift, lower, done, error };

  /// Notes whether the keys may jog the roll. To be called in every cycle.
  void FollowJogKeys();
  /// Returns the key that is pressed on the keypad or the diagnostics page: 1 forward, -1 reverse, 0 none or
  /// both.
  [[nodiscard]] int Key() const;
  /// Notes whether an open cover stops the roll. The roll may turn again only when the covers have been
  /// closed for a moment.
  void FollowHalts();
  /// Resets the drive once a second at most, although the cycle calls this function again and again while the
  /// drive has an error.
  void ResetFault();
  /// Ends a jog and the torque, and takes the drive's power away.
  void Stop() const;
  void Jog(bool forward, std::int32_t speed) const;
  /// Jogs the roll while a key is pressed. Between two jogs the roll stands, and the drive holds it if its
  /// button on the diagnostics page is on.
  void JogByKeys() const;
  /// Forgets what is known of the roll. Called in each cycle in which the selector names no direction.
  void ForgetDirection();

  // These functions feed a loop of media.
  /// Does one cycle's work of a roll that feeds.
  void Feed(int direction);
  /// Does one cycle's work of the search: lifts the loop off its sensor if it is down, and lowers it onto the
  /// sensor. This works only when the roll turns the right way.
  void SearchLoop(int direction);
  /// Turns the roll when the loop is up, and lets it stand when the loop is down.
  void KeepLoop();
  /// Computes the speed at which the roll lowers the loop.
  void AdaptFeedSpeed();

  // These functions hold the media tight by the drive's torque.
  /// Does one cycle's work of a roll that does not feed.
  void VXK_UnwinderTension(int direction);
  /// Changes the target of the torque by one step for each press of a key.
  void StepTargetByKeys(int direction);
  /// Estimates the diameter during a job, from how far belt and roll have turned between two rests.
  void EstimateDiameter();
  /// Adapts the torque to a new estimate of the diameter, in mm. The first estimate becomes the start
  /// diameter.
  void TakeDiameter(double diameter) const;
  /// Gives the drive its torque. `percent` is in % of the unwinder's highest torque.
  void VXK_SetUnwinderTorque(int percent);
  /// Raises an error when the roll keeps turning while the belt stands. Such a roll pulls the wrong way, or
  /// has no media to pull at.
  void VXK_CheckUnwinderDirection();

  PLOTTER& plotter_;
  RollUnit& roll_ = plotter_.unwinder;
  const MachineAxis drive_ = plotter_.UnwinderDrv.Axis(), belt_ = plotter_.YAxis.Axis();

  HeldKey jogKey_;
  bool jogsByKey_ = false;         ///< the keys may jog the roll in this cycle
  bool isStoppedByCover_ = false;  ///< a cover is open, or was open until a moment ago
  IntervalTimer closedTimer_;
  bool wasReset_ = false;  ///< the drive was reset at least once
  IntervalTimer resetTimer_;

  TimedState<Search> search_{"Unwinder Dir", "IDLE,OPEN,CLOSE,DONE,ERROR"};
  /// The direction for which the last search has ended. 0 while the selector names no direction, so the next
  /// direction is searched anew.
  int searchedDirection_ = 0;
  bool wasFeeding_ = false;        ///< the roll has begun to feed, so its torque is off already
  std::int32_t feedSpeed_ = 0;     ///< the motor's speed when the roll lowers the loop, in rpm
  bool isSpeedToBeLogged_ = true;  ///< the loop was up since the log last told `feedSpeed_`
  IntervalTimer speedStepTimer_;

  bool wasKeyPressed_ = false;  ///< a key was pressed in the last cycle
  IntervalTimer restTimer_;
  /// The positions of the belt and the roll.
  struct Marks {
    std::int32_t belt = 0, roll = 0;
  };
  std::optional<Marks> marks_;  ///< where the next estimate of the diameter counts from
  int clampedCycles_ = 0;       ///< cycles with too high a torque since the log last told of one
  /// The roll's position a second ago, or 0 when none was noted. It shows whether the roll turns while the
  /// belt stands.
  std::int32_t freeRunMark_ = 0;
  int freeRunSeconds_ = 0;  ///< for how long the roll has turned while the belt stood
  IntervalTimer freeRunTimer_;
};
