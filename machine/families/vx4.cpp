// The VX4 family: a modular I/O board, and a servo drive for the carriage, the belt and each roll.

#include <string>

#include "drivers/boards/iob112.h"
#include "drivers/drives/lxm32.h"
#include "frameworklib/automation/bus/bus_errors.h"
#include "frameworklib/core/app.h"
#include "machine/families/drives.h"
#include "machine/families/vx4_rolls.h"
#include "machine/families/vx4_tasks.h"
#include "machine/inside/machine_axis.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/dryers.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/error_flags.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"

namespace {

constexpr int gateway = 1;
constexpr double beltGearRatio = 115;

// The positions of the I/O board's modules. The last is a wide machine's.
constexpr int inputs = 1, analog = 2, outputs = 3, wideOutputs = 4;

void ClearKeys(Vx4Words::Keys& keys) {
  for (TWFflag* key : {&keys.winderForward, &keys.winderReverse, &keys.unwinderForward, &keys.unwinderReverse,
                       &keys.mediaForward, &keys.pause, &keys.restoreHalt, &keys.haltKey}) {
    *key = 0;
  }
}

/// Words the error for a gateway line without devices: only the roll module hangs on the second line.
void RegisterMissingModule(BuiltinRolls rolls) {
  constexpr int secondLine = 2;
  if (rolls == BuiltinRolls::standard) return;
  ERR_Register2(accGatewayNoDevices, gateway, secondLine,
                rolls == BuiltinRolls::bigRoll ? "<Big roll module not found!>|<Is it switched on?>"
                                               : "<Dual unwinder module not found!>|<Is it switched on?>",
                errorNeedsRestart);
}

void AddWiperBoard(PLOTTER& plotter) {
  plotter.AddWiper();
  plotter.wiper.positionUnit = 557;
  plotter.wiper.jogSpeed = 1000;
  const MachineAxis wiper = plotter.WiperDrv.Axis();
  wiper->homeValue1 = 100;
  wiper->homeValue2 = 200;
  wiper->timeout = 20000;
}

// The I/O board

void BindDigitalChannels(PLOTTER& plotter, TWFdrv& board) {
  struct Channel {
    int number;
    const char* name;
    TWFflag& word;
  };
  Vx4Words::Keys& keys = plotter.vx4.machineKeys;
  const Channel inputChannels[] = {
      {1, "Media fwd", keys.mediaForward},
      {2, "Pause button", keys.pause},
      {3, "Unwinder Fwd", keys.unwinderForward},
      {4, "Unwinder Rev", keys.unwinderReverse},
      {5, "Winder Fwd", keys.winderForward},
      {6, "Winder Rev", keys.winderReverse},
      {7, "Restore Halt", keys.restoreHalt},
      {8, "Halt Key", keys.haltKey},
      {9, "Tsw dryer fan", plotter.dryer.fanThermalSwitch},
      {10, "Tsw dryer heat", plotter.dryer.heaterThermalSwitch},
      {14, "Emergency", Plotter.emergencyHalt},
      {15, "Phases OK", plotter.phasesOk},
      {16, "IR lamps OK", plotter.irLamps.ok},
  };
  const Channel outputChannels[] = {
      {5, "Heads power", Plotter.headsPower},         {6, "IR enable", plotter.irLamps.enable},
      {7, "Exauster", Plotter.belt.exhauster},        {12, "Power off", PowerOffRequest},
      {13, "Dryer fan", plotter.dryer.fan},           {14, "Dryer heater", plotter.dryer.heater},
      {15, "External dryer", plotter.dryer.external}, {16, "Media fwd", plotter.media.movingLamp},
  };
  for (const auto& [number, name, word] : inputChannels) board.BindDigitalInNamed(inputs, number, word, name);
  for (const auto& [number, name, word] : outputChannels)
    board.BindDigitalOutNamed(outputs, number, word, name);
  board.RenameIo("D.IN:1:11", "Tsw exaust");
}

/// Each zone has a valve on the left ("sx") and one on the right ("dx").
void BindVacuumZones(PLOTTER& plotter, TWFdrv& board) {
  constexpr int zonesOfModule = 3, toRight = 8;
  for (int zone = 0; zone < plotter.vacuum.levels; ++zone) {
    const int module = zone < zonesOfModule ? outputs : wideOutputs, left = zone % zonesOfModule + 1;
    const std::string name = "Vacuum " + std::to_string(zone + 1);
    board.BindDigitalOutNamed(module, left, plotter.vx4.vacuumZones[zone], name + "sx");
    board.BindDigitalOutNamed(module, left + toRight, plotter.vx4.vacuumZones[zone], name + "dx");
  }
}

/// A wide roll's dancer gives %, counted from the other end. Any other gives mm, of which a range is used.
void CalibrateDancer(Scaler& dancer, bool isWideType, ParmHandle rangeMin, ParmHandle rangeMax) {
  constexpr int fullScale = 65535;
  if (isWideType) {
    dancer.Calibrate(0, 100, fullScale, 0);
    dancer.SetRange(0, fullScale);
  } else {
    dancer.Calibrate(0, 0, fullScale, 500);
    dancer.SetRangeValues(Parm(rangeMin).GetInt(), Parm(rangeMax).GetInt());
  }
}

void BindDancers(PLOTTER& plotter, TWFdrv& board, BuiltinRolls rolls) {
  constexpr int unwinderInput = 1, winderInput = 2;
  constexpr double leastChange = 0.1;
  Scaler &unwinder = plotter.unwinder.dancer, &winder = plotter.winder.dancer;
  if (rolls == BuiltinRolls::standard) {
    board.BindAnalogInNamed(analog, unwinderInput, unwinder.RawPtr(), "Unwinder sens");
    board.SetConfig("AI Inhibit Time", {analog, 1});
    CalibrateDancer(unwinder, Parm("Motion.Unwinder.Type").GetInt() == wideRollType,
                    "Motion.Unwinder.RangeMin", "Motion.Unwinder.RangeMax");
  }
  if (rolls != BuiltinRolls::bigRoll) {
    const bool isWideType = Parm("Motion.Winder.Type").GetInt() == wideRollType;
    board.BindAnalogInNamed(analog, winderInput, winder.RawPtr(), "Winder sens");
    board.SetConfig("A Refresh", {analog, isWideType ? 2 : 4});
    board.SetConfig("AI Filter", {analog, isWideType ? 4 : 16});
    CalibrateDancer(winder, isWideType, "Motion.Winder.RangeMin", "Motion.Winder.RangeMax");
  }
  board.SetConfig("AI Threshold", {analog, unwinderInput, unwinder.ThresholdCounts(leastChange)});
  board.SetConfig("AI Threshold", {analog, winderInput, winder.ThresholdCounts(leastChange)});
}

void AddIoModule(PLOTTER& plotter) {
  constexpr int node = 1;
  const bool isWide = IsWideMachine();
  TWFdrv& board = *plotter.Install(plotter.IoModuleDrv,
                                   IOB112::Create("IO Module", node, plotter.NodeAddress(node),
                                                  isWide ? "1:106,2:131,3:105,4:105" : "1:106,2:131,3:105"));
  BindDigitalChannels(plotter, board);
  BindVacuumZones(plotter, board);
  board.BindAnalogOutNamed(analog, 1, plotter.irLamps.power.RawPtr(), "IR power");
  plotter.irLamps.power.Calibrate(0, 0, 100, 65535);
  BindDancers(plotter, board, FittedRolls());

  plotter.AddUnitTask<VX4_DryerIrTask>(plotter);
  plotter.AddUnitTask<VX4_MediaMoveTask>(plotter);
  plotter.AddUnitTask<VX4_VacuumZonesTask>(plotter, isWide);
  plotter.AddUnitTask<VX4_PhaseCheckTask>(plotter);
}

// The axes

void AddCarriageDrive(PLOTTER& plotter) {
  constexpr int node = 11;
  TWFdrv& drive = *plotter.Install(
      plotter.XAxis, LXM32::CreateLXM32M("Xaxis", node, plotter.NodeAddress(node), "EnableAnticipation"));
  SetUpLxm32mCarriageDrive(drive);
  drive.SetConfig("ConfigFile", {"DeviceConfigs/VX4'16-X-02.ccr"});
  drive.SetConfig("MotorConfigFile", {"DeviceConfigs/VX4'16-X-01.cfm"});

  TWFaxis& axis = drive.axes[0];
  axis.moveAcc = axis.moveDec = 24000;
  plotter.motion.xAcceleration = plotter.motion.xDeceleration = 26000;
}

void AddBeltDrive(PLOTTER& plotter) {
  constexpr int node = 12;
  const bool isWide = IsWideMachine();
  TWFdrv& drive = *plotter.Install(
      plotter.YAxis, LXM32::CreateLXM32i("Yaxis", node, plotter.NodeAddress(node), "EnableAnticipation"));
  SetUpBeltDrive(drive, Plotter.emergencyHalt, Parm("Motion.Belt.MaxJogSpeedPercent").GetInt());
  drive.SetConfig("ConfigFile",
                  {isWide ? "DeviceConfigs/VX4'16-YW-03.ccr" : "DeviceConfigs/VX4'16-Y-02.ccr"});

  TWFaxis& axis = drive.axes[0];
  axis.jogAcc = 1800;
  axis.jogDec = 8000;
  axis.moveAcc = axis.moveDec = 9000;
  axis.encoderRefresh = 10;

  plotter.belt.motorMaxSpeed = 3000;
  plotter.belt.gearRatio = beltGearRatio;
  plotter.belt.rollerDiameter = isWide ? 215 : 125;
  plotter.belt.encoderResolution = Parm("Motion.Belt.EncoderResolution").GetDouble();
}

}  // namespace

void PLOTTER::ConfigureVX4Family() {
  TheBus.SetGatewayName(gateway, "Plotter");
  directCan = TheApp->commandLine.Contains("-usb2can");
  for (Vx4Words::Keys* keys : {&vx4.machineKeys, &vx4.moduleKeys, &vx4.frontWinderKeys}) ClearKeys(*keys);
  safety.lineStatus = safety.operational = 1;
  overrunThreshold = directCan ? 0 : 25;
  vacuum.levels = IsWideMachine() ? 5 : 3;

  if (Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()) AddPmuIss({}, false);
  if (Parm("Devices.Enable.Carriage_IOB183").IsOn()) AddCarriage(true);
  if (Parm("Devices.Enable.Wiper").IsOn()) AddWiperBoard(*this);
  if (Parm("Devices.Enable.IOmodule").IsOn()) AddIoModule(*this);
  if (Parm("Devices.Enable.Xaxis").IsOn()) AddCarriageDrive(*this);
  if (Parm("Devices.Enable.Yaxis").IsOn()) AddBeltDrive(*this);
  VX4_AddRolls(*this, beltGearRatio);
  TheBus.SetGatewayNodes(gateway, 0, {10, 9, 0, 11, 8, 12, 14, 15});
  RegisterMissingModule(FittedRolls());  // last: replaces the text that came with the gateway's first device
}
