// The building blocks of PLOTTER: the units that several families have, each with its driver, bindings and
// tasks.

#include <fmt/format.h>

#include <span>

#include "drivers/boards/iob183.h"
#include "drivers/boards/iob184.h"
#include "drivers/boards/iob196.h"
#include "drivers/boards/iob224.h"
#include "drivers/controllers/gfx4.h"
#include "drivers/controllers/schneider_plc.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/core/system.h"
#include "machine/families/drives.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_pumps.h"
#include "machine/units/ink/pmu.h"
#include "machine/units/unit_tasks.h"
#include "model/codes/dryer_controls.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/files/files.h"

namespace {

/// Settings of a motor board's axis. The speeds are in the board's own unit, `homeValue1` is the slow speed
/// of a homing and `homeValue2` the fast one.
struct BoardAxis {
  std::int32_t jogSpeed, homeValue1, homeValue2, moveSpeed;
};

/// Gives the axis of a motor board its speeds, its time-out and its option.
void SetUp(TWFaxis& axis, const BoardAxis& settings) {
  axis.jogSpeed = settings.jogSpeed;
  axis.homeValue1 = settings.homeValue1;  // the homing's slow speed
  axis.homeValue2 = settings.homeValue2;  // the homing's fast speed
  axis.moveSpeed = settings.moveSpeed;
  axis.timeout = 20000;  // ms that each step of a motion may take before the motion fails
  // With 1 the driver of the carriage's board adds nothing to the board's configuration. With 0 it would set
  // two more bits there, whose effect is up to the board's firmware. The drivers of other boards do not read
  // this value.
  axis.option = 1;
}

/// Binds the pressure unit's sensors. The board reports an input when its raw value has changed by the
/// input's "AI Threshold".
void BindPressureSensors(TWFdrv& board, PmuWords& pmu) {
  // The sensor of the meniscus, the ink's surface in the nozzles, is at input 2 or at input 6. PMU_CycleTask
  // finds out at which.
  board.BindAnalogIn(2, pmu.standardSensorRaw);
  board.BindAnalogIn(6, pmu.precisionSensorRaw);
  // Nobody reads input 1. With this high threshold the board seldom reports it. PMU_CycleTask sets the
  // threshold of input 2, and input 6 keeps the threshold that the board has.
  board.SetConfig("AI Threshold", {1, 200});

  // Input 3 tells what the pressure regulator itself reads, in 1/10 mbar. The program only shows this value,
  // on the ink supply page. The scale of an input takes two raw values, each followed by what it means.
  board.BindAnalogIn(3, pmu.analogInput3.RawPtr());
  board.SetConfig("AI Threshold", {3, 10});
  pmu.analogInput3.Calibrate(903, 0, 1268, 750);

  // The tanks' pressures are in mbar, and a vacuum counts as a positive number.
  pmu.positiveTank.Calibrate(185, 0, 3170, 4700);
  pmu.negativeTank.Calibrate(180, 0, 598, 689);
  if (TheApp->debugAutomation) {
    // In this mode the program runs without boards. So the tanks get fixed readings, and no inputs that would
    // replace these. The pressure is just high enough for compressed air from outside. The vacuum lies above
    // the limit at which the pump would start, if this limit has its default value.
    pmu.positiveTank.SetValue(4501);
    pmu.negativeTank.SetValue(800);
    return;
  }
  board.BindAnalogIn(4, pmu.positiveTank.RawPtr());
  board.SetConfig("AI Threshold", {4, 50});
  board.BindAnalogIn(5, pmu.negativeTank.RawPtr());
  board.SetConfig("AI Threshold", {5, pmu.negativeTank.ThresholdCounts(/*mbar=*/5)});
}

/// The controls that the panel shares with the dryer's own program: a press in either program reaches the
/// other. The names are those of the dryer's program.
constexpr struct {
  const char* name;
  DryerControl id;
} dryerWidgets[] = {
    {"PowerToggle", dryerPowerToggle}, {"ShowPanel", dryerShowPanel}, {"HidePanel", dryerHidePanel},
    {"Initialize", dryerInitialize},   {"Exit", dryerExit},
};

/// Makes the link to the dryer's own program. From then on `words` follow that program's variables of the
/// same names.
std::unique_ptr<TWFshare> LinkToDryerProgram(DryerProgramWords& words) {
  auto link = std::make_unique<TWFshare>();
  const auto follow = [&](std::string_view name, TWFshvar& word) {
    link->SubscribeVariable(name, word, /*writable=*/false);
  };
  follow("Power", words.Power);
  for (int zone = 0; auto& word : words.Temp) follow(fmt::format("Temp{}", ++zone), word);
  for (int zone = 0; auto& word : words.TempSetPoint) follow(fmt::format("TempSetPoint{}", ++zone), word);
  follow("Ready", words.Ready);
  follow("Fault", words.Fault);
  follow("FabricPresent", words.FabricPresent);
  follow("MaxDiamReached", words.MaxDiamReached);
  // The two programs share these buttons: a press in either program reaches the other. `flag` asks the
  // dryer's program for the right to press its buttons from here.
  for (const auto& [name, id] : dryerWidgets) link->SubscribeWidget(name, id, /*flag=*/true);

  constexpr int dryerNode = 2;  // the number of the dryer's program among the programs of the machine
  // The dryer's program runs on this computer, so it is `local`. Without a time-out the client tries until
  // that program answers, and links again after each loss.
  link->StartClient("Dryer", dryerNode, /*local=*/true, /*timeoutSeconds=*/0);
  words.link = link.get();  // shows whether the dryer's program is still connected
  return link;
}

/// Starts the dryer's own program and logs whether that has worked. Does not wait for the program. When the
/// machine's control is only simulated (ControlSimulation), the program is looked for one folder higher up,
/// and gets one option more. A restart of the machine calls this function again. The option "-run_once" is
/// meant to keep a second copy of the program from running beside the first. What the other options do is up
/// to the dryer's program.
void RunDryerProgram() {
  const int result = SYS_RunProcess(
      ControlSimulation ? "../../Calor-X/TW-CDryer64.exe -Release2 -ypos=600 -run_once -debug_auto"
                        : "../Calor-X/TW-CDryer64.exe -Release2 -ypos=600 -run_once",
      /*wait=*/false);
  TWFlogger::Printf(AutomatLog(), "ShellCommand BRISK-K CDryer64.exe (ret=%d):CurrentPath=%s", result,
                    plat::working_folder().c_str());
}

}  // namespace

void PLOTTER::AddWiper() {
  const auto board = IOB196::Create("Wiper", 8, NodeAddress(8));
  // This event tells the end of the wiper's motions. The board gets the event before its driver is installed,
  // because from then on any thread may ask for a motion.
  board->SetDoneEvent(0, WiperEvent());
  Install(WiperDrv, board);
  board->BindPosition(WiperEncoderPosition);
  board->BindAxisInput("RefDone", wiper.refDone);
  board->BindAxisInput("Home", Plotter.wiper.home);
  board->BindDigitalInNamed(1, wiper.waterTankLow, "Water tank");
  board->BindDigitalInNamed(2, wiper.wasteTankFull, "Waste tank");
  board->BindDigitalOutNamed(1, Plotter.waterPump, "Water pump");
  SetUp(board->axes[0], {.jogSpeed = 1000, .homeValue1 = 100, .homeValue2 = 200, .moveSpeed = 1300});
}

void PLOTTER::AddPmuIss(std::string_view address, bool externalAir) {
  auto& supply = Plotter.inkSupply;
  // The words keep their values over a restart of the machine, but no pump runs now.
  for (TWFflag& running : ink.pumpRunning) running = 0;
  const TWFdrvPtr board = Install(
      PmuIssDrv, IOB184::Create("PMU+ISS", 9, address.empty() ? NodeAddress(9) : std::string(address)));

  board->BindAnalogOut(1, pmu.meniscusOutput.RawPtr());
  // The value is in 1/100 mbar: 75 mbar are 2360 raw counts. The scale of an output takes each value before
  // its raw value.
  pmu.meniscusOutput.Calibrate(0, 0, 7500, 2360);
  BindPressureSensors(*board, pmu);
  // The three pressure valves of the first ink serve all inks.
  board->BindDigitalOut(2, supply.positiveValve[0]);
  board->BindDigitalOut(4, supply.negativeValve[0]);
  board->BindDigitalOut(3, supply.atmosphericValve[0]);
  board->BindDigitalOut(5, pmu.positiveTankValve);
  board->BindDigitalOut(6, pmu.negativeTankValve);
  board->BindDigitalOut(7, pmu.pump);
  // The inputs from 1 on, one for each ink, tell which main tanks are on their reserve.
  board->BindDigitalInRange(1, 1, supply.mainTankReserve);
  board->BindDigitalIn(19, pmu.degasserTrap);
  // With this option all pumps run as fast as the first one is told to.
  const bool allAsFirst = TheApp->commandLine.Contains("-test_pump");
  for (int pump = 0; pump < inkChannelLimit; ++pump) {
    board->BindAnalogOut(2 + pump, ink.pumpSpeed[allAsFirst ? 0 : pump]);
  }

  // The value 0 means that each ink has a main tank of its own. That is so wherever inks can't share a tank.
  if (!CanShareTanks()) Parm("InkSupply.NumberOftanks").SetInt(0);
  ink.pumpsPerColour = ModelIs({MachineModel::Corvina}) ? 2 : 1;

  AddUnitTask<PMU_CycleTask>();
  AddUnitTask<INK_PumpTask>();
  // This controller corrects the set point of the pressure regulator, which holds the ink's surface in the
  // nozzles. Register shows the controller on the monitors.
  pmu.controller.Register("PMU");
  pmu.controller.SetEnabled(true);
  supply.hardwareKind = inkSupplyPmuIss;
  pmu.externalAir = externalAir;
}

void PLOTTER::AddCarriage(bool withZAxis) {
  auto& supply = Plotter.inkSupply;
  const TWFdrvPtr board = Install(CarriageDrv, IOB183::Create("Carriage", 10, NodeAddress(10)));

  // The board's inputs come in pairs for each carriage tank: the level is low, the tank is full.
  board->BindDigitalInRange(1, 2, std::span(supply.levelLow).first(inkChannelLimit));
  board->BindDigitalInRange(2, 2, std::span(supply.levelFull).first(inkChannelLimit));
  BindCarriageValvesAndClimate(*board);
  // This board has one threshold for all its analog inputs, and takes only the first value, 1, as this
  // threshold. The 20 has no effect. On models outside the VX4 family the board keeps the threshold that it
  // has.
  if (ModelIs(models::vx4Family)) board->SetConfig("AI Threshold", {1, 20});
  if (!withZAxis) return;

  ZAxis.Set(board);
  board->BindPosition(Plotter.ZEncoderPosition);
  board->BindAxisOutput("Power", Plotter.z.power);
  board->BindAxisOutput("UnlockBrake", Plotter.z.brakeRelease);
  board->BindAxisInput("Halt", Plotter.carriageHalt);
  board->BindAxisInput("Home", Plotter.z.home);
  SetUp(board->axes[0], {.jogSpeed = 600, .homeValue1 = 50, .homeValue2 = 1000, .moveSpeed = 2500});
  AddUnitTask<ZAXIS_DurabilityTask>();
}

void PLOTTER::AddAfsIo() {
  auto& fold = Plotter.fold;
  // 104 is the number by which errors name this board. Its node on the CAN line is 4.
  const TWFdrvPtr board = Install(AfsIoDrv, IOB224::Create("AFS-IO", 104, "tarn_iob:1->can0:4"));
  // The board compares each sensor with a threshold by itself, and latches what it has found. The latch of
  // the analog input n is the digital input 24 + n.
  const auto bindFoldSensor = [&](int input, Scaler& sensor, TWFflag& latch, std::string_view name) {
    board->BindAnalogInNamed(input, sensor.RawPtr(), name);
    board->BindDigitalIn(24 + input, latch);
    board->RenameIo(fmt::format("A.IN:{}-LATCH", input), name);
    // The board reads the sensor in 12 bits, but the program's thresholds for folds have 16 bits.
    sensor.Calibrate(0, 0, 4095, 65535);
    // UpdateFoldThresholds sets the thresholds for folds. The threshold here only makes the board report the
    // sensor whenever its raw value has changed by 10.
    board->SetConfig("AI Threshold", {input, 10});
    // The sensor reads 0 until the board sends its inputs. This tells FOLD_StopTask that the latches mean
    // nothing yet.
    sensor.SetValue(0);
  };
  bindFoldSensor(1, fold.pauseSensor, fold.pauseLatch, "FoldPause");
  bindFoldSensor(2, fold.abortSensor, fold.abortLatch, "FoldAbort");
  board->BindDigitalInNamed(1, media.pauseInput, "Pause");
  board->BindDigitalInNamed(2, vacuum.failure, "Vacuum failure");
  board->BindDigitalInNamed(3, Plotter.media.present, "Intr. media present");

  staticBars.power.Calibrate(0, 0, 100, 2047);  // 100 % are 2047 raw counts
  board->BindAnalogOutNamed(1, staticBars.power.RawPtr(), "ESB Power");
  // The program never sets this output, so it stays 0 and needs no scale. The monitors show it by this name.
  board->BindAnalogOutNamed(2, vacuum.power.RawPtr(), "Vacuum Power");
  board->BindDigitalOutNamed(2, staticBars.enable, "ESB Enable");
  board->BindDigitalOutNamed(3, staticBars.discharge, "ESB Discharge Enable");
  board->BindDigitalOutNamed(4, vacuum.enable, "Vacuum Enable");

  AddUnitTask<FOLD_StopTask>();
  if (Parm("Options.EnableStaticBars").IsOn()) AddUnitTask<ESB_Task>();
}

void PLOTTER::AddCarriageInkHeaters() {
  if (!UvMachine) return;
  // Temperatures and set points are in °C. The controllers count in tenths of a degree.
  for (Scaler& temperature : ink.heaterTemperature) temperature.Calibrate(0, 0, 1000, 100);
  for (OutputScaler& setPoint : ink.heaterSetPoint) setPoint.Calibrate(0, 0, 100, 1000);

  constexpr struct {
    ParmHandle enable;
    const char* name;
    int node;
  } controllers[] = {
      {"Devices.Enable.CarriageTankHeater1", "Carriage Ink Heater (1:4)", 83},
      {"Devices.Enable.CarriageTankHeater2", "Carriage Ink Heater (5:8)", 84},
  };
  constexpr std::size_t zones = 4;  // a controller has four zones, each for the tank of one ink
  for (std::size_t i = 0; i < InkHeaterDrv.size(); ++i) {
    const auto& [enable, name, node] = controllers[i];
    if (!Parm(enable).IsOn()) continue;
    const TWFdrvPtr driver =
        Install(InkHeaterDrv[i], GFX4::Create(name, node, fmt::format("ixxat_can:{}", node)));
    for (std::size_t zone = 0; zone < zones; ++zone) {
      // Each zone counts as a module, in which set point and temperature have the channel number 0.
      const int module = static_cast<int>(zone) + 1;
      driver->BindAnalogOut(module, 0, ink.heaterSetPoint[i * zones + zone].RawPtr());
      driver->BindAnalogIn(module, 0, ink.heaterTemperature[i * zones + zone].RawPtr());
    }
  }
}

void PLOTTER::AddDryer() {
  switch (MODEL_GetOption()) {  // the kind of dryer
    case DryerKind::dryerLinkPlc:
      BindLinkOutputs(*Install(DryerLinkDrv, SchneiderPLC::Create("TW-Link::Dryer", 52, "modbus:52", "")));
      break;
    case DryerKind::dryerProgram:
      // The link outlasts a restart of the machine, so only the first start makes it.
      if (!dryerProgramLink_) dryerProgramLink_ = LinkToDryerProgram(dryerProgram);
      dryerProgram.link = dryerProgramLink_.get();
      RunDryerProgram();
      break;
    default:  // any other dryer needs no link
      return;
  }
  AddUnitTask<DRYER_LinkTask>();
}

void PLOTTER::UnlinkDryerProgram() {
  dryerProgram.link = nullptr;
  dryerProgramLink_.reset();
}

void PLOTTER::BindLinkOutputs(TWFdrv& plc) {
  plc.BindAnalogOut(1, link.feedingSpeed.RawPtr());
  plc.BindAnalogOut(2, link.productionSpeed.RawPtr());
  plc.BindDigitalOut(1, link.forward);
  plc.BindDigitalOut(2, link.backward);
  plc.BindDigitalOut(3, link.printing);
}
