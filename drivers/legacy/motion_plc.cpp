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

constexpr ParameterBlock::Kind firstBlock{
    .name = "TransmitUnitParameters(1)",
    .pattern = "22111144444444222222222222222222111111111111111111111111",
    .retryMs = 50};
constexpr ParameterBlock::Kind secondBlock{.name = "TransmitUnitParameters(2)",
                                           .pattern = "4444444444222222222222222222111111111111111111111111",
                                           .retryMs = 0};
constexpr BlockField measuredXSpeed{4, 4};  // in the status

[[nodiscard]] bool IsMotion3(std::string_view kind) {
  return kind.find("Motion3") != kind.npos;
}

/// The water flow as the unit takes it, in steps of 10 %. The low half of the byte counts the steps up to
/// 50 %, at least one, and the high half the steps above.
[[nodiscard]] int WaterFlowSteps(int percent) {
  constexpr int steps = 5;
  return std::clamp((percent - 50) / 10, 0, steps) << 4 | std::clamp(percent / 10, 1, steps);
}

/// The way of a ramp of X up to level `last`, in encoder counts. Each level from `first` on adds
/// level * `scale` / 512 to it, and a level below `lowest` as much as `lowest`.
[[nodiscard]] std::int32_t RampDistance(int last, int scale, int lowest, int first) {
  constexpr int levels = 512;
  const float unit = static_cast<float>(scale) / levels;
  float sum = 0;
  for (int level = std::max(first, 0); level <= last && level < std::max(lowest, levels); ++level) {
    sum += static_cast<float>(std::max(level, lowest)) * unit;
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
    : LegacyUnit(model, IsMotion3(kind) ? "Motion3step2" : "Motion1step2", name, id, address),
      block1_(*this, firstBlock),
      sequences_(MakeMotionSequences({*this, block1_, encoderRead_, x_.checksFault})) {
  if (IsMotion3(kind)) block2_.emplace(*this, secondBlock);
  UseAxis(axisX, "X");
  UseAxis(axisY, "Y");
  UseAxis(axisZ, "Z");
  UseAxis(axisS, "S");
  axes[axisWiper].name = "Wiper";
  DescribeIo(IoRows());

  constexpr int longestRiseMs = 4000;
  emergency_.SetOffDelay(longestRiseMs);
  // What was asked before the machine's last stop is not done now.
  Plotter.motionUnit.errorResetRequest = 0;
  Plotter.motionUnit.sHomeRequest = 0;
  Plotter.introduction.lowerRequest = 0;
}

bool Legacy_Motion_PLC::SetUp(const UnitStatus& /*status*/) {
  UpdateBlock1();
  if (block2_) UpdateBlock2();
  return block1_.Send() && (!block2_ || block2_->Send());
}

void Legacy_Motion_PLC::Unload() {
  using namespace command;
  if (isUnloaded_.exchange(true)) return;
  for (const int bit :
       {xJogForward, xJogReverse, yJogForward, yJogReverse, zJogForward, zJogReverse, zHome, beeper}) {
    Out(bit, false);
  }
  wiperCycle_.Abandon();
  wiperMove_.Abandon();
  // A bus error has ended the cycle, and the unit does not notice.
  if (Moves()) device->EnterPreOperational();
  Log(logSteps, "Unload");
}

// Keys

Legacy_Motion_PLC::AxisSettings& Legacy_Motion_PLC::SettingsOf(int axis) {
  return axis == axisX ? x_ : axis == axisY ? y_ : ignored_;
}

bool Legacy_Motion_PLC::SetConfig(std::string_view name, TWFvalues values) {
  using Self = Legacy_Motion_PLC;
  static constexpr ConfigKey keys[] = {
      {"AdjustJogSpeed", [](Self& self, int /*axis*/, int value) { self.adjustJogSpeed_ = value; }},
      {"Approach", [](Self& self, int axis, int value) { self.SettingsOf(axis).approach = value; }},
      {"MinThreshold", [](Self& self, int axis, int value) { self.SettingsOf(axis).minThreshold = value; }},
      {"CheckDriverFault", [](Self& self, int axis, bool on) { self.SettingsOf(axis).checksFault = on; }},
      {"KeepPosition",
       [](Self& self, int axis, int first, int second) {
         self.SettingsOf(axis).keepFirst = first;
         self.SettingsOf(axis).keepSecond = second;
       }},
  };
  return ConfigureOrIgnore(keys, name, values);
}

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
  constexpr int apartMs = 100, polls = 200, flicker = 1;
  const auto place = [this] {
    // Some units show their encoders' places only when asked.
    if (!isUnloaded_) (void)Await(encoderRead_, encoderRead_.Ask(), 1, polls);
    return std::int64_t{LEGACY_DevInDword(*device, status::encoderS)};
  };
  const std::int64_t before = place();
  plat::sleep_ms(apartMs);
  return Plotter.motionUnit.sHomeRequest != 0 || std::abs(place() - before) > flicker;
}

// Exchanges that other threads wait for

bool Legacy_Motion_PLC::ReadStatus() {
  constexpr int freshMs = 50, polls = 1000;
  const auto readAt = statusReadAt_.get();
  if (isUnloaded_ || (readAt && plat::ticks_ms() - *readAt < freshMs)) return true;
  Log(logWords, "ReadStatus");
  if (!Await(statusRead_, statusRead_.Ask(), 1, polls)) return false;
  statusReadAt_.set(plat::ticks_ms());
  return true;
}

bool Legacy_Motion_PLC::WriteCommands() {
  constexpr int polls = 2000;
  return isUnloaded_ || Await(encoderRead_, encoderRead_.Ask(), 1, polls);
}

bool Legacy_Motion_PLC::UpdateOutputs() {
  const Errand::Ticket first = UpdateBlock1(), second = block2_ ? UpdateBlock2() : 0;
  return AwaitBlock(block1_, first) && (!block2_ || AwaitBlock(*block2_, second));
}

Errand::Ticket Legacy_Motion_PLC::UpdateBlock1() {
  using namespace block1;
  const TWFaxis &x = axes[axisX], &y = axes[axisY];
  return block1_.Update({
      {foldPauseThreshold, Plotter.fold.pauseThreshold},
      {foldAbortThreshold, Plotter.fold.abortThreshold},
      {foldSensitivity, Plotter.fold.sensitivity},
      {staticBarsTimeout, Plotter.electrostaticBars.timeout},
      {staticBarsPower, Plotter.electrostaticBars.power * 124 / 100},
      {zWipingTolerance, Plotter.motionUnit.zWipingTolerance / 500},
      {washerWaterFlow, WaterFlowSteps(Plotter.washer.waterFlow)},

      {xMinimum, x.minPosition},
      {xMaximum, x.maxPosition},
      {xJogSpeed, x.jogSpeed},
      {xHomeSpeed1, x.homeValue1},
      {xHomeSpeed2, x.homeValue2},
      {xApproach, x_.approach},
      {xMinThreshold, x_.minThreshold},

      {ySpeed, y.moveSpeed},
      {yAcceleration, Ramp(y.moveAcc)},
      {yDeceleration, Ramp(y.moveDec)},
      {yAnticipation, y.moveExtra},
      {yJogSpeed, y.jogSpeed},
      {yApproach, y_.approach},
      {yMinThreshold, y_.minThreshold},
      {yKeepFirst, y_.keepFirst},
      {yKeepSecond, y_.keepSecond},

      {extraction, Parm("Status.Extraction").GetInt() == 1},
      {extractionFactor, plat::clamp_to_integer<std::int32_t>(Plotter.motionUnit.extractionFactor * 1000.0F)},
      {pressureRollTimeout, Parm("Settings.Belt.PressureRollTimeout").GetInt()},
      {heaterPower, Plotter.belt.heaterPower},
      {dryerPower, Plotter.dryer.power},
      {dryerStopDelay, Plotter.dryer.stopDelay},
      {unwinderSpeed, Plotter.unwinder.speed},
      {winderSpeed, Plotter.winder.speed},
  });
}

Errand::Ticket Legacy_Motion_PLC::UpdateBlock2() {
  using namespace block2;
  return block2_->Update({
      {number, 1},
      {maxRange, Parm("Motion.PressureRoll.MaxRange").GetInt()},
      {minRange, Parm("Motion.PressureRoll.MinRange").GetInt()},
      {stopMargin, Parm("Motion.PressureRoll.StopMargin").GetInt()},
      {startMargin, Parm("Motion.PressureRoll.StartMargin").GetInt()},
      {speedFactor,
       plat::clamp_to_integer<std::int32_t>(Parm("Motion.PressureRoll.Kspeed").GetDouble() * 100)},
      {returnSpeed, Parm("Motion.PressureRoll.ReturnSpeed").GetInt()},
      {slowSpeed, Parm("Motion.PressureRoll.SlowSpeed").GetInt()},
      {returnSpeedInc, Parm("Motion.PressureRoll.ReturnSpeedInc").GetInt()},
      {returnSpeedDec, Parm("Motion.PressureRoll.ReturnSpeedDec").GetInt()},
      {pendulumSpeed, Parm("Motion.PressureRoll.PendulumSpeed").GetInt() * 10},
  });
}

// The cycle's side of these exchanges

void Legacy_Motion_PLC::TransmitUnitParameters() {
  if (block1_.Transfers().IsOpen()) {
    if (block1_.IsDue()) block1_.Transmit();
  } else if (block2_ && block2_->IsDue()) {
    block2_->Transmit();
  } else if (statusRead_.IsOpen()) {
    ServeStatusRead();
  }
}

void Legacy_Motion_PLC::ServeStatusRead() {
  const Errand::Ticket ticket = statusRead_.Latest();
  const auto unitStatus = ReadUnitStatus();
  if (unitStatus) {
    Plotter.motionUnit.measuredXSpeed = unitStatus->Get(measuredXSpeed);
    Log(logRegisters, "SDO Status Request Done");
  } else {
    LEGACY_ReportPendingError();
  }
  statusRead_.Answer(ticket, unitStatus.has_value());
}
