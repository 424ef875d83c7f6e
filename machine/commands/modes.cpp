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

// The ids of the two legacy units. Behind each id stand the sub-codes of those errors of the unit that need
// more than a stop of the machine.
constexpr int motionUnit = 103, wiperFailure = 91, wiperSensorsMismatch = 92;
constexpr int inkSupplyUnit = 104, supplyFailure = 3, tankOverfull = 31, loadingFailure = 51;

constexpr unsigned allInks = (1U << inkChannelLimit) - 1;  ///< a bit for each ink

/// The newest turn. RemoteMode and its event are changed under the lock of this object.
plat::Guarded<RemoteTurn> newestTurn;

/// Takes the belt's power away. Does the same as switching off the output `yKeepPosition`, but without a
/// wait. That output also applies the motion parameters, and waits for that. Here the thread "pending"
/// applies them.
void PowerBeltDown() {
  CTRL_SetOutput(OutputCode::yPower, 0);
  PostChore(choreApplyMotionParameters);
}

/// Switches the UV lamps off, on a machine that has them.
void SwitchLampsOff() {
  if (UvMachine) Plotter.uvLamps.left = Plotter.uvLamps.right = 0;
}

/// Waits until the job has ended its pass or advance and given the machine back, but at most for a minute.
void AwaitJob() {
  constexpr int pollMs = 10, longestMs = 60'000;
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode - Waiting.......");
  const std::int64_t end = plat::ticks_ms() + longestMs;
  while (CurrentJob.isAtWork && plat::ticks_ms() < end) UI_Sleep(pollMs);
}

/// Returns true when the error comes from the legacy unit with this id. On other families the ids belong to
/// other devices.
[[nodiscard]] bool IsOfLegacyUnit(const TWFerrorEvent& error, int unit) {
  return ModelIs(models::legacyFamily) && error.code == errorDriver && error.unit == unit;
}

/// Returns true when the error says that the legacy motion unit does not know the place of its wiper any
/// more.
[[nodiscard]] bool HasLostWiper(const TWFerrorEvent& error) {
  return IsOfLegacyUnit(error, motionUnit) &&
         (error.sub1 == wiperFailure || error.sub1 == wiperSensorsMismatch);
}

/// Returns the inks that have to go out of service because of the error. Each ink has a bit, the first ink
/// the lowest.
[[nodiscard]] unsigned InksConcerned(const TWFerrorEvent& error) {
  if (IsOfLegacyUnit(error, inkSupplyUnit)) {
    if (error.sub1 == supplyFailure) return allInks;
    // These two errors name the ink in their second sub-code, counted from 1.
    const bool namesInk = (error.sub1 == tankOverfull || error.sub1 == loadingFailure) && error.sub2 >= 1 &&
                          error.sub2 <= inkChannelLimit;
    if (!namesInk) return 0;
    // Inks with common valves can only go out of service together.
    return ThePlotter->ink.commonValves != 0 ? allInks : 1U << (error.sub2 - 1);
  }
  // The errors below come only from machines on which all inks share their pressure valves. So they take all
  // inks out of service, even when they name a tank. All codes from carriageTankOverfull to
  // carriageInkInVacuumTrap tell of ink that has run over. `issInkLoadingFailure` tells that a carriage tank
  // could not be filled.
  const bool hasOverflowed = error.code == errorCarriageUnit && error.sub1 >= carriageTankOverfull &&
                             error.sub1 <= carriageInkInVacuumTrap;
  const bool concernsAll = hasOverflowed || (error.code == errorIss && error.sub1 == issInkLoadingFailure);
  return concernsAll ? allInks : 0;
}

/// Takes an ink out of service: closes its valves, ends the refill of its carriage tank, and tells a legacy
/// ink unit that the ink's main tank is missing. The ink stays out of service until its parameter
/// "DisableInkLoading" is cleared.
void TakeOutOfService(int ink) {
  using enum OutputCode;
  Parm("InkSupply.Color%d.DisableInkLoading", ink).SetInt(1);
  CTRL_SetOutput(ForInk(inkDisabled, ink), 1);  // ends the refill
  for (const OutputCode output : {inkValveA, inkValveB, negativePressureValve, atmosphericValve,
                                  positivePressureValve, mainTankPresent}) {
    CTRL_SetOutput(ForInk(output, ink), 0);
  }
}

/// Does what some errors need besides the stop of the machine. Inks go out of service, and the heads are
/// lifted when nobody knows any more where the wiper is. The thread "pending" lifts them, because the caller
/// must not wait for a motion.
void ReactTo(const TWFerrorEvent& error) {
  if (HasLostWiper(error)) {
    WiperLost = 1;  // until a homing has found the wiper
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
  const TWFmandate::Scope scope;  // both moves share one mandate, which the next stop ends
  const double gap = Parm("HeadGap").GetDouble();
  const auto moveTo = [](double mm) { return CTRL_Execute(CMD_Z_POSITION | commandWait, AboveBelt(mm)); };
  ThePlotter->headGap = -1;  // a stop can end the heads' way anywhere
  // The VXKevo always comes to its height from above, so it first goes a little higher.
  constexpr double approach = 0.5;  // mm
  if ((ModelIs({MachineModel::VXKevo}) && !moveTo(gap + approach)) || !moveTo(gap)) return false;
  ThePlotter->headGap = static_cast<float>(gap);
  return true;
}

void CTRL_StartExhauster() {
  if (JobRuns() || ModelIs({MachineModel::ZO6evo, MachineModel::ZE7})) {
    Plotter.belt.exhauster = Parm("Settings.Enable.InkDustExauster").IsOn();
  }
}

void CTRL_EnterRemoteMode() {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterRemoteMode");
  CTRL_StartExhauster();
  // The end of the media and a fold are remembered only until remote mode is entered again.
  SetMachineWarning(warningMediaEnd, false);
  ThePlotter->media.ended = 0;
  FoldDetectedLatch = false;
  // Turn and mode change under one lock. So CTRL_CurrentTurn never returns an old turn for the new mode.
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
  if (!MediaIsFed()) Plotter.washer.brushStop = 1;  // the end of a feed stops the brushes by itself
  if (JobRuns() && ModelIs(models::legacyFamily)) PowerBeltDown();
}

void CTRL_EnterLocalMode(LocalModeEntry entry) {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode");
  AverageProductionSpeed.Set(0);  // the media's mean speed in a job, which the panel shows
  // The mode changes before `isAtWork` is read. So a job that is just taking the machine either notices the
  // local mode by itself, or is seen at work below.
  newestTurn.with([](const RemoteTurn&) {
    RemoteModeEvent().reset();
    RemoteMode = false;
  });
  // A job at work calls CTRL_SwitchOffForPause itself, when it gives the machine back.
  if (!CurrentJob.isAtWork) {
    CTRL_SwitchOffForPause();
  } else if (entry.waitsForPass && !TWFauto::OnCycleThread()) {
    // With a wait, as for the button "pause", the UV lamps stay on until the pass has ended.
    AwaitJob();
  } else {
    // Without a wait, as after an error, the lamps go off at once, even during a pass.
    SwitchLampsOff();
  }
  if (entry.beginsPause) PauseStartTime = plat::now().seconds;
  RemoteIdleStartTime = 0;  // the machine does not wait for a job in remote mode any more
}

// Errors

void CTRL_HandleError(const TWFerrorEvent* error) {
  // The order matters. The error is noted before ErrorEvent is set, because a job that sees the event reports
  // the error that was noted. The mandates end only after ErrorEvent is set. Threads whose mandate has ended
  // may still lift the heads out of danger, because the command layer allows that while ErrorEvent is set.
  if (error != nullptr) NoteFirstErrorOfJob({error->code, error->sub1, error->sub2});
  ErrorEvent().set();
  TWFmandate::EndAll();
  if (error != nullptr) {
    ReactTo(*error);
  } else {
    CTRL_CancelHoming();
    // An emergency ends a feed here. After an error the thread "pending" does so (actions::EndFailedFeed),
    // because whoever reports an error may hold a lock, and must not wait for the end of the feed.
    if (MediaIsFed()) DoOrPostChore(choreStopFeed);
  }
  PowerBeltDown();
  CTRL_SetOutput(OutputCode::xKeepPosition, 0);  // also takes the carriage's power away, without a wait
}

void CTRL_ResetErrorEvent() {
  ErrorEvent().reset();
}

void CTRL_StopJogs() {
  for (const DriverSlot* slot : {&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->ZAxis}) {
    slot->Axis().Jog(false);
  }
}
