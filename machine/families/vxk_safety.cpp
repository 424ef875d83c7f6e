// The configuration of the VXK family's safety controller. This controller stops the drives by itself, so
// this file also decides what becomes of the errors that the drives then raise.

#include <algorithm>
#include <cstdlib>

#include "drivers/controllers/flexi.h"
#include "frameworklib/core/app.h"
#include "machine/families/families.h"
#include "machine/families/vxk.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/unit_tasks.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/shared_variables.h"

namespace {

/// An emergency button or a cover that is connected to the safety controller. The laser barrier counts as a
/// cover, and so do the "restore" buttons, which the operator has to press.
struct Guard {
  std::uint8_t input;  ///< the number of the controller's input
  CoverKind kind;
  const char* name;      ///< as the monitors show the input
  const char* text;      ///< for the operator, while the button is pressed or the cover is open
  int sinceVersion = 1;  ///< the first version of the controller's configuration that has this input
};

constexpr Guard emergencyButtons[] = {
    {1, coverNone, "EMCY Panel", "<Emergency from control panel>"},
    {2, coverNone, "EMCY FrontRight", "<Emergency from front right button>"},
    {3, coverNone, "EMCY FrontLeft", "<Emergency from front left button>"},
    {4, coverNone, "EMCY Rope", "<Emergency from internal rope>"},
    {5, coverNone, "EMCY RearLeft", "<Emergency from rear left button>"},
    {6, coverNone, "EMCY RearRight", "<Emergency from rear right button>"},
};

// When several covers of one kind are open, the panel names the first one in this list.
constexpr Guard covers[] = {
    {9, coverOfCarriage, "Lower right", "<Lower right door open>"},
    {10, coverOfCarriage, "Upper right", "<Upper right window open>"},
    {12, coverOfCarriage, "R.Int.Restore", "<Right side internal restore to press>", 2},
    {11, coverOfCarriage, "Right door", "<Right side door open>"},
    {13, coverOfCarriage, "R.Ext.Restore", "<Right side external restore to press>", 2},
    {17, coverOfCarriage, "Lower left", "<Lower left door open>"},
    {18, coverOfCarriage, "Upper left", "<Upper left window open>"},
    {20, coverOfCarriage, "L.Int.Restore", "<Left side internal restore to press>", 2},
    {19, coverOfCarriage, "Left door", "<Left side door open>"},
    {21, coverOfCarriage, "L.Ext.Restore", "<Left side external restore to press>", 2},
    {25, coverOfMedia, "Rear left", "<Rear left window open>"},
    {26, coverOfMedia, "Rear right", "<Rear right window open>"},
    {27, coverOfMedia, "Rear barrier", "<Rear laser barrier engaged>"},
};

/// An external unit whose safety circuit may be linked to the controller's.
struct Device {
  int index;
  const char* failureText;
  const char* input = nullptr;  ///< the controller's word for the unit; null when nobody watches the unit
  std::array<const char*, 3> texts{};  ///< for the emergency of the unit, and of its two buttons
  int offDelayMs = 0;                  ///< an alarm of the unit counts for this time after its end
};

constexpr Device devices[] = {
    // The controller numbers the external units from 2 on. These two rows only make the texts of the unused
    // numbers empty.
    {0, ""},
    {1, ""},
    {SafetyDevice::dryer,
     "<Dryer failure>",
     "Dev2",
     {"<Emergency from dryer>", "<Dryer left emergency button>", "<Dryer right emergency button>"}},
    {3, "<Coating unit failure>"},
    {SafetyDevice::unwinder, "<Unwinder failure>", "Dev4", {"<Emergency from unwinder>"}, 1000},
    {SafetyDevice::winder, "<Winder failure>", "Dev5", {"<Emergency from winder>"}, 1000},
    {6, "<External unit 6 failure>"},
    {7, "<External unit 7 failure>"},
};

/// Binds the controller's words and channels, except those of the emergency buttons, covers and external
/// units.
void BindSignals(PLOTTER& plotter, FLEXI& controller) {
  SafetyWords& safety = plotter.safety;
  controller.BindAxisInput("Global EMCY", Plotter.emergencyHalt);
  controller.BindAxisInput("Global EMCY", safety.globalEmergency);  // a copy beside the other safety words
  controller.BindAxisInput("Restart Enabled", safety.restartEnabled);
  controller.BindAxisInput("FlexiLine Status", safety.lineStatus);
  controller.BindAxisInput("FlexiLine Teach Required", safety.teachRequired);
  controller.BindAxisInput("Operational", safety.operational);
  controller.BindAxisInput("Pause request", safety.pauseRequest);
  controller.BindAxisOutput("Media feeding", *MediaIsMoving.GetValuePtr());
  controller.BindAxisOutput("Machine is Wide", *safety.machineIsWide.GetValuePtr());

  controller.BindDigitalOutNamed(1, safety.serviceMode, "ServiceMode");
  controller.BindDigitalOutNamed(2, Plotter.belt.airBlade, "AirBlade");
  controller.BindDigitalOutNamed(3, Plotter.belt.exhauster, "Exauster");
  controller.BindDigitalOutNamed(4, safety.vacuumBelt, "VacuumBelt");
  controller.BindDigitalOutNamed(5, Plotter.washer.enable, "EnableWasher");
  controller.BindDigitalOutNamed(6, Plotter.headsPower, "Heads power");

  // "EDM" is the feedback that tells whether a contactor has switched as the output above asks.
  controller.BindDigitalInNamed(33, safety.airBladeEdm, "AirBlade EDM");
  controller.BindDigitalInNamed(34, safety.exhausterEdm, "Exauster EDM");
  controller.BindDigitalInNamed(35, safety.vacuumEdm, "VacuumPlate EDM");
  controller.BindDigitalInNamed(38, safety.headsEdm, "Heads EDM");
  controller.BindDigitalInNamed(40, plotter.ServiceButtonInput, "ServiceButton");
  controller.BindDigitalInNamed(42, safety.foldSwitch, "Fold Switch");
  if (TheApp->debugAutomation) {
    plotter.phasesOk = 1;  // the program runs without boards, so no input tells that the phases are right
  } else {
    controller.BindDigitalInNamed(36, plotter.phasesOk, "Phases OK");
  }
}

/// Binds a button or cover, and notes in its record what the other tasks have to know of it.
void BindGuard(FLEXI& controller, const Guard& guard, SafetyInput& record) {
  record.input = guard.input;
  record.kind = guard.kind;
  record.text = guard.text;
  controller.BindDigitalInNamed(guard.input, record.closed, guard.name);
  controller.SetConfig("Input message", {guard.input, guard.text});
}

/// Binds all emergency buttons, and the covers that this version of the controller's configuration has.
void BindGuards(SafetyWords& safety, FLEXI& controller) {
  for (auto record = safety.emergencies.begin(); const Guard& button : emergencyButtons) {
    BindGuard(controller, button, *record++);
  }

  // A cover's `delay` is a copy of its state that shows the cover as closed only after this time. The program
  // goes by the state itself, so a closed cover counts as closed at once.
  constexpr int closingMs = 3000;
  auto record = safety.covers.begin();
  for (const Guard& cover : covers) {
    if (cover.sinceVersion > Parm("Options.SafetyPLCvers").GetInt()) continue;
    record->delay.SetOnDelay(closingMs);
    BindGuard(controller, cover, *record++);
    ERR_Register2(errorSafetyController, safetyInput, cover.input, cover.text, errorContinueButton);
  }
  // A record with the input 0 ends the list of the covers. An earlier start of the machine may have filled
  // more records than this one.
  for (; record != safety.covers.end(); ++record) record->input = 0;
}

/// Notes the texts of the external units, and binds the status of those that are watched.
void BindDevices(SafetyWords& safety, FLEXI& controller) {
  for (const Device& device : devices) {
    SafetyDevice& record = safety.devices[device.index];
    record.failureText = device.failureText;
    if (device.input == nullptr) continue;
    controller.BindAxisInput(device.input, record.status);
    for (std::size_t i = 0; i < device.texts.size(); ++i) record.texts[i] = device.texts[i];
    record.delay.SetOffDelay(device.offDelayMs);  // an alarm of the unit counts for this time after its end
    ERR_Register1(errorSafetyController, device.index, device.failureText, errorContinueButton);
  }
}

/// Returns the slot of the driver with the id `unit`, or null for a driver that the safety controller does
/// not halt.
const DriverSlot* SlotOf(const PLOTTER& plotter, int unit) {
  switch (unit) {
    case vxkXAxis:
      return &plotter.XAxis;
    case vxkYAxis:
      return &plotter.YAxis;
    case vxkZAxis:
    case vxkZMotor1:
    case vxkZMotor2:
      return &plotter.ZAxis;
    case vxkRollMotor:
    case vxkEdgeMotor:  // the driver of the moving roll also has the widener's motor
      return &plotter.PressureRollDrv;
    case vxkUnwinder:
      return &plotter.UnwinderDrv;
    default:
      return nullptr;
  }
}

/// Returns true when the axis was running as its halt began. The present `speed` alone does not tell that,
/// because the motor often stands by the time the drive reports the halt. So `stopSpeed` is read as well,
/// which is the speed at the beginning of the halt.
bool WasRunning(const TWFaxis& axis) {
  constexpr int creepingRpm = 20;  // up to this speed the axis counts as standing
  const std::int64_t now = axis.speed, before = axis.stopSpeed;
  return std::max(std::abs(now), std::abs(before)) > creepingRpm;
}

/// Answers the error of a drive that the safety controller has halted, for example because a cover is open.
/// Such a halt is no fault, so the drive is reset, and false is returned to drop the error. Only two errors
/// are kept, with another text, because they spoil a print: that of a running carriage, and that of the
/// carriage's height. For the height it does not matter whether the drive was running.
bool OnDriveHalted(const PLOTTER& plotter, TWFerrorEvent& event) {
  TWFlogger::Printf(AutomatLog(), "VXK_OnError: unit=%d code=%d", event.unit, event.code);
  const DriverSlot* const slot = SlotOf(plotter, event.unit);
  const MachineAxis axis = slot != nullptr ? slot->Axis() : MachineAxis{};
  if (!axis) return true;  // the error of any other driver goes on as it is

  axis.driver->ResetFault();
  const bool hasStoppedCarriage = slot == &plotter.XAxis && WasRunning(axis.Words());
  if (!hasStoppedCarriage && slot != &plotter.ZAxis) return false;
  event = ERR_Describe(errorSafetyController, safetyMotionStopped, 0, 0, {});
  return true;
}

}  // namespace

void VXK_AddSafetyController(PLOTTER& plotter) {
  const auto controller =
      plotter.Install(plotter.SafetyPlcDrv, FLEXI::Create("SafetyPLC", 116, "tarn_iob:1->can0:16"));
  BindSignals(plotter, *controller);
  BindGuards(plotter.safety, *controller);
  BindDevices(plotter.safety, *controller);
  plotter.AddUnitTask<COVERS_Task>();
}

bool VXK_OnError(PLOTTER& plotter, TWFerrorEvent& event) {
  if (event.code == errorDriverHalted || event.code == errorStoWhilePowered)
    return OnDriveHalted(plotter, event);

  // The washer's valves lose their supply in an emergency, and also when somebody pulls the washer's drawer
  // out. Then this error is no fault, and is dropped.
  constexpr int actuatorSupplyLow = 0x3320;
  if (event.code == errorDriver && event.unit == vxkWasherControl && event.sub1 == actuatorSupplyLow) {
    return Plotter.emergencyHalt == 0 && Plotter.washer.WasherInInput != 0;  // the drawer is in position
  }
  return true;
}
