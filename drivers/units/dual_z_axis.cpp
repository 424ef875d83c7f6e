#include "drivers/units/dual_z_axis.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <utility>

#include "drivers/controllers/msa501.h"
#include "drivers/drives/mkt.h"
#include "frameworklib/core/log/logger.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"
#include "platform/number.h"

namespace {

// The driver's own error, as a sub-code of errorDriver.
constexpr int encodersMismatch = 1;
constexpr TWFerrorRow errorRows[] = {{encodersMismatch, "$u|Encoders mismatch", errorContinueButton}};

// Milliseconds between two positions that the motors tell, in motion and at rest.
constexpr int refreshInMotion = 10, refreshAtRest = 250;

/// All parts, in the order in which they are asked what is wrong. The first part that is not ready answers.
constexpr DualZaxis::Axis sensorsFirst[] = {DualZaxis::sensor1, DualZaxis::sensor2, DualZaxis::motor1,
                                            DualZaxis::motor2};

/// Makes the motor of one end of the beam. `line` is the gateway's CAN line to that end, 0 or 1. The motor is
/// node 1 there, and its errors belong to the unit 113 or 213.
std::shared_ptr<MKT> CreateMotor(int line) {
  const std::shared_ptr<MKT> motor = MKT::Create(fmt::format("Z{} Motor", line + 1), 100 * line + 113,
                                                 fmt::format("tarn_iob:1->can{}:1", line));
  TWFaxis& axis = motor->axes[0];
  axis.timeout = 20'000;  // ms
  // The drive learns at its start how often it has to send its position, and may refuse a change later. So it
  // starts with the short time that a motion needs. At rest SetEncoderRefresh asks for a longer time.
  axis.encoderRefresh = refreshInMotion;
  // Speeds are in rpm, and ramps in rpm per second.
  axis.jogSpeed = 100;
  axis.moveSpeed = 300;
  axis.jogAcc = axis.jogDec = axis.moveAcc = axis.moveDec = 500;
  motor->BindAxisOutput("Halt", Plotter.emergencyHalt);
  motor->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-Z-02.ccr"});
  motor->SetConfig("EncoderScaling", {1, 125});  // one revolution has 125 units of the position
  motor->SetConfig("PositionWindow", {3, 10});   // a target is reached within 3 units of it for 10 ms
  // KeepPower decides how long both motors keep their power. With 0 the drive adds no time of its own to
  // that.
  motor->SetConfig("PowerTimeout", {0});
  // This is the drive's usual homing method, by its number in the CiA 402 profile, and would turn the motor.
  // DualZaxis homes by HomeFrom, which gives the motor a new position without turning it. For that moment
  // HomeFrom sets another method, and then gives the drive this one back.
  motor->SetConfig("HomingMethod", {1});
  return motor;
}

/// Makes the position sensor of one end of the beam. `line` is the gateway's CAN line to that end, 0 or 1.
/// The sensor is node 5 there, and its errors belong to the unit 105 or 205.
TWFdrvPtr CreateSensor(int line) {
  const TWFdrvPtr sensor = MSA501::Create(fmt::format("Z{} Encoder", line + 1), 100 * line + 105,
                                          fmt::format("tarn_iob:1->can{}:5", line));
  // This setting asks for the resistor at the end of the CAN line. The sensor's driver accepts the setting,
  // but does not switch the resistor.
  sensor->SetConfig("Bus_Terminator", {1});
  sensor->axes[0].encoderRefresh = refreshInMotion;
  return sensor;
}

}  // namespace

DualZaxis::DualZaxis(std::string_view name, int id)
    : CompositeDriver(name, id),
      automationLog_(TWFlogger::RegisterChannel("Automat")),
      mainLog_(TWFlogger::RegisterChannel("MainApp")) {
  UseAxis(joint);
  // The parts are in the order of their axes: first both motors, then both sensors. Each motor's axis here
  // stands for axis 0 of the motor's own driver, and shares its requests. A sensor takes no requests, so
  // Publish only copies what its driver shows.
  for (int side = 0; side < 2; ++side) {
    parts_[side] = motors_[side] = AddPart(CreateMotor(side));
    parts_[2 + side] = AddPart(CreateSensor(side));
    ForwardAxis(motor1 + side, parts_[side], 0);
  }
  RegisterErrors("$u|<Driver error>", errorRows);
}

DualZaxis::Motors DualZaxis::MotorsOf(int axis) const {
  // The motors are the first two parts.
  if (axis == joint) return Motors(parts_).first(2);
  return axis == motor1 || axis == motor2 ? Motors(parts_).subspan(axis - motor1, 1) : Motors();
}

long long DualZaxis::Distance(Axis a, Axis b) const {
  return std::abs(std::int64_t{Position(a)} - Position(b));
}

bool DualZaxis::DoSensorsDiffer() const {
  return Distance(sensor1, sensor2) > Parm("Motion.CarriageHeight.MaxEncodersDelta").GetInt();
}

// The technician's commands, and questions

bool DualZaxis::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"HomePosition", [](DualZaxis& self) { self.HomeBothFrom(sensor1, sensor2); }},
      {"Initialize", [](DualZaxis& self) { self.ZeroSensors(); }},
      {"HomeFromE1", [](DualZaxis& self) { self.HomeBothFrom(sensor1, sensor1); }},
      {"HomeFromE2", [](DualZaxis& self) { self.HomeBothFrom(sensor2, sensor2); }},
      {"M1_Home", [](DualZaxis& self) { self.HomeFrom(motor1, sensor1); }},
      {"M1_HomeFromE2", [](DualZaxis& self) { self.HomeFrom(motor1, sensor2); }},
      {"M1_MoveToM2", [](DualZaxis& self) { self.Align(motor1, motor2); }},
      {"M2_Home", [](DualZaxis& self) { self.HomeFrom(motor2, sensor2); }},
      {"M2_HomeFromE1", [](DualZaxis& self) { self.HomeFrom(motor2, sensor1); }},
      {"M2_MoveToM1", [](DualZaxis& self) { self.Align(motor2, motor1); }},
      {"E1_Zero", [](DualZaxis& self) { self.Preset(sensor1, 0); }},
      {"E1_CopyFromE2", [](DualZaxis& self) { self.Preset(sensor1, self.Position(sensor2)); }},
      {"E2_Zero", [](DualZaxis& self) { self.Preset(sensor2, 0); }},
      {"E2_CopyFromE1", [](DualZaxis& self) { self.Preset(sensor2, self.Position(sensor1)); }},
  };
  ConfigureOrIgnore(keys, name, values);
  return false;
}

void DualZaxis::HomeFrom(Axis motor, Axis sensor) {
  motors_[motor - motor1]->HomeFrom(parts_[sensor - motor1]);
}

void DualZaxis::HomeBothFrom(Axis first, Axis second) {
  HomeFrom(motor1, first);
  HomeFrom(motor2, second);
}

void DualZaxis::Preset(Axis sensor, std::int32_t position) {
  Part(sensor).SetConfig("Value", {position});
}

/// Sets both sensors to zero where they are. While only one of them tells its new position, they seem to
/// differ. So they are not compared until both have had the time to tell it.
void DualZaxis::ZeroSensors() {
  constexpr int longestUntilToldMs = 100;
  comparesFrom_ = std::numeric_limits<std::int64_t>::max();
  for (const Axis sensor : {sensor1, sensor2}) Preset(sensor, 0);
  comparesFrom_ = plat::ticks_ms() + longestUntilToldMs;
}

void DualZaxis::Align(Axis motor, Axis other) {
  TWFauto_Move(plat::forever, shared_from_this(), motor, moveAbsolute, Position(other), keepValue, keepValue,
               keepValue, keepValue);
}

bool DualZaxis::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, [](DualZaxis& self, TWFanswer& out,
                            int axis) { return Tell(out, self.Message(infoErrorMessage, axis)); }},
      {infoWarningMessage, [](DualZaxis& self, TWFanswer& out,
                              int axis) { return Tell(out, self.Message(infoWarningMessage, axis)); }},
      {"Slants", [](DualZaxis& self) { return self.hasMismatch_.load(); }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

std::string DualZaxis::Message(std::string_view question, int axis) const {
  if (axis >= motor1 && axis <= sensor2) return MessageOf(Part(axis), question);
  // Here `axis` is the joint axis, which speaks for the whole beam. A mismatch of the sensors is its first
  // error. After that the first part that is not ready answers, so the order of `sensorsFirst` decides which
  // trouble the operator reads of.
  if (hasMismatch_ && question == infoErrorMessage) {
    return std::string(TWFdrv_TableText(errorRows, encodersMismatch));
  }
  for (const Axis part : sensorsFirst) {
    if (!IsReady(Part(part))) return NamedMessageOf(Part(part), question);
  }
  return {};
}

bool DualZaxis::ResetFault() {
  // Only a motor's drive knows whether the motor needs a reset. So both motors are reset even when they are
  // ready.
  for (const Axis part : sensorsFirst) {
    if (part == motor1 || part == motor2 || !IsReady(Part(part))) Part(part).ResetFault();
  }
  return true;
}

// Requests

void DualZaxis::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc,
                    std::int32_t dec) {
  if (MotorsOf(axis).empty()) return FailAtOnce(errorJogNotStarted);  // this is the axis of a sensor
  // When there is no joint jog to end, the motors need no request. The base's function then ends the caller's
  // wait at once, because axis 0 has no jog of its own.
  if (axis == joint && !on && !IsJogging(joint)) return TWFdrv::Jog(joint, false, direction, speed, acc, dec);
  if (axis == joint && !on && !isJoint_) {
    // Only one of the motors jogs, so only this motor has to stop. EndJointJog would also move the other
    // motor, to the same height.
    for (const TWFdrvPtr& motor : MotorsOf(joint)) motor->Jog(false, direction, speed, acc, dec);
  } else {
    PassJogOn(axis, on, direction);
  }
  // Await does not wait here. It ties those who wait for axis 0 to the motors of this request.
  Await(axis);
}

void DualZaxis::PassJogOn(int axis, bool on, int direction) {
  TWFlogger::Printf(automationLog_, "Jog !run && exec[a].jog=%d", IsJogging(axis));
  isJoint_ = axis == joint;  // WatchSensors lets the sensors differ after a request to one motor alone
  if (on && axis == joint) {
    {
      const std::scoped_lock lock(jogMutex_);
      waitingDirection_ = direction;
      isJogWaiting_ = true;
    }
    return StartJointJogWhenFree();
  }
  // From here on, the request begins the jog of a single motor, or ends a jog.
  DropWaitingJog();
  if (on) return StartJog(axis, direction);
  // When the release names no direction (keepValue), the direction of the running jog counts.
  if (axis == joint) return EndJointJog(GivenOr(direction, Part(motor1).axes[0].jogDirection));
  TWFlogger::Printf(automationLog_, "Stop%d", axis);
  Part(axis).Jog(false, direction, keepValue, keepValue, keepValue);
}

void DualZaxis::StartJog(int axis, int direction) {
  SetEncoderRefresh(refreshInMotion);
  // The limits of the beam hold for both motors, even when only one of them jogs. The motors keep these
  // limits for later moves to a position, because Move sets none.
  for (const TWFdrvPtr& motor : MotorsOf(joint)) {
    motor->axes[0].minPosition = axes[joint].minPosition.load();
    motor->axes[0].maxPosition = axes[joint].maxPosition.load();
  }
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->Jog(true, direction, keepValue, keepValue, keepValue);
}

void DualZaxis::StartJointJogWhenFree() {
  const std::scoped_lock lock(jogMutex_);
  if (!isJogWaiting_ || IsMoving(joint) || IsRequested(joint, TWFmotion::home)) return;
  StartJog(joint, waitingDirection_);
  // This word is cleared last, so that IsRequested tells of the jog all the time.
  isJogWaiting_ = false;
}

void DualZaxis::DropWaitingJog() {
  const std::scoped_lock lock(jogMutex_);
  isJogWaiting_ = false;
}

void DualZaxis::EndJointJog(int direction) {
  constexpr std::int32_t wayToStop = 8;  // in units of the motors' position, 125 of which are a revolution
  if (!IsJogging(joint)) return;         // DropWaitingJog has already ended a jog that was only waiting
  const std::int32_t lowest = axes[joint].minPosition, highest = axes[joint].maxPosition;
  auto target = plat::clamp_to_integer<std::int32_t>(
      static_cast<double>(Position(motor1)) + (direction == directionForward ? wayToStop : -wayToStop));
  // When both limits are equal, the axis has no limits.
  if (lowest != highest) target = std::min(std::max(target, lowest), highest);
  // The request of a move also withdraws the jog.
  for (const TWFdrvPtr& motor : MotorsOf(joint)) {
    motor->Move(moveAbsolute, target, keepValue, keepValue, keepValue, keepValue);
  }
}

bool DualZaxis::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                     std::int32_t dec, std::int32_t extra) {
  TWFlogger::Printf(
      mainLog_,
      "ZMove START: ABS_E 1=%d, ABS_E 2=%d, delta ABS_E =%lld, RT_ENC 1=%d, RT_ENC 2=%d, delta RT_ENC=%lld",
      Position(sensor1), Position(sensor2), Distance(sensor1, sensor2), Position(motor1), Position(motor2),
      Distance(motor1, motor2));
  // The axis of a sensor has no motor. An axis that is not ready takes no move, but can still be stopped.
  if (MotorsOf(axis).empty() || (axes[axis].ready == 0 && mode != moveStop)) {
    FailAtOnce(errorMoveNotStarted);
    return false;
  }
  DropWaitingJog();
  SetEncoderRefresh(refreshInMotion);
  isJoint_ = axis == joint;  // WatchSensors lets the sensors differ after a request to one motor alone
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->Move(mode, target, speed, acc, dec, extra);
  // Await does not wait here. It ties those who wait for axis 0 to the motors of this request.
  Await(axis);
  return true;
}

void DualZaxis::Home(int /*axis*/, std::int32_t /*value1*/, std::int32_t /*value2*/) {
  // The motors get at least this time to take over their positions, even if they are done sooner.
  constexpr int leastHomingMs = 800;
  // The whole homing has the mandate of its caller, so after a stop none of its later steps begins.
  const TWFmandate::Scope scope;
  // Both log lines tell by how much the sensors differed before the homing.
  const long long difference = Distance(sensor1, sensor2);
  const auto log = [&](const char* moment) {
    TWFlogger::Printf(mainLog_, "ZHome %s: ABS_E 1=%d, ABS_E 2=%d, delta ABS_E =%lld", moment,
                      Position(sensor1), Position(sensor2), difference);
  };
  log("START");
  if (!AreSensorsReady() || DoSensorsDiffer()) {
    // The error is raised while this request is under way, so that whoever waits for the homing learns of it.
    const Ticket ticket = RequestOwn(joint);
    AreSensorsReady() ? SetError(errorDriver, encodersMismatch) : SetError(errorHomeNotStarted);
    return Finish(joint, ticket);
  }

  DropWaitingJog();
  // From here to the end of this function `homingCallers_` is above 0. Meanwhile FollowOperation lets nobody
  // go who waits for axis 0 (`joint`), because the jog that wakes the motors belongs to the homing.
  homingCallers_.fetch_add(1);
  HomeBothFrom(sensor1, sensor2);
  // Await does not wait here. It ties those who wait for axis 0 to both motors.
  Await(joint);
  plat::sleep_ms(leastHomingMs);
  // The jog that wakes the motors ends with a move to a place near the position of motor 1. Motor 1 has its
  // correct position only when the homing is over, so the jog has to wait for that.
  if (TWFauto_WaitAllAxes(plat::forever, {parts_[0], parts_[1]}) == axisDone) WakeMotors();
  log("END");
  homingCallers_.fetch_add(-1);
}

void DualZaxis::WakeMotors() {
  // The steps wait for 100 ms, jog for 500 ms, and then give the motors 400 ms to end the jog.
  struct Step {
    const char* text;         // for the log
    std::optional<bool> jog;  // true begins the jog, false ends it; an empty value only waits
    int ms;                   // the time until the next step
  };
  static constexpr Step steps[] = {
      {"Forced Z JOG after Home to enable Axor motors...", std::nullopt, 100},
      {"Forced Z JOG 1 ON", true, 500},
      {"Forced Z JOG 1 OFF", false, 400},
  };
  for (const auto& [text, jog, ms] : steps) {
    const bool beginsJog = jog == true, endsJog = jog == false;
    // After a stop the jog no longer begins. But the last step ends a jog that still runs, even after a stop.
    if (!endsJog && !TWFmandate::Current().Holds()) return;
    TWFlogger::Printf(automationLog_, "%s", text);
    if (beginsJog || (endsJog && IsJogging(joint))) PassJogOn(joint, beginsJog, directionForward);
    plat::sleep_ms(ms);
  }
}

void DualZaxis::Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) {
  if (on) DropWaitingJog();
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->Torque(on, direction, torque, ramp);
  if (on) Await(axis);
}

void DualZaxis::Stop(int axis) {
  DropWaitingJog();
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->Stop(0);
}

void DualZaxis::StopWith(int axis, std::int32_t position) {
  DropWaitingJog();
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->StopWith(position);
}

void DualZaxis::Abandon(int axis) {
  DropWaitingJog();
  for (const TWFdrvPtr& motor : MotorsOf(axis)) motor->Abandon(0);
  // A joint jog that was still waiting has given the motors no request that could fail. So the request to
  // axis 0 is given up as well, and whoever waits for the jog learns that it has failed.
  if (axis == joint) TWFdrv::Abandon(joint);
}

void DualZaxis::SetEncoderRefresh(std::int32_t ms) {
  for (const TWFdrvPtr& motor : MotorsOf(joint)) motor->axes[0].encoderRefresh = ms;
}

void DualZaxis::Await(int axis) {
  awaited_ = axis;
  RequestOwn(joint);
}

bool DualZaxis::IsRequested(int axis, TWFmotion motion) const {
  if (axis == joint && motion == TWFmotion::jog && isJogWaiting_) return true;
  return std::ranges::any_of(MotorsOf(axis),
                             [&](const TWFdrvPtr& motor) { return motor->IsRequested(0, motion); });
}

// The cycle

void DualZaxis::Process() {
  WatchSensors();
  Publish();
  if (isJogWaiting_) StartJointJogWhenFree();
  const bool isBusy = IsBusy(joint);
  // When one motor has a fault or the sensors differ too much, both motors have to stop. That is what
  // RequestAxisReset does: in spite of its name it resets no fault, but has the drive stop its motion.
  if (isBusy && (axes[joint].fault != 0 || hasMismatch_)) {
    for (const TWFdrvPtr& motor : MotorsOf(joint)) motor->RequestAxisReset(0);
  }
  const bool wasBusy = std::exchange(wasBusy_, isBusy);
  if (wasBusy && !isBusy) SetEncoderRefresh(refreshAtRest);
  KeepPower(isBusy, wasBusy);
  StartTogether();
  FollowOperation();
}

void DualZaxis::KeepPower(bool isBusy, bool wasBusy) {
  // The motors keep their power for this time after a motion. Both lose it in the same cycle, so that later
  // neither has to wait for the other to power up.
  constexpr int restMs = 500;
  if (isBusy) keepsPower_ = true;
  if (rest_.TickIfEnabled(!isBusy, restMs)) keepsPower_ = false;
  for (const TWFdrvPtr& motor : MotorsOf(joint)) {
    motor->axes[0].power = keepsPower_;
    // A motor that is held back begins no request. Both are held back at rest, and in the first cycle of a
    // new motion, because its caller may have given only one of them the request by then.
    motor->axes[0].isHeldBack = !(isBusy && wasBusy);
  }
}

/// If one end of the beam began a joint move before the other, the beam would slant. So each motor powers up
/// and gets ready, but then waits here (DelayStart) until the other is ready as well. When one motor cannot
/// begin a joint motion, the other does not do it alone.
void DualZaxis::StartTogether() {
  const auto isAny = [this](MKT::Start start) {
    return std::ranges::any_of(motors_, [=](const auto& motor) { return motor->GetStart() == start; });
  };
  const bool canBegin = isAny(MKT::Start::ready) && !isAny(MKT::Start::preparing);
  // A motor that is done with an error, while the other could begin, has failed to begin the joint motion.
  const bool hasOneFailed = canBegin && isJoint_ && std::ranges::any_of(motors_, [](const auto& motor) {
                              return motor->Outcome(0).value_or(0) != 0;
                            });
  for (const std::shared_ptr<MKT>& motor : motors_) {
    motor->DelayStart(!canBegin || hasOneFailed);
    // RequestAxisReset stops the motor that could begin, and the motor's request fails.
    if (hasOneFailed) motor->RequestAxisReset(0);
  }
}

void DualZaxis::WatchSensors() {
  // Just after both sensors were set to zero, one of them may still show its old position. So they are not
  // compared before `comparesFrom_`.
  if (!AreSensorsReady() || plat::ticks_ms() < comparesFrom_) return;
  const bool differ = isJoint_ && DoSensorsDiffer();
  // The error is raised only once, when the mismatch begins.
  if (hasMismatch_.exchange(differ) || !differ) return;
  Log(logAlways, "e1=%d, e2=%d, delta=%lld", Position(sensor1), Position(sensor2),
      Distance(sensor1, sensor2));
  SetError(errorDriver, encodersMismatch);
}

void DualZaxis::Publish() {
  bool isReady = !hasMismatch_;
  // `sensorsFirst` has all motors and sensors. Their order does not matter here.
  for (const Axis axis : sensorsFirst) {
    axes[axis].position = Position(axis);
    axes[axis].ready = IsReady(Part(axis));
    isReady = isReady && axes[axis].ready != 0;
  }
  const TWFaxis &first = Part(motor1).axes[0], &second = Part(motor2).axes[0];
  axes[motor1].refDone = first.refDone.load();
  axes[motor2].refDone = second.refDone.load();
  axes[motor1].fault = first.fault.load();
  axes[motor2].fault = second.fault.load();
  axes[joint].position = first.position.load();
  axes[joint].ready = isReady;
  axes[joint].fault = first.fault != 0 || second.fault != 0;
  axes[joint].refDone = first.refDone != 0 && second.refDone != 0;
}

void DualZaxis::FollowOperation() {
  // Axis 0 (`joint`) has no motor of its own. So Await gives it a request of the kind `own`, for which the
  // callers wait, and this function ends that request when the motors are done. The ticket of the request is
  // read before the outcomes of the motors. Otherwise a newer request could come in between, and would be
  // ended by the outcomes of the motion before it.
  const Ticket ticket = CurrentRequest(joint, TWFmotion::own).ticket;
  if (ticket == 0) return;  // nobody has to wait for axis 0
  const auto noteError = [&](int code) {
    // Axis 0 keeps the first error. But "halted" gives way to any other error, because the halt may only be
    // this driver's answer to that error.
    const int before = axes[joint].errorCode;
    if (code != 0 && (before == 0 || before == errorDriverHalted)) StoreError(joint, code);
  };
  if (hasMismatch_) noteError(errorDriver);

  const int axis = awaited_;  // the axis that the last request was for
  // A homing is not done before the function Home has ended. A joint jog that still waits has not even begun.
  bool isDone = homingCallers_ == 0 && !isJogWaiting_;
  for (const TWFdrvPtr& motor : MotorsOf(axis)) {
    // A motor has an outcome as soon as nobody has to wait for it any more. With a jog this is so when the
    // jog has begun.
    const std::optional<int> outcome = motor->Outcome(0);
    noteError(outcome.value_or(0));
    isDone = isDone && outcome;
  }
  if (!isDone) return;
  // All motors have their outcome, so whoever waits for axis 0 is let go. A jog that has only begun goes on,
  // and may still fail. So the request itself stays open until no motor is busy any more, and Finish ends it
  // then.
  IsBusy(axis) ? LetWaitersGo(joint, ticket) : Finish(joint, ticket);
}
