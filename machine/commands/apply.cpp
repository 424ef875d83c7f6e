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
/// machine has no such unit, its cycle does not run, or its control is only simulated.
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
/// the target that counts. Without an ink-supply or pressure unit the program may not know which inks share
/// their pressure. So each ink then keeps its own target.
void ShareTargets(InkChannelMode mode) {
  if (!ThePlotter->InkSupplyDrv.IsSet() && !ThePlotter->PmuIssDrv.IsSet()) return;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    TWFparm& own = Parm("InkSupply.Color%d.TargetMeniscus", ink);
    if (const int target = TargetMeniscus(ink, mode); target != own.GetInt()) own.SetInt(target);
  }
}

/// Returns the inks that are in use and have a target pressure. When all inks share one pressure, inks that
/// an error or the operator has taken out of service are left out. NeedsPressure then lets the pressure go
/// when no ink is left in service. In the other modes such inks stay in, and NeedsPressure looks by itself
/// whether an ink is out of service.
[[nodiscard]] InkSelection FedInks(InkChannelMode mode) {
  InkSelection fed;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    fed[ink] = InkChannelInUse(ink) && TargetMeniscus(ink, mode) != 0 &&
               !(mode == InkChannelMode::allFromFirst && INK_IsOutOfService(ink));
  }
  return fed;
}

/// Returns true when the legacy ink-supply unit has to hold the pressure of this ink. Two inks that share
/// their pressure need it while one of them is in use, unless both are out of service. When all inks share
/// one pressure, they need it while any ink is `fed` (see FedInks).
[[nodiscard]] bool NeedsPressure(int ink, InkChannelMode mode, InkSelection fed) {
  if (ink >= InkChannelCount) return false;  // this channel has no ink supply of its own
  if (mode == InkChannelMode::allFromFirst) return fed.any();
  // In pairs the inks 0 and 1 share their pressure, 2 and 3, and so on. An ink that shares its pressure with
  // no other counts as its own partner.
  const int partner = mode == InkChannelMode::paired ? ink ^ 1 : ink;
  return (InkChannelInUse(ink) || InkChannelInUse(partner)) &&
         !(INK_IsOutOfService(ink) && INK_IsOutOfService(partner));
}

/// Switches the refill of the carriage tanks on for the inks `fed` (see FedInks), and off for all other ink
/// channels. On machines without a pressure unit also puts the tanks of the inks `fed` under vacuum, which
/// holds the ink in the nozzles, and opens the heads' inlets.
void SwitchInks(InkSelection fed) {
  auto& supply = Plotter.inkSupply;
  // This lasts only for the channels without an ink supply of their own. They are never `fed`, so their
  // refill stays off. For all other channels CTRL_ApplyInkChannels soon calls MarkMainTanks, which switches
  // the refill anew.
  for (int ink = 0; ink < inkChannelLimit; ++ink) supply.channelDisabled[ink] = !fed[ink];
  // The machines with a pressure unit have a task on the cycle that switches the valves.
  if (ModelIs(models::withPmu)) return;

  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    supply.positiveValve[ink] = 0;
    supply.atmosphericValve[ink] = 0;
    // Where all inks share one vacuum valve, this valve is open while any ink is fed.
    supply.negativeValve[ink] = ThePlotter->ink.commonValves != 0 ? fed.any() : fed[ink];
  }
  CTRL_OpenInkValves();
}

/// Returns for how many milliseconds the heads can print from the reserve of a main tank, rounded down to
/// whole minutes. After this time on its reserve the tank counts as empty.
[[nodiscard]] int ReserveMs() {
  constexpr int msPerMinute = 60'000;
  // `usePerRow` is what one row of heads uses of the reserve in a minute. Only the ratio of the two numbers
  // counts, so they have no unit of their own.
  constexpr int reserve = 1000;
  int usePerRow = 60;
  // On the VX3 four colours share a head. A row is reckoned there with a quarter of the usual use.
  if (ModelIs(models::vx3Family)) usePerRow = 15;
  // With two colours in each head, the use depends on the number of main tanks. With eight tanks
  // (`numberOfTanks` is 0) it is the usual use. With four tanks (1) it is half of that, so they get about
  // twice the time.
  if (ModelIs(models::withTwoColoursPerHead)) usePerRow = 30 * (2 - Plotter.inkSupply.numberOfTanks);
  return reserve / std::max(HeadRowCount * usePerRow, 1) * msPerMinute;
}

/// Switches the refill of the carriage tanks off for the inks that are out of service, and on for the
/// machine's other inks. This replaces what SwitchInks has set for the refill of these inks. Also tells a
/// legacy ink-supply unit which main tanks are present: a tank that feeds two inks counts as present until
/// both are out of service.
void MarkMainTanks() {
  // `numberOfTanks` is 0 with eight main tanks, and 1 with four, each for two inks.
  const bool sharesTanks = Plotter.inkSupply.numberOfTanks != 0;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    // Where inks share tanks, the first ink shares its tank with the last, the second with the last but one.
    const int partner = sharesTanks ? inkChannelLimit - 1 - ink : ink;
    CTRL_SetOutput(ForInk(OutputCode::inkDisabled, ink), INK_IsOutOfService(ink));
    CTRL_SetOutput(ForInk(OutputCode::mainTankPresent, ink),
                   !(INK_IsOutOfService(ink) && INK_IsOutOfService(partner)));
  }
}

// Motion

[[nodiscard]] int Value(ParmHandle parameter) {
  return Parm(parameter).GetInt();
}

/// Gives the settings of carriage and belt to the driver of the legacy motion unit. The driver only stores
/// them here, and UpdateUnit makes it send them to the unit.
void ApplyToMotionUnit(TWFdrv& unit) {
  // A high value of these parameters stands for a gentle ramp, but in the machine's words for a steep one. So
  // each word gets the reciprocal of its parameter. The unit's driver turns the words back with the same
  // factor of 100'000 (motion_unit::Ramp).
  const auto ramp = [](ParmHandle parameter) { return 100'000 / std::max(Value(parameter), 1); };
  MotionWords& motion = ThePlotter->motion;
  motion.xAcceleration = ramp("Motion.Carriage.AccelerationRamp");
  motion.xDeceleration = ramp("Motion.Carriage.DecelerationRamp");
  motion.yAcceleration = ramp("Motion.Belt.AccelerationRamp");
  motion.yDeceleration = ramp("Motion.Belt.DecelerationRamp");

  const int x = ThePlotter->XAxis.Axis().index, y = ThePlotter->YAxis.Axis().index;
  // Speeds, approaches, thresholds and torques are in levels, the unit's own measure. Only the unit knows
  // what it does with an approach or a threshold.
  unit.SetConfig("Approach", {x, Value("Motion.Carriage.Approach")});
  unit.SetConfig("MinThreshold", {x, Value("Motion.Carriage.MinimumThreshold")});
  // The speeds at which the carriage homes in either direction.
  unit.axes[x].homeValue1 = Value("Motion.Carriage.ForwardResetSpeed");
  unit.axes[x].homeValue2 = Value("Motion.Carriage.ReverseResetSpeed");

  // Only the belt gets its ramps and jog speed here. ApplyToAxes gives the carriage its own.
  unit.axes[y].moveAcc = motion.yAcceleration.load();
  unit.axes[y].moveDec = motion.yDeceleration.load();
  unit.axes[y].jogSpeed = YJogSpeed();
  unit.SetConfig("Approach", {y, Value("Motion.Belt.Approach")});
  unit.SetConfig("MinThreshold", {y, Value("Motion.Belt.MinimumThreshold")});
  // The unit keeps the belt's position with these torques.
  unit.SetConfig("KeepPosition", {y, Value("Motion.Belt.SlowTorque"), Value("Motion.Belt.FastTorque")});
}

/// Gives the drives of the axes their speeds, ramps and limits. The belt is concerned only on legacy
/// machines, because on all others its drive gets its ramps once, at the start of the machine.
void ApplyToAxes() {
  if (const TWFdrvPtr unit = ThePlotter->MotionDrv.Get()) ApplyToMotionUnit(*unit);
  if (const MachineAxis x = ThePlotter->XAxis.Axis()) {
    x->jogSpeed = XJogSpeed();
    x->minPosition = Value("Motion.Carriage.MinPulsesLimit");
    x->maxPosition = Value("Motion.Carriage.MaxPulsesLimit");
    // The ramps come from ApplyToMotionUnit, or from the family's configuration. While a move is under way,
    // `moveAcc` and `moveDec` hold the move's own ramps, which the drive may not have read yet.
    if (!x.IsMoving()) {
      x->moveAcc = ThePlotter->motion.xAcceleration.load();
      x->moveDec = ThePlotter->motion.xDeceleration.load();
    }
  }
  if (const MachineAxis z = ThePlotter->ZAxis.Axis()) {
    z->minPosition = Value("Motion.CarriageHeight.MinPulsesLimit");
    z->maxPosition = Value("Motion.CarriageHeight.MaxPulsesLimit");
  }
  // The legacy motion unit gets a tolerance for the heads' height in a wiping. On the oldest machines the
  // tolerance is 0, because their heads are not lowered for a wiping.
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

/// Carries the settings of the units around belt and media into the machine. The drivers read two further
/// settings by themselves: the switch of the legacy motion unit's extraction roll, and the time-out of the
/// pressure roll.
void ApplyToMediaUnits() {
  ThePlotter->UpdateFoldThresholds();
  ThePlotter->irLamps.power.SetInt(Value("Settings.Belt.IRpower"));
  // The belt heater of a legacy machine is only switched on and off, and always has its full power, 100 %.
  Plotter.belt.heaterPower = 100;
  Plotter.dryer.stopDelay = Value("Settings.Belt.HeatersTimeout");  // s
  FLAG_Set(Plotter.dryer.power, Value("Settings.Belt.DryerPower"));
  ThePlotter->dryer.setPoint = Value("Settings.Belt.DryerTemperature");
  // The legacy motion unit gets a factor for its extraction roll. The operator can correct this factor by a
  // percentage.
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
  // What MarkMainTanks sets is not among the settings that UpdateUnit sends. The cycle carries it to a
  // legacy unit.
  MarkMainTanks();
  // The wiper's board gets a setting here too. The wiper turns in a circle, and its board has to know the
  // encoder counts of one whole turn, which `downPos` holds. A search for this number first sets it to 0 in
  // the board, and leaves it so when the search fails. Here the board gets the number back. On the VX3 this
  // slot holds an inverter, which ignores the setting.
  if (const TWFdrvPtr wiper = ThePlotter->WiperDrv.Get()) {
    wiper->OfferConfig("EncoderRoundUp", {Plotter.wiper.downPos});
  }
}

void CTRL_OpenInkValves() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    // During the fill-up of an ink, ink would be pressed out through open valves. The fill-up opens the
    // valves itself at its end.
    if (INK_IsFilledUp(ink)) continue;
    INK_SetOutput(OutputCode::inkValveA, ink, INK_IsUsable(ink) && !PmuTestMode);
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
  // The VXK family can heat the pressure roll and the belt to a temperature. So its "HeaterPower" is a
  // temperature in °C, in spite of the name.
  if (ModelIs(models::vxkFamily)) {
    // The pressure roll's heater has no switch. Its driver keeps it off while the set point is 0 °C.
    ApplyToHeater(ThePlotter->PressureRollDrv, "Status.PressureRollTemperatureSetpoint", /*runs=*/true);
    ApplyToHeater(ThePlotter->BeltHeaterDrv, "Settings.Belt.HeaterPower", Parm("Status.BeltHeater").IsOn());
  }
  // With `MotionOff` ("-no_motion") the program runs without the motion unit.
  if (updateUnit && !MotionOff) UpdateUnit(ThePlotter->MotionDrv);
}
