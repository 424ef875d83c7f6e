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
/// The unit's motor is kept jogging, and function blocks give it its speed. These are small functions that
/// the gateway runs by itself. The motor runs as fast as the media, or holds the media's tension. It can also
/// be jogged by two buttons.
///
/// Only the cycle uses this class, except for Motor(). Any thread may call Motor(), through which MovingRoll
/// passes requests on.
class RollEdgeUnit {
 public:
  /// Makes three function blocks, and looks up those of their words that this class reads or writes. The
  /// blocks do nothing until Fit has put them on the gateway.
  explicit RollEdgeUnit(RollFrame& frame);
  /// Makes the drivers of the E+L unit: one for its motor, and one for its I/O board. If the machine has a
  /// belt, also has the gateway compute the motor's speed from then on. Called when the driver of the moving
  /// roll is made, and only on a machine that has an E+L unit.
  void Fit();

  /// Returns true when the machine's settings say that it has the unit.
  [[nodiscard]] static bool IsConfigured();
  /// Returns the E+L unit's motor, or null on a machine without this unit.
  [[nodiscard]] const TWFdrvPtr& Motor() const { return motor_; }
  /// Returns true when the unit says that it is ready.
  [[nodiscard]] bool IsReady() const { return isReady_ != 0; }

  // Stand, FollowMedia and FollowButtons choose where the motor's speed comes from.
  /// Makes the motor stand still.
  void Stand();
  /// Has this unit's motor run as fast as the media, or hold the media's tension if "Motion.EL.WithGrip" is
  /// on. But the motor stands when the moving roll is not sent down, or when the operator has switched this
  /// unit off ("Status.Widener").
  void FollowMedia();
  /// Jogs this unit's motor if one of the unit's two buttons is pressed. To be called in each cycle in which
  /// the buttons may do so. In all other cycles the motor has the speed that Stand or FollowMedia has chosen.
  void FollowButtons() { isJogged_ = jog_ != 0; }
  /// Reads this unit's two buttons for FollowButtons and Step. To be called in each cycle before these two.
  void ReadButtons();

  /// Switches the tension controller on.
  void EnableController();
  /// Sets the integral that the monitors show to 0. This has no other effect, because the tension controller
  /// runs on the gateway and keeps its integral there.
  void ClearIntegral();
  /// Gives the block `select_` the roll's return speed, with which the roll goes back while the belt stands.
  /// The block gets it in revolutions per minute of this unit's motor. The motor never gets this speed from
  /// the block, but the block's monitor shows it.
  void TakeReturnSpeed();
  /// Sets the unit's output "el_CenteringUnitEn", which is for the centering of the media.
  void EnableCentering(bool on) { centering_ = on; }

  /// Raises an error when the E+L unit is not ready, or when the tension of the media, which this unit
  /// measures, is too high. Called in each cycle in which the moving roll has no error yet.
  void Check();
  /// Does one cycle's work of the E+L unit: keeps its motor jogging, and takes over settings and measured
  /// values. The gateway gives this jog its speed, which is 0 while the motor is to stand.
  void Step();

 private:
  /// Where the motor's speed comes from. With `matched` the motor runs as fast as the media. Each value is
  /// the number of an input of the block `select_`: with 1 the motor gets the speed in "value[1]".
  enum Source { standstill, matched, jogReverse, jogForward, tensionControl };

  /// Makes the drive for the motor of the E+L unit, which runs as fast as the media or holds the media's
  /// tension. The motor halts in an emergency, and while a cover of the media's way is open.
  void CreateMotor();
  /// Makes the driver for the I/O board of the E+L unit. This board measures the tension of the media, and
  /// tells whether the unit is ready.
  void CreateControl();
  // These set up and connect the three function blocks on the gateway.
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
  /// How long the unit has not been ready, and how long the media's tension has been too high.
  IntervalTimer notReady_, tooTense_;
  HeldKey button_;
  Source chosen_ = standstill;  ///< the source of the speed while no button jogs the motor
  int jog_ = 0;                 ///< which button asks for a jog: 1 forward, -1 reverse, 0 none
  bool isJogged_ = false;       ///< the buttons may jog the motor in this cycle, and one of them does
};
