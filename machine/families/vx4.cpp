// The configuration of the VX4 family. Its machines have a modular I/O board, and a servo drive for the
// carriage, the belt and each roll.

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

constexpr int gateway = 1;             // the number of the gateway that the devices are connected to
constexpr double beltGearRatio = 115;  // how often the belt's motor turns for one turn of the belt's roller

// The positions of the I/O board's modules. Only a wide machine has the last one.
constexpr int inputs = 1, analog = 2, outputs = 3, wideOutputs = 4;

/// Sets all words of a set of keys to 0. These words keep their values over a restart of the machine, so a
/// key that is no longer connected could otherwise stay pressed. For the halt key 0 means pressed. But
/// the only halt key is connected to the I/O board, and the first inputs of this board give its word the true
/// value. The other sets have no halt key, and nothing reads their words for it.
void ClearKeys(Vx4Words::Keys& keys) {
  for (TWFflag* key : {&keys.winderForward, &keys.winderReverse, &keys.unwinderForward, &keys.unwinderReverse,
                       &keys.mediaForward, &keys.pause, &keys.restoreHalt, &keys.haltKey}) {
    *key = 0;
  }
}

/// Sets the text of the error that is raised when no device answers on the gateway's second line. A roll
/// module is connected to that line, so the text says that the module was not found.
void RegisterMissingModule(BuiltinRolls rolls) {
  constexpr int secondLine = 2;  // the error counts the lines from 1
  if (rolls == BuiltinRolls::standard) return;
  ERR_Register2(accGatewayNoDevices, gateway, secondLine,
                rolls == BuiltinRolls::bigRoll ? "<Big roll module not found!>|<Is it switched on?>"
                                               : "<Dual unwinder module not found!>|<Is it switched on?>",
                errorNeedsRestart);
}

/// Adds the wiper with this family's settings. Speeds are in the wiper board's own unit.
void AddWiperBoard(PLOTTER& plotter) {
  plotter.AddWiper();
  plotter.wiper.positionUnit = 557;  // encoder counts; a service engineer moves the wiper by such steps
  plotter.wiper.jogSpeed = 1000;
  const MachineAxis wiper = plotter.WiperDrv.Axis();
  wiper->homeValue1 = 100;  // the homing's slow speed
  wiper->homeValue2 = 200;  // the homing's fast speed
  wiper->timeout = 20000;   // ms
}

// The I/O board

/// Binds the I/O board's digital channels. The monitors show them under the names given here, in which "Tsw"
/// means thermal switch.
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
  // Nothing is bound to this input, but the monitors show it.
  board.RenameIo("D.IN:1:11", "Tsw exaust");
}

/// Binds the outputs that open the zones of the vacuum plate. Each zone has a valve on the left ("sx") and a
/// valve on the right ("dx"), which open together. There are as many zones as levels of the vacuum.
void BindVacuumZones(PLOTTER& plotter, TWFdrv& board) {
  constexpr int zonesOfModule = 3;  // the first output module has the valves of three zones
  constexpr int toRight = 8;        // channels from a zone's left valve to its right one
  for (int zone = 0; zone < plotter.vacuum.levels; ++zone) {
    const int module = zone < zonesOfModule ? outputs : wideOutputs, left = zone % zonesOfModule + 1;
    const std::string name = "Vacuum " + std::to_string(zone + 1);
    board.BindDigitalOutNamed(module, left, plotter.vx4.vacuumZones[zone], name + "sx");
    board.BindDigitalOutNamed(module, left + toRight, plotter.vx4.vacuumZones[zone], name + "dx");
  }
}

/// Sets the scale of a standard roll's dancer (Scaler::GetValue), and the range over which its place is told
/// in percent (Scaler::Percent). A dancer of the wide type reads 0 to 100 %, and the raw value falls while
/// the percentage grows. Any other dancer reads 0 to 500 mm. Its 0 % and 100 % are at the positions, in mm,
/// that the parameters `rangeMin` and `rangeMax` hold.
void CalibrateDancer(Scaler& dancer, bool isWideType, ParmHandle rangeMin, ParmHandle rangeMax) {
  constexpr int fullScale = 65535;
  if (isWideType) {
    dancer.Calibrate(0, 100, fullScale, 0);  // the raw value 0 is 100 %, and `fullScale` is 0 %
    dancer.SetRange(0, fullScale);           // for Percent(), which also falls while the raw value rises
  } else {
    dancer.Calibrate(0, 0, fullScale, 500);  // the raw value 0 is 0 mm, and `fullScale` is 500 mm
    dancer.SetRangeValues(Parm(rangeMin).GetInt(), Parm(rangeMax).GetInt());
  }
}

/// Binds the dancers that are connected to the I/O board: those of a standard unwinder and a standard winder.
/// A big roll or a dual unwinder has its dancer at its own drive instead. A machine with a dual unwinder has
/// a standard winder.
void BindDancers(PLOTTER& plotter, TWFdrv& board, BuiltinRolls rolls) {
  constexpr int unwinderInput = 1, winderInput = 2;
  constexpr double leastChange = 0.1;  // in % or mm: the board reports changes from this size on
  Scaler &unwinder = plotter.unwinder.dancer, &winder = plotter.winder.dancer;
  if (rolls == BuiltinRolls::standard) {
    board.BindAnalogInNamed(analog, unwinderInput, unwinder.RawPtr(), "Unwinder sens");
    // The shortest time between two reports of the module's analog inputs, in the board's own unit. Without
    // this setting it is 0.
    board.SetConfig("AI Inhibit Time", {analog, 1});
    CalibrateDancer(unwinder, Parm("Motion.Unwinder.Type").GetInt() == wideRollType,
                    "Motion.Unwinder.RangeMin", "Motion.Unwinder.RangeMax");
  }
  if (rolls != BuiltinRolls::bigRoll) {
    const bool isWideType = Parm("Motion.Winder.Type").GetInt() == wideRollType;
    board.BindAnalogInNamed(analog, winderInput, winder.RawPtr(), "Winder sens");
    // These two settings, in the board's own units, hold for both analog inputs of the module. The type of
    // the winder's dancer decides them.
    board.SetConfig("A Refresh", {analog, isWideType ? 2 : 4});
    board.SetConfig("AI Filter", {analog, isWideType ? 4 : 16});
    CalibrateDancer(winder, isWideType, "Motion.Winder.RangeMin", "Motion.Winder.RangeMax");
  }
  // Both inputs get a threshold, whether or not a dancer is connected to them.
  board.SetConfig("AI Threshold", {analog, unwinderInput, unwinder.ThresholdCounts(leastChange)});
  board.SetConfig("AI Threshold", {analog, winderInput, winder.ThresholdCounts(leastChange)});
}

/// Adds the I/O board, and the tasks that work with its channels.
void AddIoModule(PLOTTER& plotter) {
  constexpr int node = 1;
  const bool isWide = IsWideMachine();
  // The last argument lists the position and the type of each of the board's modules.
  TWFdrv& board = *plotter.Install(plotter.IoModuleDrv,
                                   IOB112::Create("IO Module", node, plotter.NodeAddress(node),
                                                  isWide ? "1:106,2:131,3:105,4:105" : "1:106,2:131,3:105"));
  BindDigitalChannels(plotter, board);
  BindVacuumZones(plotter, board);
  board.BindAnalogOutNamed(analog, 1, plotter.irLamps.power.RawPtr(), "IR power");
  plotter.irLamps.power.Calibrate(0, 0, 100, 65535);  // 100 % are 65535 raw counts
  BindDancers(plotter, board, FittedRolls());

  plotter.AddUnitTask<VX4_DryerIrTask>(plotter);
  plotter.AddUnitTask<VX4_MediaMoveTask>(plotter);
  plotter.AddUnitTask<VX4_VacuumZonesTask>(plotter, isWide);
  plotter.AddUnitTask<VX4_PhaseCheckTask>(plotter);
}

// The axes

/// Adds the servo drive that moves the carriage. With "EnableAnticipation" a request can name a distance
/// before the target at which the wait for the move ends. At present no request names one.
void AddCarriageDrive(PLOTTER& plotter) {
  constexpr int node = 11;
  TWFdrv& drive = *plotter.Install(
      plotter.XAxis, LXM32::CreateLXM32M("Xaxis", node, plotter.NodeAddress(node), "EnableAnticipation"));
  SetUpLxm32mCarriageDrive(drive);
  drive.SetConfig("ConfigFile", {"DeviceConfigs/VX4'16-X-02.ccr"});
  drive.SetConfig("MotorConfigFile", {"DeviceConfigs/VX4'16-X-01.cfm"});

  // Ramps of the moves, in rpm per second. The axis's own ramps have no effect, because those in `motion`
  // replace them later in the machine's start, before the carriage can move.
  TWFaxis& axis = drive.axes[0];
  axis.moveAcc = axis.moveDec = 24000;
  plotter.motion.xAcceleration = plotter.motion.xDeceleration = 26000;
}

/// Adds the servo drive that moves the belt, and notes the measures of the belt's motor and roller.
void AddBeltDrive(PLOTTER& plotter) {
  constexpr int node = 12;
  const bool isWide = IsWideMachine();
  TWFdrv& drive = *plotter.Install(
      plotter.YAxis, LXM32::CreateLXM32i("Yaxis", node, plotter.NodeAddress(node), "EnableAnticipation"));
  SetUpBeltDrive(drive, Plotter.emergencyHalt, Parm("Motion.Belt.MaxJogSpeedPercent").GetInt());
  drive.SetConfig("ConfigFile",
                  {isWide ? "DeviceConfigs/VX4'16-YW-03.ccr" : "DeviceConfigs/VX4'16-Y-02.ccr"});

  // Ramps are in rpm per second. `encoderRefresh` is the shortest time in ms between two positions that the
  // drive sends.
  TWFaxis& axis = drive.axes[0];
  axis.jogAcc = 1800;
  axis.jogDec = 8000;
  axis.moveAcc = axis.moveDec = 9000;
  axis.encoderRefresh = 10;

  plotter.belt.motorMaxSpeed = 3000;  // rpm
  plotter.belt.gearRatio = beltGearRatio;
  plotter.belt.rollerDiameter = isWide ? 215 : 125;  // mm
  plotter.belt.encoderResolution = Parm("Motion.Belt.EncoderResolution").GetDouble();
}

}  // namespace

void PLOTTER::ConfigureVX4Family() {
  TheBus.SetGatewayName(gateway, "Plotter");
  // With this option the first CAN line is connected to the computer itself, without the gateway.
  directCan = TheApp->commandLine.Contains("-usb2can");
  // The keys' words are cleared, because a key that is no longer connected could otherwise stay pressed from
  // before a restart of the machine.
  for (Vx4Words::Keys* keys : {&vx4.machineKeys, &vx4.moduleKeys, &vx4.frontWinderKeys}) ClearKeys(*keys);
  // The machine has no safety controller, so these words are set as a working controller would set them.
  safety.lineStatus = safety.operational = 1;
  // The log and the monitors tell of cycles that take longer than this many ms. Nothing else depends on this
  // limit. 0 stands for the usual 10 ms.
  overrunThreshold = directCan ? 0 : 25;
  vacuum.levels = IsWideMachine() ? 5 : 3;

  // PMU is the ink's pressure unit, ISS the ink supply. One board serves both. The empty address stands for
  // the board's usual one.
  if (Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()) AddPmuIss({}, /*externalAir=*/false);
  if (Parm("Devices.Enable.Carriage_IOB183").IsOn()) AddCarriage(/*withZAxis=*/true);
  if (Parm("Devices.Enable.Wiper").IsOn()) AddWiperBoard(*this);
  if (Parm("Devices.Enable.IOmodule").IsOn()) AddIoModule(*this);
  if (Parm("Devices.Enable.Xaxis").IsOn()) AddCarriageDrive(*this);
  if (Parm("Devices.Enable.Yaxis").IsOn()) AddBeltDrive(*this);
  VX4_AddRolls(*this, beltGearRatio);
  // The nodes on the gateway's first line, in their order along the line. The log lists them in this order
  // when the gateway is connected. The 0 in the list is the place of the gateway itself. Nodes that this
  // machine lacks are passed over.
  TheBus.SetGatewayNodes(gateway, 0, {10, 9, 0, 11, 8, 12, 14, 15});
  // This comes last, because the gateway's first device has registered another text for the same error.
  RegisterMissingModule(FittedRolls());
}
