#include "machine/commands/start/start_stop.h"

#include <algorithm>
#include <optional>

#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "heads/heads.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/families/families.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_fill_up.h"
#include "model/codes/capping_type.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "platform/clock.h"
#include "platform/threads/wait.h"

namespace {

using enum MachineModel;

constexpr std::uint32_t spareWarnings = 1U << 17 | 1U << 24;  ///< bits that no warning has yet
/// The warnings that keep the machine from printing.
constexpr std::uint32_t blockingWarnings =
    warningCarriageCover | warningMediaCover | warningFold | warningExternalUnit | warningMediaEnd |
    warningFeederNotReady | warningUnwinderNotReady | warningBuiltinUnwinderNotReady | warningWinderNotReady |
    warningWinderMaxDiameter | warningGlueApplication | warningDryerNotReady | warningHeadsNotReady |
    warningVacuumTrap | warningDegasserTrap | warningInkEmpty | spareWarnings;
constexpr int movingRollAutomatic = 2;  ///< a mode of the moving roll, in which it follows the belt

/// What the program concludes from the kind of ink supply that a machine has. Legacy ink-supply units tell
/// their kind themselves.
struct InkHardware {
  std::uint8_t kind;                          ///< the value of `Plotter.inkSupply.hardwareKind`
  std::optional<InkChannelMode> channelMode;  ///< none: the machine's model decides
  /// When "InkSupply.Cleaning.CappingType" is set to revision 2.0: never, always, always on a real machine,
  /// or on all models but the ZO6.
  enum Capping { asSet, revision2, revision2OnMachine, revision2ButZO6 } capping;
  bool commonValves;  ///< all inks share the three pressure valves of the first
  const char* text;   ///< names the parts of the hardware; empty for the newer kinds
};
constexpr InkHardware inkHardware[] = {
    {1, std::nullopt, InkHardware::asSet, false, "(WACx4,CAPv1,VALx8)"},
    {2, std::nullopt, InkHardware::revision2OnMachine, false, "(WACx4,CAPv2,VALx8)"},
    {3, InkChannelMode::allFromFirst, InkHardware::asSet, false, "(WACx1,CAPv1,VALx8)"},
    {4, InkChannelMode::allFromFirst, InkHardware::revision2OnMachine, false, "(WACx1,CAPv2,VALx8)"},
    {5, InkChannelMode::allFromFirst, InkHardware::revision2OnMachine, true, "(WACx1,CAPv2,VALx1)"},
    {6, InkChannelMode::single, InkHardware::revision2ButZO6, false, ""},
    {7, std::nullopt, InkHardware::revision2, true, ""},
    {inkSupplyPmuIss, InkChannelMode::allFromFirst, InkHardware::revision2, true, ""},
};

void SetOutputFrom(OutputCode output, ParmHandle parameter) {
  CTRL_SetOutput(output, Parm(parameter).GetInt());
}

/// Sets the outputs as the operator left them when the machine was last on. What holds, presses or blows at
/// the media stays off.
void SetStartOutputs() {
  CTRL_SetOutput(OutputCode::vacuum, 0);
  SetOutputFrom(OutputCode::widener, "Status.Widener");
  Parm("PressureRoll").SetInt(0);
  Parm("Status.BeltAirBlade").SetInt(0);
  // With this switch on, the winder would also begin to turn, to learn its direction.
  Parm("Status.FeederVacuum").SetInt(0);
  CTRL_SetOutput(OutputCode::extraction,
                 Parm("Options.EnableExtraction").IsOn() ? Parm("Status.Extraction").GetInt() : 1);
  SetOutputFrom(OutputCode::dryer, "Status.Dryer");
  SetOutputFrom(OutputCode::irLamps, "Status.IR");
  SetOutputFrom(OutputCode::beltHeater, "Status.BeltHeater");
  const bool hasMovingRoll = Parm("Options.EnableMovingRoll").IsOn();
  Plotter.introduction.mode = hasMovingRoll && ModelIs(models::withMotion3Unit) ? movingRollAutomatic : 0;
  SetOutputFrom(OutputCode::inkSupplyPrinting, "InkSupply.VacuumType");
  if (TheApp->commandLine.Contains("-set_heads_power")) CTRL_SetOutput(OutputCode::headsPower, 1);
  if (!hasMovingRoll) Parm("Options.MovingRollHeater").SetInt(0);
  Plotter.motionUnit.cappingEnable = 0;
  CTRL_ClearPendingCapping();
}

/// Takes back what tasks and legacy units were asked to move before the last stop. The new tasks would
/// otherwise carry it out, when nobody expects a motion any more.
void WithdrawMotionRequests() {
  actions::ForgetRollMode();
  Plotter.wiper.moveRequest = Plotter.wiper.jog = Plotter.motionUnit.wiperCycleRequest = 0;
  ThePlotter->ZDurabilityRun = 0;
  Plotter.z.brakeRelease = 0;  // the heads would sink with an open brake
}

/// Sets which warnings lock controls of the pages, keep the machine from printing, or can be ignored.
void SetWarningMasks() {
  MotionLockWarnings = warningMediaCover;
  PressureRollLockWarnings = warningMediaCover;
  BlockingWarnings = blockingWarnings;
  IgnorableWarnings = warningWinderNotReady;
  IgnoredWarnings = 0;
}

/// Makes the drivers and tasks of the machine's family.
void ConfigureFamily(PLOTTER& plotter) {
  if (ModelIs(models::vx3Family)) {
    plotter.ConfigureVX3();
  } else if (ModelIs(models::vx4Family)) {
    plotter.ConfigureVX4Family();
  } else if (ModelIs(models::vxkFamily)) {
    plotter.ConfigureVXKFamily();
  } else {
    LEGACY_ConfigureMachine(plotter);
  }
  plotter.AddCarriageInkHeaters();
  // The page that shows now is built anew, with the machine's new configuration.
  if (ThePanel != nullptr) ThePanel->ShowPage({});
}

/// Switches on the valve that moves the capping of the oldest machines. The capping stays where it is.
void EnableLegacyCapping() {
  plat::sleep_ms(500);  // by then the motion unit has told whether the capping is up
  Plotter.motionUnit.cappingOpen = !Plotter.motionUnit.cappingUp;
  Plotter.motionUnit.cappingEnable = 1;
}

/// Returns which inks share their pressure on this model.
InkChannelMode ChannelModeOfModel() {
  if (ModelIs({ZO6})) return InkChannelMode::paired;
  return ModelIs({VXK, VXK2, VXKevo}) ? InkChannelMode::single : InkChannelMode::allFromFirst;
}

bool HasCappingRevision2(const InkHardware& hardware) {
  return hardware.capping == InkHardware::revision2 ||
         (hardware.capping == InkHardware::revision2OnMachine && !ControlSimulation) ||
         (hardware.capping == InkHardware::revision2ButZO6 && !ModelIs({ZO6}));
}

/// Sets up the ink supply by the kind of its hardware.
void ApplyInkHardware(InkWords& ink) {
  auto& supply = Plotter.inkSupply;
  if (ModelIs(models::withPmu)) supply.hardwareKind = inkSupplyPmuIss;
  const std::uint8_t kind = supply.hardwareKind;
  TWFlogger::Printf(ControlLog(), "InkSupply Hardware type: %d", kind);

  const auto known = std::ranges::find(inkHardware, kind, &InkHardware::kind);
  const InkHardware hardware = known != std::end(inkHardware)
                                   ? *known
                                   : InkHardware{kind, std::nullopt, InkHardware::asSet, false, ""};
  ink.channelMode = hardware.channelMode.value_or(ChannelModeOfModel());
  ink.commonValves = hardware.commonValves;
  ink.hardwareText = hardware.text;
  if (HasCappingRevision2(hardware)) Parm("InkSupply.Cleaning.CappingType").SetInt(cappingRevision20);

  // A pressure unit that is simulated or not in use counts as ready at once. In all other cases the task of
  // the pressure unit, or the driver of the ink-supply unit, sets this later.
  supply.ready = ControlSimulation || (kind == inkSupplyPmuIss &&
                                       (SimulatorMode || !Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()));
}

/// Does the work of a start. Returns false when a bus or a device has failed.
bool BringUp(PLOTTER& plotter) {
  CTRL_StopThreads();  // they may still run from a start that no stop has followed
  plotter.RemoveDrivers();
  WithdrawMotionRequests();
  SetStartOutputs();
  SetWarningMasks();
  if (!ControlSimulation) ConfigureFamily(plotter);
  plotter.AddDryer();
  plotter.AddUnitTask<INK_FillUpTask>();
  plotter.AddUnitTask<STOP_WatchTask>();
  // The drivers take their settings from the parameters before the cycle runs them.
  CTRL_ApplyMotionParameters(false);
  if (!ControlSimulation && !plotter.Start()) return false;

  // From here on the machine accepts commands.
  CTRL_FillCommandEvents();
  CTRL_StartThreads();
  if (ModelIs(models::withLegacyCapping)) EnableLegacyCapping();
  ApplyInkHardware(plotter.ink);
  CTRL_UpdateEnvironment();

  // The state is changed only if it is still the one of a start, because the operator may have entered
  // maintenance meanwhile.
  MachineStateCode booting = MachineStateCode::booting;
  static_cast<void>(MachineState.compare_exchange(booting, MachineStateCode::initializationRequired));
  CTRL_ApplyInkChannels(true, true);
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(true, /*unused=*/1);
  CTRL_UpdateEnvironment();
  return true;
}

/// Waits until all moves of a legacy motion unit have ended, and a belt that was stopped has come to rest.
/// Does not wait for moves that were given up.
void AwaitLegacyMoves() {
  const TWFdrvPtr unit = ThePlotter->MotionDrv.Get();
  for (int axis = 0; unit && axis < TWFdrv::maxAxes; ++axis) {
    const std::shared_ptr<plat::Event> done = unit->DoneEvent(axis);
    if (done) (void)plat::wait_any({&ThePlotter->StoppedEvent(), done.get()});
  }
}

}  // namespace

bool StartMachine() {
  PLOTTER& plotter = *ThePlotter;
  TWFlogger::Printf(ControlLog(), "startup...");
  LogEvent(eventInitializing, "Initializing");
  CTRL_ShowProgress("<Initializing motion control>", true);
  plotter.MotionStarted = false;
  plotter.MotionBusy = true;

  const bool started = BringUp(plotter);
  plotter.MotionStarted = started;
  plotter.MotionBusy = false;
  CTRL_ShowProgress("");
  if (started) LogEvent(eventMachineReady, "Machine ready");
  return started;
}

void SwitchUnitsOff() {
  CTRL_SetOutput(OutputCode::vacuum, 0);
  CTRL_SetOutput(OutputCode::widener, 0);
  Parm("PressureRoll").SetInt(0);
  Parm("Status.BeltAirBlade").SetInt(0);
  CTRL_SetOutput(OutputCode::extraction, 0);
  CTRL_SetOutput(OutputCode::dryer, 0);
  CTRL_SetOutput(OutputCode::beltHeater, 0);
  CTRL_Execute(CMD_WASHER | commandWait, 0);
  if (ModelIs(models::withLegacyCapping)) {
    Plotter.motionUnit.cappingEnable = 0;
    plat::sleep_ms(100);  // the motion unit has to be told before the cycle ends
  }
}

void StopMachine() {
  TWFmandate::EndAll();  // so that nothing that still waits somewhere begins to move after the next start
  CTRL_Execute(CMD_MEDIA_FEED, 0);
  AwaitLegacyMoves();
  // A legacy unit that was halted has also taken the power from the heads, so they have to start again. At
  // the end of the program the heads' thread is gone, and this request does nothing.
  if (CTRL_HaltLegacyUnit()) HEAD_Control(headsRestart);
  ThePlotter->Stop();
  CTRL_StopThreads();
  RemoteModeEvent().reset();
  RemoteMode = false;
  PassSemaphore().drain();
}
