#include "drivers/units/moving_roll.h"

#include <utility>

#include "drivers/boards/iob231.h"
#include "drivers/drives/lxm32.h"
#include "frameworklib/core/app.h"
#include "model/codes/error_flags.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"

namespace {

auto& words = Plotter.introduction;

constexpr TWFerrorRow errorRows[] = {
    {RollFrame::ssrFailure, "$u|SSR failure", errorPauses},
    {RollFrame::thermalSwitchOff, "$u|Thermal switch off", errorPauses},
    {RollFrame::downTimeout, "$u|Moving down timeout", errorPauses},
    {RollFrame::upTimeout, "$u|Moving up timeout", errorPauses},
    {RollFrame::selvedgeFailure, "$u|Selvedge motors failure", errorPauses},
    {RollFrame::edgeUnitFailure, "$u|E+L failure", errorPauses},
    {RollFrame::toMinimumTimeout, "$u|Timeout going to min", errorPauses},
    {RollFrame::softStopTimeout, "$u|Timeout soft stopping", errorPauses},
    {RollFrame::notDown, "$u|PressureRoll down sensor not active", errorPauses},
    {RollFrame::excessiveTension, "$u|E+L Excessive tension", errorPauses},
    {RollFrame::sensorFault, "$u|Pressure roll temperature sensor fault", errorPauses},
    {RollFrame::overTemperature, "$u|Pressure roll temperature sensor over setpoint", errorPauses},
};

/// What the keypad's LEDs for the roll and for its mode can show. The roll "waits" when it is selected but
/// not sent down, for example because a halt has lifted it. A mode "waits" when it is selected but not
/// active.
enum Led : std::uint8_t { ledOff = 0, ledRollWaits = 1, ledModeWaits = 2, ledOn = 3 };

/// Makes the drive of the roll. Two words are bound to its command "Halt". The drive halts while at least one
/// of them is set: in an emergency, and while a cover of the media's way is open.
TWFdrvPtr CreateMotor() {
  const TWFdrvPtr motor = LXM32::CreateLXM32i("Roll Motor", 20012, "tarn_iob:1->can1:12");
  motor->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-SM-05.ccr"});
  motor->SetConfig("EncoderScaling", {1, RollFrame::unitsPerRevolution});
  motor->BindAxisOutput("Halt", Plotter.media.halt);
  motor->BindAxisOutput("Halt", Plotter.emergencyHalt);
  return motor;
}

/// Makes the temperature board, which also has the other inputs and outputs of the unit.
TWFdrvPtr CreateControl() {
  const TWFdrvPtr control = IOB231::Create("Roll Control", 20700, "tarn_iob:1->can1:7");
  control->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-SC-03.ccr"});
  control->SetConfig("OUT Diagnostic", {0});  // the board does not diagnose its outputs
  return control;
}

}  // namespace

MovingRoll::MovingRoll(std::string_view name, int id, TWFdrvPtr belt)
    : CompositeDriver(name, id),
      frame_{.driver = *this, .motor = AddPart(CreateMotor()), .belt = std::move(belt)},
      control_(AddPart(CreateControl())) {
  words.mmPerRevolution = RollFrame::mmPerRevolution;
  words.unitsPerMm = RollFrame::unitsPerMm;
  // When the machine restarts, its former driver may have left a mode in these two words. But a mode needs
  // the roll down, and this driver begins with the roll up.
  words.previousMode = rollOff;
  words.activeMode = rollOff;
  SetUpAxis();
  RegisterErrors("$u|<Driver error>", errorRows);
  BindControl();
  // The gateway computes the speed with which the roll follows the belt, and Attach sets that up.
  modes_.Attach();
  // Fit makes the drivers of the E+L unit, which controls the media's edges and tension.
  if (RollEdgeUnit::IsConfigured()) edgeUnit_.Fit();
}

void MovingRoll::SetUpAxis() {
  ForwardAxis(0, frame_.motor, 0);
  TWFaxis &own = axes[0], &motor = frame_.Axis();
  // Speeds are in rpm, ramps in rpm per second, and times in ms. The driver's own axis and that of the drive
  // begin with the same values. RollModes::MoveToStart reads `moveSpeed` from the axis of the drive, even if
  // no move has set it there yet.
  for (TWFaxis* const axis : {&own, &motor}) {
    axis->jogSpeed = axis->moveSpeed = 600;
    axis->jogAcc = 1800;
    axis->jogDec = 4000;
  }
  // The other values of moves and homings reach the axis of the drive with each request.
  own.moveAcc = own.homeAcc = 1800;
  own.moveDec = own.homeDec = 4000;
  own.homeValue1 = 60;   // the slow speed of a homing
  own.homeValue2 = 300;  // the fast speed
  own.timeout = 90'000;
  own.minJogSpeed = -3000;
  own.maxJogSpeed = 3000;
  own.encoderRefresh = 10;
  HandLimitsOver();
}

void MovingRoll::BindControl() {
  control_->BindAnalogIn(1, words.temperature);
  control_->BindDigitalInNamed(1, words.rollUp, "Roll Up");
  control_->BindDigitalInNamed(2, words.rollDown, "Roll Down");
  control_->BindDigitalInNamed(3, ssrReady_, "SSR Ready");
  if (TheApp->debugAutomation) {
    // In this mode the program runs without buses, so no board tells that the heater's relay is cool. Here
    // the relay counts as cool. Otherwise CheckUnit would raise an error that never ends.
    ssrSwitch_ = 1;
  } else {
    control_->BindDigitalInNamed(4, ssrSwitch_, "SSR T.SW");
  }
  control_->BindDigitalInNamed(5, widenerSwitch_, "Widener T.SW");
  control_->BindDigitalInNamed(6, selvedgeSwitch_, "SelvedgeOp T.SW");
  control_->BindDigitalOutNamed(1, frame_.downOutput, "Roll down");
  control_->BindDigitalOutNamed(2, words.widener, "Widener");
  control_->BindDigitalOutNamed(3, selvedgeOpener_, "SelvEdgeOpener");
}

// Settings and questions

bool MovingRoll::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"EncoderScaling",
       [](MovingRoll& self, TWFvalues all) { self.frame_.motor->SetConfig("EncoderScaling", all); }},
      {"SetPoint", [](MovingRoll& self, TWFvalues all) { self.control_->SetConfig("SetPoint", all); }},
      {"Run", [](MovingRoll& self, TWFvalues all) { self.control_->SetConfig("Run", all); }},
      {"ComputeReturnSpeed", Member<&MovingRoll::ComputeReturnSpeed>},
  };
  ConfigureOrIgnore(keys, name, values);
  return false;
}

void MovingRoll::ComputeReturnSpeed(double metresPerSecond) {
  if (metresPerSecond > 0) frame_.returnSpeed = metresPerSecond * 1000 * 60 / RollFrame::mmPerRevolution;
  frame_.readings.jobSpeed = WholePart(metresPerSecond * 3600);  // m/h
  Log(logAlways, "r/min: %.3f", frame_.returnSpeed.load());
}

MovingRoll::Traces MovingRoll::SpeedTraces() const {
  return {frame_.Axis().speed, frame_.Axis().position, modes_.SelectorIndex(), modes_.SelectorResult(),
          frame_.readings.compensationSpeed};
}

bool MovingRoll::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage,
       [](MovingRoll& self, TWFanswer& out) { return Tell(out, self.Message(infoErrorMessage)); }},
      {infoWarningMessage,
       [](MovingRoll& self, TWFanswer& out) { return Tell(out, self.Message(infoWarningMessage)); }},
      {"CompSpeedParms",
       [](MovingRoll& self, TWFanswer& out) {
         const Traces now = self.SpeedTraces();
         return out.Set(
             {now.speed, now.position, now.selectorIndex, now.selectorResult, now.compensationSpeed});
       }},
      {"ELdata",
       [](MovingRoll& self, TWFanswer& out) {
         const RollReadings& now = self.Readings();
         return out.Set({now.tension, now.controllerOutput, now.jobSpeed});
       }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

std::string MovingRoll::Message(std::string_view question) const {
  const RollFrame::Error error = frame_.error;
  if (error != RollFrame::noError && question == infoErrorMessage) {
    return std::string(TWFdrv_TableText(errorRows, error));
  }
  return IsReady(*frame_.motor) ? "" : NamedMessageOf(*frame_.motor, question);
}

bool MovingRoll::ResetFault() {
  frame_.motor->ResetFault();
  if (edgeUnit_.Motor() != nullptr) edgeUnit_.Motor()->ResetFault();
  return true;
}

bool MovingRoll::SetError(int code, int sub1, int sub2, int sub3) {
  // Axis 0 stands for the axis of the drive, so TWFdrv::SetError stores the code only there. But
  // RollLift::WatchPosition looks for the code in this word.
  axes[0].errorCode = code;
  return TWFdrv::SetError(code, sub1, sub2, sub3);
}

// Requests

void MovingRoll::HandLimitsOver() {
  for (const auto word :
       {&TWFaxis::encoderRefresh, &TWFaxis::minPosition, &TWFaxis::maxPosition, &TWFaxis::minJogSpeed,
        &TWFaxis::maxJogSpeed, &TWFaxis::currentLimit, &TWFaxis::timeout}) {
    frame_.Axis().*word = (axes[0].*word).load();
  }
  axes[0].errorCode = 0;
}

// The base's functions (TWFdrv) give a request for axis 0 to the roll's drive, because SetUpAxis has called
// ForwardAxis. When a request leaves a value out (keepValue), the value of this driver's axis counts, not
// that of the drive.
void MovingRoll::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc,
                     std::int32_t dec) {
  if (!on) return TWFdrv::Jog(axis, on, direction, speed, acc, dec);
  HandLimitsOver();
  const TWFaxis& own = axes[0];
  TWFdrv::Jog(axis, on, GivenOr(direction, own.jogDirection), GivenOr(speed, own.jogSpeed),
              GivenOr(acc, own.jogAcc), GivenOr(dec, own.jogDec));
}

bool MovingRoll::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                      std::int32_t dec, std::int32_t extra) {
  if (mode != moveStop) HandLimitsOver();
  const TWFaxis& own = axes[0];
  return TWFdrv::Move(axis, mode, target, GivenOr(speed, own.moveSpeed), GivenOr(acc, own.moveAcc),
                      GivenOr(dec, own.moveDec), GivenOr(extra, own.moveExtra));
}

void MovingRoll::Home(int axis, std::int32_t value1, std::int32_t value2) {
  // A position for the motor of the E+L unit, in that motor's units. The motor only jogs, so any number will
  // do.
  constexpr std::int32_t edgeUnitPosition = 100;
  // `own` is axis 0 of this driver, and `frame_.Axis()` the axis of the roll's drive.
  HandLimitsOver();
  const TWFaxis& own = axes[0];
  frame_.Axis().homeAcc = own.homeAcc.load();
  frame_.Axis().homeDec = own.homeDec.load();
  TWFdrv::Home(axis, GivenOr(value1, own.homeValue1), GivenOr(value2, own.homeValue2));
  // The motor of the E+L unit, which controls the media's edges and tension, now counts its position anew. It
  // does not turn for that: the place where it stands gets this position.
  if (edgeUnit_.Motor() != nullptr) edgeUnit_.Motor()->SetConfig("HomePosition", {edgeUnitPosition});
}

void MovingRoll::Torque(int axis, bool on, int /*direction*/, std::int32_t /*torque*/,
                        std::int32_t /*ramp*/) {
  if (!on) return;
  // A request for a torque always ends a running jog. But the torque itself is not passed on to the drive.
  // Instead the drive gets a request of a kind that it does not know. The drive refuses this request, so
  // whoever waits for the torque learns that it has failed.
  Jog(axis, false, keepValue, keepValue, keepValue, keepValue);
  RequestOwn(axis);
}

// The cycle

void MovingRoll::Process() {
  // The keypad has one selector for each mode: swing to and fro, and follow the belt. With both on, the sum
  // is 3, which is neither mode. The roll then rests.
  const std::uint8_t mode = Plotter.buttons.rollPendulum + 2 * Plotter.buttons.rollAuto;
  words.mode = mode;
  // A selected mode can become active only while the roll is down. Until the mode is active, its LED
  // (`movingRoll`) shows that the mode waits.
  Plotter.leds.movingRoll = mode == rollOff ? ledOff : mode == words.activeMode ? ledOn : ledModeWaits;
  CheckUnit();
  axes[0].refDone = frame_.Axis().refDone.load();
  axes[0].homeInput = frame_.Axis().homeInput.load();
  // Logs when the roll is switched on or off or its mode changes. A new mode may also make the motor of the
  // E+L unit (`edgeUnit_`) stand or follow the media. This unit controls the media's edges and tension.
  HandleChanges();
  // A press of a button resets the fault of the motor that the button moves. The E+L unit (`edgeUnit_`) is
  // also called the widener, so the widener's buttons move its motor.
  const auto& buttons = Plotter.buttons;
  rollReset_.Follow(*frame_.motor, buttons.rollForward != 0 || buttons.rollReverse != 0);
  if (TWFdrv* const motor = edgeUnit_.Motor().get()) {
    widenerReset_.Follow(*motor, buttons.widenerForward != 0 || buttons.widenerReverse != 0);
  }

  lift_.Step();
  // The LED `pressureRoll` is for the roll itself, not for its mode. While the roll is wanted but not sent
  // down, for example after a halt has lifted it, this LED shows that the roll waits.
  const std::uint8_t isWanted = words.pressureRoll;
  Plotter.leds.pressureRoll = isWanted == 0 ? ledOff : isWanted == frame_.downOutput ? ledOn : ledRollWaits;
  // The selvedge opener is another device for the media's edges, and has motors of its own.
  RunSelvedgeOpener();
  // Raises an error when the roll was sent up and its sensor does not show it there in time. Also ends the
  // error of a late roll that has arrived.
  lift_.WatchPosition();

  if (frame_.belt != nullptr) {
    RollReadings& readings = frame_.readings;  // for the graph and for GetInfo
    readings.holdUp = words.holdUp.load();     // the roll has gone up by itself, and stays up
    edgeUnit_.ReadButtons();
    modes_.Step();
    // `speedFactor` is the belt's speed in m/s for each rpm of its motor, and the reading is in m/min.
    readings.beltSpeed = WholePart(frame_.BeltSpeed() * Plotter.belt.speedFactor * 60);
    readings.speedDifference = readings.beltSpeed - readings.rollSpeed;
    edgeUnit_.Step();
  }
  Plotter.SEncoderPosition = axes[0].position = frame_.Axis().position.load();
}

void MovingRoll::CheckUnit() {
  // The heater's solid-state relay (SSR) has two inputs: `ssrReady_` is 1 while the relay is ready, and
  // `ssrSwitch_` is 1 while it is cool.
  constexpr int notReadyMs = 2000, hotMs = 1500;
  if (frame_.error == RollFrame::noError) {
    if (ssrNotReady_.TickIfEnabled(ssrReady_ == 0, notReadyMs)) frame_.Raise(RollFrame::ssrFailure);
    if (ssrHot_.TickIfEnabled(ssrSwitch_ == 0, hotMs)) frame_.Raise(RollFrame::thermalSwitchOff);
    CheckTemperature();
    edgeUnit_.Check();
  } else if (ssrSwitch_ != 0 && (edgeUnit_.IsReady() || !RollEdgeUnit::IsConfigured())) {
    // Whatever the error was, even that of a late roll, it ends as soon as the relay is cool and the E+L
    // unit, if there is one, is ready. An error that stayed would keep the checks above from running. If the
    // relay is still not ready (`ssrReady_`), its error is raised again after 2 s.
    frame_.error = RollFrame::noError;
  }
  axes[0].ready = frame_.error == RollFrame::noError && IsReady(*frame_.motor);
  axes[0].fault = frame_.Axis().fault.load();
  CheckSelvedgeOpener();
}

void MovingRoll::ButtonReset::Follow(TWFdrv& motor, bool isPressed) {
  constexpr int longestResetMs = 500;
  // A press that may not move the motor does not reset it either, nor does a press under an open error box.
  const bool moves = button_.MayMove(isPressed, RollFrame::IsHalted()) && !ErrorBoxOpen;
  // Only the first cycle of a press resets the motor. `isServed_` tells the later cycles that this was done.
  if (moves && !std::exchange(isServed_, true)) motor.ResetFault();
  isServed_ = moves;
  // A fault that is still there after this time was not reset.
  if (faultStays_.TickIfEnabled(moves && motor.axes[0].fault != 0, longestResetMs)) {
    motor.SetError(errorDriverFault);
  }
}

void MovingRoll::CheckTemperature() {
  constexpr int lowest = 50, highest = 700;  // 0.1 °C, whatever the set point is
  constexpr int tooColdMs = 5000, tooHotMs = 1000;
  TWFparm& setPoint = Parm("Status.PressureRollTemperatureSetpoint");  // in °C
  const bool heats = setPoint.GetInt() > 0;
  const int temperature = words.temperature;
  const bool isTooCold = tooCold_.TickIfEnabled(heats && temperature < lowest, tooColdMs);
  const bool isTooHot = tooHot_.TickIfEnabled(heats && temperature > highest, tooHotMs);
  if (!isTooCold && !isTooHot) return;
  if (isTooHot)
    Log(logAlways, "PressureRoll Temperature=%d, Setpoint=%d", temperature / 10, setPoint.GetInt());
  frame_.Raise(isTooHot ? RollFrame::overTemperature : RollFrame::sensorFault);
  // The set point stays 0 until somebody chooses another. So the heater stays off, and its temperature is not
  // checked.
  setPoint.SetInt(0);
  control_->SetConfig("SetPoint", {0});
  control_->SetConfig("Run", {0});
}

void MovingRoll::CheckSelvedgeOpener() {
  constexpr int hotMs = 500;
  if (!Parm("Status.WidenerSelvedgesPresent").IsOn()) return;
  const bool runs = selvedgeOpener_ != 0;
  // The thermal switch `selvedgeSwitch_` is 1 while the opener's motors are cool. The error is raised only
  // once for each time that the opener runs.
  if (!runs) hasSelvedgeFailed_ = false;
  if (!selvedgeHot_.TickIfEnabled(runs && selvedgeSwitch_ == 0 && !hasSelvedgeFailed_, hotMs)) return;
  hasSelvedgeFailed_ = true;
  SetError(errorDriver, RollFrame::selvedgeFailure);
}

void MovingRoll::HandleChanges() {
  const std::uint8_t pressureRoll = words.pressureRoll, mode = words.mode, activeMode = words.activeMode;
  if (std::exchange(logged_.pressureRoll, pressureRoll) != pressureRoll) {
    Log(logAlways, "Plotter.Introduction.PressureRoll=%d", pressureRoll);
  }
  if (mode == logged_.mode && activeMode == logged_.activeMode) return;
  logged_.mode = mode;
  logged_.activeMode = activeMode;
  Log(logAlways, "Plotter.Introduction.SelectedMode=%d, Plotter.Introduction.PrevIntroductionActiveMode=%d",
      mode, activeMode);
  // When the pendulum is selected, the motor of the E+L unit is stopped. It can follow the media again as
  // soon as the roll has left its former mode, and RollModes::Rest runs. With both selectors on (mode 3)
  // nothing changes here.
  if (mode == rollPendulum) edgeUnit_.Stand();
  if (mode == rollOff || mode == rollFollows) edgeUnit_.FollowMedia();
}

void MovingRoll::RunSelvedgeOpener() {
  constexpr int slowestFeed = 5;  // rpm of the belt's motor; a slower belt counts as standing
  if (!Parm("Status.WidenerSelvedgesPresent").IsOn()) return;
  // During a feed the belt jogs, which means that it runs until it is stopped. The opener can run in a
  // feed without the pendulum, and in a job with any mode of the roll.
  const bool isFed = frame_.BeltSpeed() > slowestFeed && frame_.IsBeltJogging() && words.mode != rollPendulum;
  const bool isActive = isFed || CurrentJob.isAtWork;
  selvedgeOpener_ = isActive && Parm("Status.WidenerELCentering").IsOn() && !CurrentJob.testDrawRunning;
  // The output for the centering is inverted: it is off while the keypad's switch for the centering is on
  // during a feed or a job, and on at all other times.
  edgeUnit_.EnableCentering(!(isActive && Plotter.buttons.centering != 0));
}
