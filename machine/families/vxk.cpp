// The configuration of the VXK family, which are the models Corvina and VXK'20. Their drives and boards are
// connected to the two CAN lines of gateway 1.

#include <numbers>
#include <span>

#include "drivers/boards/iob184.h"
#include "drivers/boards/iob231.h"
#include "drivers/drives/lxm32.h"
#include "drivers/drives/mkt.h"
#include "drivers/units/dual_carriage_board.h"
#include "drivers/units/dual_z_axis.h"
#include "drivers/units/moving_roll.h"
#include "drivers/units/washer_unit.h"
#include "frameworklib/ui/monitors/graph.h"
#include "machine/families/drives.h"
#include "machine/families/vxk.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/external_rolls.h"
#include "machine/units/rolls/vxk_unwinder.h"
#include "machine/units/unit_tasks.h"
#include "machine/units/vxk_tasks.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/warnings.h"

namespace {

bool IsCorvina() {
  return ModelIs({models::Corvina});
}

/// Adds the boards of the print carriages, and the task that watches their ink traps, which catch ink
/// that has got into the vacuum. Corvina has two carriages, the VXK'20 one.
void AddCarriages(PLOTTER& plotter) {
  if (IsCorvina()) {
    plotter.AddDualCarriage();
    return plotter.AddUnitTask<VXK_TrapWatchTask>(plotter, 2);
  }
  plotter.AddCarriage(/*withZAxis=*/false);
  auto& carriage = Plotter.carriage;
  const TWFdrvPtr board = plotter.CarriageDrv.Get();
  // The ink traps are connected to the board's inputs "Aux In" and "Limit H".
  board->BindAxisInput("Aux In", carriage.vacuumTrap[0]);
  board->RenameIo("Aux In", "Vacuum trap");
  board->BindAxisInput("Limit H", carriage.degasserTrap[0]);
  board->RenameIo("Limit H", "Degasser trap");
  // A trap's word is 1 while the trap is dry. No input sets the words of the second carriage, which this
  // machine does not have. So they are set to dry here. Only the ink supply page reads them.
  carriage.vacuumTrap[1] = 1;
  carriage.degasserTrap[1] = 1;
  plotter.AddUnitTask<VXK_TrapWatchTask>(plotter, 1);
}

/// Adds the board for the ink's pressure and supply. On Corvina each ink also has a rear pump, and a second
/// board drives these pumps.
void AddInkSupply(PLOTTER& plotter) {
  plotter.AddPmuIss("tarn_iob:1->can1:9", /*externalAir=*/true);
  if (!IsCorvina()) return;
  const auto board = plotter.Install(plotter.Iss2Drv, IOB184::Create("ISS2", 208, "tarn_iob:1->can1:8"));
  // Output 1 of this kind of board is for the ink's pressure. So the rear pumps begin at output 2, and each
  // takes the next output (a step of 1). In `pumpSpeed` the rear pumps stand behind the first pumps of all
  // inks.
  board->BindAnalogOutRange(2, 1, std::span(plotter.ink.pumpSpeed).subspan(inkChannelLimit));
}

/// Adds the wiper with this family's settings. Speeds are in the wiper board's own unit.
void AddVxkWiper(PLOTTER& plotter) {
  plotter.AddWiper();
  plotter.wiper.positionUnit = 1114;  // encoder counts; a service engineer moves the wiper by such steps
  plotter.wiper.jogSpeed = 2000;
  const MachineAxis axis = plotter.WiperDrv.Axis();
  axis->homeValue1 = 200;  // the homing's slow speed
  axis->homeValue2 = 400;  // the homing's fast speed
  axis->timeout = 20'000;  // ms
  axis.driver->SetConfig("ReverseDirection", {IsCorvina()});
  axis.driver->SetConfig("ConfigFile",
                         {IsCorvina() ? "DeviceConfigs/VXKR8-Wp-01.ccr" : "DeviceConfigs/VXKV4-Wp-01.ccr"});
}

/// Adds the servo drive that moves the carriage. With "EnableAnticipation" a request can name a distance
/// before the target at which the wait for the move ends. At present no request names one.
void AddXAxis(PLOTTER& plotter) {
  const auto drive = plotter.Install(
      plotter.XAxis, LXM32::CreateLXM32M("Xaxis", vxkXAxis, "tarn_iob:1->can0:11", "EnableAnticipation"));
  SetUpLxm32mCarriageDrive(*drive);
  // SetUpLxm32mCarriageDrive has bound Halt to the covers. With this second word an emergency halts the drive
  // as well.
  drive->BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive->SetConfig("ConfigFile",
                   {IsCorvina() ? "DeviceConfigs/VXKR8-X-04.ccr" : "DeviceConfigs/VXKV4-X-05.ccr"});
  drive->SetConfig("MotorConfigFile",
                   {IsCorvina() ? "DeviceConfigs/VXKR8-X-03.cfm" : "DeviceConfigs/VXKV4-X-04.cfm"});

  TWFaxis& axis = drive->axes[0];
  const std::int32_t ramp = IsCorvina() ? 15000 : 20000;  // rpm per second
  axis.moveAcc = plotter.motion.xAcceleration = ramp;
  axis.moveDec = plotter.motion.xDeceleration = ramp;
  axis.timeout = 120'000;  // ms
}

/// What differs between the belt drives of the family's machines.
struct BeltDrive {
  const char* dictionary;
  int gearRatio;   ///< revolutions of the motor for one of the belt's roller
  int speedRange;  ///< the motor's highest speed in rpm
};

/// Returns the belt drive of this machine, which depends on the model and on the width.
const BeltDrive& ThisBeltDrive() {
  // Each entry has the dictionary, the gear ratio and the motor's highest speed in rpm.
  static constexpr BeltDrive drives[2][2] = {
      // The VXK'20, narrow and wide.
      {{"DeviceConfigs/VXKV4-Y-02.ccr", 119, 2400}, {"DeviceConfigs/VXKV4-YW-01.ccr", 63, 2250}},
      // Corvina, narrow and wide.
      {{"DeviceConfigs/VXKR8-Y-05.ccr", 63, 2250}, {"DeviceConfigs/VXKR8-YW-03.ccr", 63, 2250}},
  };
  return drives[IsCorvina()][IsWideMachine()];
}

/// Adds the servo drive that moves the belt, and notes the belt's measures and speeds.
void AddYAxis(PLOTTER& plotter) {
  const BeltDrive& build = ThisBeltDrive();
  // The limits of the jog speed, which are set below, are percentages of this range.
  Parm("Motion.Belt.MaxSpeedRange").SetInt(build.speedRange);
  const auto drive = plotter.Install(
      plotter.YAxis, LXM32::CreateLXM32A("Yaxis", vxkYAxis, "tarn_iob:1->can0:12", "EnableAnticipation"));
  SetUpBeltDrive(*drive, Plotter.media.halt, Parm("Motion.Belt.MaxJogSpeedPercent").GetInt());
  // SetUpBeltDrive has bound Halt to the covers of the media's way. With this second word an emergency halts
  // the drive as well.
  drive->BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive->RenameIo("D.IN:1", "Halt");
  drive->SetConfig("ConfigFile", {build.dictionary});
  drive->SetIoOption("Encoder", 5);  // the gateway passes the position on once in 5 ms at most

  // Speeds are in rpm, ramps in rpm per second. `encoderRefresh` is the shortest time in ms between two
  // positions that the drive sends to the gateway. The belt's speed comes with the position, and by this
  // speed the gateway makes the moving roll follow the belt.
  TWFaxis& axis = drive->axes[0];
  axis.jogAcc = 1800;
  axis.jogDec = 8000;
  axis.moveAcc = plotter.motion.yAcceleration = 12000;
  axis.moveDec = plotter.motion.yDeceleration = 12000;
  axis.minJogSpeed = YSpeed(/*percent=*/1);
  axis.encoderRefresh = 1;

  BeltWords& belt = plotter.belt;
  belt.encoderResolution = Parm("Motion.Belt.EncoderResolution").GetDouble();
  belt.rollerDiameter = 393;  // mm
  belt.gearRatio = build.gearRatio;
  belt.motorMaxSpeed = build.speedRange;
  // For 1 rpm of the motor: the revolutions of the belt's roller in a second, times the roller's
  // circumference in m.
  Plotter.belt.speedFactor = 1 / belt.gearRatio * (belt.rollerDiameter / 1000) * std::numbers::pi / 60;
  belt.maxMediaSpeed = build.speedRange * Plotter.belt.speedFactor;
}

/// Adds the machine's own unwinder with its task. While the unwinder feeds the media, the media hangs in a
/// loop. "LowerSensor" is on while the loop hangs down to this sensor.
void AddUnwinder(PLOTTER& plotter) {
  constexpr int gearRatio = 10;   // revolutions of the motor for one of the roll
  constexpr int maxSpeed = 3000;  // of the motor, in rpm
  RollUnit& roll = plotter.unwinder;
  roll.gearRatio = gearRatio;
  roll.countsPerRevolution = gearRatio * countsPerMotorRevolution;
  roll.maxSpeed = maxSpeed;

  const auto drive = plotter.Install(plotter.UnwinderDrv,
                                     LXM32::CreateLXM32i("Unwinder", vxkUnwinder, "tarn_iob:1->can1:14"));
  drive->BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive->BindDigitalInNamed(1, roll.lowerSensor, "LowerSensor");
  drive->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8BI-UW01.ccr"});
  drive->SetConfig("EncoderScaling", {1, countsPerMotorRevolution});

  // Speeds are in rpm. `encoderRefresh` is the shortest time in ms between two positions that the drive
  // sends. The task changes `jogSpeed` while the roll feeds, and the graph below shows that.
  TWFaxis& axis = drive->axes[0];
  axis.jogSpeed = 100;
  axis.jogAcc = VXK_UnwinderTask::acceleration;
  axis.jogDec = VXK_UnwinderTask::deceleration;
  axis.minJogSpeed = -maxSpeed;
  axis.maxJogSpeed = maxSpeed;
  axis.encoderRefresh = 1000;

  plotter.AddUnitTask<VXK_UnwinderTask>(plotter);
  TheGraph.AddTrace("UW speed", &axis.jogSpeed, 0, maxSpeed);
}

/// Adds the moving roll, and gives it the belt's drive to follow, if there is one. Returns the roll's driver.
std::shared_ptr<MovingRoll> AddMovingRoll(PLOTTER& plotter) {
  const auto roll = std::make_shared<MovingRoll>("MovingRoll", /*id=*/20712, plotter.YAxis.Get());
  plotter.Install(plotter.PressureRollDrv, roll, PLOTTER::MovingRollAxis);
  roll->BindPosition(Plotter.SEncoderPosition);
  return roll;
}

/// Makes the drive of the carriage's height for the VXK'20, which has only one.
TWFdrvPtr MakeSingleZDrive() {
  const auto drive = MKT::Create("Z Axis", vxkZAxis, "tarn_iob:1->can0:1");
  drive->BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive->BindAxisOutput("Power", Plotter.z.power);
  drive->SetConfig("ConfigFile", {"DeviceConfigs/VXKV4-Z-02.ccr"});
  drive->SetConfig("EncoderScaling", {1, 125});  // one revolution of the motor is 125 counts
  drive->SetConfig("PositionWindow", {3, 10});   // a move has arrived when it is within 3 counts for 10 ms
  drive->SetConfig("PowerTimeout", {5000});      // ms for which the idle drive keeps its power
  drive->SetConfig("HomingMethod", {10});        // of CiA 402: by home switch and index pulse

  // Speeds are in rpm, ramps in rpm per second, the time-out is in ms. A homing uses the slow speed
  // `homeValue1` and the fast speed `homeValue2`.
  TWFaxis& axis = drive->axes[0];
  for (auto* const ramp :
       {&axis.jogAcc, &axis.jogDec, &axis.moveAcc, &axis.moveDec, &axis.homeAcc, &axis.homeDec}) {
    *ramp = 500;
  }
  axis.jogSpeed = 200;
  axis.moveSpeed = 300;
  axis.homeValue1 = 50;
  axis.homeValue2 = 400;
  axis.timeout = 20'000;
  return drive;
}

/// Adds the axis of the carriage's height. On Corvina two motors lift the beam of the carriages, one at each
/// end.
void AddZAxis(PLOTTER& plotter) {
  const TWFdrvPtr drive = plotter.Install<TWFdrv>(
      plotter.ZAxis, IsCorvina() ? std::make_shared<DualZaxis>("Z Axis", vxkZAxis) : MakeSingleZDrive());
  drive->BindPosition(Plotter.ZEncoderPosition);
  drive->BindAxisInput("Home", Plotter.z.home);

  TWFaxis& axis = drive->axes[0];
  axis.encoderRefresh = 250;  // ms
  axis.minPosition = Parm("Motion.CarriageHeight.MinPulsesLimit").GetInt();
  axis.maxPosition = Parm("Motion.CarriageHeight.MaxPulsesLimit").GetInt();
}

/// Adds the board of the belt's heater with its task. Thermal contacts watch the heater, its pad and its
/// fans.
void AddBeltHeater(PLOTTER& plotter) {
  BeltHeaterWords& heater = plotter.beltHeater;
  const auto board =
      plotter.Install(plotter.BeltHeaterDrv, IOB231::Create("Belt Heater", 115, "tarn_iob:1->can0:15"));
  board->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-BH-01.ccr"});
  board->SetConfig("OUT Diagnostic", {0});  // 0 switches the board's diagnosis of its outputs off
  board->BindAnalogIn(1, heater.temperature);
  board->BindDigitalOutNamed(1, heater.fans, "BeltHeater Fans");
  board->BindDigitalInNamed(2, heater.thermalHeater, "Thermal Heater");
  board->BindDigitalInNamed(3, heater.thermalPad, "Thermal Pad");
  board->BindDigitalInNamed(4, heater.thermalFans, "Thermal Fans");
  plotter.AddUnitTask<VXK_BeltHeaterTask>(plotter);

  ERR_Register1(errorBeltHeater, beltHeaterThermal, "<Belt Heater Thermal failure>", errorContinueButton);
  ERR_Register1(errorBeltHeater, beltHeaterPad, "<Belt Heater Thermal Pad overtemperature>",
                errorContinueButton);
  ERR_Register1(errorBeltHeater, beltHeaterFans, "<Belt Heater Thermal Fans failure>", errorContinueButton);
}

/// Adds the washer of the belt with its task. The overload contact of the belt motor's cooler is connected to
/// the washer's board, too.
void AddWasher(PLOTTER& plotter) {
  const auto washer = plotter.Install(
      plotter.WasherDrv, std::make_shared<WasherUnit>("Washer", /*id=*/10607, plotter.YAxis.Get()));
  washer->GetControlModule()->BindDigitalInNamed(3, plotter.belt.coolerOverload, "OvrLd_Ycool");
  plotter.AddUnitTask<WASHER_TimerTask>();
}

/// Adds traces of the belt and of the moving roll to the graph. In their names "g/min" means rpm, and both
/// "Cyl" and "MR" mean the moving roll. `roll` is null on a machine without a moving roll.
void AddTraces(const MachineAxis& belt, const MovingRoll* roll) {
  TheGraph.AddTrace("Y g/min", &belt->speed, 0, Parm("Motion.Belt.MaxSpeedRange").GetInt());
  if (roll == nullptr) return;
  // The members of `traces` refer to words of the roll's driver. "MR index" tells which of several speeds the
  // gateway gives the roll's motor, and "MR result" is that speed. "CompSpeed" is the speed with which the
  // roll has to follow the belt, or a fixed speed that the program gives the roll instead.
  const MovingRoll::Traces traces = roll->SpeedTraces();
  TheGraph.AddTrace("Cyl g/min", &traces.speed, 0, 3000);
  TheGraph.AddTrace("Cyl enc", &traces.position, 0, 3000);
  TheGraph.AddTrace("MR index", &traces.selectorIndex, 0, 2);
  TheGraph.AddTrace("MR result", &traces.selectorResult, 0, 3000);
  TheGraph.AddTrace("CompSpeed", &traces.compensationSpeed, 0, 500);

  // The widener is a unit that spreads the media. A widener with grip can also hold the media's tension. For
  // such a widener the graph shows the tension, and the output of the controller that holds it.
  constexpr int widenerWithGrip = 2;
  if (Parm("Options.EnableWidener").GetInt() != widenerWithGrip) return;
  TheGraph.AddTrace("Tens. N", &roll->Readings().tension, 0, 4096);
  TheGraph.AddTrace("ELpid", &roll->Readings().controllerOutput, 0, 4096);
}

}  // namespace

void PLOTTER::ConfigureVXKFamily() {
  TheBus.gatewayAttempts = 2;  // attempts to connect to each gateway
  overrunThreshold = 25;       // ms: longer cycles count as overruns
  TheBus.SetGatewayName(1, "Plotter");
  TheBus.SetGatewayName(4, "External Unwinder");
  TheBus.SetGatewayName(5, "External Winder");
  // The panel locks its controls for feeding and for the pressure roll while one of these warnings stands.
  MotionLockWarnings = PressureRollLockWarnings =
      warningCarriageCover | warningMediaCover | warningUnwinderNotReady;

  if (Parm("Devices.Enable.Keypad").IsOn()) AddKeypad();
  if (Parm("Devices.Enable.Carriage_IOB183").IsOn()) AddCarriages(*this);
  if (Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()) AddInkSupply(*this);
  if (Parm("Devices.Enable.Wiper").IsOn()) AddVxkWiper(*this);
  if (Parm("Devices.Enable.Xaxis").IsOn()) AddXAxis(*this);
  if (Parm("Devices.Enable.Yaxis").IsOn()) AddYAxis(*this);
  if (Parm("Devices.Enable.Unwinder").IsOn()) AddUnwinder(*this);
  const auto roll = Parm("Devices.Enable.MovingRoll").IsOn() ? AddMovingRoll(*this) : nullptr;
  if (Parm("Devices.Enable.Zaxis").IsOn()) AddZAxis(*this);
  if (Parm("Options.EnableBeltHeater").IsOn()) AddBeltHeater(*this);
  if (Parm("Devices.Enable.Washer").IsOn()) AddWasher(*this);
  if (Parm("Devices.Enable.FoldSensors").IsOn()) AddAfsIo();
  if (Parm("Devices.Enable.SafetyPLC").IsOn()) {
    VXK_AddSafetyController(*this);
  } else {
    // Without the safety controller nothing tells whether the phases of the power supply are in sequence. So
    // they count as right.
    phasesOk = 1;
  }
  EXTUNWINDER_Setup(*this);
  EXTWINDER_Setup(*this);

  // These options belong to the family, so each start of the machine switches them on.
  Parm("Options.PressureRoll").SetInt(1);
  Parm("Options.EnableMovingRoll").SetInt(1);
  Parm("Options.MovingRollHeater").SetInt(1);
  // The nodes on each line of the gateway, in their order along the line. The log lists them in this order
  // when the gateway is connected. The 0 in each list is the place of the gateway itself. Nodes that this
  // machine lacks are passed over.
  TheBus.SetGatewayNodes(1, 0, {7, 6, 12, 11, 16, 0, 8, 4, 10, 1, 5});
  TheBus.SetGatewayNodes(1, 1, {13, 16, 7, 2, 15, 14, 12, 0, 9, 8, 10, 1, 5});

  AddUnitTask<MEDIA_SpeedTask>();
  AddUnitTask<MEDIA_DetectTask>();
  AddUnitTask<VXK_SafetyWatchTask>(*this);
  if (const MachineAxis y = YAxis.Axis()) AddTraces(y, roll.get());
}

/// Adds the driver that makes the boards of Corvina's two carriages act as one.
void PLOTTER::AddDualCarriage() {
  // This driver has no bus node of its own. Its id is just a number that no other driver has.
  const auto boards =
      Install(CarriageDrv, std::make_shared<DualCarriageBoard>("DualCarriage", /*id=*/120105));
  auto& supply = Plotter.inkSupply;
  for (const int module : {1, 2}) {
    // Each module has the level sensors of one carriage. Every tank there has two inputs side by side: first
    // "low", then "full". So the inputs of one kind begin at 1 or 2, and follow in steps of 2.
    const int firstTank = (module - 1) * inkChannelLimit;
    boards->BindModuleInRange(module, 1, 2, std::span(supply.levelLow).subspan(firstTank, inkChannelLimit));
    boards->BindModuleInRange(module, 2, 2, std::span(supply.levelFull).subspan(firstTank, inkChannelLimit));
  }
  BindCarriageValvesAndClimate(*boards);
}
