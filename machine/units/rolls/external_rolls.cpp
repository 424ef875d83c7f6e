#include "machine/units/rolls/external_rolls.h"

#include <numbers>
#include <string>

#include "drivers/controllers/schneider_plc.h"
#include "drivers/drives/lxm32.h"
#include "frameworklib/core/mandate.h"
#include "machine/families/drives.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/units/rolls/external_roll_tasks.h"
#include "model/codes/error_flags.h"
#include "model/words/shared_variables.h"
#include "platform/number.h"

namespace {

/// The values in which the set-ups of the external unwinder and the external winder differ.
struct Wiring {
  ParmHandle type;  ///< the parameter with the ExternalRollType

  // The values for a unit that the program drives.
  int id, gateway;             ///< the numbers of the drive and of its own gateway
  const char* notFoundText;    ///< the error when the gateway can't be connected
  const char* buttonTexts[2];  ///< the names of the unit's emergency buttons
  const char* feedKeyName;     ///< the name of the feed key on the monitors
  int setPoint;                ///< where the dancer is to stand, in % of its way

  // The values for a unit with a PLC.
  DriverSlot& link;
  int linkNode;  ///< the PLC's Modbus node
};

/// Adds the drive of a unit that the program runs, with its gateway, its keys and sensors.
void AddDrive(const ExternalRoll& roll, const Wiring& wiring) {
  PLOTTER& plotter = roll.plotter;
  RollUnit& unit = roll.unit;
  const std::string name = std::string("Ext") + roll.name;

  roll.manager.state.SetStates(std::string("TW Ex ") + roll.name + " mgr",
                               {"IDLE", "RUN", "SEARCH T0", "WAIT RELEASE", "WAIT END", "WAIT END 2",
                                "ENTER AUTO", "WAIT AUTO", "AUTO", "WAIT_TORQUE"});
  // Each text belongs to a bit of the unit's status. Bits 1 and 2 stand for its two emergency buttons.
  roll.safety.texts[1] = wiring.buttonTexts[0];
  roll.safety.texts[2] = wiring.buttonTexts[1];

  const std::string address = "tarn_iob:" + std::to_string(wiring.gateway) + "->can0:1";
  const auto drive = plotter.Install(unit.drive, LXM32::CreateLXM32M(name, wiring.id, address));
  // The gateway's object was made together with that of the drive, and has registered a general text for a
  // failed connection. The new text names the unit, and the error's box has the same buttons as before.
  ERR_Register1(accGatewayConnectFailed, wiring.gateway, wiring.notFoundText, errorNeedsRestart);
  // The drive of the winder gets this dictionary too, although the file is named after the unwinder.
  drive->SetConfig("ConfigFile", {"DeviceConfigs/Ext-UWN-01.ccr"});
  drive->SetConfig("EncoderScaling", {1, countsPerMotorRevolution});
  drive->SetConfig("IOM Inhibit Time", {50});  // the least ms between two messages with the inputs
  drive->BindAxisOutput("Halt", Plotter.emergencyHalt);
  drive->BindDigitalInNamed(10, unit.jogForwardRequest, "Jog forward");
  drive->BindDigitalInNamed(11, unit.jogReverseRequest, "Jog reverse");
  drive->BindDigitalInNamed(12, unit.centerFault, "Center fault");
  drive->BindDigitalInNamed(13, unit.mediaFeed, wiring.feedKeyName);
  drive->BindDigitalOutNamed(10, plotter.media.movingLamp, "Media move");
  drive->BindAnalogInNamed(11, unit.dancer.RawPtr(), "Dancer");
  drive->BindAnalogInNamed(12, unit.diameter.RawPtr(), "Diameter");
  // The unit's keys also count as keys of the keypad. The forward key makes the belt faster, the reverse key
  // makes it slower, and the feed key feeds the media.
  if (const TWFdrvPtr keypad = plotter.KeypadDrv.Get()) {
    keypad->BindAxisOutput("AddInput:9.2", unit.jogForwardRequest);
    keypad->BindAxisOutput("AddInput:9.1", unit.jogReverseRequest);
    keypad->BindAxisOutput("AddInput:1.1", unit.mediaFeed);
  }
  TWFaxis& axis = drive->axes[0];
  axis.encoderRefresh = 1000;  // ms
  axis.minJogSpeed = -3000;    // rpm
  axis.maxJogSpeed = 3000;

  // The dancer's raw values become % of its way, and those of the diameter's sensor become mm.
  unit.dancer.SetRange(0, 10000);
  unit.dancer.Calibrate(0, 0, 9800, 100);
  unit.diameter.Calibrate(0, 1098, 7876, RollUnit::coreDiameter);
  unit.gearRatio = 28;
  unit.maxDiameter = IsWideMachine() ? 700 : 1000;

  roll.manager.feedController.Register(name + " Jog");
  roll.manager.jobController.Register(name + " Print");
  roll.manager.setPoint = wiring.setPoint;
  roll.manager.searchRequest = 0;
  // This task sets RollModeEvent when the external rolls have changed their mode. The machine takes the task
  // only once, even if both the unwinder and the winder add it.
  plotter.AddUnitTask<EXTROLL_DoneTask>(plotter);
  // The gateway has to expect only the drive, which is node 1 on CAN line 0.
  TheBus.SetGatewayNodes(wiring.gateway, 0, {1});
}

/// Adds the PLC of a unit that runs by itself, and the task that tells this PLC how the media moves.
void AddLink(const ExternalRoll& roll, const Wiring& wiring) {
  const std::string address = "modbus:" + std::to_string(wiring.linkNode);
  const auto link = SchneiderPLC::Create(std::string("TW-Link::") + roll.name, wiring.linkNode, address);
  roll.plotter.BindLinkOutputs(*roll.plotter.Install(wiring.link, link));
  // The task serves the PLCs of both units. The machine takes it only once, even if both units add it.
  roll.plotter.AddUnitTask<EXTROLL_LinkTask>();
}

/// Adds the drivers and tasks that the unit needs, as its ExternalRollType says. `ManagerTask` runs a roll
/// whose drive the program controls, and `EmergencyTask` watches a unit that runs by itself.
template <class ManagerTask, class EmergencyTask>
void AddUnit(const ExternalRoll& roll, const Wiring& wiring) {
  switch (Parm(wiring.type).GetInt()) {
    case externalRollDriven:
      AddDrive(roll, wiring);
      return roll.plotter.AddUnitTask<ManagerTask>(roll.plotter);
    case externalRollLinked:
      AddLink(roll, wiring);
      // A linked unit is watched as well.
      [[fallthrough]];
    case externalRollWatched:
      return roll.plotter.AddUnitTask<EmergencyTask>(roll.plotter);
  }
}

/// The settings of the controller that runs a roll during a job.
struct PrintControl {
  double lowest, highest;  ///< limits of the media's speed at the roll, in % of the belt's full speed
  ParmHandle kp, ki, kff;
  bool logs;  ///< writes each computation into the log, in texts that name the winder
};

/// Asks the roll's task to search the set-point, and waits until the search has succeeded or failed, or the
/// machine has stopped.
void SearchSetPoint(const ExternalRoll& roll) {
  using State = ExtRollManager::State;
  constexpr int pollMs = 50;
  roll.manager.searchRequest = 1;
  while (!roll.plotter.StoppedEvent().wait(pollMs)) {
    // The state tells the result only once the task has taken the request.
    if (roll.manager.searchRequest != 0) continue;
    const State state = roll.manager.state.GetState<State>();
    // A search that has succeeded ends in `automatic`, and one that has failed in `idle`. A roll that is not
    // asked for automatic mode leaves `automatic` at once, so this wait may miss that state. The wait then
    // ends when the roll comes to `idle`, a little later.
    if (state == State::automatic || state == State::idle) return;
  }
}

/// Computes the motor's speed for the next feed, and turns the roll at this speed. The speed follows from the
/// dancer's position and from AverageProductionSpeed (m/s), which job control has just set for this feed.
/// `logs` tells whether the computation is written into the log.
void UpdateSpeed(const ExternalRoll& roll, bool logs) {
  ExtRollManager& manager = roll.manager;
  TWFpid& pid = manager.jobController;
  const ExtRollSpeed motor = roll.ComputeSpeed(pid, AverageProductionSpeed.Value());
  manager.acceleration = motor.acceleration;
  manager.speed = motor.rpm;
  // The roll's task uses this speed too: it pauses a roll that is ahead of the belt, and later turns the roll
  // at this speed again. So an emergency clears the speed, because the roll would otherwise turn again
  // afterwards. If the emergency came just before the speed was set here, the speed has to be cleared again.
  if (!TWFmandate::Current().For(TWFarea::media).Holds()) manager.speed = 0;
  if (logs) {
    TWFlogger::Printf(AutomatLog(), "PID_EXT_UPDATE_W-perc=%.4f,prop=%.4f,int=%.4f,ff=%.4f,diam=%.1f",
                      pid.output.load(), pid.pTerm.load(), pid.iTerm.load(), pid.ffTerm.load(),
                      roll.unit.diameter.GetValue());
    TWFlogger::Printf(AutomatLog(), "EXT_W_SPEED_ACC speed_rpm=%d, acc=%d", manager.speed.load(),
                      manager.acceleration.load());
  }
  roll.JogForJob();  // begins no jog if a stop has ended the mandate
}

/// Carries out one of job control's steps for this roll. `control` holds the settings of the controller that
/// runs the roll in a job.
void ControlSpeed(const ExternalRoll& roll, const PrintControl& control, ExtRollStep step) {
  const MachineAxis drive = roll.unit.drive.Axis();
  if (!drive) return;
  switch (step) {
    case ExtRollStep::prepare:
      return roll.Prepare(roll.manager.jobController, control.lowest, control.highest,
                          Parm(control.kp).GetDouble(), Parm(control.ki).GetDouble(),
                          Parm(control.kff).GetDouble());
    case ExtRollStep::zeroSpeed:
      roll.manager.speed = 0;
      return;
    case ExtRollStep::stop:
      return drive.Jog(false);
    case ExtRollStep::searchSetPoint:
      return SearchSetPoint(roll);
    case ExtRollStep::update:
      return UpdateSpeed(roll, control.logs);
  }
}

}  // namespace

void EXTUNWINDER_Setup(PLOTTER& plotter) {
  AddUnit<EXTUNWINDER_ManagerTask, EXTUNWINDER_EmergencyTask>(
      ExternalRoll::Unwinder(plotter),
      {.type = "Options.ExternalUnwinderType",
       .id = 1,  // this and the next values are for a unit whose drive the program runs
       .gateway = 4,
       .notFoundText = "External unwinder not found",
       .buttonTexts = {"<Unwinder right emergency button>", "<Unwinder left emergency button>"},
       .feedKeyName = "Media feed",
       .setPoint = 30,                   // where the dancer is to stand, in % of its way
       .link = plotter.UnwinderLinkDrv,  // the last two values are for a unit with a PLC
       .linkNode = 54});
}

void EXTWINDER_Setup(PLOTTER& plotter) {
  AddUnit<EXTWINDER_ManagerTask, EXTWINDER_EmergencyTask>(
      ExternalRoll::Winder(plotter),
      {.type = "Options.ExternalWinderType",
       .id = 15,  // this and the next values are for a unit whose drive the program runs
       .gateway = 5,
       .notFoundText = "External winder not found",
       .buttonTexts = {"<Winder left emergency button>", "<Winder right emergency button>"},
       .feedKeyName = "Mediafeed",
       .setPoint = 65,                 // where the dancer is to stand, in % of its way
       .link = plotter.WinderLinkDrv,  // the last two values are for a unit with a PLC
       .linkNode = 55});
}

void EXTUNWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step) {
  // During a job the unwinder only pays media out, which a positive speed means.
  static constexpr PrintControl control = {.lowest = 0,
                                           .highest = 100,
                                           .kp = "Motion.ExtUnwinder.pid_kp",
                                           .ki = "Motion.ExtUnwinder.pid_ki",
                                           .kff = "Motion.ExtUnwinder.pid_kff",
                                           .logs = false};
  ControlSpeed(ExternalRoll::Unwinder(plotter), control, step);
}

void EXTWINDER_SpeedControl(PLOTTER& plotter, ExtRollStep step) {
  // During a job the winder only takes media up, which a negative speed means.
  static constexpr PrintControl control = {.lowest = -100,
                                           .highest = 0,
                                           .kp = "Motion.ExtWinder.pid_kp",
                                           .ki = "Motion.ExtWinder.pid_ki",
                                           .kff = "Motion.ExtWinder.pid_kff",
                                           .logs = true};
  ControlSpeed(ExternalRoll::Winder(plotter), control, step);
}

ExtRollSpeed EXTROLL_SpeedToRpm(int mediaSpeed, const RollUnit& roll) {
  constexpr int mediaAcceleration = 500;  // mm/s²
  // Turns a speed or an acceleration of the media into that of the motor, for a roll of `diameter` mm.
  const auto atMotor = [&](int ofMedia, double diameter) {
    return plat::clamp_to_integer<std::int32_t>(roll.gearRatio * 60 * ofMedia /
                                                (diameter * std::numbers::pi));
  };
  const double diameter = roll.diameter.GetValue();
  // A roll without a measured diameter stands, and its acceleration is that of a bare core.
  if (diameter <= 0) return {0, atMotor(mediaAcceleration, RollUnit::coreDiameter)};
  return {atMotor(mediaSpeed, diameter), atMotor(mediaAcceleration, diameter)};
}
