#include "pages/frame/jog_cross.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <mutex>

#include "frameworklib/core/mandate.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/window/revocable.h"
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

/// True when the carriage stands at the capping station and the heads are not free, also when a stop has left
/// them half-way. On the oldest machines it can also stand beside the station, which then holds the wiper
/// against the heads.
bool IsInCapping() {
  constexpr double reach = 2;  // mm
  const std::int64_t distance =
      std::int64_t{Plotter.XEncoderPosition} - Parm("Motion.Carriage.CappingPosition").GetInt();
  const bool isThere = ModelIs(models::withLegacyCapping) || std::abs(distance) < XCounts(reach);
  return IsCapped() || (CTRL_GetStatus(StatusCode::cappingOpen) == 0 && isThere);
}

bool LeaveCapping() {
  return CTRL_SetCapping(cappingOpen) &&
         CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.PrintingPosition").GetInt(), 0,
                      XJogSpeed());
}

/// Locks the heads' way for an arrow. Waits while a job ends its pass or somebody else brings the heads home;
/// false when the arrow is released first, or after two minutes.
bool Take(std::unique_lock<ExchangeLock>& way) {
  constexpr int stepMs = 20, longestMs = 120'000;
  const auto isTurn = [&] {
    return (JobIsWanted() && !CurrentJob.isAtWork && way.try_lock()) || !TWFmandate::Current().Holds();
  };
  return PollUntil(isTurn, stepMs, longestMs) && way.owns_lock();
}

/// What stops a feed while one runs or is prepared: the machine's keys, and the buttons that do the same.
constexpr std::initializer_list<int> feedStops = {keyMediaForward, keyMediaReverse, keyMediaStop, keyPause};

/// The belt starts when washer, pressure roll and rolls are ready for it, which can take long. Whoever asks
/// for a stop meanwhile, or for what would now stop the feed, takes it back.
void StartMediaFeed(FeedDirection direction) {
  if (MachineState == MachineStateCode::halt || !OperatorMayFeed()) return;
  TWFrevocable revocable(feedStops);
  while (!CTRL_Execute(CMD_MEDIA_FEED | commandWait, direction) && revocable.IsAskedAnew()) continue;
}

void FeedWhileHeld(FeedDirection direction, bool pressed) {
  pressed ? StartMediaFeed(direction) : StopMediaFeed();
}

void ToggleFeed(FeedDirection direction) {
  if (!OperatorMayFeed()) return;
  MediaIsFed() ? StopMediaFeed() : StartMediaFeed(direction);
  FollowFeedWithJogCross();
}

/// Machines that feed backwards by this arrow alone keep it locked where their heads are cleaned.
bool IsUpArrowLocked() {
  const TWFpage* const page = ThePanel->GetCurrentPage();
  return ModelIs(models::withoutReverseFeed) && page && page->Name() == "Cleaning";
}

void FollowSpeedSelector() {
  CTRL_AdjustFeedSpeed((Plotter.buttons.speedPlus != 0) - (Plotter.buttons.speedMinus != 0));
}

}  // namespace

void EfwPanelApi::AddJogButtons(PageBuilder& page, double x, double y, double cell, bool withFeed) {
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

  // In two corners of the cross.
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
    // Without a wait, which would drop a quick touch of the other arrow. What comes next waits for the end.
    CTRL_Execute(CMD_X_JOG, false, direction);
    return;
  }
  TWFrevocable revocable;
  std::unique_lock way(CTRL_WayOfHeads(), std::defer_lock);
  if (!Take(way)) return;
  const auto isFree = [=] { return !IsInCapping() || (direction == jogLeft && LeaveCapping()); };
  while (!(isFree() && TWFmandate::Current().Holds())) {
    if (!revocable.IsAskedAnew()) return;
  }
  CTRL_Execute(CMD_X_JOG, true, direction);
}

void JogHeight(HeightDirection direction, bool pressed) {
  if (!pressed) {
    CTRL_Execute(CMD_Z_JOG | commandWait, false, direction);
  } else {
    const TWFrevocable revocable;
    CTRL_Execute(CMD_Z_JOG, true, direction);
  }
}

void BringHeadsHome() {
  const TWFmandate::Scope scope(TWFarea::carriage);
  // A touch that only came too early is no error.
  if (!CTRL_ParkCarriage() && !TWFmandate::Current().Holds()) CTRL_TellOfUncappedHeads();
}

void StopMediaFeed() {
  CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
}

bool StopFeedMeanwhile(int touched) {
  if (!CTRL_IsFeeding()) return false;
  // The touch or key is used up: served again later, it would start the feed anew.
  if (std::ranges::find(feedStops, touched) == feedStops.end() && !TWFpanelPosts::Remove(feedStops))
    return false;
  PostChore(choreStopFeed);
  return true;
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
      // These come from the machine's keys too.
      {ID_MEDIA_FEED_FWD, atOnce, [] { ToggleFeed(feedingForward); }},
      {ID_MEDIA_FEED_REV, atOnce, [] { ToggleFeed(feedingReverse); }},
      {keyMediaStop, atOnce, StopMediaFeed},
      {keyBeltSpeed, atOnce, FollowSpeedSelector},
  };
  return RunCommandTable(command, table);
}

void RefreshJogCross() {
  const bool mayMove = OperatorMayFeed() && !Plotter.emergencyHalt;
  const bool mayFeed = mayMove && !HasMachineWarning(MotionLockWarnings);
  const bool mayMoveCarriage = mayMove && !HasMachineWarning(warningCarriageCover);
  ThePanel->EnableControls(mayMoveCarriage, {ID_HOME});
  // A job that was aborted still caps its heads, and a cleaning needs them over capping and wiper.
  const bool isCleaning = ThePlotter != nullptr && ThePlotter->ink.cleaningRunning != 0;
  ThePanel->EnableControls(mayMoveCarriage && JobIsWanted() && !isCleaning, {ID_LEFT, ID_RIGHT});
  ThePanel->EnableControls(mayFeed, {ID_DOWN, ID_MEDIA_FEED_SPEED_MORE, ID_MEDIA_FEED_SPEED_LESS});
  ThePanel->EnableControls(mayFeed && !IsUpArrowLocked(), {ID_UP});
  // A feed that runs can always be stopped.
  ThePanel->EnableControls(mayFeed || MediaIsFed(), {ID_MEDIA_FEED_FWD, ID_MEDIA_FEED_REV});
  ThePanel->Widget(ID_MEDIA_FEED_FWD).SetState(MediaFeeding.Value() == feedingForward);
  ThePanel->Widget(ID_MEDIA_FEED_REV).SetState(MediaFeeding.Value() == feedingReverse);
}

void FollowFeedWithJogCross() {
  const TWFpage* const page = ThePanel->GetCurrentPage();
  if (!page || !page->HasControl(ID_MEDIA_FEED_FWD)) return;
  // A new display would release the arrow under the operator's finger.
  constexpr int arrows[] = {ID_UP, ID_DOWN, ID_LEFT, ID_RIGHT};
  if (std::ranges::any_of(arrows, [](int id) { return UI_PressedState(id) != 0; })) return;
  if (page->HasControl(ID_MEDIA_FEED_SPEED_MORE) != MediaIsFed()) Redisplay();
}
