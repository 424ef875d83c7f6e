#include <limits>

#include "heads/heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/code_table.h"
#include "machine/commands/commands.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/status.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/shared_variables.h"
#include "platform/clock.h"

namespace {

using enum OutputCode;

constexpr auto& supply = Plotter.inkSupply;
constexpr auto& legacy = Plotter.motionUnit;

/// Resets the drives of a legacy machine, which takes half a second.
void ResetLegacyDrives() {
  if (!ThePlotter->MotionDrv.IsSet()) return;
  legacy.resetDrivers = 1;
  CTRL_Delay(500);
  legacy.resetDrivers = 0;
}

/// Switches an axis's power. Without power the axis cannot keep its position, so the command to keep the
/// position ends together with the power.
void SetPower(TWFflag& power, TWFflag& keepsPosition, int value) {
  FLAG_Set(power, value);
  if (value == 0) keepsPosition = 0;
}

/// Gives an axis power and makes it keep its position, or ends both.
void KeepPosition(TWFflag& power, TWFflag& keepsPosition, int value) {
  FLAG_Set(power, value);
  FLAG_Set(keepsPosition, value);
}

/// Gives the belt power and makes it keep its position, or ends both. First applies the motion parameters,
/// and waits until a legacy motion unit has them. Among them are the torques with which this unit keeps the
/// belt's position.
void KeepYPosition(int value) {
  CTRL_ApplyMotionParameters(true);
  KeepPosition(Plotter.y.power, legacy.keepYPosition, value);
}

/// Switches the water for the wiper. `value` is a WiperWater: off, on, or on unless the water was switched on
/// in the last 24 hours.
void SetWiperWater(int value) {
  constexpr std::int64_t msPerDay = 86'400'000;
  // From this time on wiperWaterOnceADay switches the water on again. In ms, on the clock of plat::ticks_ms.
  static plat::Shared<std::int64_t> dueAt = std::numeric_limits<std::int64_t>::min();

  // The motion unit "Motion3" has a valve for the water. The other machines have a pump, which has to stay
  // off while the waste tank is full.
  const bool hasValve = ModelIs(models::withMotion3Unit);
  TWFflag& water = hasValve ? legacy.wiperWater : Plotter.waterPump;
  const std::int64_t now = plat::ticks_ms();
  if (value == wiperWaterOff) {
    water = 0;
  } else if (value == wiperWaterNow || now > dueAt) {
    if (!hasValve && ThePlotter->wiper.wasteTankFull != 0) return;
    water = 1;
    dueAt = now + msPerDay;
  }
}

/// Switches the power of the heads. Before the power goes off, this function switches off the auxiliary
/// output 0 of the heads' controllers, and waits 2.5 s. What this output does is up to the controllers.
void SetHeadsPower(int value) {
  if (value == 0) {
    TWHC_SetAuxOutput(/*output=*/0, /*value=*/0);
    CTRL_Delay(2500);
  }
  FLAG_Set(Plotter.headsPower, value);
}

/// Switches valve B, the outlet of the heads, for one ink. On some models the valves B of all inks are
/// switched together.
void SetValveB(int ink, int value) {
  constexpr ModelSet withCommonOutlet = {MachineModel::VX5evo, MachineModel::VX4, MachineModel::VX4x};
  if (!ModelIs(withCommonOutlet)) return FLAG_Set(supply.valveB[ink], value);
  for (int each = 0; each < InkChannelCount; ++each) FLAG_Set(supply.valveB[each], value);
}

/// Switches one of the three pressure valves of an ink. Only one of them may be open, so the other two close
/// before this one opens. Otherwise the cycle could send two open valves.
void SetPressureValve(PlotterWords::PerInk<TWFflag>& valves, int ink, int value) {
  const int channel = PressureValvesOf(ink);  // inks that share their valves use those of the first ink
  for (auto* others : {&supply.positiveValve, &supply.negativeValve, &supply.atmosphericValve}) {
    if (value != 0 && others != &valves) (*others)[channel] = 0;
  }
  FLAG_Set(valves[channel], value);
}

/// A row of the table of outputs. Its function `write` switches the output. When the code is the first of
/// eight, one for each ink, the function takes the ink before the value.
struct Output {
  template <std::invocable<int> Write>
  constexpr Output(OutputCode first, Write) : code(first), write([](int, int value) { Write{}(value); }) {}
  template <std::invocable<int, int> Write>
  constexpr Output(OutputCode first, Write each) : code(first), count(inkChannelLimit), write(each) {}

  OutputCode code;
  int count = 1;
  void (*write)(int ink, int value);
};

/// The value that makes one of the keypad's LEDs shine.
constexpr int lampLit = 3;

/// All outputs, sorted by their codes.
constexpr Output outputs[] = {
    {emergency, [](int value) { FLAG_Set(Plotter.emergencyHalt, value); }},
    {printingOn, [](int value) { PrintingON.Set(value != 0); }},
    {resetLegacyDrives, [](int) { ResetLegacyDrives(); }},

    {yResetFault, [](int) { CTRL_ResetDrive(ThePlotter->YAxis.Axis()); }},
    {yPower, [](int value) { SetPower(Plotter.y.power, legacy.keepYPosition, value); }},
    {yKeepPosition, [](int value) { KeepYPosition(value); }},
    {zResetFault, [](int) { CTRL_ResetDrive(ThePlotter->ZAxis.Axis()); }},
    {zPower, [](int value) { FLAG_Set(Plotter.z.power, value); }},
    {zBrakeRelease, [](int value) { FLAG_Set(Plotter.z.brakeRelease, value); }},
    {xResetFault, [](int) { CTRL_ResetDrive(ThePlotter->XAxis.Axis()); }},
    {xPower, [](int value) { SetPower(Plotter.x.power, legacy.keepXPosition, value); }},
    {xKeepPosition, [](int value) { KeepPosition(Plotter.x.power, legacy.keepXPosition, value); }},

    {wiperWater, [](int value) { SetWiperWater(value); }},
    {cappingUnlock, [](int value) { FLAG_Set(legacy.cappingUnlock, value); }},
    {cappingPump, [](int ink, int value) { FLAG_Set(supply.purge[ink], value); }},

    {carriageHalt, [](int value) { FLAG_Set(Plotter.carriageHalt, value); }},
    {headsPower, [](int value) { SetHeadsPower(value); }},
    {vacuum, [](int value) { FLAG_Set(Plotter.vacuum.request, value); }},
    {widener, [](int value) { FLAG_Set(Plotter.introduction.widener, value); }},
    {extraction, [](int value) { FLAG_Set(legacy.extraction, value); }},
    {dryer, [](int value) { FLAG_Set(Plotter.dryer.request, value); }},
    {beltHeater, [](int value) { FLAG_Set(Plotter.belt.heater, value); }},
    {irLamps, [](int value) { FLAG_Set(ThePlotter->irLamps.request, value); }},
    {redLamp, [](int value) { FLAG_Set(Plotter.beacon.red, value); }},
    {yellowLamp, [](int value) { FLAG_Set(Plotter.beacon.yellow, value); }},
    {mediaMovingLamp, [](int value) { FLAG_Set(ThePlotter->media.movingLamp, lampLit * value); }},
    {beeper, [](int value) { FLAG_Set(Plotter.beacon.beeper, value); }},
    {beeperOnTime, [](int value) { Plotter.beacon.beeperOnTime = value; }},
    {beeperOffTime, [](int value) { Plotter.beacon.beeperOffTime = value; }},

    {inkVacuumByPump, [](int value) { supply.vacuumByPump = value != 0; }},
    {inkValveB, [](int ink, int value) { SetValveB(ink, value); }},
    {positivePressureValve, [](int ink, int value) { SetPressureValve(supply.positiveValve, ink, value); }},
    {inkValveA, [](int ink, int value) { FLAG_Set(supply.valveA[ink], value); }},
    {negativePressureValve, [](int ink, int value) { SetPressureValve(supply.negativeValve, ink, value); }},
    {atmosphericValve, [](int ink, int value) { SetPressureValve(supply.atmosphericValve, ink, value); }},
    {inkDisabled, [](int ink, int value) { FLAG_Set(supply.channelDisabled[ink], value); }},
    {inkPumpActive, [](int ink, int value) { FLAG_Set(supply.pumpActive[ink], value); }},
    {mainTankPresent, [](int ink, int value) { FLAG_Set(Plotter.inkUnit.mainTankPresent[ink], value); }},
};
static_assert(std::ranges::is_sorted(outputs, {}, &Output::code));

}  // namespace

void CTRL_SetOutput(OutputCode code, int value) {
  if (const auto [output, ink] = FindCode(outputs, code); output != nullptr) output->write(ink, value);
}
