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

/// Bits that no warning has yet. A warning that gets one of them will keep the machine from printing.
constexpr std::uint32_t spareWarnings = 1U << 17 | 1U << 24;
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
  std::uint8_t kind;  ///< the value of `Plotter.inkSupply.hardwareKind`
  /// Tells which inks share their pressure. Empty when the machine's model decides that.
  std::optional<InkChannelMode> channelMode;
  /// Tells on which machines the program sets "InkSupply.Cleaning.CappingType" to revision 2.0: on none, so
  /// that the parameter stays as it is set; on all; on real machines, but not in a simulation; or on all
  /// models but the ZO6.
  enum Capping { asSet, revision2, revision2OnMachine, revision2ButZO6 } capping;
  bool commonValves;  ///< all inks share the three pressure valves of the first ink
  const char* text;   ///< names the parts, such as "CAPv2" for the capping; empty for the newer kinds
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

/// Shuts the inlets and outlets of all heads. The last stop may have come while ink was pressed out of them.
/// The first cycles send the outputs, but run no task yet that could shut the valves. So the ink would flow
/// on for a moment.
void ShutHeads() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    CTRL_SetOutput(ForInk(OutputCode::inkValveA, ink), 0);
    CTRL_SetOutput(ForInk(OutputCode::inkValveB, ink), 0);
  }
}

/// Sets the outputs as the operator left them when the machine was last on. What holds, presses or blows at
/// the media stays off.
void SetStartOutputs() {
  CTRL_SetOutput(OutputCode::vacuum, 0);
  SetOutputFrom(OutputCode::widener, "Status.Widener");
  Parm("PressureRoll").SetInt(0);
  Parm("Status.BeltAirBlade").SetInt(0);
  // With the vacuum of an external feeder on, the winder might begin to turn by itself, to learn its
  // direction.
  Parm("Status.FeederVacuum").SetInt(0);
  // Without this option the panel has no switch for the extraction, so it is switched on here.
  CTRL_SetOutput(OutputCode::extraction,
                 Parm("Options.EnableExtraction").IsOn() ? Parm("Status.Extraction").GetInt() : 1);
  SetOutputFrom(OutputCode::dryer, "Status.Dryer");
  SetOutputFrom(OutputCode::irLamps, "Status.IR");
  SetOutputFrom(OutputCode::beltHeater, "Status.BeltHeater");
  const bool hasMovingRoll = Parm("Options.EnableMovingRoll").IsOn();
  // Only the moving roll of a Motion3 unit, a kind of legacy motion unit, begins in the automatic mode. On
  // all other machines the mode begins with 0, which means off.
  Plotter.introduction.mode = hasMovingRoll && ModelIs(models::withMotion3Unit) ? movingRollAutomatic : 0;
  // This output selects what makes the ink's vacuum: 0 a Venturi nozzle, 1 a pump. The parameter holds the
  // same number.
  SetOutputFrom(OutputCode::inkVacuumByPump, "InkSupply.VacuumType");
  // Usually the heads' own start switches their power on. With this option the machine's start does so too.
  if (TheApp->commandLine.Contains("-set_heads_power")) CTRL_SetOutput(OutputCode::headsPower, 1);
  if (!hasMovingRoll) Parm("Options.MovingRollHeater").SetInt(0);
  // This switches off the valve that moves the capping of the oldest machines, because the program does not
  // know yet whether the capping is up. Once the motion unit has told that, EnableLegacyCapping switches the
  // valve on again.
  Plotter.motionUnit.cappingEnable = 0;
  CTRL_ClearPendingCapping();  // ends a capping command if the last stop has cut one off
}

/// Takes back what tasks and legacy units were asked to move before the last stop. Otherwise the new tasks
/// would carry these requests out, when nobody expects a motion any more.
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
  // The capping is asked for the position that it already has, so that it does not move.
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

/// Sets up the ink supply by the kind of its hardware: which inks share their pressure and valves, and which
/// type of capping the machine has.
void ApplyInkHardware(InkWords& ink) {
  auto& supply = Plotter.inkSupply;
  if (ModelIs(models::withPmu)) supply.hardwareKind = inkSupplyPmuIss;
  const std::uint8_t kind = supply.hardwareKind;
  TWFlogger::Printf(ControlLog(), "InkSupply Hardware type: %d", kind);

  const auto known = std::ranges::find(inkHardware, kind, &InkHardware::kind);
  // From a kind that is not in the table the program concludes nothing. The machine's model then decides
  // which inks share their pressure, and the type of the capping stays as it is set.
  const InkHardware hardware = known != std::end(inkHardware)
                                   ? *known
                                   : InkHardware{kind, std::nullopt, InkHardware::asSet, false, ""};
  ink.channelMode = hardware.channelMode.value_or(ChannelModeOfModel());
  ink.commonValves = hardware.commonValves;
  ink.hardwareText = hardware.text;
  if (HasCappingRevision2(hardware)) Parm("InkSupply.Cleaning.CappingType").SetInt(cappingRevision20);

  // The ink supply counts as ready at once in these cases:
  // - The machine's control is simulated (`ControlSimulation`).
  // - The machine has a pressure unit, but the program runs as a simulator (`SimulatorMode`), or the pressure
  //   unit is not in use.
  // Otherwise the task of the pressure unit, or the driver of the ink-supply unit, sets `supply.ready` once
  // it is at work.
  supply.ready = ControlSimulation || (kind == inkSupplyPmuIss &&
                                       (SimulatorMode || !Parm("Devices.Enable.PMU_ISS_IOB184").IsOn()));
}

/// Does the work of StartMachine: clears away what the last start has made, makes drivers and tasks anew,
/// starts the cycle, and only then lets the machine accept commands. Returns false when a bus or a device has
/// failed.
bool BringUp(PLOTTER& plotter) {
  CTRL_StopThreads();  // they may still run from a start that no stop has followed
  plotter.RemoveDrivers();
  WithdrawMotionRequests();
  SetStartOutputs();
  ShutHeads();
  SetWarningMasks();
  if (!ControlSimulation) ConfigureFamily(plotter);
  plotter.AddDryer();
  plotter.AddUnitTask<INK_FillUpTask>();
  plotter.AddUnitTask<STOP_WatchTask>();
  // The drivers take their settings from the parameters before the cycle runs them.
  CTRL_ApplyMotionParameters(/*updateUnit=*/false);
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
  // This needs what ApplyInkHardware has found out, and sends the settings to a legacy ink-supply unit.
  CTRL_ApplyInkChannels(/*updateUnit=*/true, /*applyOutputs=*/true);
  // Every legacy motion unit got its settings when it was connected. The kind "Motion3" now also gets those
  // that have changed since.
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(/*updateUnit=*/true);
  CTRL_UpdateEnvironment();  // reads temperatures, levels and pressures again, now with all settings applied
  return true;
}

/// Waits until all moves of a legacy motion unit have ended, and a belt that was stopped has come to rest.
/// A move that was given up is not waited for, because machine control has set its event already.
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
  CTRL_ShowProgress("<Initializing motion control>", /*dots=*/true);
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
  // The infrared lamps are not switched off here. Their task gives them power only during a print.
  CTRL_Execute(CMD_WASHER | commandWait, 0);
  if (ModelIs(models::withLegacyCapping)) {
    Plotter.motionUnit.cappingEnable = 0;  // switches off the valve that moves the capping
    plat::sleep_ms(100);                   // the motion unit has to be told before the cycle ends
  }
}

void StopMachine() {
  TWFmandate::EndAll();  // so that nothing that still waits somewhere begins to move after the next start
  CTRL_Execute(CMD_MEDIA_FEED, 0);  // ends a feed
  AwaitLegacyMoves();
  // A legacy unit that was halted has also taken the power from the heads, so they have to start again. At
  // the end of the program the heads' thread is gone, and this request does nothing.
  if (CTRL_HaltLegacyUnit()) HEAD_Control(headsRestart);
  ThePlotter->Stop();
  CTRL_StopThreads();
  // The next start begins in local mode, and with no pass that waits to be printed.
  RemoteModeEvent().reset();
  RemoteMode = false;
  ReadySwathes().drain();
}
