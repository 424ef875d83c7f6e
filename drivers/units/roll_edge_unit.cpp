#include "drivers/units/roll_edge_unit.h"

#include <bit>

#include "drivers/boards/iob224.h"
#include "drivers/drives/lxm32.h"
#include "drivers/units/composite_driver.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"

namespace {

/// So many millimetres the media moves in one revolution of this unit's motor.
constexpr double mmPerRevolution = 22.56710722828668;

/// Returns a real number in the form in which a function block keeps it.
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
  if (frame_.belt == nullptr) return;
  SetUpMatching();
  SetUpController();
  SetUpSelector();
}

void RollEdgeUnit::CreateMotor() {
  motor_ = CompositeDriver::AddPart(LXM32::CreateLXM32i("E+L Motor", 20016, "tarn_iob:1->can1:16"));
  motor_->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-EL-01.ccr"});
  motor_->SetConfig("EncoderScaling", {1, 2048});
  motor_->BindAxisOutput("Halt", Plotter.media.halt);
  motor_->BindAxisOutput("Halt", Plotter.emergencyHalt);
  TWFaxis& axis = motor_->axes[0];
  // Speeds are in rpm, ramps in rpm per second, and the time between two positions in ms.
  axis.jogSpeed = 600;
  axis.jogAcc = axis.jogDec = 12'000;
  axis.minJogSpeed = -3000;
  axis.maxJogSpeed = 3000;
  axis.encoderRefresh = 1000;
}

void RollEdgeUnit::CreateControl() {
  control_ = CompositeDriver::AddPart(IOB224::Create("E+L Control", 21300, "tarn_iob:1->can1:13"));
  control_->BindAnalogInNamed(1, tension_, "tension");
  control_->BindDigitalInNamed(1, isReady_, "EL Ready");
  control_->BindDigitalOutNamed(1, centering_, "el_CenteringUnitEn");
  // The thresholds are {analog input, value} in the board's own unit. The time is in ms.
  control_->SetConfig("AI Threshold", {1, 5});
  control_->SetConfig("AI Inhibit Time", {20});
  control_->SetConfig("AI Threshold", {2, 1000});
}

/// Has the gateway compute the speed of the media past the roll, which is the belt's speed less the roll's.
/// The result is in revolutions of this unit's motor.
void RollEdgeUnit::SetUpMatching() {
  constexpr int fine = RollFrame::fine;
  delta_->Attach(RollFrame::gateway, "E+L::delta");
  delta_->BindInput("value1", frame_.belt->GetIoAddress("Actual speed"));
  delta_->BindInput("value2", frame_.motor->GetIoAddress("Actual speed"));
  SetWords(*delta_, {{"value1_mul", BeltMmPerRevolution(*frame_.belt) * fine},
                     {"value1_div", fine},
                     {"value2_mul", RollFrame::mmPerRevolution * fine},
                     {"value2_div", fine},
                     {"result_mul", fine},
                     {"result_div", mmPerRevolution * fine}});
}

void RollEdgeUnit::SetUpController() {
  pid_->Attach(RollFrame::gateway, "E+L::pid");
  pid_->BindInput("value", control_->GetIoAddress("tension"));
  pid_->BindInput("ffwd", delta_->GetIoAddress("result"));
  // Before the tension controller the feed-forward is divided by 25, and after it the result is multiplied
  // by 25. So a speed passes the controller unchanged.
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

void RollEdgeUnit::SetUpSelector() {
  constexpr int jogSpeed = 350;  // rpm
  select_->Attach(RollFrame::gateway, "E+L::select");
  // The places in the block are those of `Source`. Nothing sets "value[0]", so it stays 0, at which the motor
  // stands.
  select_->BindInput("value[1]", delta_->GetIoAddress("result"));
  SetWords(*select_, {{"value[2]", -jogSpeed}, {"value[3]", jogSpeed}});
  select_->BindInput("value[4]", pid_->GetIoAddress("result"));
  TakeReturnSpeed();
  select_->BindOutput(motor_->GetIoAddress("Jog speed"), "result");
}

// The cycle

void RollEdgeUnit::Stand() {
  source_ = standstill;
}

void RollEdgeUnit::FollowMedia() {
  if (frame_.downOutput == 0 || !Parm("Status.Widener").IsOn()) return Stand();
  source_ = Parm("Motion.EL.WithGrip").IsOn() ? tensionControl : matched;
}

void RollEdgeUnit::ReadButtons() {
  const bool isForward = Plotter.buttons.widenerForward != 0;
  const bool isPressed = isForward || Plotter.buttons.widenerReverse != 0;
  jog_ = button_.Moves(isPressed, RollFrame::IsHalted()) ? (isForward ? 1 : -1) : 0;
}

void RollEdgeUnit::FollowButtons() {
  if (jog_ != 0) source_ = jog_ > 0 ? jogForward : jogReverse;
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
  if (control_ == nullptr || !IsConfigured()) return;
  if (notReady_.TickIfEnabled(!IsReady(), notReadyMs)) frame_.Raise(RollFrame::edgeUnitFailure);
  const bool isTooTense = tension_ > highestTension && Parm("Status.Widener").IsOn() &&
                          (frame_.IsBeltJogging() || JobIsPrinting());
  if (tooTense_.TickIfEnabled(isTooTense, tooTenseMs)) frame_.Raise(RollFrame::excessiveTension);
}

void RollEdgeUnit::Step() {
  constexpr int fullScale = 4095, fullScaleNewtons = 200;  // the highest value of the board, and its tension
  if (motor_ == nullptr) return;
  TakeControllerSettings();
  // After a halt the motor waits until somebody asks for the roll anew, or presses one of the motor's
  // buttons.
  const bool isWanted = (frame_.downOutput != 0 && !frame_.wasHalted) || jog_ != 0;
  // The jog begins with speed 0, because the gateway gives the motor its speed.
  if (isWanted && motor_->axes[0].ready != 0 && !motor_->IsJogging(0)) {
    motor_->Jog(true, directionForward, 0, keepValue, keepValue);
  }
  const int tension = tension_;
  frame_.readings.tension = tension;
  frame_.readings.tensionNewtons = tension * fullScaleNewtons / fullScale;
  frame_.readings.controllerOutput = output_.load();
}
