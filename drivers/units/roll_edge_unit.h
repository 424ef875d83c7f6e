#pragma once

#include <memory>

#include "drivers/held_key.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/gateway/function_block.h"

/// The E+L unit on the frame of the moving roll, which controls the edges and the tension of the media. The
/// machine's parameters and buttons call this unit the widener. A machine has the unit when
/// "Options.EnableWidener" is 2. On other machines the functions below have no effect.
///
/// The unit's motor is kept jogging, and function blocks on the gateway give it its speed. That is the speed
/// of the media past the roll, or the speed that holds the media's tension.
///
/// Only the cycle uses this class. But MovingRoll passes requests for the motor on from any thread.
class RollEdgeUnit {
 public:
  explicit RollEdgeUnit(RollFrame& frame);
  /// Makes the drivers of the unit and puts its function blocks on the gateway. To be called only on a
  /// machine that has the unit.
  void Fit();

  /// Returns true when the machine's settings say that it has the unit.
  [[nodiscard]] static bool IsConfigured();
  /// Returns the unit's motor, or null on a machine without the unit.
  [[nodiscard]] const TWFdrvPtr& Motor() const { return motor_; }
  /// Returns true when the unit says that it is ready.
  [[nodiscard]] bool IsReady() const { return isReady_ != 0; }

  // These choose where the motor's speed comes from.
  void Stand();
  /// Has the motor follow the media. But it stands unless the roll is sent down and "Status.Widener" is on.
  /// on.
  void FollowMedia();
  /// Jogs the motor while one of the widener's two buttons is pressed.
  void FollowButtons();
  /// Reads the widener's buttons for FollowButtons and Step. To be called in each cycle before those.
  void ReadButtons();

  // The tension controller.
  void EnableController();
  /// Clears the integral that the monitors show. The integral of the controller itself runs on the gateway
  /// and is not changed.
  void ClearIntegral();
  /// Gives the block `select_` the roll's return speed, in revolutions of this unit's motor. No Source uses
  /// this speed, so it is only there to be seen.
  void TakeReturnSpeed();
  /// Sets the output "el_CenteringUnitEn" of the unit.
  void EnableCentering(bool on) { centering_ = on; }

  /// Raises an error when the unit is not ready or the tension is too high. To be called in each cycle.
  void Check();
  /// Does one cycle's work: keeps the motor jogging, and takes over settings and measured values.
  void Step();

 private:
  /// Where the motor's speed comes from. The values are places in the block `select_`.
  enum Source { standstill, matched, jogReverse, jogForward, tensionControl };

  void CreateMotor();
  void CreateControl();
  // These connect the three function blocks.
  void SetUpMatching();
  void SetUpController();
  void SetUpSelector();
  /// Takes set point and gains of the controller from the parameters, which may change at any time.
  void TakeControllerSettings();

  RollFrame& frame_;
  TWFdrvPtr motor_;
  TWFdrvPtr control_;  ///< the unit's I/O board
  // The function blocks: `delta_` computes the speed of the media past the roll, `pid_` controls the tension,
  // and `select_` gives the motor one of several speeds.
  const std::shared_ptr<IOB_FB> delta_, pid_, select_;
  IOB_FB::Word &source_, &returnSpeed_;                                 // words of `select_`
  IOB_FB::Word &enable_, &setPoint_, &kp_, &ki_, &integral_, &output_;  // words of `pid_`
  TWFflag isReady_ = 0, centering_ = 0;
  plat::Shared<std::uint16_t> tension_ = 0;  ///< as the board measures it, from 0 to 4095
  IntervalTimer notReady_, tooTense_;        ///< how long each trouble has lasted
  HeldKey button_;
  int jog_ = 0;  ///< by the buttons: 1 forward, -1 reverse
};
