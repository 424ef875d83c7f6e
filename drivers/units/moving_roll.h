#pragma once

#include "drivers/held_key.h"
#include "drivers/units/composite_driver.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_lift.h"
#include "drivers/units/roll_modes.h"

/// Drives the heated pressure roll of the VXK family, which is lowered onto the media where the media enters,
/// and moves along the belt there. The unit consists of a servo drive, a temperature board and, on some
/// machines, an E+L unit, which controls the edges and the tension of the media. Parameters and buttons call
/// the E+L unit the widener. The driver works by itself, from the words in `Plotter.introduction` and those
/// of the keypad: RollLift lowers and lifts the roll, and RollModes moves the roll that is down.
///
/// Axis 0 stands for the axis of the servo drive, but has speeds, ramps and limits of its own. On a machine
/// with a belt only the keypad's buttons can jog the resting roll: any other jog ends in the next cycle.
class MovingRoll : public CompositeDriver {
 public:
  /// `belt` is the drive of the belt, which already has its "EncoderScaling". Without a belt (null) the roll
  /// only goes up and down.
  MovingRoll(std::string_view name, int id, TWFdrvPtr belt);

  /// Words that the graph draws. `selectorIndex` and `selectorResult` belong to the function block on the
  /// gateway that selects the speed of the roll's motor, and `compensationSpeed` is explained at
  /// RollReadings. Whoever adds traces for the words has to remove these traces before the driver is
  /// destroyed.
  struct Traces {
    const RollReadings::Word &speed, &position, &selectorIndex, &selectorResult, &compensationSpeed;
  };
  [[nodiscard]] Traces SpeedTraces() const;
  [[nodiscard]] const RollReadings& Readings() const { return frame_.readings; }

  /// Changes a setting. Any thread may call this function. The result is false in any case, so it does not
  /// tell whether the setting was taken.
  /// - "SetPoint" {0.1 °C} and "Run" {on}: the temperature of the heater, and its switch
  /// - "EncoderScaling": is passed on to the drive
  /// - "ComputeReturnSpeed" {m/s}: the mean speed of the media. The roll is to go back along the belt at this
  ///   speed while the belt stands.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Answers infoErrorMessage and infoWarningMessage. "CompSpeedParms" answers the present values of
  /// SpeedTraces, and "ELdata" the tension and the controller's output of the E+L unit and the job's speed
  /// (see RollReadings).
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;
  /// Raises the error, and notes its code in this driver's axis 0, where RollLift looks for it.
  bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0) override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::Torque;
  /// Hands a jog on to the drive of the roll's motor. When the request leaves a value out (keepValue), the
  /// drive gets that of this driver's axis 0.
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  /// Hands a move on to the drive of the roll's motor. Values that are left out are completed as by Jog.
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  /// Homes the roll at the slow speed `value1` and the fast speed `value2`, with the ramps of axis 0. If
  /// there is an E+L unit, its motor is homed as well, but does not turn for that.
  void Home(int axis, std::int32_t value1, std::int32_t value2) override;
  /// Fails, because this driver passes no torque on to its drive.
  void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) override;

  /// Does one cycle's work: reads the keypad, looks for errors, lowers or lifts the roll, and moves the roll
  /// along the belt.
  void Process() override;

 private:
  /// Sets the usual speeds, ramps and limits of axis 0.
  void SetUpAxis();
  /// Binds the channels of the temperature board.
  void BindControl();
  /// Copies the limits and times of axis 0 to the axis of the drive, and forgets the last error of axis 0. To
  /// be called before a request goes on to the drive.
  void HandLimitsOver();
  /// Sets the speed with which the roll goes back while the belt stands: the mean speed of the media. 0
  /// leaves the roll's speed as it is.
  void ComputeReturnSpeed(double metresPerSecond);
  /// Returns what is wrong with the roll, or an empty text. `question` is infoErrorMessage or
  /// infoWarningMessage.
  [[nodiscard]] std::string Message(std::string_view question) const;

  // One cycle's work.
  /// Looks for errors of the heater and of the two devices for the media's edges, which are the E+L unit and
  /// the selvedge opener. Raises these errors, and keeps the status of axis 0 up to date. Called in each
  /// cycle.
  void CheckUnit();
  /// Switches the heater off with an error when the measured temperature cannot be right or is too high.
  void CheckTemperature();
  /// Raises an error when the motors of the selvedge opener, a device for the media's edges, are too hot
  /// while they run.
  void CheckSelvedgeOpener();
  /// Logs when the roll is switched on or off or its mode changes. With a new mode the motor of the E+L unit
  /// begins to stand or to follow the media. This unit controls the media's edges and tension.
  void HandleChanges();
  /// Runs the selvedge opener, a device for the media's edges, during a job, and during a feed unless the
  /// roll is to swing to and fro. But the opener stands while "Status.WidenerELCentering" is off or a test
  /// print runs. Also sets the output for the centering of the media by the E+L unit. On a machine without a
  /// selvedge opener this function leaves both outputs as they are.
  void RunSelvedgeOpener();

  RollFrame frame_;
  const TWFdrvPtr control_;  ///< the temperature board
  RollLift lift_{frame_};
  RollEdgeUnit edgeUnit_{frame_};
  RollModes modes_{frame_, edgeUnit_};

  // Inputs of the temperature board. A thermal switch is 1 while its part is cool. SSR is the solid-state
  // relay of the heater.
  TWFflag ssrReady_ = 0, ssrSwitch_ = 0, widenerSwitch_ = 0, selvedgeSwitch_ = 0;
  TWFflag selvedgeOpener_ = 0;  ///< the board's output that runs the selvedge opener

  // Only the cycle uses these. The timers measure how long a trouble has lasted.
  IntervalTimer ssrNotReady_, ssrHot_, tooCold_, tooHot_, selvedgeHot_;
  bool hasSelvedgeFailed_ = false;  ///< the present failure of the selvedge opener was raised
  /// Resets the fault of a motor when the operator presses a button that moves the motor. Raises an error
  /// when the fault stays. So whoever presses the button finds the motor ready, or learns that it is not.
  class ButtonReset {
   public:
    /// Resets the motor's fault when a press of the motor's button begins. Raises an error when the fault
    /// stays although the button is held. To be called in each cycle.
    void Follow(TWFdrv& motor, bool isPressed);

   private:
    HeldKey button_;
    IntervalTimer faultStays_;
    bool isServed_ = false;  ///< the motor was reset for the present press
  } rollReset_, widenerReset_;
  /// What HandleChanges has logged last.
  struct {
    std::uint8_t pressureRoll = 0, mode = 0, activeMode = 0;
  } logged_;
};
