// The VX3: all on the computer's own CAN bus. Two inverters turn the rolls, and their terminals serve the
// rest.

#include "drivers/drives/atv312.h"
#include "drivers/drives/lxm32.h"
#include "machine/families/drives.h"
#include "machine/families/vx3_rolls.h"
#include "machine/families/vx3_wiper.h"
#include "machine/plotter.h"
#include "machine/units/dryers.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"

namespace {

TWFdrv& AddServo(PLOTTER& plotter, DriverSlot& slot, const char* name, int node, const char* dictionary) {
  TWFdrv& drive = *plotter.Install(
      slot, LXM32::CreateLXM32i(name, node, plotter.NodeAddress(node), "EnableAnticipation"));
  drive.SetConfig("ConfigFile", {dictionary});
  return drive;
}

void AddCarriageDrive(PLOTTER& plotter) {
  TWFdrv& drive = AddServo(plotter, plotter.XAxis, "Xaxis", 11, "DeviceConfigs/VX3-X-01.ccr");
  SetUpCarriageDrive(drive);
  drive.SetConfig("EncoderScaling", {1000, 8078740});

  TWFaxis& axis = drive.axes[0];
  axis.homeValue1 = 150;
  axis.homeValue2 = 350;
  axis.homeAcc = 1800;
  axis.homeDec = 6000;
  axis.jogAcc = 1800;
  axis.jogDec = 4000;
  axis.maxJogSpeed = 150;
  axis.moveAcc = axis.moveDec = 20000;
  axis.encoderRefresh = 250;
  plotter.motion.xAcceleration = plotter.motion.xDeceleration = 20000;
}

void AddBeltDrive(PLOTTER& plotter) {
  constexpr int maxJogPercent = 50;
  const bool isOnTheRight = Parm("Motion.Belt.VX3MotorLocation").IsOn();
  TWFdrv& drive = AddServo(plotter, plotter.YAxis, "Yaxis", 12,
                           isOnTheRight ? "DeviceConfigs/VX3-YR-01.ccr" : "DeviceConfigs/VX3-YL-01.ccr");
  SetUpBeltDrive(drive, Plotter.carriageHalt, maxJogPercent);

  TWFaxis& axis = drive.axes[0];
  axis.jogAcc = 1800;
  axis.jogDec = 8000;
  axis.moveAcc = axis.moveDec = 24000;
  axis.encoderRefresh = 500;
}

TWFdrv& AddInverter(PLOTTER& plotter, DriverSlot& slot, RollUnit& roll, const char* name, int node,
                    const char* dictionary) {
  TWFdrv& inverter = *plotter.Install(slot, ATV312::Create(name, node, plotter.NodeAddress(node)));
  inverter.SetConfig("ConfigFile", {dictionary});
  inverter.BindDigitalInNamed(1, roll.dancerSwitch, "Ballerino");
  inverter.BindDigitalInNamed(2, roll.jogReverse, "Jog rev button");
  inverter.BindDigitalInNamed(3, roll.jogForward, "Jog fwd button");
  return inverter;
}

void AddUnwinderAndDryer(PLOTTER& plotter, bool holdsTemperature) {
  constexpr int fullScale = 10000;
  DryerWords& dryer = plotter.dryer;
  TWFdrv& inverter = AddInverter(plotter, plotter.UnwinderDrv, plotter.unwinder, "Unwinder", 14,
                                 "DeviceConfigs/VX3-U-02.ccr");
  inverter.BindDigitalInNamed(4, Plotter.thermalSwitch, "Thermal switch");
  inverter.BindDigitalInNamed(5, Plotter.buttons.mediaForward, "Media fwd button");
  inverter.BindDigitalInNamed(6, Plotter.buttons.pause, "Pause button");
  if (holdsTemperature) {
    inverter.BindAnalogOutNamed(1, dryer.analogHeater.RawPtr(), "Dryer");
    dryer.analogHeater.Calibrate(0, 0, 1, fullScale);
  } else {
    inverter.BindDigitalOut(1, dryer.heater);
    inverter.RenameIo("Relay:1", "Dryer");
  }
  inverter.BindDigitalOut(2, Plotter.vacuum.request);
  inverter.RenameIo("Relay:2", "Vacuum plate");
  inverter.BindAnalogInNamed(1, dryer.temperature.RawPtr(), "Dryer temp.");
  dryer.temperature.Calibrate(0, 0, fullScale, 100);
}

void AddWinderAndWiper(PLOTTER& plotter) {
  TWFdrv& inverter = AddInverter(plotter, plotter.WinderDrv, plotter.winder, "Winder+Wiper", 15,
                                 "DeviceConfigs/VX3-W+Wp-01.ccr");
  plotter.WiperDrv.Set(plotter.WinderDrv.Get());
  inverter.BindDigitalInNamed(4, Plotter.wiper.home, "Wiper down");
  inverter.BindDigitalInNamed(5, plotter.wiper.waterTankLow, "Water tank low");
  inverter.BindDigitalInNamed(6, plotter.wiper.wasteTankFull, "Waste tank full");
  inverter.BindDigitalOut(1, Plotter.wiper.jog);
  inverter.RenameIo("Relay:1", "Wiper jog");
  inverter.BindDigitalOut(2, Plotter.waterPump);
  inverter.RenameIo("Relay:2", "Wiper water");
  plotter.AddUnitTask<VX3_WiperCycleTask>();
}

}  // namespace

void PLOTTER::ConfigureVX3() {
  const bool holdsTemperature = MODEL_GetOption() == dryerTemperatureControlled;
  directCan = true;
  safety.lineStatus = safety.operational = 1;

  if (Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()) AddPmuIss({}, false);
  if (Parm("Devices.Enable.Carriage_IOB183").IsOn()) AddCarriage(true);
  if (Parm("Devices.Enable.Xaxis").IsOn()) AddCarriageDrive(*this);
  if (Parm("Devices.Enable.Yaxis").IsOn()) AddBeltDrive(*this);
  if (Parm("Devices.Enable.Unwinder").IsOn()) AddUnwinderAndDryer(*this, holdsTemperature);
  if (Parm("Devices.Enable.Winder").IsOn()) AddWinderAndWiper(*this);
  AddUnitTask<VX3_DryerTask>(*this, holdsTemperature);
  if (WinderDrv.IsSet() && UnwinderDrv.IsSet()) AddUnitTask<VX3_RollControlTask>(*this);
}
