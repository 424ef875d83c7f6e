// What passes between the motion unit and the machine in every cycle.

#include <algorithm>
#include <tuple>

#include "drivers/legacy/motion_plc.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/core/app.h"
#include "model/codes/machine_keys.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"

using namespace motion_unit;

namespace {

constexpr int pressureRollLoweringMs = 1500;

}  // namespace

void Legacy_Motion_PLC::Process() {
  ReadInputs();
  if (device->connected) RunEncoderRead();
  ReadButtons();
  RunPressureRoll();
  RunMovingRoll();
  // The output of the wiper's jog would stay on, and the wiper go on when the unit may move again.
  if (Plotter.emergencyHalt != 0) Plotter.wiper.jog = 0;
  wiperCycle_.Run();
  wiperMove_.Run();
  RunBeeper();
  for (int axis = axisX; axis <= axisWiper; ++axis) RunAxis(axis);
  WriteOutputs();
  TransmitUnitParameters();
  HandleUnitError();
}

// Plain signals

void Legacy_Motion_PLC::ReadInputs() {
  using namespace status;
  static constexpr Wire inputs[] = {
      {emergency, Plotter.emergencyHalt},
      {safetyDevicesOff, Plotter.motionUnit.safetyDevicesOff},
      {thermalSwitch, Plotter.thermalSwitch},
      {xHomeSensor, Plotter.x.home},
      {xMinLimit, Plotter.x.negLimit},
      {xMaxLimit, Plotter.x.posLimit},
      {zHomeSensor, Plotter.z.home},
      {zMinLimit, Plotter.z.negLimit},
      {zMaxLimit, Plotter.z.posLimit},
      {foldDetected, Plotter.fold.detected},
      {foldAbort, Plotter.fold.abortLatch},
      {foldPause, Plotter.fold.pauseLatch},
      {extractionSensor, Plotter.motionUnit.extractionSensor},
      {extractionStop, Plotter.motionUnit.extractionStop},
      {speedMinusButton, Plotter.buttons.speedMinus},
      {speedPlusButton, Plotter.buttons.speedPlus},
      {pressureRollDown, Plotter.introduction.rollDown},
      {rearDoorOpen, Plotter.media.halt},
      {fabricPresent, Plotter.media.present},
      {externalStop, Plotter.media.externalStop},
      {wiperAtHome, Plotter.motionUnit.wiperHome},
      {wiperAtEnd, Plotter.motionUnit.wiperEnd},
      {wiperIsDown, Plotter.wiper.home},
      {cappingUp, Plotter.motionUnit.cappingUp},
      {cappingDown, Plotter.motionUnit.cappingDown},
      {cappingUpSensor, Plotter.motionUnit.cappingUpSensor},
  };
  ReadWires(inputs);
  Plotter.carriageHalt = !In(frontDoorOpen);
  Plotter.fold.abortSensor.SetValue(LEGACY_DevInWord(*device, foldAbortSensor));
  Plotter.fold.pauseSensor.SetValue(LEGACY_DevInWord(*device, foldPauseSensor));

  const bool hasFault = In(drivesFault);
  for (const int axis : {axisX, axisY, axisZ}) {
    axes[axis].fault = hasFault;
    axes[axis].ready = !hasFault;
  }
  axes[axisX].refDone = In(xRefDone);
  axes[axisZ].refDone = In(zRefDone);
  axes[axisX].homeInput = In(xHomeSensor);
  axes[axisX].negLimit = In(xMinLimit);
  axes[axisX].posLimit = In(xMaxLimit);
}

void Legacy_Motion_PLC::WriteOutputs() {
  using namespace command;
  static constexpr Wire outputs[] = {
      {xEnable, Plotter.x.power},
      {yEnable, Plotter.y.power},
      {zEnable, Plotter.z.power},
      {xKeepPosition, Plotter.motionUnit.keepXPosition},
      {yKeepPosition, Plotter.motionUnit.keepYPosition},
      {resetDrivers, Plotter.motionUnit.resetDrivers},
      {headsPower, Plotter.headsPower},
      {paperVacuum, Plotter.vacuum.request},
      {staticBars, Plotter.electrostaticBars.enable},
      {dischargeBars, Plotter.electrostaticBars.discharge},
      {extraction, Plotter.motionUnit.extraction},
      {beltHeater, Plotter.belt.heater},
      {exhauster, Plotter.belt.exhauster},
      {dryer, Plotter.dryer.request},
      {widener, Plotter.introduction.widener},
      {washer, Plotter.motionUnit.raiseWasher},
      {washerWater1, Plotter.washer.water1},
      {washerWater2, Plotter.washer.water2},
      {stopBrush, Plotter.washer.brushStop},
      {antifoam, Plotter.washer.antiFoamPump},
      {wiperJog, Plotter.wiper.jog},
      {wiperWater, Plotter.motionUnit.wiperWater},
      {cappingPosition, Plotter.motionUnit.cappingOpen},
      {cappingEnable, Plotter.motionUnit.cappingEnable},
      {cappingUnlock, Plotter.motionUnit.cappingUnlock},
      {yellowLamp, Plotter.beacon.yellow},
      {redLamp, Plotter.beacon.red},
  };
  WriteWires(outputs);
  Out(printing, PrintingON.Value());
  Out(xFaultCheck, x_.checksFault);
  const int adjustment = adjustJogSpeed_;
  Out(yJogFaster, adjustment == 1);
  Out(yJogSlower, adjustment == -1);
}

void Legacy_Motion_PLC::ReadButtons() {
  static constexpr struct {
    Wire wire;
    MachineKey key;
  } buttons[] = {
      {{status::pressureRollButton, Plotter.motionUnit.pressureRollButton}, keyPressureRoll},
      {{status::beltForwardButton, Plotter.buttons.mediaForward}, keyMediaForward},
      {{status::beltReverseButton, Plotter.buttons.mediaReverse}, keyMediaReverse},
      {{status::rearPause, Plotter.buttons.pause}, keyPause},
  };
  static_assert(std::size(buttons) == std::tuple_size_v<decltype(buttons_)>);
  for (std::size_t i = 0; i < std::size(buttons); ++i) {
    const auto& [wire, key] = buttons[i];
    const bool wasPressed = wire.word != 0, isPressed = In(wire.bit);
    wire.word = isPressed;
    if (buttons_[i].Moves(isPressed, false) && !wasPressed) TWFapp::PostPanelUpdate(key, 1);
  }
}

// Encoders

void Legacy_Motion_PLC::RunEncoderRead() {
  using enum EncoderState;
  const auto finish = [&](bool done) {
    Out(command::encoderRequest, false);
    encoderRead_.Answer(encoderTicket_, done);
  };

  switch (encoderState_.Get()) {
    case idle:
      CopyEncoders();
      if (!encoderRead_.IsOpen()) return;
      encoderState_.Go(waitReadyOff);
      [[fallthrough]];
    case waitReadyOff:
      encoderTicket_ = encoderRead_.Latest();
      if (!In(status::encoderReady)) return encoderState_.Go(sendCommand);
      if (!encoderState_.HasLasted(startTimeout)) return;
      SetError(errorDriver, legacyHandshakeError, handshakeEncoderStaysReady);
      finish(false);
      return encoderState_.Go(idle);
    case sendCommand:
      Out(command::encoderRequest, true);
      return encoderState_.Go(wait);
    case wait:
      if (In(status::encoderReady)) {
        CopyEncoders();
      } else if (encoderState_.HasLasted(startTimeout)) {
        SetError(errorDriver, legacyHandshakeError, handshakeEncoderNotReady);
      } else {
        return;
      }
      finish(In(status::encoderReady));
      return encoderState_.Go(end);
    case end:
      return encoderState_.Go(idle);
  }
}

void Legacy_Motion_PLC::CopyEncoders() {
  Plotter.XEncoderPosition = axes[axisX].position = LEGACY_DevInDword(*device, status::encoderX);
  Plotter.YEncoderPosition = axes[axisY].position = LEGACY_DevInDword(*device, status::encoderY);
  Plotter.ZEncoderPosition = axes[axisZ].position = LEGACY_DevInDword(*device, status::encoderZ);
  Plotter.SEncoderPosition = axes[axisS].position = LEGACY_DevInDword(*device, status::encoderS);
}

// Rolls and beeper

/// A roll that ought to be down and is not gets its command anew. `lowerRequest` counts the steps of that,
/// and a stop ends it.
void Legacy_Motion_PLC::RunPressureRoll() {
  enum Step : std::uint8_t { none, asked, released, lowering };
  constexpr int releasedMs = 250;
  auto& roll = Plotter.introduction;
  emergency_.Write(Plotter.emergencyHalt);
  std::uint8_t step = roll.lowerRequest;
  // Its caller may have withdrawn the request meanwhile.
  const auto go = [&](Step next) { std::ignore = roll.lowerRequest.compare_exchange(step, next); };
  if (step == asked) pressureRollMandate_ = {};
  const bool isStopped = Plotter.emergencyHalt != 0 || !pressureRollMandate_.Holds();
  if (isStopped && step != none) go(none);
  if (isStopped || step == none || roll.pressureRoll == 0) return FollowPressureRoll();

  roll.holdUp = 0;
  const std::int64_t sentForMs = pressureRollTimer_.ElapsedMs();
  const auto send = [&](bool down, Step next) {
    Out(command::pressureRoll, down);
    pressureRollTimer_.Start();
    go(next);
  };
  if (step == asked) {
    roll.rollDown != 0 ? go(none) : send(false, released);
  } else if (step == released && sentForMs >= releasedMs) {
    send(true, lowering);
  } else if (step == lowering && sentForMs >= pressureRollLoweringMs) {
    go(none);
  }
}

/// Sends the roll down while it is selected. A roll that a stop meets on its way, or that an emergency has
/// raised by cutting its air, goes back up until somebody asks for it anew.
void Legacy_Motion_PLC::FollowPressureRoll() {
  auto& roll = Plotter.introduction;
  const bool isSelected = roll.pressureRoll != 0, isSeenDown = roll.rollDown != 0;
  // Not every machine has the sensor.
  const bool isDown = isSeenDown || pressureRollTimer_.ElapsedMs() >= pressureRollLoweringMs;
  const bool hasRisen = emergency_.Read() != 0 && wasPressureRollDown_ && !isSeenDown;
  // A feed may go on under an open cover.
  const bool isStopped = Plotter.emergencyHalt != 0 || !(pressureRollMandate_.Holds() || IsJogging(axisY));
  if (!isSelected) {
    roll.holdUp = 0;
  } else if (hasRisen || (isStopped && !isDown)) {
    roll.holdUp = 1;
  }
  const bool goesDown = isSelected && roll.holdUp == 0;
  if (!goesDown || isDown) pressureRollMandate_ = {};
  wasPressureRollDown_ = goesDown && (wasPressureRollDown_ || isSeenDown);
  Out(command::pressureRoll, goesDown);
  // The timer tells 0 until it is first started, as when the machine's start sends the roll down.
  if (!goesDown || pressureRollTimer_.ElapsedMs() == 0) pressureRollTimer_.Start();
}

/// A stop ends only the pendulum, until it is selected or the roll is asked for anew: in the other mode the
/// roll begins to move only with the belt.
void Legacy_Motion_PLC::EndPendulumWithStop() {
  auto& roll = Plotter.introduction;
  const bool isAskedFor = roll.lowerRequest != 0, isAskedAnew = isAskedFor && !isRollAskedFor_;
  isRollAskedFor_ = isAskedFor;
  if (roll.mode != rollOff) hasStopEndedPendulum_ = false;
  if (hasStopEndedPendulum_ && isAskedAnew) roll.mode = rollPendulum;
  if (roll.mode != rollPendulum || isAskedAnew) {
    pendulumMandate_ = {};
  } else if (!pendulumMandate_.Holds()) {
    roll.mode = rollOff;
    hasStopEndedPendulum_ = true;
  }
}

void Legacy_Motion_PLC::RunMovingRoll() {
  constexpr int homePulseMs = 1100;
  EndPendulumWithStop();
  const int mode = Plotter.introduction.mode;
  const bool hasModes = !ModelIs(models::withPlainMovingRoll);
  Out(command::pressureRollMove, hasModes ? mode != 0 : Parm("Options.EnableMovingRoll").IsOn());
  Out(command::pressureRollForward, mode == rollPendulum);
  Out(command::pressureRollHeater, Parm("Status.PressureRollTemperatureSetpoint").IsOn());

  TWFflag& homeRequest = Plotter.motionUnit.sHomeRequest;
  if (homeRequest != 0 && LEGACY_TimerElapsed(homePulseMs, slotSHome)) homeRequest = 0;
  Out(command::sHome, homeRequest != 0);
}

void Legacy_Motion_PLC::RunBeeper() {
  const auto& beacon = Plotter.beacon;
  if (beacon.beeper == 0) {
    beeps_ = false;
  } else if (LEGACY_TimerElapsed(beeps_ ? beacon.beeperOnTime : beacon.beeperOffTime, slotBeeper)) {
    beeps_ = !beeps_;
  }
  Out(command::beeper, beeps_);
}

// Axes

void Legacy_Motion_PLC::RunAxis(int axis) {
  MotionSequence*& sequence = underWay_[axis];
  if (sequence == nullptr) {
    const auto request = NextRequest(axis);
    if (!request) return;
    const auto serves = [&](const auto& candidate) { return candidate->Serves(axis, request->motion); };
    const auto found = std::ranges::find_if(sequences_, serves);
    if (found == sequences_.end()) return Refuse(axis, *request);
    sequence = found->get();
    sequence->Begin(*request);
  }
  sequence->Run();
  if (sequence->IsIdle()) sequence = nullptr;
}
