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
  /// Does one cycle's work: looks for an emergency, an open cover and a fault, and then jogs, feeds or holds
  /// the media tight as the selectors say.
  void Run() override;

  /// The ramps of the unwinder's jogs, in rpm per second.
  static constexpr std::int32_t acceleration = 1600, deceleration = 3100;

 private:
  /// The states of the search for the loop, in which the roll shows that it turns the right way. `lift`
  /// raises the loop off its sensor, and `lower` lets it down onto the sensor. The monitors call these two
  /// OPEN and CLOSE.
  enum class Search { idle, lift, lower, done, error };

  /// Notes whether the belt may pull at the roll's web, and sets how long the idle drive keeps its power
  /// after a jog. While the belt may pull, this time is 0, so that the roll turns freely. A roll that feeds
  /// keeps its power all the same. To be called in every cycle.
  void FollowBelt();
  /// Notes whether the keys may jog the roll. To be called in every cycle.
  void FollowJogKeys();
  /// Returns the direction that the operator's selector names: 1 forward, -1 reverse, 0 none. Only without a
  /// direction do the keys jog the roll.
  [[nodiscard]] int SelectedDirection() const;
  /// Returns the key that is pressed on the keypad or the diagnostics page: 1 forward, -1 reverse, 0 none or
  /// both.
  [[nodiscard]] int Key() const;
  /// Notes whether an open cover stops the roll. The roll may turn again only when the covers have been
  /// closed for a moment.
  void FollowHalts();
  /// Resets the drive once a second at most, although the cycle calls this function again and again while the
  /// drive has an error.
  void ResetFault();
  /// Ends a jog and the torque with which the drive holds the media tight, and takes the drive's power away.
  void Stop() const;
  void Jog(bool forward, std::int32_t speed) const;
  /// Jogs the roll while a key is pressed. Between two jogs the drive holds the roll if its button on the
  /// diagnostics page is on, but not during a feed, a job or a move of the belt.
  void JogByKeys() const;
  /// Forgets what is known of the roll. Called in each cycle in which the selector names no direction.
  void ForgetDirection();

  /// Does one cycle's work of a roll that feeds. First checks that the selected direction is right, and then
  /// keeps a loop of media hanging down to its sensor. `direction` is 1 for forward and -1 for reverse.
  void Feed(int direction);
  /// Does one cycle's work of checking that the selected direction is right. The roll has to lift the loop of
  /// media off its sensor if the loop is down, and then to lower it onto the sensor. A roll that turns the
  /// wrong way does not succeed in time. It is then reported as not ready, and does not feed. `direction` is
  /// 1 for forward and -1 for reverse.
  void SearchLoop(int direction);
  /// Turns the roll when the loop is up, and lets it stand when the loop is down.
  void KeepLoop();
  /// Computes `feedSpeed_`, the speed at which the roll pays media out to lower the loop.
  void AdaptFeedSpeed();

  /// Does one cycle's work of a roll that does not feed: its drive holds the media tight with a torque that
  /// follows the operator's target and the diameter of the roll. `direction` is 1 for forward and -1 for
  /// reverse.
  void VXK_UnwinderTension(int direction);
  /// Changes the operator's target for the torque by one step for each press of a key. `direction` is only
  /// written into the log.
  void StepTargetByKeys(int direction);
  /// Estimates the roll's diameter during a job, from how far belt and roll have turned between two rests.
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

  bool isPulled_ = false;          ///< a feed, a job or a move of the belt may pull at the web
  HeldKey jogKey_;                 ///< keeps a key that is held from moving the roll by itself after a stop
  bool jogsByKey_ = false;         ///< the keys may jog the roll in this cycle
  bool isStoppedByCover_ = false;  ///< a cover is open, or was open until a moment ago
  IntervalTimer closedTimer_;      ///< how long all covers have been closed again
  bool wasReset_ = false;          ///< the drive was reset at least once
  IntervalTimer resetTimer_;       ///< the time since the drive was last reset

  TimedState<Search> search_{"Unwinder Dir", "IDLE,OPEN,CLOSE,DONE,ERROR"};
  /// The selected direction that SearchLoop has checked last, 1 or -1. This is 0 while the selector names no
  /// direction, so that the next selected direction is checked in any case. After a restart of the machine a
  /// direction that was found to be right before need not be checked again.
  int searchedDirection_ = plotter_.vxk.unwinderFeedDirection;
  /// The belt's position, in counts, where a search last saw the loop down. Empty while no search has seen
  /// the loop down since the selector left its middle.
  std::optional<std::int32_t> loopDownAt_;
  IntervalTimer pullTimer_;     ///< how long a running belt has pulled at a roll that searches
  bool wasFeeding_ = false;     ///< the roll has begun to feed, so its torque is off already
  std::int32_t feedSpeed_ = 0;  ///< the motor's speed when the roll lowers the loop, in rpm
  /// Set while the loop is up. So `feedSpeed_` is logged once each time that the loop has come down.
  bool isSpeedToBeLogged_ = true;
  IntervalTimer speedStepTimer_;  ///< fires when `feedSpeed_` may rise by another step

  bool wasKeyPressed_ = false;  ///< a key was pressed in the last cycle
  IntervalTimer restTimer_;     ///< how long belt and roll have rested
  /// The positions of the belt and the roll.
  struct Marks {
    std::int32_t belt = 0, roll = 0;
  };
  std::optional<Marks> marks_;  ///< where the next estimate of the diameter counts from
  int clampedCycles_ = 0;       ///< cycles with too high a torque since the log last told of one
  /// The roll's position when VXK_CheckUnwinderDirection last looked, or 0 when none was noted. It shows
  /// whether the roll turns while the belt stands.
  std::int32_t freeRunMark_ = 0;
  int freeRunSeconds_ = 0;      ///< for how long the roll has turned while the belt stood
  IntervalTimer freeRunTimer_;  ///< fires when `freeRunMark_` is to be compared with the roll's position
};
