#include "machine/commands/modes.h"

#include <algorithm>
#include <mutex>
#include <tuple>
#include <utility>

#include "heads/heads.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/commands.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/events.h"
#include "machine/commands/parking.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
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

/// How often the job and its resumptions have asked for the rolls' automatic mode, and not given it back.
plat::Guarded<int> rollClaimsOfJob;

plat::Guarded<TWFmandate> mandateOfRemoteMode;

/// Output `yKeepPosition` without its wait.
void PowerBeltDown() {
  CTRL_SetOutput(OutputCode::yPower, 0);
  PostChore(choreApplyMotionParameters);
}

/// A halt may have cut the job's last advance short.
void CompleteLastAdvance() {
  constexpr double mmPerHeadRow = 110;
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  if (belt && CTRL_WakeDrive(belt)) {
    belt.driver->OfferConfig("MoveToLastRequestedPosition", {YCounts(HeadRowCount * mmPerHeadRow),
                                                             YSpeed(Parm("Motion.Belt.MaxSpeed").GetInt())});
  }
}

/// Until the job has asked for it only so often. The operator may have asked too, for a feed.
void GiveRollsBack(int claimsLeft) {
  int surplus = rollClaimsOfJob.with([=](int& claims) {
    const int before = std::exchange(claims, std::min(claims, claimsLeft));
    return before - claims;
  });
  for (; surplus > 0; --surplus) CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
}

[[nodiscard]] bool ClaimRollsForJob() {
  // First, so that an abort that comes meanwhile gives them back.
  rollClaimsOfJob.with([](int& claims) { ++claims; });
  if (ControlSimulation) return true;
  CTRL_WaitForOthers(CMD_UW_SETOPMODE, actions::usualSeconds);  // a pause that is giving them back
  if (actions::Begin(CMD_UW_SETOPMODE, {rollsAutomatic})) {
    return CTRL_WaitPending(CMD_UW_SETOPMODE, actions::usualSeconds);
  }
  rollClaimsOfJob.with([](int& claims) { claims = std::max(claims - 1, 0); });
  return false;
}

/// "PrintingON", and the rolls in automatic mode.
[[nodiscard]] bool TakeRollsForJob() {
  if (ModelIs(models::withMotion3Unit)) CTRL_ApplyMotionParameters(true);
  CTRL_SetOutput(OutputCode::printingOn, 1);
  // The pause before was over sooner than its pass, and has left them as they were.
  WithdrawChore(choreFinishPass);
  const bool areAutomatic = ClaimRollsForJob();
  GiveRollsBack(1);
  return areAutomatic;
}

/// Unless their diameters are known.
[[nodiscard]] bool MeasureRolls() {
  constexpr double smallestRoll = 70;  // mm; less is an estimate that was never made
  const bool areKnown = ThePlotter->winder.diameter.GetValue() >= smallestRoll &&
                        ThePlotter->unwinder.diameter.GetValue() >= smallestRoll;
  return areKnown || !ModelIs(models::vx4Family) || CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait);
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

bool CTRL_RestorePrintPosition() {
  if (!JobIsPrinting()) return true;
  // A cleaning between two swathes brings them back itself, and may take long.
  if (ThePlotter->ink.cleaningRunning != 0 && !CurrentJob.restorePosition) return true;
  const TWFmandate::Scope scope;
  const std::scoped_lock turn(CTRL_WayOfHeads());
  if (!CurrentJob.restorePosition) return true;
  if (!CTRL_ClearWiper()) return false;
  const bool isUncapped =
      ModelIs(models::withLegacyCapping) ? CTRL_SetCapping(cappingOpen) : CTRL_MoveToHeadGap();
  const auto moveTo = [](std::int32_t x, std::int32_t speed) {
    return CTRL_Execute(CMD_X_POSITION | commandWait, x, moveAbsolute, speed);
  };
  if (!isUncapped || !moveTo(CurrentJob.startX, XJogSpeed(2))) return false;
  std::ignore = WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, 1000);
  if (!moveTo(CurrentJob.lastX, XJogSpeed())) return false;
  HEAD_SetIdleMode(false);
  CurrentJob.restorePosition = false;
  return true;
}

void CTRL_StartExhauster() {
  if (JobRuns() || ModelIs({MachineModel::ZO6evo, MachineModel::ZE7})) {
    Plotter.belt.exhauster = Parm("Settings.Enable.InkDustExauster").IsOn();
  }
}

bool CTRL_PrepareRollsForJob() {
  if (!JobRuns()) return true;
  const TWFmandate::Scope scope;
  return TakeRollsForJob() && MeasureRolls();
}

void CTRL_ReleaseRollsOfJob() {
  GiveRollsBack(0);
}

void CTRL_EndRollsOfJob() {
  WithdrawChore(choreFinishPass);
  CTRL_SetOutput(OutputCode::printingOn, 0);
  CTRL_ReleaseRollsOfJob();
}

void CTRL_EnterRemoteMode() {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterRemoteMode");
  const TWFmandate mandate = TWFmandate::Current();
  // An abort calls the preparation off.
  const TWFmandate::Scope scope(mandate.While(JobIsWanted));
  CTRL_RestorePrintPosition();
  CTRL_StartExhauster();
  if (JobRuns()) CTRL_SetOutput(OutputCode::yKeepPosition, 1);
  SetMachineWarning(warningMediaEnd, false);
  ThePlotter->media.ended = 0;
  FoldDetectedLatch = false;
  // The belt moves only once the rolls follow it.
  if (JobRuns() && TakeRollsForJob()) {
    CompleteLastAdvance();
    std::ignore = MeasureRolls();
  }
  mandateOfRemoteMode.set(mandate);
  RemoteMode = true;
  RemoteModeEvent().set();
}

TWFmandate CTRL_MandateOfRemoteMode() {
  return mandateOfRemoteMode.get();
}

bool CTRL_IsRemoteMode() {
  return RemoteMode;
}

// Local mode

void CTRL_EnterLocalMode(LocalModeEntry entry) {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode");
  AverageProductionSpeed.Set(0);
  RemoteModeEvent().reset();
  RemoteMode = false;
  if (entry.waitsForPass && JobIsPrinting()) {
    DoOrPostChore(choreFinishPass);
  } else if (JobRuns()) {
    PostChore(choreFinishPass);
  }

  if (UvMachine) Plotter.uvLamps.left = Plotter.uvLamps.right = 0;
  Plotter.belt.exhauster = 0;
  CurrentJob.paused = true;
  Plotter.washer.brushStop = 1;
  if (JobRuns()) {
    CTRL_SetOutput(OutputCode::printingOn, 0);
    if (ModelIs(models::legacyFamily)) PowerBeltDown();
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
