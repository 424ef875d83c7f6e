#pragma once

#include "drivers/held_key.h"
#include "drivers/units/composite_driver.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_lift.h"
#include "drivers/units/roll_modes.h"

/// Drives the heated pressure roll of the VXK family, which is lowered onto the media where the media enters,
/// and moves along the belt there. The unit consists of a servo drive, a temperature board and perhaps an E+L
/// unit. The driver works by itself, from the words in `Plotter.introduction` and those of the keypad:
/// RollLift lowers and lifts the roll, and RollModes moves the roll that is down.
///
/// Axis 0 stands for the axis of the servo drive, but has speeds, ramps and limits of its own. On a machine
/// with a belt only the keypad's buttons can jog the resting roll: any other jog ends in the next cycle.
///
/// Keys of SetConfig, which any thread may use. SetConfig always returns false.
/// - "SetPoint" {0.1 °C} and "Run" {on}: the temperature of the heater, and its switch
/// - "EncoderScaling": is passed on to the drive
/// - "ComputeReturnSpeed" {m/s}: the mean speed of the media, with which the roll is to return
///
/// GetInfo answers infoErrorMessage and infoWarningMessage. "CompSpeedParms" answers the present values of
/// SpeedTraces, and "ELdata" the tension and the controller's output of the E+L unit and the job's speed (see
/// RollReadings).
class MovingRoll : public CompositeDriver {
 public:
  /// `belt` is the drive of the belt, which already has its "EncoderScaling". Without a belt (null) the roll
  /// only goes up and down.
  MovingRoll(std::string_view name, int id, TWFdrvPtr belt);

  /// Words that the graph draws. Whoever adds traces for them has to remove these traces before the driver is
  /// destroyed.
  struct Traces {
    const RollReadings::Word &speed, &position, &selectorIndex, &selectorResult, &compensationSpeed;
  };
  [[nodiscard]] Traces SpeedTraces() const;
  [[nodiscard]] const RollReadings& Readings() const { return frame_.readings; }

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;
  bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0) override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::Torque;
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Home(int axis, std::int32_t value1, std::int32_t value2) override;
  /// Fails: the roll offers no torque, though its drive could pull with one.
  void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) override;

  void Process() override;

 private:
  /// Sets the usual speeds, ramps and limits of axis 0.
  void SetUpAxis();
  /// Binds the channels of the temperature board.
  void BindControl();
  /// Gives the drive the limits of axis 0, and forgets the last error of that axis. To be called before a
  /// request goes on to the drive.
  void HandLimitsOver();
  /// Has the roll return as fast as the media runs in the mean. 0 leaves the return speed as it is.
  void ComputeReturnSpeed(double metresPerSecond);
  /// Returns what is wrong with the roll, or an empty text. `question` is infoErrorMessage or
  /// infoWarningMessage.
  [[nodiscard]] std::string Message(std::string_view question) const;

  // One cycle's work.
  /// Looks for errors of the unit and raises them. Also keeps the status of axis 0 up to date.
  void CheckUnit();
  /// Switches the heater off with an error when the measured temperature cannot be right or is too high.
  void CheckTemperature();
  void CheckSelvedgeOpener();
  /// Logs when the roll is switched on or off or its mode changes. Fits the E+L unit to a new mode.
  void NoteChanges();
  /// Runs the selvedge opener while media runs, and sets the output for the E+L unit's centering.
  void RunSelvedgeOpener();

  RollFrame frame_;
  const TWFdrvPtr control_;  ///< the temperature board
  RollLift lift_{frame_};
  RollEdgeUnit edgeUnit_{frame_};
  RollModes modes_{frame_, edgeUnit_};

  // The board's channels. A thermal switch is 1 while its part is cool. SSR is the solid-state relay of the
  // heater.
  TWFflag ssrReady_ = 0, ssrSwitch_ = 0, widenerSwitch_ = 0, selvedgeSwitch_ = 0;
  TWFflag selvedgeOpener_ = 0;  ///< output

  // Only the cycle uses these. The timers measure how long a trouble has lasted.
  IntervalTimer ssrNotReady_, ssrHot_, tooCold_, tooHot_, selvedgeHot_;
  bool hasSelvedgeFailed_ = false;  ///< the present failure of the selvedge opener was raised
  /// Resets the fault of a motor when the operator presses a button that moves the motor. Raises an error
  /// when the fault stays. So whoever presses the button finds the motor ready, or learns that it is not.
  class ButtonReset {
   public:
    /// To be called in each cycle.
    void Follow(TWFdrv& motor, bool isPressed);

   private:
    HeldKey button_;
    IntervalTimer faultStays_;
    bool isServed_ = false;  ///< the motor was reset for the present press
  } rollReset_, widenerReset_;
  /// What NoteChanges has logged last.
  struct {
    std::uint8_t pressureRoll = 0, mode = 0, activeMode = 0;
  } logged_;
};
