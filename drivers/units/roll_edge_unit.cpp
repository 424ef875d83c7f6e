#include "drivers/units/roll_edge_unit.h"

#include <bit>
#include <utility>

#include "drivers/boards/iob224.h"
#include "drivers/drives/lxm32.h"
#include "drivers/units/composite_driver.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"

namespace {

/// The way of the media, in millimetres, in one revolution of this unit's motor.
constexpr double mmPerRevolution = 22.56710722828668;

/// Returns a real number as a function block keeps it: the bits of a 32-bit floating-point number.
std::int32_t Real(double value) {
  return std::bit_cast<std::int32_t>(static_cast<float>(value));
}

/// Returns how many millimetres the belt moves in one revolution of its motor, or 0 when its drive does not
/// tell.
double BeltMmPerRevolution(TWFdrv& belt) {
  constexpr double mmPerInch = 25.4;
  // The drive tells its counts in a revolution, and the parameter has the counts in an inch of the belt.
  TWFanswer counts;
  if (!belt.GetInfo("EncoderResolution", {}, counts)) return 0;
  return counts.Real(0).value_or(0) * mmPerInch / Parm("Motion.Belt.EncoderResolution").GetDouble();
}

}  // namespace

RollEdgeUnit::RollEdgeUnit(RollFrame& frame)
    : frame_(frame),
      delta_(std::make_shared<IOB_FB_DELTA>()),
      pid_(std::make_shared<IOB_FB_PID>()),
      select_(std::make_shared<IOB_FB_SELECTOR>()),
      source_(*select_->Find("index")),
      returnSpeed_(*select_->Find("value[5]")),
      enable_(*pid_->Find("enable")),
      setPoint_(*pid_->Find("set_point")),
      kp_(*pid_->Find("kp")),
      ki_(*pid_->Find("ki")),
      integral_(*pid_->Find("i")),
      output_(*pid_->Find("result")) {}

bool RollEdgeUnit::IsConfigured() {
  constexpr int withEdgeUnit = 2;
  return Parm("Options.EnableWidener").GetInt() == withEdgeUnit;
}

// Setting up

void RollEdgeUnit::Fit() {
  CreateMotor();
  CreateControl();
  // The function blocks compute the motor's speed from that of the belt.
  if (frame_.belt == nullptr) return;
  SetUpMatching();
  SetUpController();
  SetUpSelector();
}

void RollEdgeUnit::CreateMotor() {
  // 20016 is the number of the unit to which the motor's errors belong.
  motor_ = CompositeDriver::AddPart(LXM32::CreateLXM32i("E+L Motor", 20016, "tarn_iob:1->can1:16"));
  motor_->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-EL-01.ccr"});
  motor_->SetConfig("EncoderScaling", {1, 2048});  // one revolution changes the motor's position by 2048
  // The motor halts while at least one of these two words is set.
  motor_->BindAxisOutput("Halt", Plotter.media.halt);
  motor_->BindAxisOutput("Halt", Plotter.emergencyHalt);
  TWFaxis& axis = motor_->axes[0];
  // Speeds are in rpm, and ramps in rpm per second. The drive sends its position every `encoderRefresh` ms.
  axis.jogSpeed = 600;
  axis.jogAcc = axis.jogDec = 12'000;
  axis.minJogSpeed = -3000;
  axis.maxJogSpeed = 3000;
  axis.encoderRefresh = 1000;
}

void RollEdgeUnit::CreateControl() {
  // 21300 is the number of the unit to which the board's errors belong.
  control_ = CompositeDriver::AddPart(IOB224::Create("E+L Control", 21300, "tarn_iob:1->can1:13"));
  control_->BindAnalogInNamed(1, tension_, "tension");
  control_->BindDigitalInNamed(1, isReady_, "EL Ready");
  // This output is for the centering of the media. MovingRoll::RunSelvedgeOpener switches it.
  control_->BindDigitalOutNamed(1, centering_, "el_CenteringUnitEn");
  // The board reports an analog input when its raw value has changed by the input's threshold. A threshold is
  // given as {input, value}. Input 2 is not used, and has a high one. The inhibit time is the shortest time
  // between two messages with the analog inputs, in units of 100 µs.
  control_->SetConfig("AI Threshold", {1, 5});
  control_->SetConfig("AI Inhibit Time", {20});
  control_->SetConfig("AI Threshold", {2, 1000});
}

/// Has the gateway compute the speed of the media past the moving roll. The roll itself moves along the belt,
/// so this is the belt's speed less the roll's. The result is the speed at which the motor of the E+L unit
/// runs as fast as the media.
void RollEdgeUnit::SetUpMatching() {
  constexpr int fine = RollFrame::fine;
  delta_->Attach(RollFrame::gateway, "E+L::delta");
  delta_->BindInput("value1", frame_.belt->GetIoAddress("Actual speed"));
  delta_->BindInput("value2", frame_.motor->GetIoAddress("Actual speed"));
  // The block multiplies the speed of each motor by its way in mm per revolution, takes the difference, and
  // divides it by the way of the E+L unit's motor. `fine` keeps four decimals of each way, because the block
  // takes only whole numbers.
  SetWords(*delta_, {{"value1_mul", BeltMmPerRevolution(*frame_.belt) * fine},
                     {"value1_div", fine},
                     {"value2_mul", RollFrame::mmPerRevolution * fine},
                     {"value2_div", fine},
                     {"result_mul", fine},
                     {"result_div", mmPerRevolution * fine}});
}

/// Has the gateway control the tension of the media. The controller's result is a speed for the motor of the
/// E+L unit: the speed of the media past the moving roll, corrected by how far the tension is from its set
/// point.
void RollEdgeUnit::SetUpController() {
  pid_->Attach(RollFrame::gateway, "E+L::pid");
  pid_->BindInput("value", control_->GetIoAddress("tension"));
  pid_->BindInput("ffwd", delta_->GetIoAddress("result"));
  // The controller computes in units of 25 rpm: its feed-forward "ffwd", which is the speed of the media, is
  // divided by 25, and its result multiplied by 25. Its integral is kept between -5 and 5 of these units, so
  // the integral changes the speed by 125 rpm at most.
  // The factor 100 / 100 leaves the measured tension as it is. "update_timer" is the time between two
  // computations, in the gateway's own unit.
  SetWords(*pid_, {{"update_timer", 10},
                   {"max_i", Real(5)},
                   {"min_i", Real(-5)},
                   {"value_mul", 100},
                   {"value_div", 100},
                   {"ffwd_mul", 1},
                   {"ffwd_div", 25},
                   {"result_mul", 25},
                   {"result_div", 1},
                   {"kff", Real(1)}});
  TakeControllerSettings();
}

/// Has the gateway give the motor of the E+L unit one of several speeds. While the machine runs, the driver
/// chooses one of them by `source_`.
void RollEdgeUnit::SetUpSelector() {
  constexpr int jogSpeed = 350;  // rpm
  select_->Attach(RollFrame::gateway, "E+L::select");
  // The places in the block are those of `Source`. Nothing sets "value[0]", so it stays 0, at which the motor
  // stands.
  select_->BindInput("value[1]", delta_->GetIoAddress("result"));
  SetWords(*select_, {{"value[2]", -jogSpeed}, {"value[3]", jogSpeed}});
  select_->BindInput("value[4]", pid_->GetIoAddress("result"));
  // This writes the roll's return speed into "value[5]", only for the monitor of the block. No `Source`
  // chooses this value.
  TakeReturnSpeed();
  select_->BindOutput(motor_->GetIoAddress("Jog speed"), "result");
}

// The cycle

void RollEdgeUnit::Stand() {
  chosen_ = standstill;
}

void RollEdgeUnit::FollowMedia() {
  if (frame_.downOutput == 0 || !Parm("Status.Widener").IsOn()) return Stand();
  chosen_ = Parm("Motion.EL.WithGrip").IsOn() ? tensionControl : matched;
}

void RollEdgeUnit::ReadButtons() {
  const bool isForward = Plotter.buttons.widenerForward != 0;
  const bool isPressed = isForward || Plotter.buttons.widenerReverse != 0;
  // A button that is held when a stop comes has to be released and pressed anew (see HeldKey).
  const bool mayJog = button_.MayMove(isPressed, RollFrame::IsHalted());
  jog_ = mayJog ? (isForward ? 1 : -1) : 0;
}

void RollEdgeUnit::EnableController() {
  enable_ = 1;
}

void RollEdgeUnit::ClearIntegral() {
  integral_ = 0;
}

void RollEdgeUnit::TakeReturnSpeed() {
  returnSpeed_ = WholePart(frame_.returnSpeed * RollFrame::mmPerRevolution / mmPerRevolution);
}

void RollEdgeUnit::TakeControllerSettings() {
  constexpr int fullSetPoint = 1500;  // the tension at a set point of 100 %, as the board measures it
  setPoint_ = Real(Parm("Motion.EL.TensionSetpoint").GetDouble() * fullSetPoint / 100);
  kp_ = Real(Parm("Motion.EL.pid_kp").GetDouble());
  ki_ = Real(Parm("Motion.EL.pid_ki").GetDouble());
}

void RollEdgeUnit::Check() {
  constexpr int highestTension = 2625;  // as the board measures it
  constexpr int notReadyMs = 1500, tooTenseMs = 500;
  // The machine had no E+L unit when this driver was made, or its settings say by now that it has none.
  if (control_ == nullptr || !IsConfigured()) return;
  if (notReady_.TickIfEnabled(!IsReady(), notReadyMs)) frame_.Raise(RollFrame::edgeUnitFailure);
  // The tension is checked only while the operator has the E+L unit switched on ("Status.Widener"), and only
  // during a feed or a print.
  const bool isTooTense = tension_ > highestTension && Parm("Status.Widener").IsOn() &&
                          (frame_.IsBeltJogging() || JobIsPrinting());
  if (tooTense_.TickIfEnabled(isTooTense, tooTenseMs)) frame_.Raise(RollFrame::excessiveTension);
}

void RollEdgeUnit::Step() {
  constexpr int fullScale = 4095, fullScaleNewtons = 200;  // the highest value of the board, and its tension
  if (motor_ == nullptr) return;
  TakeControllerSettings();
  source_ = !std::exchange(isJogged_, false) ? chosen_ : jog_ > 0 ? jogForward : jogReverse;
  // The motor of the E+L unit is needed while the moving roll is sent down (`downOutput`). But after a halt
  // it waits until somebody asks for the moving roll anew, or presses one of the unit's own buttons.
  const bool isWanted = (frame_.downOutput != 0 && !frame_.wasHalted) || jog_ != 0;
  // The jog begins with speed 0, because the gateway gives the motor its speed. Nothing here ends the jog: a
  // motor that is to stand gets the speed 0 from the gateway.
  if (isWanted && motor_->axes[0].ready != 0 && !motor_->IsJogging(0)) {
    motor_->Jog(true, directionForward, 0, keepValue, keepValue);
  }
  const int tension = tension_;
  frame_.readings.tension = tension;
  frame_.readings.tensionNewtons = tension * fullScaleNewtons / fullScale;
  frame_.readings.controllerOutput = output_.load();
}
