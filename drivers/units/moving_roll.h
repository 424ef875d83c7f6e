#pragma once

#include "drivers/held_key.h"
#include "drivers/units/composite_driver.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_lift.h"
#include "drivers/units/roll_modes.h"

/// The heated pressure roll of the VXK family, which is lowered onto the media where it enters and moves
/// along the belt there. It is made of a servo drive, a temperature board and perhaps an E+L unit, and works
/// by itself from `Plotter.introduction` and the keypad's words: see RollLift and RollModes.
///
/// Axis 0 is the drive's, with this driver's speeds, ramps and limits. With a belt, only the keypad's buttons
/// jog it: any other jog ends in the next cycle.
///
/// SetConfig always answers false. Its keys, from any thread: "SetPoint" {0.1 °C} and "Run" {on} of the
/// heater, "EncoderScaling" of the drive, and "ComputeReturnSpeed" {the media's mean speed in m/s}. GetInfo
/// answers infoErrorMessage, infoWarningMessage and the present values of "CompSpeedParms" (the words of
/// SpeedTraces) and "ELdata" {tension, controller output, job speed}.
class MovingRoll : public CompositeDriver {
 public:
  /// `belt` has its "EncoderScaling" already. Without one the roll only goes up and down.
  MovingRoll(std::string_view name, int id, TWFdrvPtr belt);

  // For the graph, whose traces have to be removed before the driver goes.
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
  /// Is refused.
  void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) override;

  void Process() override;

 private:
  void SetUpAxis();
  void BindControl();
  /// Gives the drive this axis's limits, before a request goes on to it. Forgets the last error, as any
  /// request does.
  void HandLimitsOver();
  void ComputeReturnSpeed(double metresPerSecond);
  [[nodiscard]] std::string Message(std::string_view question) const;

  void CheckUnit();
  void CheckTemperature();
  void CheckSelvedgeOpener();
  void NoteChanges();
  void RunSelvedgeOpener();

  RollFrame frame_;
  const TWFdrvPtr control_;
  RollLift lift_{frame_};
  RollEdgeUnit edgeUnit_{frame_};
  RollModes modes_{frame_, edgeUnit_};

  // The board's channels. A thermal switch is 1 while it is cool.
  TWFflag ssrReady_ = 0, ssrSwitch_ = 0, widenerSwitch_ = 0, selvedgeSwitch_ = 0;
  TWFflag selvedgeOpener_ = 0;

  // The cycle's own.
  IntervalTimer ssrNotReady_, ssrHot_, tooCold_, tooHot_, selvedgeHot_;
  bool hasSelvedgeFailed_ = false;
  /// Resets a motor's fault when the motor's button is pressed, and raises an error when the fault stays:
  /// whoever presses the button finds the motor ready, or learns that it is not.
  class ButtonReset {
   public:
    void Follow(TWFdrv& motor, bool isPressed);

   private:
    HeldKey button_;
    IntervalTimer faultStays_;
    bool isServed_ = false;
  } rollReset_, widenerReset_;
  struct {
    std::uint8_t pressureRoll = 0, mode = 0, activeMode = 0;
  } logged_;
};
