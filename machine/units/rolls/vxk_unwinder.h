#pragma once

#include <cstdint>
#include <optional>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"

/// Runs the VXK family's own unwinder as the keypad's selectors say. Without a direction the roll jogs on its
/// keys. With a direction it either feeds, keeping a loop of media down at its sensor, or holds the media
/// back by its torque.
class VXK_UnwinderTask final : public UnitTask {
 public:
  /// To be made after the drives of the belt and the unwinder.
  explicit VXK_UnwinderTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

  /// Rpm per second.
  static constexpr std::int32_t acceleration = 1600, deceleration = 3100;

 private:
  enum class Search { idle, open, close, done, error };

  void FollowJogKeys();
  /// The key that is pressed on the keypad or the diagnostics page: 1 forward, -1 reverse, 0 none.
  [[nodiscard]] int Key() const;
  void FollowHalts();
  void ResetFault();
  void Stop() const;
  void Jog(bool forward, std::int32_t speed) const;
  void JogByKeys() const;
  void ForgetDirection();

  // Feeding.
  void Feed(int direction);
  void SearchLoop(int direction);
  void KeepLoop();
  void AdaptFeedSpeed();

  // Tension.
  void VXK_UnwinderTension(int direction);
  void StepTargetByKeys(int direction);
  void EstimateDiameter();
  void TakeDiameter(double diameter) const;
  void VXK_SetUnwinderTorque(int percent);
  void VXK_CheckUnwinderDirection();

  PLOTTER& plotter_;
  RollUnit& roll_ = plotter_.unwinder;
  const MachineAxis drive_ = plotter_.UnwinderDrv.Axis(), belt_ = plotter_.YAxis.Axis();

  HeldKey jogKey_;
  bool jogsByKey_ = false;
  bool isStoppedByCover_ = false;  ///< until the covers have been closed for a moment
  IntervalTimer closedTimer_;
  bool wasReset_ = false;
  IntervalTimer resetTimer_;

  TimedState<Search> search_{"Unwinder Dir", "IDLE,OPEN,CLOSE,DONE,ERROR"};
  int searchedDirection_ = 0;
  bool wasFeeding_ = false;
  std::int32_t feedSpeed_ = 0;  ///< rpm
  bool isFeedSpeedNew_ = true;
  IntervalTimer speedStepTimer_;

  bool wasKeyPressed_ = false;
  IntervalTimer restTimer_;
  struct Marks {
    std::int32_t belt = 0, roll = 0;
  };
  std::optional<Marks> marks_;  ///< positions at the last estimate
  int clampedCycles_ = 0;
  /// The roll's position a second ago, to see whether it turns while the belt stands; 0: none.
  std::int32_t freeRunMark_ = 0;
  int freeRunSeconds_ = 0;
  IntervalTimer freeRunTimer_;
};
