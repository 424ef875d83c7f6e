#include "pages/frame/jog_cross.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <mutex>

#include "frameworklib/core/mandate.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/window/revocable.h"
#include "machine/commands/automatic_rolls.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/machine_keys.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/operator_page.h"

namespace {

/// Returns true when the heads have to leave the capping before the carriage can be jogged: when they are
/// capped, or when a stop has left them half-way at the capping station. On the oldest machines a station
/// that is up can also be wiping heads that stand beside it. So on these machines the function returns true
/// wherever the carriage stands, unless the station is down.
bool IsInCapping() {
  constexpr double reach = 2;  // mm from the capping position
  const std::int64_t distance =
      std::int64_t{Plotter.XEncoderPosition} - Parm("Motion.Carriage.CappingPosition").GetInt();
  const bool isInReach = ModelIs(models::withLegacyCapping) || std::abs(distance) < XCounts(reach);
  return IsCapped() || (CTRL_GetStatus(StatusCode::cappingOpen) == 0 && isInReach);
}

/// Frees the heads from the capping, and moves the carriage to its printing position. Returns false when that
/// has failed.
bool LeaveCapping() {
  return CTRL_SetCapping(cappingOpen) &&
         CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.PrintingPosition").GetInt(),
                      moveAbsolute, XJogSpeed());
}

/// Takes the lock CTRL_WayOfHeads for a jog of the carriage, so that nobody else takes the heads out of the
/// capping or back meanwhile. First waits until no job moves the carriage or is being aborted, and nobody
/// else holds the lock. Returns false when the operator lets go of the arrow before that, when a stop comes,
/// or after two minutes.
bool TakeWayOfHeads(std::unique_lock<ExchangeLock>& way) {
  constexpr int stepMs = 20, longestMs = 120'000;
  // JobIsWanted is also true when there is no job. It is false only while a job is being aborted.
  const auto takesLock = [&] { return JobIsWanted() && !CurrentJob.isAtWork && way.try_lock(); };
  // After a stop, or while the operator does not hold the arrow, the mandate allows no motion. The wait then
  // ends without the lock.
  const auto isWaitOver = [&] { return takesLock() || !TWFmandate::Current().Holds(); };
  return PollUntil(isWaitOver, stepMs, longestMs) && way.owns_lock();
}

/// The commands that stop a feed while it runs or is prepared. They come from the machine's keys. The first
/// two are also the ids of the panel's buttons for the feed.
constexpr std::initializer_list<int> feedStops = {keyMediaForward, keyMediaReverse, keyMediaStop, keyPause};

/// Starts the media feed, and returns when the belt runs or the feed has failed. The belt starts only when
/// washer, pressure roll and rolls are ready for it, which can take long. Meanwhile each of the commands
/// `feedStops` takes the feed back. Does nothing when the operator may not feed the media now.
void StartMediaFeed(FeedDirection direction) {
  if (MachineState == MachineStateCode::halt || !OperatorMayFeed()) return;
  TWFrevocable revocable(feedStops);
  // When the operator has taken the feed back and then asked for it again, it begins anew.
  while (!CTRL_Execute(CMD_MEDIA_FEED | commandWait, direction) && revocable.IsAskedAnew()) continue;
}

/// Starts the feed when an arrow is pressed, and stops the feed when the arrow is released.
void FeedWhileHeld(FeedDirection direction, bool pressed) {
  pressed ? StartMediaFeed(direction) : StopMediaFeed();
}

/// Stops the media feed, or starts one in this direction when there is none. Does nothing in remote mode, or
/// while a job holds the machine.
void ToggleFeed(FeedDirection direction) {
  if (!OperatorMayFeed()) return;
  MediaIsFed() ? StopFeedOnPress() : StartMediaFeed(direction);
  FollowFeedWithJogCross();
}

/// Returns true when the arrow up has to be disabled. This is so on the cleaning page of the machines that
/// feed backwards by this arrow alone. So their media can't be fed backwards from that page.
bool IsUpArrowLocked() {
  const TWFpage* const page = ThePanel->GetCurrentPage();
  return ModelIs(models::withoutReverseFeed) && page && page->Name() == "Cleaning";
}

/// Makes the feed faster or slower while the speed selector on the machine asks for that.
void FollowSpeedSelector() {
  CTRL_AdjustFeedSpeed((Plotter.buttons.speedPlus != 0) - (Plotter.buttons.speedMinus != 0));
}

}  // namespace

void EfwPanelApi::AddJogButtons(PageBuilder& page, double x, double y, double cell, bool withFeed) {
  // Returns the place of a cell of the cross. Columns and rows count from 0.
  const auto at = [=](int column, int row) {
    return PagePlace{x + column * cell, y + row * cell, cell, cell};
  };
  constexpr std::uint32_t arrow = UI_BUTTON | UI_MOMENTARY;
  if (withFeed && MediaIsFed()) {
    page.Add(ID_MEDIA_FEED_SPEED_MORE, Icon("Icon_more"), arrow, at(1, 0));
    page.Add(ID_MEDIA_FEED_SPEED_LESS, Icon("Icon_less"), arrow, at(1, 2));
  } else {
    page.Add(ID_UP, Icon("Arrow_up"), arrow, at(1, 0));
    page.Add(ID_DOWN, Icon("Arrow_down"), arrow, at(1, 2));
  }
  page.Add(ID_LEFT, Icon("Arrow_left"), arrow, at(0, 1));
  page.Add(ID_RIGHT, Icon("Arrow_right"), arrow, at(2, 1));
  page.Add(ID_HOME, Icon("Icon_Home"), UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM, at(1, 1));
  if (!withFeed) return;

  // The two buttons for the feed stand in opposite corners of the cross. Their size does not depend on
  // `cell`.
  constexpr double small = 0.75;
  const double far = 3 * cell - small;
  if (!ModelIs(models::withoutReverseFeed)) {
    page.Add(ID_MEDIA_FEED_REV, Icon("Arrow_up_small"), UI_BUTTON | lampGreen, {x, y, small, small});
  }
  page.Add(ID_MEDIA_FEED_FWD, Icon("Arrow_down_small"), UI_BUTTON | lampGreen,
           {x + far, y + far, small, small});
}

bool IsCapped() {
  return CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0;
}

void JogCarriage(JogDirection direction, bool pressed) {
  if (!pressed) {
    // This thread does not wait until the carriage stands, because a quick touch of the other arrow would be
    // dropped during the wait. The next command for the carriage waits until it stands.
    CTRL_Execute(CMD_X_JOG, false, direction);
    return;
  }
  // The preparation below can take long. Meanwhile `revocable` notes when the operator lets go of the arrow,
  // and when he presses it again.
  TWFrevocable revocable;
  std::unique_lock way(CTRL_WayOfHeads(), std::defer_lock);
  // This wait ends as soon as the operator lets go. If he then presses the arrow again, a new jog begins.
  if (!TakeWayOfHeads(way)) return;
  // Returns true when the heads are out of the capping. Only the arrow to the left takes them out.
  const auto isFree = [=] { return !IsInCapping() || (direction == jogLeft && LeaveCapping()); };
  // The jog does not begin when the heads are still in the capping, when a stop has come, or when the
  // operator has let go of the arrow. But if he has let go and holds the arrow again by now, the preparation
  // is repeated, because his letting go may have cut it short.
  while (!(isFree() && TWFmandate::Current().Holds())) {
    if (!revocable.IsAskedAnew()) return;
  }
  CTRL_Execute(CMD_X_JOG, true, direction);
}

void JogHeight(HeightDirection direction, bool pressed) {
  if (!pressed) {
    // This thread waits until the heads stand, because only then the command can adapt the thresholds of the
    // fold sensors to the new height.
    CTRL_Execute(CMD_Z_JOG | commandWait, false, direction);
  } else {
    // The command may have to wait before it begins. While this object lives, the wait notices when the
    // operator lets go of the button, and then no motion begins.
    const TWFrevocable revocable;
    CTRL_Execute(CMD_Z_JOG, true, direction);
  }
}

void JogWiper(bool pressed) {
  if (!pressed) {
    CTRL_Execute(CMD_WIPER_JOG, false);
  } else {
    // The command may have to wait before the wiper turns. If the operator lets go of the button meanwhile,
    // this object notices that, and the jog does not begin.
    const TWFrevocable revocable;
    CTRL_Execute(CMD_WIPER_JOG, true);
  }
}

void BringHeadsHome() {
  // In this scope a stop of the media alone does not end the mandate, because such a stop does not keep the
  // heads from getting home.
  const TWFmandate::Scope scope(TWFarea::carriage);
  // The operator is told of uncapped heads only after a stop. Without a stop he may have touched the button
  // only too early, when another command was under way, and that is no error.
  if (!CTRL_ParkCarriage() && !TWFmandate::Current().Holds()) CTRL_TellOfUncappedHeads();
}

void StopMediaFeed() {
  CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
}

void MoveMedia(std::int32_t way) {
  CTRL_Execute(CMD_MEDIA_FEED, feedingStopped);
  const AutomaticRolls rolls;
  if (rolls.Follow()) CTRL_Execute(CMD_Y_POSITION | commandWait, way, moveRelative, YJogSpeed());
}

void StopFeedOnPress() {
  // Belt and rolls can take long to stop. A touch of the house button would be dropped meanwhile, but counts
  // while this object lives.
  const TWFrevocable revocable;
  StopMediaFeed();
}

bool StopFeedMeanwhile(int touched) {
  if (!CTRL_IsFeeding()) return false;
  const bool isStopTouched = std::ranges::find(feedStops, touched) != feedStops.end();
  // The machine's keys post their commands to the panel, which carries them out later. Remove takes the
  // commands that stop a feed out of the queue, and returns true if there were any. A command that stayed
  // could start a new feed, because some keys both start a feed and stop it.
  if (!isStopTouched && !TWFpanelPosts::Remove(feedStops)) return false;
  PostChore(choreStopFeed);
  return true;
}

void ForgetPressedKeys() {
  // Some keys both start a feed and stop it. While a feed runs, the last press was meant to stop it.
  StopFeedMeanwhile(/*touched=*/0);
  TWFpanelPosts::Remove({keyMediaForward, keyMediaReverse, keyPressureRoll});
}

bool RunJogCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {ID_LEFT, held, [](CommandCall call) { JogCarriage(jogLeft, call.pressed); }},
      {ID_RIGHT, held, [](CommandCall call) { JogCarriage(jogRight, call.pressed); }},
      {ID_HOME, takesTime, BringHeadsHome},
      {ID_HEADS_UP, held, [](CommandCall call) { JogHeight(headsUp, call.pressed); }},
      {ID_HEADS_DOWN, held, [](CommandCall call) { JogHeight(headsDown, call.pressed); }},

      {ID_UP, held, [](CommandCall call) { FeedWhileHeld(feedingReverse, call.pressed); }},
      {ID_DOWN, held, [](CommandCall call) { FeedWhileHeld(feedingForward, call.pressed); }},
      {ID_MEDIA_FEED_SPEED_MORE, held, [](CommandCall call) { CTRL_AdjustFeedSpeed(call.pressed ? 1 : 0); }},
      {ID_MEDIA_FEED_SPEED_LESS, held, [](CommandCall call) { CTRL_AdjustFeedSpeed(call.pressed ? -1 : 0); }},
      // These two come from the machine's keys as well. A feed can take long to start, but is started on the
      // GUI thread all the same: there a second touch of the button can take the feed back.
      {ID_MEDIA_FEED_FWD, atOnce, [] { ToggleFeed(feedingForward); }},
      {ID_MEDIA_FEED_REV, atOnce, [] { ToggleFeed(feedingReverse); }},
      {keyMediaStop, atOnce, StopFeedOnPress},
      {keyBeltSpeed, atOnce, FollowSpeedSelector},
  };
  return RunCommandTable(command, table);
}

void RefreshJogCross() {
  // OperatorMayFeed is false while a job holds the machine or remote mode is on. A job also moves the
  // carriage, so the buttons for the carriage are disabled then like those for the media.
  const bool mayMove = OperatorMayFeed() && !Plotter.emergencyHalt;
  const bool mayFeed = mayMove && !HasMachineWarning(MotionLockWarnings);
  const bool mayMoveCarriage = mayMove && !HasMachineWarning(warningCarriageCover);
  ThePanel->EnableControls(mayMoveCarriage, {ID_HOME});
  // JobIsWanted is also true when there is no job. It is false only while a job is being aborted. Such a job
  // still caps its heads, and a cleaning moves them over capping and wiper. So the arrows that move the
  // carriage are disabled then. The house button stays enabled: its command waits until the cleaning has
  // ended, and takes the heads where an aborted job takes them too.
  const bool isCleaning = ThePlotter != nullptr && ThePlotter->ink.cleaningRunning != 0;
  ThePanel->EnableControls(mayMoveCarriage && JobIsWanted() && !isCleaning, {ID_LEFT, ID_RIGHT});
  ThePanel->EnableControls(mayFeed, {ID_DOWN, ID_MEDIA_FEED_SPEED_MORE, ID_MEDIA_FEED_SPEED_LESS});
  ThePanel->EnableControls(mayFeed && !IsUpArrowLocked(), {ID_UP});
  // These two buttons also stop a feed, so nothing disables them while a feed runs.
  ThePanel->EnableControls(mayFeed || MediaIsFed(), {ID_MEDIA_FEED_FWD, ID_MEDIA_FEED_REV});
  ThePanel->Widget(ID_MEDIA_FEED_FWD).SetState(MediaFeeding.Value() == feedingForward);
  ThePanel->Widget(ID_MEDIA_FEED_REV).SetState(MediaFeeding.Value() == feedingReverse);
}

void FollowFeedWithJogCross() {
  const TWFpage* const page = ThePanel->GetCurrentPage();
  if (!page || !page->HasControl(ID_MEDIA_FEED_FWD)) return;
  // To display the page anew would release the arrow that the operator holds. So the page stays as it is
  // until a refresh finds that he has let go.
  constexpr int arrows[] = {ID_UP, ID_DOWN, ID_LEFT, ID_RIGHT};
  if (std::ranges::any_of(arrows, [](int id) { return UI_PressedState(id) != 0; })) return;
  // The page has the buttons for the feed's speed only if it was built during a feed.
  const bool wasFedWhenBuilt = page->HasControl(ID_MEDIA_FEED_SPEED_MORE);
  if (wasFedWhenBuilt != MediaIsFed()) Redisplay();
}
