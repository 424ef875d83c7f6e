// Carries the parameters of inks and motion into the machine. The functions of apply.h for the encoders stand
// in measuring/encoders.cpp.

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

/// Held while parameters are carried into the machine, so that only one thread does this at a time.
ExchangeLock parametersLock;

/// Sends the present settings to a legacy unit, and waits until the unit has them. Does nothing when the
/// machine has no such unit or its cycle does not run.
void UpdateUnit(const DriverSlot& slot) {
  const TWFdrvPtr unit = slot.Get();
  if (unit != nullptr && CycleRuns() && !ControlSimulation) unit->UpdateOutputs();
}

// Inks

/// Returns the target pressure of the ink's meniscus in mbar. Inks that share their pressure all have the
/// target of the ink that leads them.
[[nodiscard]] int TargetMeniscus(int ink, InkChannelMode mode) {
  return Parm("InkSupply.Color%d.TargetMeniscus", LeaderOfInk(ink, mode)).GetInt();
}

/// Gives all inks that share their pressure the same target in the parameters too, so that the operator sees
/// the target that counts. Without an ink-supply unit each ink keeps its own target, because only such a unit
/// tells which inks share their pressure.
void ShareTargets(InkChannelMode mode) {
  if (!ThePlotter->InkSupplyDrv.IsSet() && !ThePlotter->PmuIssDrv.IsSet()) return;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    TWFparm& own = Parm("InkSupply.Color%d.TargetMeniscus", ink);
    if (const int target = TargetMeniscus(ink, mode); target != own.GetInt()) own.SetInt(target);
  }
}

/// Returns the inks that the machine has to feed: those that are in use and have a target pressure. When all
/// inks share one pressure, an ink that is out of service is left out.
[[nodiscard]] InkSelection FedInks(InkChannelMode mode) {
  InkSelection fed;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    fed[ink] = InkChannelInUse(ink) && TargetMeniscus(ink, mode) != 0 &&
               !(mode == InkChannelMode::allFromFirst && INK_HasFault(ink));
  }
  return fed;
}

/// Returns true when the legacy ink-supply unit has to hold the pressure of this ink. Two inks that share
/// their pressure need it while one of them is in use, unless both are out of service.
[[nodiscard]] bool NeedsPressure(int ink, InkChannelMode mode, InkSelection fed) {
  if (ink >= InkChannelCount) return false;
  if (mode == InkChannelMode::allFromFirst) return fed.any();
  // In pairs the inks 0 and 1 share their pressure, 2 and 3, and so on. A single ink is its own partner here.
  const int partner = mode == InkChannelMode::paired ? ink ^ 1 : ink;
  return (InkChannelInUse(ink) || InkChannelInUse(partner)) && !(INK_HasFault(ink) && INK_HasFault(partner));
}

/// Lets only the carriage tanks of the inks `fed` be refilled. On machines without a pressure unit also puts
/// these tanks under vacuum, and opens the heads' inlets.
void SwitchInks(InkSelection fed) {
  auto& supply = Plotter.inkSupply;
  for (int ink = 0; ink < inkChannelLimit; ++ink) supply.channelDisabled[ink] = !fed[ink];
  // The machines with a pressure unit have a task on the cycle that switches the valves.
  if (ModelIs(models::withPmu)) return;

  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    supply.positiveValve[ink] = 0;
    supply.atmosphericValve[ink] = 0;
    supply.negativeValve[ink] = ThePlotter->ink.commonValves != 0 ? fed.any() : fed[ink];
  }
  CTRL_OpenInkValves();
}

/// Returns for how many milliseconds the heads can print from the reserve of a main tank, in whole minutes.
/// After this time on its reserve the tank counts as empty.
[[nodiscard]] int ReserveMs() {
  constexpr int msPerMinute = 60'000;
  // The reserve of a main tank, and what one row of heads uses of it in a minute. Only their ratio counts, so
  // both numbers have no unit of their own.
  constexpr int reserve = 1000;
  int usePerRow = 60;
  if (ModelIs(models::vx3Family)) usePerRow = 15;
  // Machines with two colours in each head have one main tank for each ink (`numberOfTanks` is 0) or for two
  // inks (1).
  if (ModelIs(models::withTwoColoursPerHead)) usePerRow = 30 * (2 - Plotter.inkSupply.numberOfTanks);
  return reserve / std::max(HeadRowCount * usePerRow, 1) * msPerMinute;
}

/// Marks the inks that are out of service, which replaces the marks of SwitchInks, and the main tanks that
/// are present. A tank that feeds two inks counts as present until both are out of service.
void MarkMainTanks() {
  const bool sharesTanks = Plotter.inkSupply.numberOfTanks != 0;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    // Where inks share tanks, the first ink shares its tank with the last, the second with the last but one.
    const int partner = sharesTanks ? inkChannelLimit - 1 - ink : ink;
    CTRL_SetOutput(ForInk(OutputCode::inkDisabled, ink), INK_HasFault(ink));
    CTRL_SetOutput(ForInk(OutputCode::mainTankPresent, ink), !(INK_HasFault(ink) && INK_HasFault(partner)));
  }
}

// Motion

[[nodiscard]] int Value(ParmHandle parameter) {
  return Parm(parameter).GetInt();
}

/// Gives the legacy motion unit's driver the settings of carriage and belt. The unit itself gets them with
/// its next update.
void ApplyToMotionUnit(TWFdrv& unit) {
  // The machine's values for the ramps are the reciprocals of the parameters.
  const auto ramp = [](ParmHandle parameter) { return 100'000 / std::max(Value(parameter), 1); };
  MotionWords& motion = ThePlotter->motion;
  motion.xAcceleration = ramp("Motion.Carriage.AccelerationRamp");
  motion.xDeceleration = ramp("Motion.Carriage.DecelerationRamp");
  motion.yAcceleration = ramp("Motion.Belt.AccelerationRamp");
  motion.yDeceleration = ramp("Motion.Belt.DecelerationRamp");

  const int x = ThePlotter->XAxis.Axis().index, y = ThePlotter->YAxis.Axis().index;
  unit.SetConfig("Approach", {x, Value("Motion.Carriage.Approach")});
  unit.SetConfig("MinThreshold", {x, Value("Motion.Carriage.MinimumThreshold")});
  // The speeds at which the carriage homes in either direction.
  unit.axes[x].homeValue1 = Value("Motion.Carriage.ForwardResetSpeed");
  unit.axes[x].homeValue2 = Value("Motion.Carriage.ReverseResetSpeed");

  unit.axes[y].moveAcc = motion.yAcceleration.load();
  unit.axes[y].moveDec = motion.yDeceleration.load();
  unit.axes[y].jogSpeed = YJogSpeed();
  unit.SetConfig("Approach", {y, Value("Motion.Belt.Approach")});
  unit.SetConfig("MinThreshold", {y, Value("Motion.Belt.MinimumThreshold")});
  unit.SetConfig("KeepPosition", {y, Value("Motion.Belt.SlowTorque"), Value("Motion.Belt.FastTorque")});
}

/// Gives the drives of the axes their speeds, ramps and limits.
void ApplyToAxes() {
  if (const TWFdrvPtr unit = ThePlotter->MotionDrv.Get()) ApplyToMotionUnit(*unit);
  if (const MachineAxis x = ThePlotter->XAxis.Axis()) {
    x->jogSpeed = XJogSpeed();
    x->minPosition = Value("Motion.Carriage.MinPulsesLimit");
    x->maxPosition = Value("Motion.Carriage.MaxPulsesLimit");
    // While a move is under way, these words hold the move's own ramps, which the drive may not have read
    // yet.
    if (!x.IsMoving()) {
      x->moveAcc = ThePlotter->motion.xAcceleration.load();
      x->moveDec = ThePlotter->motion.xDeceleration.load();
    }
  }
  if (const MachineAxis z = ThePlotter->ZAxis.Axis()) {
    z->minPosition = Value("Motion.CarriageHeight.MinPulsesLimit");
    z->maxPosition = Value("Motion.CarriageHeight.MaxPulsesLimit");
  }
  // The legacy motion unit gets a tolerance for the heads' height in a wiping. The oldest machines have none,
  // because their heads are not lowered for a wiping.
  constexpr double wipingTolerance = 0.3;  // mm
  Plotter.motionUnit.zWipingTolerance = ModelIs(models::withLegacyCapping) ? 0 : ZCounts(wipingTolerance);
}

/// Gives the pressure unit the limits between which it keeps its two tanks, in mbar.
void ApplyToPressureTanks() {
  PmuWords& pmu = ThePlotter->pmu;
  pmu.negativeLow = Value("InkSupply.PMU.NegativePressureMin");
  pmu.negativeHigh = Value("InkSupply.PMU.NegativePressureMax");
  pmu.positiveLow = Value("InkSupply.PMU.PositivePressureMin");
  pmu.positiveHigh = Value("InkSupply.PMU.PositivePressureMax");
}

/// Carries the settings of the units around belt and media into the machine. The extraction's switch and the
/// pressure roll's time-out are missing here, because the driver of the legacy motion unit reads these
/// parameters itself.
void ApplyToMediaUnits() {
  ThePlotter->UpdateFoldThresholds();
  ThePlotter->irLamps.power.SetInt(Value("Settings.Belt.IRpower"));
  Plotter.belt.heaterPower = 100;  // %
  Plotter.dryer.stopDelay = Value("Settings.Belt.HeatersTimeout");
  FLAG_Set(Plotter.dryer.power, Value("Settings.Belt.DryerPower"));
  ThePlotter->dryer.setPoint = Value("Settings.Belt.DryerTemperature");
  Plotter.motionUnit.extractionFactor =
      static_cast<float>(Parm("Motion.Belt.KExtraction").GetDouble() *
                         (100 + Value("Settings.Belt.ExtractionCompensation")) / 100);
}

/// Gives a heater its temperature in °C, and switches the heater on or off.
void ApplyToHeater(const DriverSlot& slot, ParmHandle degrees, bool runs) {
  const TWFdrvPtr heater = slot.Get();
  if (heater == nullptr) return;
  heater->SetConfig("SetPoint", {Value(degrees) * 10});  // in 0.1 °C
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
  // The wiper's board takes this position for one whole turn of the wiper. A legacy unit has no such setting.
  if (const TWFdrvPtr wiper = ThePlotter->WiperDrv.Get()) {
    wiper->OfferConfig("EncoderRoundUp", {Plotter.wiper.downPos});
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
    ApplyToHeater(ThePlotter->PressureRollDrv, "Status.PressureRollTemperatureSetpoint", /*runs=*/true);
    ApplyToHeater(ThePlotter->BeltHeaterDrv, "Settings.Belt.HeaterPower", Parm("Status.BeltHeater").IsOn());
  }
  if (updateUnit && !MotionOff) UpdateUnit(ThePlotter->MotionDrv);
}
