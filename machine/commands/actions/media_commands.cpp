// The media feed, which moves the media until it is stopped, and the washer that cleans the belt.

#include <optional>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/automatic_rolls.h"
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

/// The positions of the washer's axis: away from the belt, and up against it.
constexpr int washerDown = 0, washerUp = 1;

/// Logs what may keep the pressure roll from coming down. Also raises the roll's error on the VXK family,
/// where the roll has a driver of its own.
void ReportRollNotDown() {
  constexpr int rollNotDown = 9, whileFeeding = 99;  // the sub-codes of the error
  TWFlogger::Printf(ControlLog(), "Pressure roll down but sensor not covered");
  // The log has `externalUnitRuns` after "ExternalStop". So a 1 there tells that the external unit runs, and
  // not that it has stopped.
  TWFlogger::Printf(ControlLog(),
                    "PressureRollDown=%d,PressureRollUp=%d,ProtectionStatus=%d,FoldDetected=%d,"
                    "MediaPresent=%d,ExternalStop=%d,FlagPaperOutOfRange=%d,AbortFoldSensor=%d,"
                    "PauseFoldSensor=%d,",
                    CTRL_GetStatus(StatusCode::rollDown), CTRL_GetStatus(StatusCode::rollUp),
                    CTRL_GetStatus(StatusCode::mediaHalt), CTRL_GetStatus(StatusCode::foldDetected),
                    CTRL_GetStatus(StatusCode::mediaPresent), Plotter.media.externalUnitRuns.load(),
                    HasMachineWarning(warningMediaEnd), CTRL_GetStatus(StatusCode::foldAbortLatch),
                    CTRL_GetStatus(StatusCode::foldPauseLatch));
  if (const TWFdrvPtr roll = ThePlotter->PressureRollDrv.Get()) {
    roll->SetError(errorDriver, rollNotDown, whileFeeding);
  }
}

/// Lowers the pressure roll onto the media, and waits until it is down. Returns false when a stop has come or
/// the roll's driver has not answered in time. When no sensor sees the roll down, the function reports that,
/// and returns true all the same. A legacy machine may have no such sensor, so its feed goes on. On the VXK
/// family the report is an error, and the belt does not start while an error is pending.
[[nodiscard]] bool LowerPressureRoll() {
  if (!TWFmandate::Current().Holds()) return false;
  auto& roll = Plotter.introduction;
  roll.lowerRequest = 1;
  constexpr int pollMs = 10;
  // The roll's driver clears the request when the roll is down, or when a stop keeps it from coming down.
  if (!PollUntil([&] { return roll.lowerRequest == 0; }, pollMs, usualSeconds * 1000)) {
    roll.lowerRequest = 0;
    return false;
  }
  if (roll.rollDown != 0) return true;
  // A stop may have ended the request. The roll then goes back up some cycles later, and only then `holdUp`
  // is set, which keeps the roll up.
  constexpr int turningBackMs = 100;
  CTRL_Delay(turningBackMs);
  // COVERS_Task also ends the request when somebody opens or shuts a cover, and tells the panel to call the
  // feed off, which withdraws the feed's mandate. The roll may still be on its way down then, and has not
  // failed.
  if (roll.holdUp != 0 || TWFmandate::Current().IsWithdrawn()) return false;
  ReportRollNotDown();
  return true;
}

/// Moves the washer to a position, and waits until it is there. Also returns true without a washer, because a
/// machine whose washer is taken out can feed the media.
[[nodiscard]] bool PutWasher(int position) {
  return !ThePlotter->WasherDrv.IsSet() || CTRL_Execute(CMD_WASHER | commandWait, position);
}

/// Brings washer and pressure roll to where a feed in this direction needs them. A reverse feed needs the
/// washer down. A forward feed needs the washer up if the operator has switched the washer on, and the
/// pressure roll down if the operator has selected the roll. Machines without a washer have no pressure roll
/// either. A forward feed also waits here until nobody else moves the belt. Returns false when a part has
/// failed or a stop has come.
[[nodiscard]] bool MakeWayFor(int direction) {
  constexpr int longestWaySeconds = 180;
  // Somebody else may just be moving the belt back. Meanwhile the washer would not rise, and a VX3 would take
  // the move for a feed back, and stop both.
  if (direction == feedingForward) CTRL_WaitForOthers(CMD_Y_POSITION, longestWaySeconds);
  if (!ModelIs(models::withWasher)) return true;
  if (direction != feedingForward) return LowerWasher();
  CTRL_WaitForOthers(CMD_WASHER, usualSeconds);  // somebody may just be moving the washer

  const bool isWasherOn = Plotter.washer.status != 0;  // the operator's switch
  if (isWasherOn) {
    if (!PutWasher(washerUp) || !TWFmandate::Current().Holds()) return false;
    // A washer that was already up may still have its brushes stopped, for example since the last feed.
    ResumeBrushes();
  }
  return Plotter.introduction.pressureRoll == 0 || LowerPressureRoll();
}

/// Wakes the drive of the pressure roll if the roll is selected, and returns false when the drive's fault
/// stays. The media runs without a roll that is not selected, so the fault of such a roll does not matter.
/// Its drive is reset all the same, because the operator may select the roll during the feed.
[[nodiscard]] bool WakePressureRoll() {
  const MachineAxis roll = ThePlotter->PressureRollDrv.Axis();
  if (Plotter.introduction.pressureRoll != 0) return CTRL_WakeDrive(roll);
  CTRL_ResetDrive(roll);
  return true;
}

/// Switches off what runs only during a feed, and shows that the media stands. During a job the vacuum stays
/// as the operator has set it.
void ShowFeedStopped() {
  CTRL_SetOutput(OutputCode::vacuum, JobRuns() ? Parm("Status.Vacuum").GetInt() : 0);
  CTRL_SetOutput(OutputCode::mediaMovingLamp, 0);
  MediaFeeding.Set(feedingStopped);
  // The brushes stop last, because CTRL_FollowWasherSwitch lets them turn while a feed is under way.
  Plotter.washer.brushStop = 1;
}

/// Ends the feed. Returns true when the belt has come to rest.
[[nodiscard]] bool StopFeed(const MachineAxis& belt) {
  // A feed can be stopped even by somebody who may begin no motion any more.
  const TWFmandate::Scope scope(TWFmandate::Endless());
  ShowFeedStopped();
  const bool stands = AwaitInAnyCase(belt, SetJog(belt, false));
  // The feed has asked for the rolls' automatic mode, and gives it back.
  if (ModelIs(models::withRollControl) || HasDrivenExternalRoll()) {
    CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
  }
  return stands;
}

/// Starts the belt, which then runs until the feed is stopped. Returns false when the belt has failed or the
/// mandate has ended.
[[nodiscard]] bool StartBelt(const MachineAxis& belt, int direction) {
  // When an operator holds an arrow for this feed and lets go of it, the belt stops.
  const TWFmandate::Scope scope(TWFletGo::stops);
  const int way = direction == feedingForward ? directionForward : directionReverse;
  // The rolls may have taken long to get ready, and somebody may have raised the washer meanwhile.
  if (way == directionReverse && !LowerWasher()) return false;
  // Await returns as soon as the belt has started. It does not notice when the mandate ends just then.
  return !ErrorEvent().is_set() && Await(belt, SetJog(belt, true, way, YJogSpeed())) &&
         !TWFmandate::Current().HasEnded();
}

/// Starts a feed while the belt stands. `direction` is a FeedDirection. Returns false when something has
/// failed or a stop has come. No media is fed then.
[[nodiscard]] bool StartFeed(const MachineAxis& belt, int direction) {
  // From now on the feed counts as under way. So whatever fails below has to set MediaFeeding back.
  MediaFeeding.Set(direction);
  if (!CycleRuns() || !CTRL_PrepareFeed(direction)) {
    ShowFeedStopped();
    return false;
  }
  // External rolls follow only media that is there.
  if (ModelIs(models::withRollControl) || (HasDrivenExternalRoll() && Plotter.media.present != 0)) {
    if (!AskForAutomaticRolls()) {
      ShowFeedStopped();
      return false;
    }
    // From here on the rolls are asked to be automatic. So a feed that fails has to give them back, as
    // StopFeed does.
    if (!CTRL_WaitPending(CMD_UW_SETOPMODE, usualSeconds)) {
      (void)StopFeed(belt);
      return false;
    }
  }
  if (StartBelt(belt, direction)) return true;
  (void)StopFeed(belt);
  return false;
}

/// Begins to raise the washer against the belt. When the settings ask for an overrun, the belt first goes
/// back by that distance. Then it returns slowly to its old place while the washer comes up, so the washer
/// meets a belt that moves. If the belt fails on this way forward, the washer goes back down.
Result RaiseWasher(const MachineAxis& washer) {
  const std::int32_t overrun = YCounts(Parm("Settings.Belt.WasherOverrun").GetDouble());
  // External rolls that the program drives follow the belt back and forth. Otherwise a long overrun would
  // pull the winder's web too tight. Without media there is no web to pull.
  std::optional<AutomaticRolls> rolls;
  if (overrun != 0 && Plotter.media.present != 0 && !rolls.emplace().Follow()) return Result::failed;
  if (overrun != 0 && !CTRL_Execute(CMD_Y_POSITION | commandWait, -overrun, moveRelative, YJogSpeed())) {
    return Result::failed;
  }
  Plotter.washer.brushStop = 0;  // lets the brushes turn
  const std::int32_t slowSpeed = YSpeed(Parm("Motion.Belt.SlowSpeed").GetInt());
  if (overrun != 0 && !Begin(CMD_Y_POSITION, {overrun, moveRelative, slowSpeed})) return Result::failed;
  const Result raising = StartMove(washer, moveAbsolute, washerUp);
  if (overrun == 0 || CTRL_WaitPending(CMD_Y_POSITION, usualSeconds)) return raising;
  washer.driver->Abandon(washer.index);  // a rising washer whose move is given up goes back down
  return Result::failed;
}

}  // namespace

bool CTRL_PrepareFeed(int direction) {
  // When the control is only simulated, no washer and no roll has to be brought anywhere.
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

bool LowerWasher() {
  // Before the washer rises, the thread that raises it may move the belt back. The washer is down then.
  if (!ModelIs(models::withWasher) || IsClaimedByThisThread(CMD_WASHER)) return true;
  CTRL_WaitForOthers(CMD_WASHER, usualSeconds);  // somebody may just be moving the washer
  return PutWasher(washerDown);
}

void ResumeBrushes() {
  if (Plotter.washer.brushStop.exchange(0) != 0) CTRL_Delay(500);
}

Result FeedMedia(const CommandArguments& arguments) {
  const int direction = arguments[0], current = MediaFeeding.Value();
  TWFlogger::Printf(ControlLog(), "MEDIA_FEED: arg=%d, current=%d", direction, current);
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  // When the belt was halted, for example by an open cover, MediaFeeding still tells of the feed. Such a feed
  // is started anew. But while the belt moves to measure the rolls, no feed begins or ends. Without a drive
  // for the belt the command does nothing, and succeeds.
  const bool isSoAlready = direction == current && (current == feedingStopped || belt.IsJogging());
  if (isSoAlready || IsSearchingDiameters() || !belt) return Result::done;

  // A feed that is under way ends first, whatever is asked for now.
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
  // A washer whose move was given up goes back down, and may still touch the belt. The sensor does not tell
  // that, because it only sees a washer that is up. But until the washer is down, its axis has a request that
  // has not ended.
  const bool isUnderWay = NewestRequest(washer) != 0;
  if ((Plotter.washer.WasherUpInput != 0) == raises && !isUnderWay) {
    TWFlogger::Printf(ControlLog(), "Washer already in requested position");
    return Result::done;
  }
  // RaiseWasher may begin by moving the belt back, and the washer must not touch the belt then. So a washer
  // that still moves first goes down, even when it is to rise.
  if (!raises || isUnderWay) {
    const bool isDown = AwaitInAnyCase(washer, StartMove(washer, moveAbsolute, washerDown));
    if (!raises || !isDown) return DoneIf(isDown);
  }
  return RaiseWasher(washer);
}

}  // namespace actions
