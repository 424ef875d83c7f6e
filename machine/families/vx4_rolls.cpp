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

constexpr int unwinderNode = 14, winderNode = 15, thirdNode = 16;
constexpr double moduleGearRatio = 45, feederGearRatio = 30;
constexpr std::int32_t winderCurrentLimit = 3700;

// The terminals of a module's drive.
constexpr int dancerInput = 11, diameterInput = 12;
// The raw values of a module's dancer when the web is tight.
constexpr int unwinderTight = 9500, winderTight = 9200;

/// The modules always hang on the gateway's second line, also on a machine with `directCan`.
std::string ModuleAddress(int node) {
  return "tarn_iob:1->can1:" + std::to_string(node);
}

void SetUpRollDrive(TWFdrv& drive, std::int32_t acceleration, int encoderRefreshMs) {
  drive.BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive.SetConfig("EncoderScaling", {1, countsPerMotorRevolution});
  TWFaxis& axis = drive.axes[0];
  axis.jogSpeed = RollManager::jogSpeed;
  axis.jogAcc = acceleration;
  axis.jogDec = RollManager::jogDeceleration;
  axis.maxJogSpeed = RollManager::maxSpeed;
  axis.minJogSpeed = -RollManager::maxSpeed;
  axis.encoderRefresh = encoderRefreshMs;
}

void SetUpWinderDrive(TWFdrv& drive, int encoderRefreshMs) {
  SetUpRollDrive(drive, ROLL_WinderManager::jogAcceleration, encoderRefreshMs);
  drive.axes[0].currentLimit = winderCurrentLimit;
}

void SetGear(RollUnit& roll, double ratio) {
  roll.gearRatio = ratio;
  roll.countsPerRevolution = plat::clamp_to_integer<std::int32_t>(countsPerMotorRevolution * ratio);
}

/// A standard roll's drive takes the dictionary of the motor that it finds.
void SetMotorDictionaries(TWFdrv& drive, const char* ofSmallMotor, const char* ofBigMotors) {
  drive.SetConfig("ConfigFile:BMI0703P16A", {ofSmallMotor});
  drive.SetConfig("ConfigFile:BMI1002P16A", {ofBigMotors});
  drive.SetConfig("ConfigFile:BMI1002P32A", {ofBigMotors});
}

// The parts of a module.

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

void BindDancer(TWFdrv& drive, Scaler& dancer, int rawWhenTight) {
  drive.BindAnalogInNamed(dancerInput, dancer.RawPtr(), "Dancer");
  dancer.SetRange(0, 10000);
  dancer.Calibrate(0, 100, rawWhenTight, 0);
}

void BindDiameter(TWFdrv& drive, Scaler& diameter, ParmHandle sensorDistance) {
  drive.BindAnalogInNamed(diameterInput, diameter.RawPtr(), "Diameter");
  CalibrateDiameterSensor(diameter, Parm(sensorDistance).GetInt());
}

// Unwinders

void AddStandardUnwinder(PLOTTER& plotter) {
  const bool isWide = IsWideMachine();
  TWFdrv& drive = *plotter.Install(
      plotter.UnwinderDrv, LXM32::CreateLXM32i("Unwinder", unwinderNode, plotter.NodeAddress(unwinderNode)));
  SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-UW70-01.ccr",
                       isWide ? "DeviceConfigs/VX4'16-UW-03.ccr" : "DeviceConfigs/VX4'16-U-01.ccr");
  SetUpRollDrive(drive, ROLL_UnwinderManager::jogAcceleration, 10);
  SetGear(plotter.unwinder, isWide ? 45 : 40);
}

TWFdrv& AddUnwinderModule(PLOTTER& plotter, DriverSlot& slot, const char* name, int node,
                          const char* dictionary) {
  TWFdrv& drive = AddModuleDrive(plotter, slot, name, node, dictionary);
  SetUpRollDrive(drive, ROLL_UnwinderManager::jogAcceleration, 100);
  SetGear(plotter.unwinder, moduleGearRatio);
  return drive;
}

void AddBigUnwinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive = AddUnwinderModule(plotter, plotter.UnwinderDrv, "Unwinder", unwinderNode,
                                    "DeviceConfigs/VX4'16-UB-01.ccr");
  BindJogKeys(drive, keys.unwinderForward, keys.unwinderReverse);
  BindDiameter(drive, plotter.unwinder.diameter, "Motion.UnwinderBigRoll.DiamSensDistance");
  BindDancer(drive, plotter.unwinder.dancer, unwinderTight);
}

void AddDualUnwinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& large = AddUnwinderModule(plotter, plotter.DualUnwinderDrv[DualUnwinderWords::roll1000],
                                    "Unwinder 1000", unwinderNode, "DeviceConfigs/VX4'16-UB-01.ccr");
  BindDiameter(large, plotter.Unwinder1000Diameter, "Motion.Unwinder1000.DiamSensDistance");
  BindDancer(large, plotter.unwinder.dancer, unwinderTight);
  large.BindDigitalInNamed(10, plotter.dualUnwinder.selector, "Selector");
  large.BindDigitalInNamed(12, keys.mediaForward, "Rear Media fwd");
  large.BindDigitalInNamed(13, keys.pause, "Rear Pause");

  DriverSlot& smallSlot = plotter.DualUnwinderDrv[DualUnwinderWords::roll500];
  TWFdrv& small =
      AddUnwinderModule(plotter, smallSlot, "Unwinder 500", winderNode, "DeviceConfigs/VX4'16-WB-01.ccr");
  BindDiameter(small, plotter.Unwinder500Diameter, "Motion.Unwinder500.DiamSensDistance");
  BindJogKeys(small, keys.unwinderForward, keys.unwinderReverse);

  plotter.UnwinderDrv.Set(smallSlot.Get());  // until the first cycle has read the selector
}

void AddUnwinder(PLOTTER& plotter, BuiltinRolls rolls) {
  plotter.unwinder.maxSpeed = RollManager::maxSpeed;
  if (rolls == BuiltinRolls::bigRoll) return AddBigUnwinder(plotter);
  if (rolls == BuiltinRolls::dualUnwinder) return AddDualUnwinder(plotter);
  AddStandardUnwinder(plotter);
}

// Winders

void AddStandardWinder(PLOTTER& plotter) {
  TWFdrv& drive = *plotter.Install(
      plotter.WinderDrv, LXM32::CreateLXM32i("Winder", winderNode, plotter.NodeAddress(winderNode)));
  if (IsWideMachine()) {
    SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-WW-03.ccr", "DeviceConfigs/VX4'16-WW2-03.ccr");
  } else {
    SetMotorDictionaries(drive, "DeviceConfigs/VX4'16-W-03.ccr", "DeviceConfigs/VX4'16-W2-03.ccr");
  }
  SetUpWinderDrive(drive, 10);
  SetGear(plotter.winder, 30);
  plotter.winder.maxDiameter = Parm("Motion.Winder.MaxAllowedDiameter").GetInt();
  if (Parm("Options.ExternalFeeder").IsOn()) {
    drive.BindDigitalInNamed(1, plotter.winder.feederNotReady, "Feeder !Ready");
    plotter.AddUnitTask<VX4_ExternalFeederTask>(plotter);
  }
}

void AddBigWinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive =
      AddModuleDrive(plotter, plotter.WinderDrv, "Winder", winderNode, "DeviceConfigs/VX4'16-WB-01.ccr");
  BindJogKeys(drive, keys.winderForward, keys.winderReverse);
  BindDiameter(drive, plotter.winder.diameter, "Motion.WinderBigRoll.DiamSensDistance");
  BindDancer(drive, plotter.winder.dancer, winderTight);
  SetUpWinderDrive(drive, 1000);
  SetGear(plotter.winder, moduleGearRatio);
  plotter.winder.maxDiameter = 505;
}

void AddWinder(PLOTTER& plotter, BuiltinRolls rolls) {
  plotter.winder.maxSpeed = RollManager::maxSpeed;
  rolls == BuiltinRolls::bigRoll ? AddBigWinder(plotter) : AddStandardWinder(plotter);
}

void AddFrontWinder(PLOTTER& plotter) {
  Vx4Words::Keys& keys = plotter.vx4.frontWinderKeys;
  TWFdrv& drive = *plotter.Install(plotter.FrontWinderDrv,
                                   LXM32::CreateLXM32i("FrontWinder", thirdNode, ModuleAddress(thirdNode)));
  drive.SetConfig("ConfigFile",
                  {IsWideMachine() ? "DeviceConfigs/VX4'16-WW-02.ccr" : "DeviceConfigs/VX4'16-W-02.ccr"});
  drive.BindDigitalInNamed(1, keys.winderReverse, "Jog reverse");
  drive.BindDigitalInNamed(2, keys.winderForward, "Jog forward");
  SetUpWinderDrive(drive, 10);
}

/// `fullSpeed`: its rpm at the belt's highest speed.
void AddFeeder(PLOTTER& plotter, double fullSpeed) {
  Vx4Words::Keys& keys = plotter.vx4.moduleKeys;
  TWFdrv& drive =
      AddModuleDrive(plotter, plotter.FeederDrv, "Feeder", thirdNode, "DeviceConfigs/VX4'16-FB-01.ccr");
  drive.BindDigitalInNamed(12, keys.mediaForward, "Media fwd");
  drive.BindDigitalInNamed(13, keys.pause, "Pause button");
  drive.BindDigitalOutNamed(10, plotter.media.movingLamp, "Media fwd");
  BindDancer(drive, plotter.feeder.dancer, winderTight);
  SetUpRollDrive(drive, ROLL_FeederManager::jogAcceleration, 1000);
  SetGear(plotter.feeder, feederGearRatio);
  plotter.feeder.jogSpeed =
      plat::clamp_to_integer<std::int32_t>(fullSpeed * Parm("Motion.Belt.JogSpeed").GetInt() / 100);
}

}  // namespace

void VX4_AddRolls(PLOTTER& plotter, double beltGearRatio) {
  const BuiltinRolls rolls = FittedRolls();
  const double feederSpeed = YSpeed(100) * feederGearRatio / beltGearRatio;
  if (Parm("Devices.Enable.Unwinder").IsOn()) AddUnwinder(plotter, rolls);
  if (Parm("Devices.Enable.Winder").IsOn()) AddWinder(plotter, rolls);
  if (Parm("Devices.Enable.FrontWinder").IsOn()) AddFrontWinder(plotter);
  const bool usesFront = Plotter.winder.selector == selectFrontWinder;
  plotter.ActiveWinderDrv.Set((usesFront ? plotter.FrontWinderDrv : plotter.WinderDrv).Get());
  if (Parm("Devices.Enable.Feeder").IsOn()) AddFeeder(plotter, feederSpeed);
  plotter.AddUnitTask<ROLL_ControlTask>(plotter, rolls, feederSpeed);
}
