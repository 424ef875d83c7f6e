// The configuration of the VX3, whose devices all hang on the computer's own CAN bus. Two inverters turn the
// rolls. The keys, the dryer, the vacuum plate and the wiper are connected to the terminals of these
// inverters.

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

/// Adds a servo drive and names the dictionary that it is to have. With "EnableAnticipation" a request can
/// name a distance before the target at which the wait for the move ends. At present no request names one.
TWFdrv& AddServo(PLOTTER& plotter, DriverSlot& slot, const char* name, int node, const char* dictionary) {
  TWFdrv& drive = *plotter.Install(
      slot, LXM32::CreateLXM32i(name, node, plotter.NodeAddress(node), "EnableAnticipation"));
  drive.SetConfig("ConfigFile", {dictionary});
  return drive;
}

/// Adds the servo drive that moves the carriage.
void AddCarriageDrive(PLOTTER& plotter) {
  TWFdrv& drive = AddServo(plotter, plotter.XAxis, "Xaxis", 11, "DeviceConfigs/VX3-X-01.ccr");
  SetUpCarriageDrive(drive);
  // 1000 revolutions of the motor are 8,078,740 encoder counts of the carriage's position.
  drive.SetConfig("EncoderScaling", {1000, 8078740});

  // Speeds are in rpm, ramps in rpm per second, and `encoderRefresh` is in ms. A homing uses the slow speed
  // `homeValue1` and the fast speed `homeValue2`.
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
  // `motion` gets the same ramps, because they replace those of the axis whenever the motion parameters are
  // applied.
  plotter.motion.xAcceleration = plotter.motion.xDeceleration = 20000;
}

/// Adds the servo drive that moves the belt.
void AddBeltDrive(PLOTTER& plotter) {
  constexpr int maxJogPercent = 50;
  const bool isMotorOnTheRight = Parm("Motion.Belt.VX3MotorLocation").IsOn();
  TWFdrv& drive = AddServo(plotter, plotter.YAxis, "Yaxis", 12,
                           isMotorOnTheRight ? "DeviceConfigs/VX3-YR-01.ccr" : "DeviceConfigs/VX3-YL-01.ccr");
  // The emergency button and the covers of the VX3 switch one input, `carriageHalt`. So this word halts the
  // belt, too.
  SetUpBeltDrive(drive, Plotter.carriageHalt, maxJogPercent);

  // Ramps are in rpm per second, `encoderRefresh` is in ms.
  TWFaxis& axis = drive.axes[0];
  axis.jogAcc = 1800;
  axis.jogDec = 8000;
  axis.moveAcc = axis.moveDec = 24000;
  axis.encoderRefresh = 500;
}

/// Adds the inverter that turns a roll, and binds the roll's dancer switch and jog keys, which are connected
/// to the inverter. "Ballerino" means dancer.
TWFdrv& AddInverter(PLOTTER& plotter, DriverSlot& slot, RollUnit& roll, const char* name, int node,
                    const char* dictionary) {
  TWFdrv& inverter = *plotter.Install(slot, ATV312::Create(name, node, plotter.NodeAddress(node)));
  inverter.SetConfig("ConfigFile", {dictionary});
  inverter.BindDigitalInNamed(1, roll.dancerSwitch, "Ballerino");
  inverter.BindDigitalInNamed(2, roll.jogReverse, "Jog rev button");
  inverter.BindDigitalInNamed(3, roll.jogForward, "Jog fwd button");
  return inverter;
}

/// Adds the unwinder's inverter. The dryer, the vacuum plate, and the keys for feed and pause are connected
/// to the same inverter. `holdsTemperature` is true for a dryer that holds a set temperature. The heater of
/// such a dryer is connected to the inverter's analog output, the heater of any other dryer to a relay.
void AddUnwinderAndDryer(PLOTTER& plotter, bool holdsTemperature) {
  constexpr int fullScale = 10000;  // raw value of a full analog output or input
  DryerWords& dryer = plotter.dryer;
  TWFdrv& inverter = AddInverter(plotter, plotter.UnwinderDrv, plotter.unwinder, "Unwinder", 14,
                                 "DeviceConfigs/VX3-U-02.ccr");
  inverter.BindDigitalInNamed(4, Plotter.thermalSwitch, "Thermal switch");  // of the dryer
  inverter.BindDigitalInNamed(5, Plotter.buttons.mediaForward, "Media fwd button");
  inverter.BindDigitalInNamed(6, Plotter.buttons.pause, "Pause button");
  if (holdsTemperature) {
    inverter.BindAnalogOutNamed(1, dryer.analogHeater.RawPtr(), "Dryer");
    // The heater is only switched off or on, although its output is analog. So the value 0 gives no output,
    // and the value 1 the full output.
    dryer.analogHeater.Calibrate(0, 0, 1, fullScale);
  } else {
    inverter.BindDigitalOut(1, dryer.heater);
    inverter.RenameIo("Relay:1", "Dryer");
  }
  inverter.BindDigitalOut(2, Plotter.vacuum.request);
  inverter.RenameIo("Relay:2", "Vacuum plate");
  inverter.BindAnalogInNamed(1, dryer.temperature.RawPtr(), "Dryer temp.");
  dryer.temperature.Calibrate(0, 0, fullScale, 100);  // °C
}

/// Adds the winder's inverter, whose relays also switch the wiper's motor and its water.
void AddWinderAndWiper(PLOTTER& plotter) {
  TWFdrv& inverter = AddInverter(plotter, plotter.WinderDrv, plotter.winder, "Winder+Wiper", 15,
                                 "DeviceConfigs/VX3-W+Wp-01.ccr");
  // The wiper has no driver of its own. Its slot holds the inverter, so that the wiper counts as present.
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
  directCan = true;  // makes NodeAddress return addresses on the computer's own CAN bus
  // The machine has no safety controller, so these words are set as a working controller would set them.
  safety.lineStatus = safety.operational = 1;

  // PMU is the ink's pressure unit, ISS the ink supply. One board serves both. The empty address stands for
  // the board's usual one.
  if (Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()) AddPmuIss({}, /*externalAir=*/false);
  if (Parm("Devices.Enable.Carriage_IOB183").IsOn()) AddCarriage(/*withZAxis=*/true);
  if (Parm("Devices.Enable.Xaxis").IsOn()) AddCarriageDrive(*this);
  if (Parm("Devices.Enable.Yaxis").IsOn()) AddBeltDrive(*this);
  if (Parm("Devices.Enable.Unwinder").IsOn()) AddUnwinderAndDryer(*this, holdsTemperature);
  if (Parm("Devices.Enable.Winder").IsOn()) AddWinderAndWiper(*this);
  AddUnitTask<VX3_DryerTask>(*this, holdsTemperature);
  if (WinderDrv.IsSet() && UnwinderDrv.IsSet()) AddUnitTask<VX3_RollControlTask>(*this);
}
