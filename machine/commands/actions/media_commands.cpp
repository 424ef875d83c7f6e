// Feeding the media without end, and the belt's washer.

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"

using namespace actions;

namespace {

constexpr int washerDown = 0, washerUp = 1;

void ReportRollNotDown() {
  constexpr int rollNotDown = 9, whileFeeding = 99;
  TWFlogger::Printf(ControlLog(), "Pressure roll down but sensor not covered");
  TWFlogger::Printf(ControlLog(),
                    "PressureRollDown=%d,PressureRollUp=%d,ProtectionStatus=%d,FoldDetected=%d,"
                    "MediaPresent=%d,ExternalStop=%d,FlagPaperOutOfRange=%d,AbortFoldSensor=%d,"
                    "PauseFoldSensor=%d,",
                    CTRL_GetStatus(StatusCode::rollDown), CTRL_GetStatus(StatusCode::rollUp),
                    CTRL_GetStatus(StatusCode::mediaHalt), CTRL_GetStatus(StatusCode::foldDetected),
                    CTRL_GetStatus(StatusCode::mediaPresent), Plotter.media.externalStop.load(),
                    HasMachineWarning(warningMediaEnd), CTRL_GetStatus(StatusCode::foldAbortLatch),
                    CTRL_GetStatus(StatusCode::foldPauseLatch));
  if (const TWFdrvPtr roll = ThePlotter->PressureRollDrv.Get()) {
    roll->SetError(errorDriver, rollNotDown, whileFeeding);
  }
}

[[nodiscard]] bool LowerPressureRoll() {
  if (!TWFmandate::Current().Holds()) return false;
  auto& roll = Plotter.introduction;
  roll.lowerRequest = 1;
  if (!PollUntil([&] { return roll.lowerRequest == 0; }, 10, usualSeconds * 1000)) {
    roll.lowerRequest = 0;
    return false;
  }
  if (roll.rollDown != 0) return true;
  // A stop ends the request too, and the roll turns back some cycles later.
  constexpr int turningBackMs = 100;
  CTRL_Delay(turningBackMs);
  // A cover that closes stops the feed, and with it the request. The roll is still on its way then, and has
  // not failed.
  if (roll.holdUp != 0 || TWFmandate::Current().IsWithdrawn()) return false;
  ReportRollNotDown();
  return true;
}

/// A machine whose washer is taken out feeds without it.
[[nodiscard]] bool PutWasher(int position) {
  return !ThePlotter->WasherDrv.IsSet() || CTRL_Execute(CMD_WASHER | commandWait, position);
}

[[nodiscard]] bool MakeWayFor(int direction) {
  if (!ModelIs(models::withWasher)) return true;
  CTRL_WaitForOthers(CMD_WASHER, usualSeconds);
  if (direction != feedingForward) return PutWasher(washerDown);

  if (Plotter.washer.status != 0) {
    if (!PutWasher(washerUp) || !TWFmandate::Current().Holds()) return false;
    ResumeBrushes();
  }
  return Plotter.introduction.pressureRoll == 0 || LowerPressureRoll();
}

/// Wakes the pressure roll only if it is selected. Else the web runs without it, whatever fault it has; it is
/// still reset, as its key may lower it meanwhile.
[[nodiscard]] bool WakePressureRoll() {
  const MachineAxis roll = ThePlotter->PressureRollDrv.Axis();
  if (Plotter.introduction.pressureRoll != 0) return CTRL_WakeDrive(roll);
  CTRL_ResetDrive(roll);
  return true;
}

void ShowFeedStopped() {
  CTRL_SetOutput(OutputCode::vacuum, JobRuns() ? Parm("Status.Vacuum").GetInt() : 0);
  Plotter.washer.brushStop = 1;
  CTRL_SetOutput(OutputCode::mediaMovingLamp, 0);
  MediaFeeding.Set(feedingStopped);
}

[[nodiscard]] bool StopFeed(const MachineAxis& belt) {
  const TWFmandate::Scope scope(TWFmandate::Endless());
  ShowFeedStopped();
  const bool stands = AwaitInAnyCase(belt, SetJog(belt, false));
  if (ModelIs(models::withRollControl) || HasDrivenExternalRoll()) {
    CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
  }
  return stands;
}

/// False when the mandate has ended, even if the belt already runs: Await does not look at the mandate again
/// once the belt has started.
[[nodiscard]] bool StartBelt(const MachineAxis& belt, int direction) {
  const TWFmandate::Scope scope(TWFletGo::stops);
  const int way = direction == feedingForward ? directionForward : directionReverse;
  return !ErrorEvent().is_set() && Await(belt, SetJog(belt, true, way, YJogSpeed())) &&
         !TWFmandate::Current().HasEnded();
}

[[nodiscard]] bool StartFeed(const MachineAxis& belt, int direction) {
  MediaFeeding.Set(direction);
  if (!CycleRuns() || !CTRL_PrepareFeed(direction)) {
    ShowFeedStopped();
    return false;
  }
  if (ModelIs(models::withRollControl) || (HasDrivenExternalRoll() && Plotter.media.present != 0)) {
    if (!Begin(CMD_UW_SETOPMODE, {rollsAutomatic})) {
      ShowFeedStopped();
      return false;
    }
    // From here on a stop has the rolls' automatic mode to give back.
    if (!CTRL_WaitPending(CMD_UW_SETOPMODE, usualSeconds)) {
      (void)StopFeed(belt);
      return false;
    }
  }
  if (StartBelt(belt, direction)) return true;
  (void)StopFeed(belt);
  return false;
}

/// With an overrun the belt goes back first, and forward again while the washer meets it. When the belt
/// fails, the washer turns back.
Result RaiseWasher(const MachineAxis& washer) {
  const std::int32_t overrun = YCounts(Parm("Settings.Belt.WasherOverrun").GetDouble());
  if (overrun != 0 && !CTRL_Execute(CMD_Y_POSITION | commandWait, -overrun, moveRelative, YJogSpeed())) {
    return Result::failed;
  }
  Plotter.washer.brushStop = 0;
  const std::int32_t slowSpeed = YSpeed(Parm("Motion.Belt.SlowSpeed").GetInt());
  if (overrun != 0 && !Begin(CMD_Y_POSITION, {overrun, moveRelative, slowSpeed})) return Result::failed;
  const Result raising = StartMove(washer, moveAbsolute, washerUp);
  if (overrun == 0 || CTRL_WaitPending(CMD_Y_POSITION, usualSeconds)) return raising;
  washer.driver->Abandon(washer.index);
  return Result::failed;
}

}  // namespace

bool CTRL_PrepareFeed(int direction) {
  if (!ControlSimulation && !(MakeWayFor(direction) && WakePressureRoll() && TWFmandate::Current().Holds())) {
    return false;
  }
  CTRL_SetOutput(OutputCode::vacuum, Parm("Status.Vacuum").GetInt());
  CTRL_SetOutput(OutputCode::mediaMovingLamp, 1);
  return true;
}

bool CTRL_IsFeeding() {
  return MediaIsFed() && !IsClaimed(CMD_MEDIA_FEED);
}

namespace actions {

void ResumeBrushes() {
  if (Plotter.washer.brushStop.exchange(0) != 0) CTRL_Delay(500);
}

Result FeedMedia(const CommandArguments& arguments) {
  const int direction = arguments[0], current = MediaFeeding.Value();
  TWFlogger::Printf(ControlLog(), "MEDIA_FEED: arg=%d, current=%d", direction, current);
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  const bool isSoAlready = direction == current && (current == feedingStopped || belt.IsJogging());
  if (isSoAlready || IsSearchingDiameters() || !belt) return Result::done;

  if (current != feedingStopped && !StopFeed(belt)) return Result::failed;
  return DoneIf(direction == feedingStopped || StartFeed(belt, direction));
}

void EndFailedFeed() {
  if (!CTRL_IsFeeding() || IsSearchingDiameters()) return;
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  if (belt && (ErrorEvent().is_set() || !belt.IsJogging())) CTRL_Execute(CMD_MEDIA_FEED, feedingStopped);
}

Result MoveWasher(const CommandArguments& arguments) {
  const bool raises = arguments[0] != washerDown;
  TWFlogger::Printf(ControlLog(), "Washer cmd (%s)", raises ? "up" : "down");
  const MachineAxis washer = ThePlotter->WasherDrv.Axis();
  // A washer that turns back may still touch the belt, though nobody waits for it any longer.
  const bool isUnderWay = NewestRequest(washer) != 0;
  if ((Plotter.washer.WasherUpInput != 0) == raises && !isUnderWay) {
    TWFlogger::Printf(ControlLog(), "Washer already in requested position");
    return Result::done;
  }
  // A washer that is under way goes down before it rises, as the belt may first go back.
  if (!raises || isUnderWay) {
    const bool isDown = AwaitInAnyCase(washer, StartMove(washer, moveAbsolute, washerDown));
    if (!raises || !isDown) return DoneIf(isDown);
  }
  return RaiseWasher(washer);
}

}  // namespace actions
