#pragma once

#include <memory>

#include "drivers/held_key.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/gateway/function_block.h"

/// The E+L edge-and-tension unit on the moving roll's frame, which "Options.EnableWidener" 2 adds. Its motor
/// is kept jogging, and function blocks on the gateway give it its speed: that of the media past the roll, or
/// what holds the tension. Where it is not fitted, nothing that is asked of it has an effect.
///
/// Cycle thread, but for what MovingRoll passes on to the motor.
class RollEdgeUnit {
 public:
  explicit RollEdgeUnit(RollFrame& frame);
  /// Makes its drivers and puts its function blocks on the gateway.
  void Fit();

  [[nodiscard]] static bool IsConfigured();
  /// Null where it is not fitted.
  [[nodiscard]] const TWFdrvPtr& Motor() const { return motor_; }
  [[nodiscard]] bool IsReady() const { return isReady_ != 0; }

  // Where the motor's speed comes from.
  void Stand();
  /// Has the motor follow the media while the roll is down and the widener on; else it stands.
  void FollowMedia();
  /// Jogs the motor while one of the widener's two buttons is pressed.
  void FollowButtons();
  /// To be called in every cycle, before the other functions.
  void ReadButtons();

  void EnableController();
  void ClearIntegral();
  void TakeReturnSpeed();
  void EnableCentering(bool on) { centering_ = on; }

  /// Raises its errors.
  void Check();
  void Step();

 private:
  enum Source { standstill, matched, jogReverse, jogForward, tensionControl };

  void CreateMotor();
  void CreateControl();
  void SetUpMatching();
  void SetUpController();
  void SetUpSelector();
  void TakeControllerSettings();

  RollFrame& frame_;
  TWFdrvPtr motor_, control_;
  const std::shared_ptr<IOB_FB> delta_, pid_, select_;
  IOB_FB::Word &source_, &returnSpeed_;
  IOB_FB::Word &enable_, &setPoint_, &kp_, &ki_, &integral_, &output_;
  TWFflag isReady_ = 0, centering_ = 0;
  plat::Shared<std::uint16_t> tension_ = 0;
  IntervalTimer notReady_, tooTense_;
  HeldKey button_;
  int jog_ = 0;  ///< by the buttons: 1 forward, -1 reverse
};
