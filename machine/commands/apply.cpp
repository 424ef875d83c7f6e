// Carrying the parameters of inks and motion into the machine.

#include "machine/commands/apply.h"

#include <algorithm>
#include <mutex>

#include "machine/commands/commands.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"

namespace {

ExchangeLock parametersLock;

/// Waits until a legacy unit has taken its parameters.
void UpdateUnit(const DriverSlot& slot) {
  const TWFdrvPtr unit = slot.Get();
  if (unit != nullptr && CycleRuns() && !ControlSimulation) unit->UpdateOutputs();
}

// Inks

/// Inks that share their pressure have the target of the ink that leads them.
[[nodiscard]] int TargetMeniscus(int ink, InkChannelMode mode) {
  return Parm("InkSupply.Color%d.TargetMeniscus", LeaderOfInk(ink, mode)).GetInt();
}

/// Shows the operator the same target for all inks that share their pressure. Only an ink-supply unit tells
/// which inks do, so without one each keeps the target that it has.
void ShareTargets(InkChannelMode mode) {
  if (!ThePlotter->InkSupplyDrv.IsSet() && !ThePlotter->PmuIssDrv.IsSet()) return;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    TWFparm& own = Parm("InkSupply.Color%d.TargetMeniscus", ink);
    if (const int target = TargetMeniscus(ink, mode); target != own.GetInt()) own.SetInt(target);
  }
}

[[nodiscard]] InkSelection FedInks(InkChannelMode mode) {
  InkSelection fed;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    fed[ink] = InkChannelInUse(ink) && TargetMeniscus(ink, mode) != 0 &&
               !(mode == InkChannelMode::allFromFirst && INK_HasFault(ink));
  }
  return fed;
}

/// Whether the legacy unit is to hold the pressure that this ink has alone or shares.
[[nodiscard]] bool NeedsPressure(int ink, InkChannelMode mode, InkSelection fed) {
  if (ink >= InkChannelCount) return false;
  if (mode == InkChannelMode::allFromFirst) return fed.any();
  const int partner = mode == InkChannelMode::paired ? ink ^ 1 : ink;
  return (InkChannelInUse(ink) || InkChannelInUse(partner)) && !(INK_HasFault(ink) && INK_HasFault(partner));
}

void SwitchInks(InkSelection fed) {
  auto& supply = Plotter.inkSupply;
  for (int ink = 0; ink < inkChannelLimit; ++ink) supply.channelDisabled[ink] = !fed[ink];
  // The pressure unit's task has the valves there.
  if (ModelIs(models::withPmu)) return;

  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    supply.positiveValve[ink] = 0;
    supply.atmosphericValve[ink] = 0;
    supply.negativeValve[ink] = ThePlotter->ink.commonValves != 0 ? fed.any() : fed[ink];
  }
  CTRL_OpenInkValves();
}

/// How long the heads can print from a main tank's reserve, in whole minutes.
[[nodiscard]] int ReserveMs() {
  constexpr int reserve = 1000, msPerMinute = 60'000;
  int usePerRow = 60;
  if (ModelIs(models::vx3Family)) usePerRow = 15;
  if (ModelIs(models::withTwoColoursPerHead)) usePerRow = 30 * (2 - Plotter.inkSupply.numberOfTanks);
  return reserve / std::max(HeadRowCount * usePerRow, 1) * msPerMinute;
}

void MarkMainTanks() {
  const bool sharesTanks = Plotter.inkSupply.numberOfTanks != 0;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    const int partner = sharesTanks ? inkChannelLimit - 1 - ink : ink;
    CTRL_SetOutput(ForInk(OutputCode::inkDisabled, ink), INK_HasFault(ink));
    CTRL_SetOutput(ForInk(OutputCode::mainTankPresent, ink), !(INK_HasFault(ink) && INK_HasFault(partner)));
  }
}

// Motion

[[nodiscard]] int Value(ParmHandle parameter) {
  return Parm(parameter).GetInt();
}

void ApplyToMotionUnit(TWFdrv& unit) {
  const auto ramp = [](ParmHandle parameter) { return 100'000 / std::max(Value(parameter), 1); };
  MotionWords& motion = ThePlotter->motion;
  motion.xAcceleration = ramp("Motion.Carriage.AccelerationRamp");
  motion.xDeceleration = ramp("Motion.Carriage.DecelerationRamp");
  motion.yAcceleration = ramp("Motion.Belt.AccelerationRamp");
  motion.yDeceleration = ramp("Motion.Belt.DecelerationRamp");

  const int x = ThePlotter->XAxis.Axis().index, y = ThePlotter->YAxis.Axis().index;
  unit.SetConfig("Approach", {x, Value("Motion.Carriage.Approach")});
  unit.SetConfig("MinThreshold", {x, Value("Motion.Carriage.MinimumThreshold")});
  unit.axes[x].homeValue1 = Value("Motion.Carriage.ForwardResetSpeed");
  unit.axes[x].homeValue2 = Value("Motion.Carriage.ReverseResetSpeed");

  unit.axes[y].moveAcc = motion.yAcceleration.load();
  unit.axes[y].moveDec = motion.yDeceleration.load();
  unit.axes[y].jogSpeed = YJogSpeed();
  unit.SetConfig("Approach", {y, Value("Motion.Belt.Approach")});
  unit.SetConfig("MinThreshold", {y, Value("Motion.Belt.MinimumThreshold")});
  unit.SetConfig("KeepPosition", {y, Value("Motion.Belt.SlowTorque"), Value("Motion.Belt.FastTorque")});
}

void ApplyToAxes() {
  if (const TWFdrvPtr unit = ThePlotter->MotionDrv.Get()) ApplyToMotionUnit(*unit);
  if (const MachineAxis x = ThePlotter->XAxis.Axis()) {
    x->jogSpeed = XJogSpeed();
    x->minPosition = Value("Motion.Carriage.MinPulsesLimit");
    x->maxPosition = Value("Motion.Carriage.MaxPulsesLimit");
    // A move that was not waited for may not have reached the drive yet, and has ramps of its own.
    if (!x.IsMoving()) {
      x->moveAcc = ThePlotter->motion.xAcceleration.load();
      x->moveDec = ThePlotter->motion.xDeceleration.load();
    }
  }
  if (const MachineAxis z = ThePlotter->ZAxis.Axis()) {
    z->minPosition = Value("Motion.CarriageHeight.MinPulsesLimit");
    z->maxPosition = Value("Motion.CarriageHeight.MaxPulsesLimit");
  }
  Plotter.motionUnit.zWipingTolerance = ModelIs(models::withLegacyCapping) ? 0 : ZCounts(0.3);
}

void ApplyToPressureTanks() {
  PmuWords& pmu = ThePlotter->pmu;
  pmu.negativeLow = Value("InkSupply.PMU.NegativePressureMin");
  pmu.negativeHigh = Value("InkSupply.PMU.NegativePressureMax");
  pmu.positiveLow = Value("InkSupply.PMU.PositivePressureMin");
  pmu.positiveHigh = Value("InkSupply.PMU.PositivePressureMax");
}

/// The legacy motion unit reads the extraction's delay and the pressure roll's time-out itself.
void ApplyToMediaUnits() {
  ThePlotter->UpdateFoldThresholds();
  ThePlotter->irLamps.power.SetInt(Value("Settings.Belt.IRpower"));
  Plotter.belt.heaterPower = 100;
  Plotter.dryer.stopDelay = Value("Settings.Belt.HeatersTimeout");
  FLAG_Set(Plotter.dryer.power, Value("Settings.Belt.DryerPower"));
  ThePlotter->dryer.setPoint = Value("Settings.Belt.DryerTemperature");
  Plotter.motionUnit.extractionFactor =
      static_cast<float>(Parm("Motion.Belt.KExtraction").GetDouble() *
                         (100 + Value("Settings.Belt.ExtractionCompensation")) / 100);
}

void ApplyToHeater(const DriverSlot& slot, ParmHandle degrees, bool runs) {
  const TWFdrvPtr heater = slot.Get();
  if (heater == nullptr) return;
  heater->SetConfig("SetPoint", {Value(degrees) * 10});
  heater->SetConfig("Run", {runs});
}

}  // namespace

void CTRL_ApplyInkChannels(bool updateUnit, bool applyOutputs) {
  const std::scoped_lock lock(parametersLock);
  const InkChannelMode mode = ThePlotter->ink.channelMode;
  ShareTargets(mode);
  const InkSelection fed = FedInks(mode);
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    FLAG_Set(Plotter.inkUnit.meniscusSetPoint[ink],
             NeedsPressure(ink, mode, fed) ? TargetMeniscus(ink, mode) : 0);
    ThePlotter->ink.heaterSetPoint[ink].SetValue(
        Parm("InkSupply.Color%d.TargetTemperature", ink).GetDouble());
  }
  if (applyOutputs) SwitchInks(fed);
  Plotter.inkSupply.mainTankEmptyDelay = ReserveMs();
  if (updateUnit) UpdateUnit(ThePlotter->InkSupplyDrv);
  MarkMainTanks();
  if (const TWFdrvPtr wiper = ThePlotter->WiperDrv.Get()) {
    wiper->OfferConfig("EncoderRoundUp", {Plotter.wiper.downPos});  // not for a legacy unit
  }
}

void CTRL_OpenInkValves() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    CTRL_SetOutput(ForInk(OutputCode::inkValveA, ink), INK_IsUsable(ink) && !PmuTestMode);
  }
}

void CTRL_CloseInkValves() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) CTRL_SetOutput(ForInk(OutputCode::inkValveA, ink), 0);
  CTRL_Delay(1000);
}

void CTRL_ApplyMotionParameters(bool updateUnit, int) {
  const std::scoped_lock lock(parametersLock);
  ApplyToAxes();
  ApplyToPressureTanks();
  ApplyToMediaUnits();
  if (ModelIs(models::vxkFamily)) {
    ApplyToHeater(ThePlotter->PressureRollDrv, "Status.PressureRollTemperatureSetpoint", true);
    ApplyToHeater(ThePlotter->BeltHeaterDrv, "Settings.Belt.HeaterPower", Parm("Status.BeltHeater").IsOn());
  }
  if (updateUnit && !MotionOff) UpdateUnit(ThePlotter->MotionDrv);
}
