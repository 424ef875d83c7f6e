#include "drivers/legacy/motion_plc.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "drivers/legacy/motion_axes.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"
#include "platform/number.h"

using namespace motion_unit;

namespace {

/// The two parameter blocks. The unit tells them apart by their last byte. `pattern` has the length of each
/// field in bytes, and `retryMs` is the pause before a block that the unit has refused is sent again. With a
/// pause of 0 the next cycle can already send the block.
constexpr ParameterBlock::Kind firstBlock{
    .name = "TransmitUnitParameters(1)",
    .pattern = "22111144444444222222222222222222111111111111111111111111",
    .retryMs = 50};
constexpr ParameterBlock::Kind secondBlock{.name = "TransmitUnitParameters(2)",
                                           .pattern = "4444444444222222222222222222111111111111111111111111",
                                           .retryMs = 0};
constexpr BlockField measuredXSpeed{4, 4};  // lies in the status object

[[nodiscard]] bool IsMotion3(std::string_view kind) {
  return kind.find("Motion3") != kind.npos;
}

/// Returns the washer's water flow in the form that the unit takes, which counts steps of 10 %. The low half
/// of the byte has the steps up to 50 %, but at least one. The high half has the steps above 50 %.
[[nodiscard]] int WaterFlowSteps(int percent) {
  constexpr int mostSteps = 5;
  return std::clamp((percent - 50) / 10, 0, mostSteps) << 4 | std::clamp(percent / 10, 1, mostSteps);
}

/// Returns how far the carriage moves, in encoder counts, while its speed rises from level `first` to level
/// `last`. Levels are the unit's own measure of speed. At each level L the carriage moves L * `scale` / 512
/// counts, and the result is the sum over all levels from `first` to `last`. A level below `lowest` counts as
/// `lowest`. The sum ends at level 511 at the latest, unless `lowest` is higher than that. The driver answers
/// the question "AccDecRamp" with this sum. Only the tests ask this question, with a `lowest` far below 511.
[[nodiscard]] std::int32_t RampDistance(int last, int scale, int lowest, int first) {
  constexpr int levels = 512;
  const float countsPerLevel = static_cast<float>(scale) / levels;
  float sum = 0;
  for (int level = std::max(first, 0); level <= last && level < std::max(lowest, levels); ++level) {
    sum += static_cast<float>(std::max(level, lowest)) * countsPerLevel;
  }
  return plat::clamp_to_integer<std::int32_t>(sum);
}

}  // namespace

std::shared_ptr<Legacy_Motion_PLC> Legacy_Motion_PLC::Create(std::string_view kind, std::string_view name,
                                                             int id, std::string_view address) {
  return std::make_shared<Legacy_Motion_PLC>(kind, name, id, address);
}

Legacy_Motion_PLC::Legacy_Motion_PLC(std::string_view kind, std::string_view name, int id,
                                     std::string_view address)
    // "Motion3step2" and "Motion1step2" begin the names of the packages with new firmware for the unit.
    : LegacyUnit(model, IsMotion3(kind) ? "Motion3step2" : "Motion1step2", name, id, address),
      block1_(*this, firstBlock),
      sequences_(MakeMotionSequences({*this, block1_, encoderRead_, x_.checksFault})) {
  if (IsMotion3(kind)) rollBlock_.emplace(*this, secondBlock);
  UseAxis(axisX, "X");
  UseAxis(axisY, "Y");
  UseAxis(axisZ, "Z");
  UseAxis(axisS, "S");
  // The wiper's motions are requested by words of the machine (see WiperSequence), and not of this axis. The
  // axis has a name only for the wiper's errors.
  axes[axisWiper].name = "Wiper";
  DescribeIo(IoRows());

  // In an emergency the pressure roll rises. This is how long the sensor may take to show that, so
  // `emergency_` still shows an emergency for this time after its end.
  constexpr int longestRiseMs = 4000;
  emergency_.SetOffDelay(longestRiseMs);
  // What was asked for before the machine's last stop is dropped, because nobody expects it any more: a reset
  // of the unit's error, a homing of the moving roll, and a lowering of the same roll.
  Plotter.motionUnit.errorResetRequest = 0;
  Plotter.motionUnit.sHomeRequest = 0;
  Plotter.introduction.lowerRequest = 0;
  // This word is 1 when a stop has interrupted the roll's swinging to and fro. The roll would then go on
  // swinging at its next lowering. After a restart of the machine nobody expects that any more either.
  Plotter.introduction.pendulumIsEnded = 0;
}

bool Legacy_Motion_PLC::SetUp(const UnitStatus& /*status*/) {
  UpdateBlock1();
  if (rollBlock_) UpdateRollBlock();
  return block1_.Send() && (!rollBlock_ || rollBlock_->Send());
}

/// Takes back the commands for jogs, for a homing of Z and for the beeper, ends the wiper's requests, and
/// stops a unit that still moves. When the cycle has stopped, the automation unloads all drivers and then
/// sends the cleared command bits. The bits for moves and homings are normally off by now, because
/// MotionSequence clears them when the unit has begun the motion.
void Legacy_Motion_PLC::Unload() {
  using namespace command;
  if (isUnloaded_.exchange(true)) return;
  for (const int bit :
       {xJogForward, xJogReverse, yJogForward, yJogReverse, zJogForward, zJogReverse, zHome, beeper}) {
    Out(bit, false);
  }
  wiperCycle_.Abandon();
  wiperMove_.Abandon();
  // The cycle may have ended by a bus error. The unit does not notice that, and would go on with what it
  // moves. EnterPreOperational ends the exchange of process data, and a unit without that exchange stops.
  if (Moves()) device->EnterPreOperational();
  Log(logSteps, "Unload");
}

// Settings and questions

Legacy_Motion_PLC::AxisSettings& Legacy_Motion_PLC::SettingsOf(int axis) {
  return axis == axisX ? x_ : axis == axisY ? y_ : ignored_;
}

/// Stores one of the settings that the class's comment explains. "CheckDriverFault" and "AdjustJogSpeed"
/// reach the unit with the next cycle. UpdateBlock1 copies the other settings into parameter block 1.
bool Legacy_Motion_PLC::SetConfig(std::string_view name, TWFvalues values) {
  using Self = Legacy_Motion_PLC;
  static constexpr ConfigKey keys[] = {
      {"AdjustJogSpeed", [](Self& self, int /*axis*/, int value) { self.jogSpeedStep_ = value; }},
      {"Approach", [](Self& self, int axis, int value) { self.SettingsOf(axis).approach = value; }},
      {"MinThreshold", [](Self& self, int axis, int value) { self.SettingsOf(axis).minThreshold = value; }},
      {"CheckDriverFault", [](Self& self, int axis, bool on) { self.SettingsOf(axis).checksFault = on; }},
      {"KeepPosition",
       [](Self& self, int axis, int slowTorque, int fastTorque) {
         self.SettingsOf(axis).slowTorque = slowTorque;
         self.SettingsOf(axis).fastTorque = fastTorque;
       }},
  };
  return ConfigureOrIgnore(keys, name, values);
}

/// Answers the questions that the class's comment explains. The driver has no messages about single axes, so
/// infoErrorMessage and infoWarningMessage get an empty text.
bool Legacy_Motion_PLC::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  using Self = Legacy_Motion_PLC;
  static constexpr InfoKey keys[] = {
      {"AccDecRamp", [](Self&, int last, int scale, int lowest,
                        int first) { return RampDistance(last, scale, lowest, first); }},
      {"EncoderRange", [](Self&) { return std::numeric_limits<std::int32_t>::max(); }},
      {"Moves", [](Self& self) { return self.Moves(); }},
      {infoErrorMessage, [](Self&) { return ""; }},
      {infoWarningMessage, [](Self&) { return ""; }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

bool Legacy_Motion_PLC::Moves() {
  using namespace status;
  constexpr int motions[] = {xMoving, xJogging, yMoving, yJogging, zMoving, zJogging, zHoming, executing};
  return std::ranges::any_of(motions, [this](int bit) { return In(bit); }) || MovesRoll();
}

bool Legacy_Motion_PLC::MovesRoll() {
  constexpr int apartMs = 100, pollMs = 1, polls = 200;
  constexpr int flicker = 1;  // how many counts the encoder of a resting roll may differ
  const auto readPosition = [this] {
    // Some units show the positions of their encoders only when they are asked. After Unload no cycle runs
    // that could ask the unit. Without an answer the position that the unit has shown last counts.
    if (!isUnloaded_) (void)Await(encoderRead_, encoderRead_.Ask(), pollMs, polls);
    return std::int64_t{LEGACY_DevInDword(*device, status::encoderS)};
  };
  const std::int64_t before = readPosition();
  plat::sleep_ms(apartMs);
  // A homing that was only just requested counts as well.
  return Plotter.motionUnit.sHomeRequest != 0 || std::abs(readPosition() - before) > flicker;
}

// Exchanges that other threads wait for

bool Legacy_Motion_PLC::ReadStatus() {
  constexpr int freshMs = 50, pollMs = 1, polls = 1000;
  const auto readAt = statusReadAt_.get();
  // After Unload no cycle runs that could read the status.
  if (isUnloaded_ || (readAt && plat::ticks_ms() - *readAt < freshMs)) return true;
  Log(logWords, "ReadStatus");
  if (!Await(statusRead_, statusRead_.Ask(), pollMs, polls)) return false;
  statusReadAt_.set(plat::ticks_ms());
  return true;
}

bool Legacy_Motion_PLC::WriteCommands() {
  constexpr int pollMs = 1, polls = 2000;
  return isUnloaded_ || Await(encoderRead_, encoderRead_.Ask(), pollMs, polls);
}

bool Legacy_Motion_PLC::UpdateOutputs() {
  const Errand::Ticket first = UpdateBlock1(), second = rollBlock_ ? UpdateRollBlock() : 0;
  return AwaitBlock(block1_, first) && (!rollBlock_ || AwaitBlock(*rollBlock_, second));
}

Errand::Ticket Legacy_Motion_PLC::UpdateBlock1() {
  using namespace block1;
  const TWFaxis &x = axes[axisX], &y = axes[axisY];
  // The speeds and ramps for moves of X, and the target of Z, are not set here. Each such move stores its own
  // values in the block.
  return block1_.Update({
      {foldPauseThreshold, Plotter.fold.pauseThreshold},
      {foldAbortThreshold, Plotter.fold.abortThreshold},
      {foldSensitivity, Plotter.fold.sensitivity},
      {staticBarsTimeout, Plotter.electrostaticBars.timeout},
      // The unit takes 0 to 124 for 0 to 100 %, and the tolerance in steps of 500 counts.
      {staticBarsPower, Plotter.electrostaticBars.power * 124 / 100},
      {zWipingTolerance, Plotter.motionUnit.zWipingTolerance / 500},
      {washerWaterFlow, WaterFlowSteps(Plotter.washer.waterFlow)},

      {xMinimum, x.minPosition},
      {xMaximum, x.maxPosition},
      {xJogSpeed, x.jogSpeed},
      {xForwardHomeSpeed, x.homeValue1},
      {xReverseHomeSpeed, x.homeValue2},
      {xApproach, x_.approach},
      {xMinThreshold, x_.minThreshold},

      {ySpeed, y.moveSpeed},
      {yAcceleration, Ramp(y.moveAcc)},
      {yDeceleration, Ramp(y.moveDec)},
      {yAnticipation, y.moveExtra},
      {yJogSpeed, y.jogSpeed},
      {yApproach, y_.approach},
      {yMinThreshold, y_.minThreshold},
      {ySlowTorque, y_.slowTorque},
      {yFastTorque, y_.fastTorque},

      // The operator's switch for the extraction roll has three positions: 0 (off), 1 and 2. The command bit
      // `extraction` tells the unit whether the roll is on, and this field whether the switch is at 1.
      {extraction, Parm("Status.Extraction").GetInt() == 1},
      // The unit takes this factor in thousandths.
      {extractionFactor, plat::clamp_to_integer<std::int32_t>(Plotter.motionUnit.extractionFactor * 1000.0F)},
      {pressureRollTimeout, Parm("Settings.Belt.PressureRollTimeout").GetInt()},
      {heaterPower, Plotter.belt.heaterPower},
      {dryerPower, Plotter.dryer.power},
      {dryerStopDelay, Plotter.dryer.stopDelay},
      {unwinderSpeed, Plotter.unwinder.speed},
      {winderSpeed, Plotter.winder.speed},
  });
}

Errand::Ticket Legacy_Motion_PLC::UpdateRollBlock() {
  using namespace block2;
  return rollBlock_->Update({
      {blockNumber, 1},  // tells the unit that this is block 2
      {maxRange, Parm("Motion.PressureRoll.MaxRange").GetInt()},
      {minRange, Parm("Motion.PressureRoll.MinRange").GetInt()},
      {stopMargin, Parm("Motion.PressureRoll.StopMargin").GetInt()},
      {startMargin, Parm("Motion.PressureRoll.StartMargin").GetInt()},
      // The unit takes this factor in hundredths.
      {speedFactor,
       plat::clamp_to_integer<std::int32_t>(Parm("Motion.PressureRoll.Kspeed").GetDouble() * 100)},
      {returnSpeed, Parm("Motion.PressureRoll.ReturnSpeed").GetInt()},
      {slowSpeed, Parm("Motion.PressureRoll.SlowSpeed").GetInt()},
      {returnSpeedInc, Parm("Motion.PressureRoll.ReturnSpeedInc").GetInt()},
      {returnSpeedDec, Parm("Motion.PressureRoll.ReturnSpeedDec").GetInt()},
      // The parameter is in %, and the unit takes tenths of 1 %.
      {pendulumSpeed, Parm("Motion.PressureRoll.PendulumSpeed").GetInt() * 10},
  });
}

// The cycle's side of the transfers

void Legacy_Motion_PLC::TransmitUnitParameters() {
  // Block 1 goes first. It brings the unit the values of a move, such as the speed, so a move may be waiting
  // for it. The other transfers wait until the unit has taken this block, or until Transmit has given it up.
  // They also wait in the pause of 50 ms after a refusal, in which block 1 is open but not due.
  if (block1_.Transfers().IsOpen()) {
    if (block1_.IsDue()) block1_.Transmit();
  } else if (rollBlock_ && rollBlock_->IsDue()) {
    rollBlock_->Transmit();
  } else if (statusRead_.IsOpen()) {
    ServeStatusRead();
  }
}

void Legacy_Motion_PLC::ServeStatusRead() {
  // This reading is for all who have asked until now, up to `ticket`. Whoever asks during the reading gets
  // another one, because the unit may have sent this status before he asked.
  const Errand::Ticket ticket = statusRead_.Latest();
  const auto unitStatus = ReadUnitStatus();
  if (unitStatus) {
    Plotter.motionUnit.measuredXSpeed = unitStatus->Get(measuredXSpeed);
    Log(logRegisters, "SDO Status Request Done");
  } else {
    LEGACY_ReportPendingError();  // tells the operator why the unit could not be read
  }
  statusRead_.Answer(ticket, unitStatus.has_value());
}
