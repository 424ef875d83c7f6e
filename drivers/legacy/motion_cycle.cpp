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
  // Pressure roll and moving roll are two names of the same roll. RunPressureRoll lowers and lifts the roll,
  // and RunMovingRoll lets it swing or follow the belt.
  RunPressureRoll();
  RunMovingRoll();
  // An emergency ends the wiper's jog. Otherwise its output would stay on, and the wiper would go on when the
  // unit may move again.
  if (Plotter.emergencyHalt != 0) Plotter.wiper.jog = 0;
  // `wiperCycle_` has the wiper wipe the heads, and `wiperMove_` takes the wiper to one place. Both are
  // requested by words of the machine. RunAxis refuses what is requested of the wiper's axis.
  wiperCycle_.Run();
  wiperMove_.Run();
  RunBeeper();
  for (int axis = axisX; axis <= axisWiper; ++axis) RunAxis(axis);
  WriteOutputs();
  TransmitUnitParameters();  // does nothing unless a parameter block or a reading of the status is due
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
      {externalUnitRuns, Plotter.media.externalUnitRuns},
      // `wiperHome` and `wiperEnd` are the ends of the stroke that wipes. `wiper.home` means that the wiper
      // is down, out of the carriage's way.
      {wiperAtHome, Plotter.motionUnit.wiperHome},
      {wiperAtEnd, Plotter.motionUnit.wiperEnd},
      {wiperIsDown, Plotter.wiper.home},
      {cappingUp, Plotter.motionUnit.cappingUp},
      {cappingDown, Plotter.motionUnit.cappingDown},
      {cappingUpSensor, Plotter.motionUnit.cappingUpSensor},
  };
  ReadWires(inputs);
  Plotter.carriageHalt = !In(frontDoorClosed);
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
  // While this bit is set, the carriage begins no move if a drive has a fault.
  Out(xFaultCheck, x_.checksFault);
  // While one of these bits is set, the unit makes a running jog of the belt faster or slower.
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
    // The panel is told only in the cycle in which a key is pressed. HeldKey::MayMove returns false for a key
    // that was already held when the machine started, so the panel is told nothing of such a key. MayMove is
    // not told of halts (`isHalted`). They only matter for a key that stays down, and here only the moment of
    // the press counts.
    const bool isNewPress = buttons_[i].MayMove(isPressed, /*isHalted=*/false) && !wasPressed;
    if (isNewPress) TWFapp::PostPanelUpdate(key, 1);
  }
}

// Encoders

/// The program asks the unit with the bit `encoderRequest` to read its encoders, and the unit answers with
/// the bit `encoderReady`. Before the next request the answer has to be gone, otherwise it would be taken for
/// the next answer.
void Legacy_Motion_PLC::RunEncoderRead() {
  using enum EncoderState;
  // Ends the reading, and tells its result to all who had asked for it before it began.
  const auto finish = [&](bool hasSucceeded) {
    Out(command::encoderRequest, false);
    encoderRead_.Answer(encoderTicket_, hasSucceeded);
  };

  switch (encoderState_.Get()) {
    case idle:
      // Some units update their positions without being asked.
      CopyEncoders();
      if (!encoderRead_.IsOpen()) return;
      encoderState_.Go(waitReadyOff);
      [[fallthrough]];
    case waitReadyOff:
      // As long as this step waits, the unit has not been told to read. So the reading also serves those who
      // ask for it meanwhile, and the newest ticket counts.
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
      // The last cycle has already ended the reading. The monitors show this step for one cycle, and then the
      // next reading may begin.
      return encoderState_.Go(idle);
  }
}

void Legacy_Motion_PLC::CopyEncoders() {
  Plotter.XEncoderPosition = axes[axisX].position = LEGACY_DevInDword(*device, status::encoderX);
  Plotter.YEncoderPosition = axes[axisY].position = LEGACY_DevInDword(*device, status::encoderY);
  Plotter.ZEncoderPosition = axes[axisZ].position = LEGACY_DevInDword(*device, status::encoderZ);
  // The axis S is the moving roll.
  Plotter.SEncoderPosition = axes[axisS].position = LEGACY_DevInDword(*device, status::encoderS);
}

// Rolls and beeper

/// Carries out a request to lower the pressure roll (`lowerRequest`). The request comes from a feed, which
/// waits until the roll is down, or from the operator's key for a roll that a stop has sent up.
///
/// When the sensor already sees the roll down, the request is done at once. Otherwise, and so always on a
/// machine without this sensor, the command bit `pressureRoll` is switched off for 250 ms and then on again,
/// so that the unit gets the command anew even if the bit was on before. The request is done when the roll
/// has had the time to come down. A stop ends the request. Without a request FollowRollSelection moves the
/// roll.
///
/// The operator may switch the roll off during a request. FollowRollSelection then raises the roll, and the
/// request waits. It goes on from its present step when the roll is switched on again, unless the feed has
/// given up its wait for the roll before.
void Legacy_Motion_PLC::RunPressureRoll() {
  // The values of `lowerRequest`, in the order of the steps. Whoever wants the roll down sets `asked`, and
  // this function sets the others.
  enum Step : std::uint8_t { none, asked, released, lowering };
  constexpr int releasedMs = 250;  // how long the command is off
  auto& roll = Plotter.introduction;
  // FollowRollSelection reads `emergency_`, which also shows an emergency that has only just ended.
  emergency_.Write(Plotter.emergencyHalt);
  std::uint8_t step = roll.lowerRequest;
  // Whoever has made the request may withdraw it at any moment. So `go` changes the step only if nobody else
  // has changed it since it was read.
  const auto go = [&](Step next) { std::ignore = roll.lowerRequest.compare_exchange(step, next); };
  // With a new request the roll gets a mandate of this moment. So a later stop ends the request, but not a
  // stop that is already over.
  if (step == asked) pressureRollMandate_ = {};
  const bool isStopped = Plotter.emergencyHalt != 0 || !pressureRollMandate_.Holds();
  // When the roll is asked for anew, EndPendulumAfterStop lets it swing again after a stop.
  isRollAskedFor_ = step != none && !isStopped;
  if (isStopped && step != none) go(none);
  // `pressureRoll` is 0 while the operator has the roll switched off.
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

/// Keeps the pressure roll down while the operator has selected it, and up otherwise. In two cases a selected
/// roll goes up as well: when a stop comes while the roll is on its way down, and when an emergency has
/// raised the roll by cutting its air. `holdUp` then keeps the roll up until somebody asks for it anew.
void Legacy_Motion_PLC::FollowRollSelection() {
  auto& roll = Plotter.introduction;
  const bool isSelected = roll.pressureRoll != 0, isSeenDown = roll.rollDown != 0;
  // Not every machine has the sensor. So the roll also counts as down when it has had the time to get there.
  const bool isDown = isSeenDown || pressureRollTimer_.ElapsedMs() >= pressureRollLoweringMs;
  // `hasRisen` is true when an emergency has raised the roll. During an emergency each roll that is not seen
  // down counts as risen, also on a machine without the sensor. The sensor may show late that a roll has
  // risen. So a roll that the sensor had seen down can still count as risen for some seconds after the
  // emergency (`emergency_`).
  const bool hasRisen =
      !isSeenDown && (Plotter.emergencyHalt != 0 || (emergency_.Read() != 0 && wasPressureRollDown_));
  // A stop ends the mandate with which the roll goes down, and a roll that is not down yet then goes up
  // again. But an open cover can end this mandate and leave a feed running. So as long as the belt jogs, only
  // an emergency counts as a stop.
  const bool isStopped = Plotter.emergencyHalt != 0 || !(pressureRollMandate_.Holds() || IsJogging(axisY));
  if (!isSelected) {
    roll.holdUp = 0;
  } else if (hasRisen || (isStopped && !isDown)) {
    roll.holdUp = 1;
  }
  const bool goesDown = isSelected && roll.holdUp == 0;
  // A roll that is already down stays there when a stop comes, unless the stop is an emergency, which cuts
  // the roll's air. So the roll keeps its mandate only while it is on its way down. In all other cycles it
  // gets a new one.
  if (!goesDown || isDown) pressureRollMandate_ = {};
  // `wasPressureRollDown_` stays true from when the sensor has seen the roll down until the roll is sent up.
  wasPressureRollDown_ = goesDown && (wasPressureRollDown_ || isSeenDown);
  Out(command::pressureRoll, goesDown);
  // The timer measures how long the roll has been on its way down, so it begins anew in each cycle in which
  // the roll is kept up. If the roll goes down from the driver's first cycle on, nothing has started the
  // timer yet. It then shows 0, and is started here.
  if (!goesDown || pressureRollTimer_.ElapsedMs() == 0) pressureRollTimer_.Start();
}

/// Ends the mode "pendulum" when a stop comes. A moving roll that swings to and fro then stands, and its mode
/// becomes "off". The mode "pendulum" comes back when a feed or the roll's key asks for the roll anew
/// (`lowerRequest`), or when the operator selects this mode again. A roll that follows the belt is left
/// alone, because it begins to move only with the belt.
void Legacy_Motion_PLC::EndPendulumAfterStop() {
  auto& roll = Plotter.introduction;
  const bool isAskedAnew = isRollAskedFor_ && !wasRollAskedFor_;
  wasRollAskedFor_ = isRollAskedFor_;
  // When a mode other than "off" has been set since the stop, there is no pendulum left to restore.
  if (roll.mode != rollOff) roll.pendulumIsEnded = 0;
  const bool isRestored = roll.pendulumIsEnded != 0 && isAskedAnew;
  if (isRestored) roll.mode = rollPendulum;
  // The mandate is taken anew as long as the mode is not "pendulum", and when the pendulum comes back. So
  // only a stop that comes later ends the pendulum.
  if (roll.mode != rollPendulum || isRestored) {
    pendulumMandate_ = {};
  } else if (!pendulumMandate_.Holds()) {
    roll.mode = rollOff;
    roll.pendulumIsEnded = 1;
  }
}

void Legacy_Motion_PLC::RunMovingRoll() {
  constexpr int homePulseMs = 1100;  // how long the unit is told to home the roll
  EndPendulumAfterStop();
  const int mode = Plotter.introduction.mode;
  const bool hasModes = !ModelIs(models::withPlainMovingRoll);
  // On the models `withPlainMovingRoll` the roll has no modes. It may move at any time, if the option says
  // that the machine has such a roll. On the other models the roll may move unless its mode is 0 (off).
  Out(command::pressureRollMove, hasModes ? mode != 0 : Parm("Options.EnableMovingRoll").IsOn());
  Out(command::pressureRollPendulum, mode == rollPendulum);
  // The roll is heated whenever a temperature is set for it.
  Out(command::pressureRollHeater, Parm("Status.PressureRollTemperatureSetpoint").IsOn());

  // `sHomeRequest` asks for a homing of the moving roll, which the unit calls S. The request comes from the
  // machine's homing or from a page for diagnostics. The first call of LEGACY_TimerElapsed starts the time of
  // the pulse.
  TWFflag& homeRequest = Plotter.motionUnit.sHomeRequest;
  if (homeRequest != 0 && LEGACY_TimerElapsed(homePulseMs, slotSHome)) homeRequest = 0;
  Out(command::sHome, homeRequest != 0);
}

void Legacy_Motion_PLC::RunBeeper() {
  const auto& beacon = Plotter.beacon;
  if (beacon.beeper == 0) {
    beeps_ = false;
  } else if (LEGACY_TimerElapsed(beeps_ ? beacon.beeperOnTime : beacon.beeperOffTime, slotBeeper)) {
    // The time of the last tone or pause is over. The next call of LEGACY_TimerElapsed starts the next time.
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
