#include "machine/families/vx4_rolls.h"

#include <string>

#include "drivers/drives/lxm32.h"
#include "machine/families/drives.h"
#include "machine/families/vx4_tasks.h"
#include "machine/inside/machine_axis.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/roll_control.h"
#include "model/parameters.h"
#include "platform/number.h"

namespace {

// The CAN nodes of the rolls' drives. The third node is the feeder, or the front winder on a machine that has
// one.
constexpr int unwinderNode = 14, winderNode = 15, thirdNode = 16;
// Revolutions of the motor for one revolution of the roll, in a roll module and in the feeder.
constexpr double moduleGearRatio = 45, feederGearRatio = 30;
// The highest current of a winder's motor. The driver writes a tenth of this number into the drive.
constexpr std::int32_t winderCurrentLimit = 3700;

// The analog inputs of a roll module's drive.
constexpr int dancerInput = 11, diameterInput = 12;
// The raw values of a roll module's dancer when the web is tight. The feeder's dancer has the same value as
// the winder's.
constexpr int unwinderTight = 9500, winderTight = 9200;

/// Returns the address of a drive in a roll module. The modules are connected to the gateway's second line,
/// also when the first CAN line is connected to the computer itself (`directCan`).
std::string ModuleAddress(int node) {
  return "tarn_iob:1->can1:" + std::to_string(node);
}

/// Makes the settings that all rolls' drives have in common. `acceleration` is that of a jog, in rpm per
/// second. The drive sends its position at most once in `encoderRefreshMs` milliseconds.
void SetUpRollDrive(TWFdrv& drive, std::int32_t acceleration, int encoderRefreshMs) {
  drive.BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive.SetConfig("EncoderScaling", {1, countsPerMotorRevolution});
  TWFaxis& axis = drive.axes[0];
  axis.jogSpeed = RollManager::jogSpeed;
  axis.jogAcc = acceleration;
  axis.jogDec = RollManager::jogDeceleration;
  axis.maxJogSpeed = RollManager::maxSpeed;
  // A jog may also run at a negative speed, because in automatic mode the sign of the speed gives the
  // direction.
  axis.minJogSpeed = -RollManager::maxSpeed;
  axis.encoderRefresh = encoderRefreshMs;
}

/// Makes the settings that all winders' drives have in common.
void SetUpWinderDrive(TWFdrv& drive, int encoderRefreshMs) {
  SetUpRollDrive(drive, ROLL_WinderManager::jogAcceleration, encoderRefreshMs);
  drive.axes[0].currentLimit = winderCurrentLimit;
}

/// Notes the gear of a roll. `ratio` tells how often the motor turns for one turn of the roll.
void SetGear(RollUnit& roll, double ratio) {
  roll.gearRatio = ratio;
  roll.countsPerRevolution = plat::clamp_to_integer<std::int32_t>(countsPerMotorRevolution * ratio);
}

/// Names a dictionary for each motor that a standard roll can have. The drive finds out which motor is
/// connected to it, and takes that motor's dictionary.
void SetMotorDictionaries(TWFdrv& drive, const char* ofSmallMotor, const char* ofBigMotors) {
  drive.SetConfig("ConfigFile:BMI0703P16A", {ofSmallMotor});
  drive.SetConfig("ConfigFile:BMI1002P16A", {ofBigMotors});
  drive.SetConfig("ConfigFile:BMI1002P32A", {ofBigMotors});
}

// The parts of a roll module. Keys, dancer and diameter sensor are connected to the module's drive.

/// Adds the drive of a roll module, and names the dictionary that the drive is to have.
TWFdrv& AddModuleDrive(PLOTTER& plotter, DriverSlot& slot, const char* name, int node,
                       const char* dictionary) {
  TWFdrv& drive = *plotter.Install(slot, LXM32::CreateLXM32M(name, node, ModuleAddress(node)));
  drive.SetConfig("ConfigFile", {dictionary});
  return drive;
}

void BindJogKeys(TWFdrv& drive, TWFflag& forward, TWFflag& reverse) {
  drive.BindDigitalInNamed(10, forward, "Jog forward");
  drive.BindDigitalInNamed(11, reverse, "Jog reverse");
}

/// Binds the dancer, which reads 0 % when the web is tight and 100 % when it hangs down.
void BindDancer(TWFdrv& drive, Scaler& dancer, int rawWhenTight) {
  drive.BindAnalogInNamed(dancerInput, dancer.RawPtr(), "Dancer");
  // The roll is steered by the dancer's place in this raw range (Scaler::Percent). The scale below gives the
  // dancer's value (Scaler::GetValue), which tells when the media is too tight or too slack.
  dancer.SetRange(0, 10000);
  dancer.Calibrate(0, 100, rawWhenTight, 0);
}

/// Binds the sensor of the roll's diameter. `sensorDistance` is the parameter that holds the mm between the
/// sensor and a bare core.
void BindDiameter(TWFdrv& drive, Scaler& diameter, ParmHandle sensorDistance) {
  drive.BindAnalogInNamed(diameterInput, diameter.RawPtr(), "Diameter");
  CalibrateDiameterSensor(diameter, Parm(sensorDistance).GetInt());
}

// Unwinders

/// Adds the standard unwinder. Its dancer and keys are connected to the I/O board.
void AddStandardUnwinder(PLOTTER& plotter) {
  const bool isWide = IsWideMachine();
  TWFdrv& drive = *plotter.Install(
      plotter.UnwinderDrv, LXM32::CreateLXM32i("Unwinder", unwinderNode, plotter.NodeAddress(unwinderNode)));

  // The first dictionary is for the small motor that the roll can have, the second for the big ones.
  SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-UW70-01.ccr",
                       isWide ? "DeviceConfigs/VX4'16-UW-03.ccr" : "DeviceConfigs/VX4'16-U-01.ccr");
  SetUpRollDrive(drive, ROLL_UnwinderManager::jogAcceleration, /*encoderRefreshMs=*/10);
  SetGear(plotter.unwinder, isWide ? 45 : 40);
}

/// Adds a drive of an unwinder module, with the settings that all these drives have in common.
TWFdrv& AddUnwinderModule(PLOTTER& plotter, DriverSlot& slot, const char* name, int node,
                          const char* dictionary) {
  TWFdrv& drive = AddModuleDrive(plotter, slot, name, node, dictionary);
  SetUpRollDrive(drive, ROLL_UnwinderManager::jogAcceleration, /*encoderRefreshMs=*/100);
  SetGear(plotter.unwinder, moduleGearRatio);
  return drive;
}

/// Adds the module that unwinds a big roll.
void AddBigUnwinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive = AddUnwinderModule(plotter, plotter.UnwinderDrv, "Unwinder", unwinderNode,
                                    "DeviceConfigs/VX4'16-UB-01.ccr");
  BindJogKeys(drive, keys.unwinderForward, keys.unwinderReverse);
  BindDiameter(drive, plotter.unwinder.diameter, "Motion.UnwinderBigRoll.DiamSensDistance");
  BindDancer(drive, plotter.unwinder.dancer, unwinderTight);
}

/// Adds the module with two unwinders, which are called "Unwinder 1000" and "Unwinder 500" after their sizes
/// in mm. The operator selects one of them by a selector. The dancer and the jog keys serve the unwinder that
/// is selected, whichever drive they are connected to.
void AddDualUnwinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& large = AddUnwinderModule(plotter, plotter.DualUnwinderDrv[DualUnwinderWords::roll1000],
                                    "Unwinder 1000", unwinderNode, "DeviceConfigs/VX4'16-UB-01.ccr");
  BindDiameter(large, plotter.Unwinder1000Diameter, "Motion.Unwinder1000.DiamSensDistance");
  BindDancer(large, plotter.unwinder.dancer, unwinderTight);
  large.BindDigitalInNamed(10, plotter.dualUnwinder.selector, "Selector");
  large.BindDigitalInNamed(12, keys.mediaForward, "Rear Media fwd");
  large.BindDigitalInNamed(13, keys.pause, "Rear Pause");

  // The machine's winder has the same node number as "Unwinder 500", but on another CAN line. "Unwinder 500"
  // has the same dictionary as the winder of a big roll.
  DriverSlot& smallSlot = plotter.DualUnwinderDrv[DualUnwinderWords::roll500];
  TWFdrv& small =
      AddUnwinderModule(plotter, smallSlot, "Unwinder 500", winderNode, "DeviceConfigs/VX4'16-WB-01.ccr");
  BindDiameter(small, plotter.Unwinder500Diameter, "Motion.Unwinder500.DiamSensDistance");
  BindJogKeys(small, keys.unwinderForward, keys.unwinderReverse);

  // `UnwinderDrv` holds the drive of the selected unwinder. The task ROLL_ControlTask reads the selector in
  // its first cycle. Until then the slot holds the drive of "Unwinder 500".
  plotter.UnwinderDrv.Set(smallSlot.Get());
}

void AddUnwinder(PLOTTER& plotter, BuiltinRolls rolls) {
  plotter.unwinder.maxSpeed = RollManager::maxSpeed;
  if (rolls == BuiltinRolls::bigRoll) return AddBigUnwinder(plotter);
  if (rolls == BuiltinRolls::dualUnwinder) return AddDualUnwinder(plotter);
  AddStandardUnwinder(plotter);
}

// Winders

/// Adds the standard winder. Its dancer and keys are connected to the I/O board.
void AddStandardWinder(PLOTTER& plotter) {
  TWFdrv& drive = *plotter.Install(
      plotter.WinderDrv, LXM32::CreateLXM32i("Winder", winderNode, plotter.NodeAddress(winderNode)));

  // The first dictionary is for the small motor that the roll can have, the second for the big ones.
  if (IsWideMachine()) {
    SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-WW-03.ccr", "DeviceConfigs/VX4'16-WW2-03.ccr");
  } else {
    SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-W-03.ccr", "DeviceConfigs/VX4'16-W2-03.ccr");
  }
  SetUpWinderDrive(drive, /*encoderRefreshMs=*/10);
  // ROLL_ControlTask corrects the gear in its first cycle, when the drive knows its motor.
  SetGear(plotter.winder, 30);
  plotter.winder.maxDiameter = Parm("Motion.Winder.MaxAllowedDiameter").GetInt();
  if (Parm("Options.ExternalFeeder").IsOn()) {
    drive.BindDigitalInNamed(1, plotter.winder.feederNotReady, "Feeder !Ready");
    plotter.AddUnitTask<VX4_ExternalFeederTask>(plotter);
  }
}

/// Adds the module that winds up a big roll.
void AddBigWinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive =
      AddModuleDrive(plotter, plotter.WinderDrv, "Winder", winderNode, "DeviceConfigs/VX4'16-WB-01.ccr");
  BindJogKeys(drive, keys.winderForward, keys.winderReverse);
  BindDiameter(drive, plotter.winder.diameter, "Motion.WinderBigRoll.DiamSensDistance");
  BindDancer(drive, plotter.winder.dancer, winderTight);
  // This roll has a sensor for its diameter. So its drive need not send its position as often as that of a
  // standard roll, whose diameter is estimated from the positions.
  SetUpWinderDrive(drive, /*encoderRefreshMs=*/1000);
  SetGear(plotter.winder, moduleGearRatio);
  plotter.winder.maxDiameter = 505;  // mm
}

void AddWinder(PLOTTER& plotter, BuiltinRolls rolls) {
  plotter.winder.maxSpeed = RollManager::maxSpeed;
  rolls == BuiltinRolls::bigRoll ? AddBigWinder(plotter) : AddStandardWinder(plotter);
}

/// Adds the front winder. Only one of the machine's two winders works at a time. So both use the dancer and
/// the gear that `plotter.winder` holds.
void AddFrontWinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.frontWinderKeys;
  TWFdrv& drive = *plotter.Install(plotter.FrontWinderDrv,
                                   LXM32::CreateLXM32i("FrontWinder", thirdNode, ModuleAddress(thirdNode)));
  drive.SetConfig("ConfigFile",
                  {IsWideMachine() ? "DeviceConfigs/VX4'16-WW-02.ccr" : "DeviceConfigs/VX4'16-W-02.ccr"});
  drive.BindDigitalInNamed(1, keys.winderReverse, "Jog reverse");
  drive.BindDigitalInNamed(2, keys.winderForward, "Jog forward");
  SetUpWinderDrive(drive, /*encoderRefreshMs=*/10);
}

/// Adds the feeder, a roller between the belt and the winder of a big roll. `fullSpeed` is the rpm of the
/// feeder's motor when the belt runs at its highest speed.
void AddFeeder(PLOTTER& plotter, double fullSpeed) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive =
      AddModuleDrive(plotter, plotter.FeederDrv, "Feeder", thirdNode, "DeviceConfigs/VX4'16-FB-01.ccr");
  drive.BindDigitalInNamed(12, keys.mediaForward, "Media fwd");
  drive.BindDigitalInNamed(13, keys.pause, "Pause button");
  drive.BindDigitalOutNamed(10, plotter.media.movingLamp, "Media fwd");
  BindDancer(drive, plotter.feeder.dancer, winderTight);
  SetUpRollDrive(drive, ROLL_FeederManager::jogAcceleration, /*encoderRefreshMs=*/1000);
  SetGear(plotter.feeder, feederGearRatio);
  // The feeder jogs at the same percentage of its full speed as the belt.
  plotter.feeder.jogSpeed =
      plat::clamp_to_integer<std::int32_t>(fullSpeed * Parm("Motion.Belt.JogSpeed").GetInt() / 100);
}

}  // namespace

void VX4_AddRolls(PLOTTER& plotter, double beltGearRatio) {
  const BuiltinRolls rolls = FittedRolls();
  // The rpm of the feeder's motor when the belt runs at its highest speed. The feeder then turns as often as
  // the belt's roller.
  const double feederSpeed = YSpeed(100) * feederGearRatio / beltGearRatio;
  if (Parm("Devices.Enable.Unwinder").IsOn()) AddUnwinder(plotter, rolls);
  if (Parm("Devices.Enable.Winder").IsOn()) AddWinder(plotter, rolls);
  if (Parm("Devices.Enable.FrontWinder").IsOn()) AddFrontWinder(plotter);
  // The selector's word is stored, so the machine begins with the winder that was selected last.
  const bool usesFront = Plotter.winder.selector == selectFrontWinder;
  plotter.ActiveWinderDrv.Set((usesFront ? plotter.FrontWinderDrv : plotter.WinderDrv).Get());
  if (Parm("Devices.Enable.Feeder").IsOn()) AddFeeder(plotter, feederSpeed);
  plotter.AddUnitTask<ROLL_ControlTask>(plotter, rolls, feederSpeed);
}
