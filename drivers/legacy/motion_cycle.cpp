// What the driver of the motion unit does in every cycle: it copies signals between the unit and the
// machine's words, and carries out what is asked of rolls, beeper and axes.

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

/// The time that the pressure roll takes to come down.
constexpr int pressureRollLoweringMs = 1500;

}  // namespace

void Legacy_Motion_PLC::Process() {
  ReadInputs();
  // A unit that is not connected shows no positions, and can't be asked for them.
  if (device->connected) RunEncoderRead();
  ReadButtons();
  RunPressureRoll();
  RunMovingRoll();
  // An emergency ends the wiper's jog. Otherwise its output would stay on, and the wiper would go on when the
  // unit may move again.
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
  Plotter.carriageHalt = !In(frontDoorOpen);  // the bit is set while the door is closed
  Plotter.fold.abortSensor.SetValue(LEGACY_DevInWord(*device, foldAbortSensor));
  Plotter.fold.pauseSensor.SetValue(LEGACY_DevInWord(*device, foldPauseSensor));

  // The unit has only one bit for the faults of all its drives.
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
  const int step = jogSpeedStep_;
  Out(yJogFaster, step == 1);
  Out(yJogSlower, step == -1);
}

void Legacy_Motion_PLC::ReadButtons() {
  // Each key has its bit from the unit, its word, and its number for the panel.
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
    // A key gives its command when it is pressed. A key that is already held when the machine starts gives
    // none.
    if (buttons_[i].Moves(isPressed, false) && !wasPressed) TWFapp::PostPanelUpdate(key, 1);
  }
}

// Encoders

/// The program asks the unit with the bit `encoderRequest` to read its encoders, and the unit answers with
/// the bit `encoderReady`. Before the next request the answer has to be gone, otherwise it would be taken for
/// the next answer.
void Legacy_Motion_PLC::RunEncoderRead() {
  using enum EncoderState;
  // Ends the reading for all who had asked for it before it began.
  const auto finish = [&](bool hasSucceeded) {
    Out(command::encoderRequest, false);
    encoderRead_.Answer(encoderTicket_, hasSucceeded);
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
      // The last cycle has taken the request back. In this one the unit gets no new request yet.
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

/// Carries out a request to lower the pressure roll (`lowerRequest`). If the sensor does not see the roll
/// down, the roll's command is taken back for a moment and then given anew. A stop ends the request. While
/// there is no request, the roll is kept up or down as it is selected.
void Legacy_Motion_PLC::RunPressureRoll() {
  // The values of `lowerRequest`. Others set it to `asked`, and this function counts the steps on.
  enum Step : std::uint8_t { none, asked, released, lowering };
  constexpr int releasedMs = 250;  // how long the command is taken back
  auto& roll = Plotter.introduction;
  emergency_.Write(Plotter.emergencyHalt);
  std::uint8_t step = roll.lowerRequest;
  // Whoever has made the request may withdraw it at any moment. So this changes the step only if nobody else
  // has.
  const auto go = [&](Step next) { std::ignore = roll.lowerRequest.compare_exchange(step, next); };
  if (step == asked) pressureRollMandate_ = {};  // from now on a stop ends the request
  const bool isStopped = Plotter.emergencyHalt != 0 || !pressureRollMandate_.Holds();
  if (isStopped && step != none) go(none);
  if (isStopped || step == none || roll.pressureRoll == 0) return FollowRollSelection();

  roll.holdUp = 0;  // a roll that a stop has sent back up may come down again
  const std::int64_t msSinceSent = pressureRollTimer_.ElapsedMs();
  const auto send = [&](bool down, Step next) {
    Out(command::pressureRoll, down);
    pressureRollTimer_.Start();
    go(next);
  };
  if (step == asked) {
    const bool isSeenDown = roll.rollDown != 0;
    isSeenDown ? go(none) : send(false, released);
  } else if (step == released && msSinceSent >= releasedMs) {
    send(true, lowering);
  } else if (step == lowering && msSinceSent >= pressureRollLoweringMs) {
    go(none);
  }
}

/// Keeps the pressure roll down while it is selected, and up otherwise. But the roll goes up in two cases,
/// and stays there until somebody asks for it anew: when a stop comes while the roll is on its way down, and
/// when an emergency has raised the roll by cutting its air.
void Legacy_Motion_PLC::FollowRollSelection() {
  auto& roll = Plotter.introduction;
  const bool isSelected = roll.pressureRoll != 0, isSeenDown = roll.rollDown != 0;
  // Not every machine has the sensor. So the roll also counts as down when it has had the time to get there.
  const bool isDown = isSeenDown || pressureRollTimer_.ElapsedMs() >= pressureRollLoweringMs;
  const bool hasRisen = emergency_.Read() != 0 && wasPressureRollDown_ && !isSeenDown;
  // An open cover can end the mandate and leave a feed running. The roll then does not turn back.
  const bool isStopped = Plotter.emergencyHalt != 0 || !(pressureRollMandate_.Holds() || IsJogging(axisY));
  if (!isSelected) {
    roll.holdUp = 0;
  } else if (hasRisen || (isStopped && !isDown)) {
    roll.holdUp = 1;
  }
  const bool goesDown = isSelected && roll.holdUp == 0;
  // Only a stop on the way down concerns the roll. So in all other cycles the roll gets a new mandate.
  if (!goesDown || isDown) pressureRollMandate_ = {};
  wasPressureRollDown_ = goesDown && (wasPressureRollDown_ || isSeenDown);
  Out(command::pressureRoll, goesDown);
  // The timer measures how long the roll has been on its way down, so it begins anew as long as the roll is
  // up. It stands at 0 until it is first started, as when the machine's start sends the roll down at once.
  if (!goesDown || pressureRollTimer_.ElapsedMs() == 0) pressureRollTimer_.Start();
}

/// Ends the pendulum when a stop comes: a moving roll that swings to and fro then stands, and its mode
/// becomes "off". The roll swings again once this function sees a new `lowerRequest`, or when the operator
/// selects the mode. A roll that follows the belt is left alone, because it begins to move only with the
/// belt.
void Legacy_Motion_PLC::EndPendulumAfterStop() {
  auto& roll = Plotter.introduction;
  const bool isAskedFor = roll.lowerRequest != 0, isAskedAnew = isAskedFor && !wasRollAskedFor_;
  wasRollAskedFor_ = isAskedFor;
  if (roll.mode != rollOff) hasStopEndedPendulum_ = false;
  if (hasStopEndedPendulum_ && isAskedAnew) roll.mode = rollPendulum;
  // Selecting the pendulum and asking for the roll both bring a new mandate. Only a later stop ends that.
  if (roll.mode != rollPendulum || isAskedAnew) {
    pendulumMandate_ = {};
  } else if (!pendulumMandate_.Holds()) {
    roll.mode = rollOff;
    hasStopEndedPendulum_ = true;
  }
}

void Legacy_Motion_PLC::RunMovingRoll() {
  constexpr int homePulseMs = 1100;  // how long the unit is told to home the roll
  EndPendulumAfterStop();
  const int mode = Plotter.introduction.mode;
  const bool hasModes = !ModelIs(models::withPlainMovingRoll);
  // A roll without modes is on for as long as the machine's options say that there is such a roll.
  Out(command::pressureRollMove, hasModes ? mode != 0 : Parm("Options.EnableMovingRoll").IsOn());
  Out(command::pressureRollPendulum, mode == rollPendulum);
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
    // Each sequence carries out one kind of motion of one axis.
    const auto serves = [&](const auto& candidate) { return candidate->Serves(axis, request->motion); };
    const auto found = std::ranges::find_if(sequences_, serves);
    if (found == sequences_.end()) return Refuse(axis, *request);
    sequence = found->get();
    sequence->Begin(*request);
  }
  sequence->Run();
  if (sequence->IsIdle()) sequence = nullptr;
}
