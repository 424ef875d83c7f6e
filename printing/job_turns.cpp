// How a job takes the machine, sits out its pauses, and gives the machine back.

#include <algorithm>
#include <array>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "heads/heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/external_rolls.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "printing/job_motion.h"

namespace {

/// Waits until carriage, belt and heads stand. This is needed after a stop, because a command then ends while
/// its axis is still moving.
void AwaitStandstill() {
  constexpr int pollMs = 50;
  constexpr int flicker = 1;  // how much the position of an axis at rest may change, in encoder counts
  // A legacy unit can begin a move late, and completes it even after a stop. So it gets more time.
  const bool isLegacy = ModelIs(models::legacyFamily);
  const int longestMs = isLegacy ? 30'000 : 3000;
  const std::array axes = {ThePlotter->XAxis.View(), ThePlotter->YAxis.View(), ThePlotter->ZAxis.View()};
  // An axis stands when its position has not changed for longer than the device takes to report a new one.
  int reportMs = isLegacy ? 500 : 0;
  for (const AxisView& axis : axes) reportMs = std::max(reportMs, axis->encoderRefresh.load());

  const std::int64_t end = plat::ticks_ms() + longestMs;
  std::int64_t lastMoved = plat::ticks_ms();
  std::array<std::int64_t, axes.size()> places{};
  while (plat::ticks_ms() < std::min(lastMoved + reportMs + pollMs, end)) {
    CTRL_UpdateEncoders();
    const std::array<std::int64_t, axes.size()> now = {Plotter.XEncoderPosition, Plotter.YEncoderPosition,
                                                       Plotter.ZEncoderPosition};
    const bool isElsewhere = !std::ranges::equal(
        places, now, [](std::int64_t a, std::int64_t b) { return std::abs(a - b) <= flicker; });
    if (isElsewhere) places = now;
    // IsMoving is also true for a move that was requested but has not begun yet.
    if (isElsewhere || std::ranges::any_of(axes, &AxisView::IsMoving)) lastMoved = plat::ticks_ms();
    plat::sleep_ms(pollMs);
  }
}

/// Returns how far it is from one position of the belt to another, in encoder counts, and below 0 for a way
/// back. The result is also right when the belt's position counter has gone beyond its highest value in
/// between, and has begun again at its lowest.
std::int64_t BeltWay(std::int64_t from, std::int64_t to) {
  return ThePlotter->YAxis.View()->Way(from, to);
}

/// Ends a feed that the operator has begun. A move of the belt by a known distance, and the search for the
/// diameters of the rolls, end by themselves, so they are waited for. Always returns true, to be used among
/// steps that can fail.
bool TakeBeltFromOperator() {
  constexpr int longestSeconds = 120;
  if (MediaIsFed()) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
  if (ModelIs(models::vx4Family)) CTRL_WaitForOthers(CMD_UW_FIND_DIAMETERS, longestSeconds);
  CTRL_WaitForOthers(CMD_Y_POSITION, longestSeconds);
  return true;
}

/// Resets the belt's drive, and returns false when its fault stays. To be called before the heads are
/// uncapped, so that they don't dry while the operator deals with a broken drive. A print without feeding
/// does not need the belt.
bool WakeBelt() {
  return JobMotion::MediaStays() || CTRL_WakeDrive(ThePlotter->YAxis);
}

/// Gives belt and carriage the power to hold their positions, and starts the exhauster of the ink dust.
/// Always returns true, to be used among steps that can fail.
bool SwitchOn() {
  CTRL_SetOutput(OutputCode::yKeepPosition, 1);
  CTRL_SetOutput(OutputCode::xKeepPosition, 1);
  CTRL_StartExhauster();
  return true;
}

/// Measures the diameters of the rolls on the VX4 family, unless they are known. Returns false when that has
/// failed.
bool MeasureRolls() {
  constexpr double smallestRoll = 70;  // in mm; a smaller value means that the roll was not measured yet
  const bool areKnown = ThePlotter->winder.diameter.GetValue() >= smallestRoll &&
                        ThePlotter->unwinder.diameter.GetValue() >= smallestRoll;
  return areKnown || !ModelIs(models::vx4Family) || CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait);
}

}  // namespace

bool JobMotion::Proceed() {
  while (watch_.GoesOn()) {
    const std::optional<std::uint32_t> turn = Turn();
    // A new number tells of a pause that has begun and ended since the job looked last. The job then gives
    // the machine back and takes it anew, because the operator may have moved it. Before the first turn, and
    // after a pause that the job has sat out, `turn_` is empty, and the job takes any turn.
    const bool hasPaused = !turn || turn_.value_or(*turn) != *turn;
    if (hasPaused) {
      SitOutPause();
      continue;
    }
    turn_ = turn;
    if (isReady_) return true;
    TakeMachine();
  }
  return false;
}

bool JobMotion::Make(std::string_view failure, const std::function<bool()>& move) {
  while (Proceed()) {
    const TWFmandate::Scope scope(mandate_);
    if (move()) return true;
    EndUnlessInterrupted(failure);
  }
  return false;
}

std::optional<std::uint32_t> JobMotion::Turn() {
  const std::optional<RemoteTurn> turn = CTRL_CurrentTurn();
  if (!turn) return std::nullopt;
  // After a stop the job goes on with the mandate of whoever has pressed "play" since. When nobody has, the
  // mandate of this turn has ended with the stop too, and the job enters local mode below.
  if (!mandate_.Holds()) mandate_ = turn->mandate;
  // Machine control enters local mode by itself when a cover opens. But a job can also be started while a
  // cover is open. So covers and halt key are looked at here too.
  if (mandate_.Holds() && !CTRL_IsCoverOpen() && MachineState != MachineStateCode::halt) return turn->number;
  TWFlogger::Printf(ControlLog(), "EnterLocalMode due to a halted machine");
  CTRL_EnterLocalMode();
  return std::nullopt;
}

void JobMotion::EndUnlessInterrupted(std::string_view failure) {
  plat::sleep_ms(JobWatch::pollMs);  // a stop may be noticed only after the step that it has made fail
  const std::optional<RemoteTurn> turn = CTRL_CurrentTurn();
  if (mandate_.Holds() && turn && turn->number == turn_) watch_.Require(false, failure);
}

// Pauses

void JobMotion::SitOutPause() {
  GiveBack();
  account_.BeginPause();
  turn_.reset();
  while (watch_.GoesOn() && !HasTurn()) {
    // The job watches the machine during the whole pause. So it takes the heads to their place anew even if
    // the operator has moved them away and back. That also ends the heads' idle mode, in which a cleaning
    // during the pause leaves them.
    NoteWhatHasMoved();
    RemoteModeEvent().wait(JobWatch::pollMs);  // "play" ends this wait at once
  }
}

void JobMotion::GiveBack() {
  if (!CurrentJob.isAtWork) return;
  isReady_ = false;
  AwaitStandstill();  // otherwise the position that is noted next would not be final
  beltAtPause_ = Plotter.YEncoderPosition;
  EXTUNWINDER_SpeedControl(*ThePlotter, ExtRollStep::zeroSpeed);
  EXTWINDER_SpeedControl(*ThePlotter, ExtRollStep::zeroSpeed);
  rolls_.reset();  // ends the rolls' automatic mode
  CTRL_SwitchOffForPause();
  CurrentJob.isAtWork = false;
}

void JobMotion::NoteWhatHasMoved() {
  // These are in mm. A smaller change of position does not count as a movement.
  constexpr double xTolerance = 2, zTolerance = 0.2, beltTolerance = 1;
  // There is nothing left to note when the heads are known to be away and no position of the belt is kept.
  // When the program runs without motion ("-no_ctrl", "-no_motion"), the positions tell nothing.
  if (ControlSimulation || MotionOff || (areHeadsAway_ && !beltPlace_)) return;
  CTRL_UpdateEncoders();
  const auto distance = [](std::int64_t a, std::int64_t b) { return std::abs(a - b); };
  // Where the capping rises to the heads, the panel moves them as soon as the operator sets another gap, also
  // in a pause. If he has given them another height by hand, the print goes on at that height.
  const bool haveLeftGap =
      !ModelIs(models::withLegacyCapping) &&
      distance(Plotter.ZEncoderPosition, AboveBelt(CurrentMedia.headGap)) > ZCounts(zTolerance);
  if (haveLeftGap || distance(Plotter.XEncoderPosition, lastX_) > XCounts(xTolerance)) areHeadsAway_ = true;
  if (std::abs(BeltWay(beltAtPause_, Plotter.YEncoderPosition)) > YCounts(beltTolerance)) beltPlace_.reset();
}

// Taking the machine

void JobMotion::TakeMachine() {
  CurrentJob.isAtWork = true;
  // Whoever has paused the job just before `isAtWork` was set has found no job at work, and may already be
  // using the machine. The job must not move then, and Proceed gives the machine back.
  if (!CTRL_IsRemoteMode()) return;
  // A pause cuts the steps short, because the operator may want to have the heads capped. Only the
  // preparation of the feed goes on in a pause. A washer that rises may move the belt back first, and then
  // forward again, and must not stop between the two.
  const TWFmandate untilPause = mandate_.While([] { return JobIsWanted() && CTRL_IsRemoteMode(); });
  const TWFmandate untilAbort = mandate_.While(JobIsWanted);
  const struct {
    const TWFmandate& mandate;
    std::string_view failure;
    std::function<bool()> take;
  } steps[] = {
      // The belt's drive is looked at first, while the heads are still capped.
      {untilPause, "<Machine not ready>", [] { return TakeBeltFromOperator() && WakeBelt() && SwitchOn(); }},
      // CTRL_FreeInkSupply ends the long functions, and waits until the ink has its pressure for printing.
      {untilPause, "<Machine not ready>", CTRL_FreeInkSupply},
      {untilPause, "<Cannot reach the print position>", [this] { return ReachPrintPosition(); }},
      {untilPause, "<Rolls not ready>", [this] { return TakeRolls(); }},
      {untilAbort, "<Cannot feed the media>", [this] { return PrepareFeed(); }},
      {untilPause, "<Cannot feed the media>", [this] { return BringBeltBack(); }},
      // MeasureRolls may move the belt. All that such a move needs is prepared by now.
      {untilPause, "<Rolls not ready>", MeasureRolls},
  };
  for (const auto& [mandate, failure, take] : steps) {
    const TWFmandate::Scope scope(mandate);
    if (!take()) return EndUnlessInterrupted(failure);
  }
  // The machine is ready, so the belt need not go back to its noted place any more. The next preparation
  // notes a new one.
  beltPlace_.reset();
  isReady_ = true;
  account_.EndPause();  // does nothing when there was no pause
}

bool JobMotion::ReachPrintPosition() {
  constexpr int pollMs = 20, longestMs = 60 * 60'000;
  // Somebody may be cleaning the heads, or bringing them home. The job waits for that, an hour at most.
  std::unique_lock way(CTRL_WayOfHeads(), std::defer_lock);
  if (!PollUntil([&] { return way.try_lock(); }, pollMs, longestMs)) return false;
  NoteWhatHasMoved();  // the heads may have been moved during this wait
  const bool isWiperInTheWay =
      !ModelIs(models::withLegacyCapping) && CTRL_GetStatus(StatusCode::pathFreeOfWiper) == 0;
  if (!areHeadsAway_ && !isWiperInTheWay) return true;
  // The carriage's drive is reset before the heads are uncapped. If it is broken, the heads stay capped.
  if (!CTRL_WakeDrive(ThePlotter->XAxis) || !CTRL_ClearWiper()) return false;
  const bool hasLegacyCapping = ModelIs(models::withLegacyCapping);
  if (hasLegacyCapping && !CTRL_SetCapping(cappingOpen)) return false;
  // Where the capping rises to the heads, they mostly have their gap already, and stay as they are. But a
  // browser may have chosen another media profile since, which does not move the heads. Some of these
  // machines have no drive for the heads' height.
  const bool lacksGap =
      !hasLegacyCapping || (ThePlotter->ZAxis.IsSet() && ThePlotter->headGap != CurrentMedia.headGap);
  if (lacksGap && !CTRL_MoveToHeadGap()) return false;
  const auto moveTo = [](std::int32_t x, std::int32_t speed) {
    return CTRL_Execute(CMD_X_POSITION | commandWait, x, moveAbsolute, speed);
  };
  // The carriage first goes to the start of a pass and rests there. Then it goes on to `lastX_`, which can be
  // the other end of the pass. An error or the end of the cycle ends the rest early.
  constexpr int restMs = 1000;
  if (!moveTo(plan_.startX, XJogSpeed(2))) return false;
  (void)WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, restMs);
  if (!moveTo(lastX_, XJogSpeed())) return false;
  // The heads are in idle mode when the job begins, and after a cleaning in a pause.
  HEAD_SetIdleMode(false);
  areHeadsAway_ = false;
  return true;
}

bool JobMotion::TakeRolls() {
  // The job may have the rolls already, for instance after it has taken the media back before a test print.
  // If it has none, or if a roll has failed, a new RollsOfJob asks for the rolls and waits until they are
  // ready. Follow only tells the result.
  if (!rolls_ || !rolls_->Follow()) rolls_.emplace();
  return rolls_->Follow();
}

bool JobMotion::PrepareFeed() {
  CTRL_UpdateEncoders();
  // A place that is noted already comes from a preparation that was cut short, and still holds.
  if (!beltPlace_) beltPlace_ = Plotter.YEncoderPosition;
  return CTRL_PrepareFeed(direction_);
}

bool JobMotion::BringBeltBack() {
  CTRL_UpdateEncoders();
  const auto way = static_cast<std::int32_t>(BeltWay(Plotter.YEncoderPosition, *beltPlace_));
  // Media that has entered an external dryer is not pulled back. The belt does not run back against a raised
  // washer either. When the washer has risen, the belt stands too far by a fraction of a mm at most.
  const bool mayGoBack = !Parm("Options.EnableExternalDryer").IsOn() && Plotter.washer.WasherUpInput == 0;
  if (std::abs(way) <= YCounts(leastWay) || (way < 0 && !mayGoBack)) return true;
  return CTRL_Execute(CMD_Y_POSITION | commandWait, way, moveRelative, YJogSpeed());
}
