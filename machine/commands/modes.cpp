#include "machine/commands/modes.h"

#include "frameworklib/automation/automation.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "platform/clock.h"

namespace {

// The legacy units' ids, and the errors of theirs that call for more than a stop.
constexpr int motionUnit = 103, wiperFailure = 91, wiperSensorsMismatch = 92;
constexpr int inkSupplyUnit = 104, supplyFailure = 3, tankOverfull = 31, loadingFailure = 51;

constexpr unsigned allInks = (1U << inkChannelLimit) - 1;

plat::Guarded<RemoteTurn> newestTurn;  ///< RemoteMode and its event change under its lock

/// Does what switching the output `yKeepPosition` off does, but waits for nothing: the thread "pending"
/// applies the motion parameters.
void PowerBeltDown() {
  CTRL_SetOutput(OutputCode::yPower, 0);
  PostChore(choreApplyMotionParameters);
}

void SwitchLampsOff() {
  if (UvMachine) Plotter.uvLamps.left = Plotter.uvLamps.right = 0;
}

/// Waits until the job has ended its pass or advance, and given the machine back.
void AwaitJob() {
  constexpr int pollMs = 10, longestMs = 60'000;
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode - Waiting.......");
  const std::int64_t end = plat::ticks_ms() + longestMs;
  while (CurrentJob.isAtWork && plat::ticks_ms() < end) UI_Sleep(pollMs);
}

/// Other families have other devices under these ids.
[[nodiscard]] bool IsOfLegacyUnit(const TWFerrorEvent& error, int unit) {
  return ModelIs(models::legacyFamily) && error.code == errorDriver && error.unit == unit;
}

[[nodiscard]] bool HasLostWiper(const TWFerrorEvent& error) {
  return IsOfLegacyUnit(error, motionUnit) &&
         (error.sub1 == wiperFailure || error.sub1 == wiperSensorsMismatch);
}

/// A bit for each.
[[nodiscard]] unsigned InksConcerned(const TWFerrorEvent& error) {
  if (IsOfLegacyUnit(error, inkSupplyUnit)) {
    if (error.sub1 == supplyFailure) return allInks;
    const bool namesInk = (error.sub1 == tankOverfull || error.sub1 == loadingFailure) && error.sub2 >= 1 &&
                          error.sub2 <= inkChannelLimit;
    if (!namesInk) return 0;
    return ThePlotter->ink.commonValves != 0 ? allInks : 1U << (error.sub2 - 1);
  }
  const bool hasOverflowed = error.code == errorCarriageUnit && error.sub1 >= carriageTankOverfull &&
                             error.sub1 <= carriageInkInVacuumTrap;
  return hasOverflowed || (error.code == errorIss && error.sub1 == issInkLoadingFailure) ? allInks : 0;
}

void TakeOutOfService(int ink) {
  using enum OutputCode;
  Parm("InkSupply.Color%d.DisableInkLoading", ink).SetInt(1);
  CTRL_SetOutput(ForInk(inkDisabled, ink), 1);
  for (const OutputCode output : {inkValveA, inkValveB, negativePressureValve, atmosphericValve,
                                  positivePressureValve, mainTankPresent}) {
    CTRL_SetOutput(ForInk(output, ink), 0);
  }
}

void ReactTo(const TWFerrorEvent& error) {
  if (HasLostWiper(error)) {
    WiperLost = 1;
    PostChore(choreLiftFromLostWiper);
  }
  const unsigned inks = InksConcerned(error);
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if ((inks >> ink & 1) != 0) TakeOutOfService(ink);
  }
}

}  // namespace

// Remote mode

bool CTRL_MoveToHeadGap() {
  const TWFmandate::Scope scope;
  const double gap = Parm("HeadGap").GetDouble();
  const auto moveTo = [](double mm) { return CTRL_Execute(CMD_Z_POSITION | commandWait, AboveBelt(mm)); };
  // That model always takes its height from above.
  return (!ModelIs({MachineModel::VXKevo}) || moveTo(gap + 0.5)) && moveTo(gap);
}

void CTRL_StartExhauster() {
  if (JobRuns() || ModelIs({MachineModel::ZO6evo, MachineModel::ZE7})) {
    Plotter.belt.exhauster = Parm("Settings.Enable.InkDustExauster").IsOn();
  }
}

void CTRL_EnterRemoteMode() {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterRemoteMode");
  CTRL_StartExhauster();
  SetMachineWarning(warningMediaEnd, false);
  ThePlotter->media.ended = 0;
  FoldDetectedLatch = false;
  newestTurn.with([mandate = TWFmandate::Current()](RemoteTurn& turn) {
    turn = {turn.number + 1, mandate};
    RemoteMode = true;
    RemoteModeEvent().set();
  });
}

std::optional<RemoteTurn> CTRL_CurrentTurn() {
  return newestTurn.with(
      [](const RemoteTurn& turn) { return RemoteMode ? std::optional(turn) : std::nullopt; });
}

bool CTRL_IsRemoteMode() {
  return RemoteMode;
}

// Local mode

void CTRL_SwitchOffForPause() {
  SwitchLampsOff();
  Plotter.belt.exhauster = 0;
  if (!MediaIsFed()) Plotter.washer.brushStop = 1;  // else the feed's end does it
  if (JobRuns() && ModelIs(models::legacyFamily)) PowerBeltDown();
}

void CTRL_EnterLocalMode(LocalModeEntry entry) {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode");
  AverageProductionSpeed.Set(0);
  // The mode changes before `isAtWork` is read: a job that is just taking the machine either sees the local
  // mode, or is seen at work below.
  newestTurn.with([](const RemoteTurn&) {
    RemoteModeEvent().reset();
    RemoteMode = false;
  });
  if (!CurrentJob.isAtWork) {
    CTRL_SwitchOffForPause();
  } else if (entry.waitsForPass && !TWFauto::OnCycleThread()) {
    AwaitJob();
  } else {
    SwitchLampsOff();  // the job does the rest
  }
  if (entry.beginsPause) PauseStartTime = plat::now().seconds;
  RemoteIdleStartTime = 0;
}

// Errors

void CTRL_HandleError(const TWFerrorEvent* error) {
  // In this order: the job tells of the error that it sees, and whoever finds his mandate ended has to see
  // the error too, to lift the heads.
  if (error != nullptr) NoteFirstErrorOfJob({error->code, error->sub1, error->sub2});
  ErrorEvent().set();
  TWFmandate::EndAll();
  if (error != nullptr) {
    ReactTo(*error);
  } else {
    CTRL_CancelHoming();
    if (MediaIsFed()) DoOrPostChore(choreStopFeed);
  }
  PowerBeltDown();
  CTRL_SetOutput(OutputCode::xKeepPosition, 0);
}

void CTRL_ResetErrorEvent() {
  ErrorEvent().reset();
}

void CTRL_StopJogs() {
  for (const DriverSlot* slot : {&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->ZAxis}) {
    slot->Axis().Jog(false);
  }
}
