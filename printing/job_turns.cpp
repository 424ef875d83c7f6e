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

/// Waits until carriage, belt and heads stand, as a stop ends a command before its axis does. A drive that
/// has ended a command tells its position seldom, and a legacy unit sets out late, and even completes the
/// move.
void AwaitStandstill() {
  constexpr int pollMs = 50, flicker = 1;  // counts
  const bool isLegacy = ModelIs(models::legacyFamily);
  const int longestMs = isLegacy ? 30'000 : 3000;
  const std::array axes = {ThePlotter->XAxis.View(), ThePlotter->YAxis.View(), ThePlotter->ZAxis.View()};
  int newsMs = isLegacy ? 500 : 0;
  for (const AxisView& axis : axes) newsMs = std::max(newsMs, axis->encoderRefresh.load());

  const std::int64_t end = plat::ticks_ms() + longestMs;
  std::int64_t lastMoved = plat::ticks_ms();
  std::array<std::int64_t, axes.size()> places{};
  while (plat::ticks_ms() < std::min(lastMoved + newsMs + pollMs, end)) {
    CTRL_UpdateEncoders();
    const std::array<std::int64_t, axes.size()> now = {Plotter.XEncoderPosition, Plotter.YEncoderPosition,
                                                       Plotter.ZEncoderPosition};
    const bool isElsewhere = !std::ranges::equal(
        places, now, [](std::int64_t a, std::int64_t b) { return std::abs(a - b) <= flicker; });
    if (isElsewhere) places = now;
    if (isElsewhere || std::ranges::any_of(axes, &AxisView::IsMoving)) lastMoved = plat::ticks_ms();
    plat::sleep_ms(pollMs);
  }
}

/// The way from one place of the belt to another, in counts, the short way round.
std::int64_t BeltWay(std::int64_t from, std::int64_t to) {
  return ThePlotter->YAxis.View()->Way(from, to);
}

/// Ends the operator's feed. A move of the belt for a known way, which a page has begun, is waited for.
bool TakeBeltFromOperator() {
  constexpr int longestSeconds = 120;
  if (MediaIsFed()) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
  if (ModelIs(models::vx4Family)) CTRL_WaitForOthers(CMD_UW_FIND_DIAMETERS, longestSeconds);
  CTRL_WaitForOthers(CMD_Y_POSITION, longestSeconds);
  return true;
}

/// Wakes the belt's drive before the heads are lifted: a fault that stays is told of while they are capped.
bool WakeBelt() {
  return JobMotion::MediaStays() || CTRL_WakeDrive(ThePlotter->YAxis);
}

bool SwitchOn() {
  CTRL_SetOutput(OutputCode::yKeepPosition, 1);
  CTRL_SetOutput(OutputCode::xKeepPosition, 1);
  CTRL_StartExhauster();
  return true;
}

/// Measures the rolls' diameters, unless they are known.
bool MeasureRolls() {
  constexpr double smallestRoll = 70;  // mm; a smaller diameter was never measured
  const bool areKnown = ThePlotter->winder.diameter.GetValue() >= smallestRoll &&
                        ThePlotter->unwinder.diameter.GetValue() >= smallestRoll;
  return areKnown || !ModelIs(models::vx4Family) || CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait);
}

}  // namespace

bool JobMotion::Proceed() {
  while (watch_.GoesOn()) {
    const std::optional<std::uint32_t> turn = Turn();
    if (!turn || turn_.value_or(*turn) != *turn) {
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
    Explain(failure);
  }
  return false;
}

/// Machine control pauses when a cover opens. But a job can also be started with an open cover, and some
/// drives tell a halted move as done, so the cover and the halt are looked at here too.
std::optional<std::uint32_t> JobMotion::Turn() {
  const std::optional<RemoteTurn> turn = CTRL_CurrentTurn();
  if (!turn) return std::nullopt;
  if (!mandate_.Holds()) mandate_ = turn->mandate;
  if (mandate_.Holds() && !CTRL_IsCoverOpen() && MachineState != MachineStateCode::halt) return turn->number;
  TWFlogger::Printf(ControlLog(), "EnterLocalMode due to a halted machine");
  CTRL_EnterLocalMode();
  return std::nullopt;
}

void JobMotion::Explain(std::string_view failure) {
  plat::sleep_ms(JobWatch::pollMs);  // the cause may be told after the failure
  const std::optional<RemoteTurn> turn = CTRL_CurrentTurn();
  if (mandate_.Holds() && turn && turn->number == turn_) watch_.Require(false, failure);
}

// Pauses

void JobMotion::SitOutPause() {
  GiveBack();
  account_.BeginPause();
  turn_.reset();
  while (watch_.GoesOn() && !HasTurn()) {
    NoteWhatHasMoved();
    RemoteModeEvent().wait(JobWatch::pollMs);
  }
}

void JobMotion::GiveBack() {
  if (!CurrentJob.isAtWork) return;
  isReady_ = false;
  AwaitStandstill();
  beltAtPause_ = Plotter.YEncoderPosition;
  EXTUNWINDER_SpeedControl(*ThePlotter, ExtRollStep::zeroSpeed);
  EXTWINDER_SpeedControl(*ThePlotter, ExtRollStep::zeroSpeed);
  rolls_.reset();
  CTRL_SwitchOffForPause();
  CurrentJob.isAtWork = false;
}

void JobMotion::NoteWhatHasMoved() {
  constexpr double xTolerance = 2, zTolerance = 0.2, beltTolerance = 1;  // mm
  if (ControlSimulation || MotionOff || (areHeadsAway_ && !beltPlace_)) return;
  CTRL_UpdateEncoders();
  const auto distance = [](std::int64_t a, std::int64_t b) { return std::abs(a - b); };
  // Where the capping rises to the heads, their height is not the job's to set.
  const bool haveLeftGap =
      !ModelIs(models::withLegacyCapping) &&
      distance(Plotter.ZEncoderPosition, AboveBelt(CurrentMedia.headGap)) > ZCounts(zTolerance);
  if (haveLeftGap || distance(Plotter.XEncoderPosition, lastX_) > XCounts(xTolerance)) areHeadsAway_ = true;
  if (std::abs(BeltWay(beltAtPause_, Plotter.YEncoderPosition)) > YCounts(beltTolerance)) beltPlace_.reset();
}

// Taking the machine

void JobMotion::TakeMachine() {
  CurrentJob.isAtWork = true;
  if (!CTRL_IsRemoteMode()) return;  // a pause that came just before has not seen `isAtWork`
  // A pause cuts each step short, as the operator may want to have the heads capped. Only the preparation of
  // the feed goes on: a washer that rises has to bring the belt back.
  const TWFmandate untilPause = mandate_.While([] { return JobIsWanted() && CTRL_IsRemoteMode(); });
  const TWFmandate untilAbort = mandate_.While(JobIsWanted);
  const struct {
    const TWFmandate& mandate;
    std::string_view failure;
    std::function<bool()> take;
  } steps[] = {
      {untilPause, "<Machine not ready>", [] { return TakeBeltFromOperator() && WakeBelt() && SwitchOn(); }},
      {untilPause, "<Machine not ready>", CTRL_FreeInkSupply},
      {untilPause, "<Cannot reach the print position>", [this] { return ReachPrintPosition(); }},
      {untilPause, "<Rolls not ready>", [this] { return TakeRolls(); }},
      {untilAbort, "<Cannot feed the media>", [this] { return PrepareFeed(); }},
      {untilPause, "<Cannot feed the media>", [this] { return BringBeltBack(); }},
      {untilPause, "<Rolls not ready>", MeasureRolls},
  };
  for (const auto& [mandate, failure, take] : steps) {
    const TWFmandate::Scope scope(mandate);
    if (!take()) return Explain(failure);
  }
  beltPlace_.reset();
  isReady_ = true;
  account_.EndPause();
}

bool JobMotion::ReachPrintPosition() {
  constexpr int pollMs = 20, longestMs = 60 * 60'000;
  // Somebody may be cleaning the heads, or bringing them home.
  std::unique_lock way(CTRL_WayOfHeads(), std::defer_lock);
  if (!PollUntil([&] { return way.try_lock(); }, pollMs, longestMs)) return false;
  NoteWhatHasMoved();
  const bool isWiperInTheWay =
      !ModelIs(models::withLegacyCapping) && CTRL_GetStatus(StatusCode::pathFreeOfWiper) == 0;
  if (!areHeadsAway_ && !isWiperInTheWay) return true;
  // First: nobody wants the heads lifted for a carriage that can't move.
  if (!CTRL_WakeDrive(ThePlotter->XAxis) || !CTRL_ClearWiper()) return false;
  const bool isUncapped =
      ModelIs(models::withLegacyCapping) ? CTRL_SetCapping(cappingOpen) : CTRL_MoveToHeadGap();
  const auto moveTo = [](std::int32_t x, std::int32_t speed) {
    return CTRL_Execute(CMD_X_POSITION | commandWait, x, moveAbsolute, speed);
  };
  if (!isUncapped || !moveTo(plan_.startX, XJogSpeed(2))) return false;
  (void)WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, 1000);
  if (!moveTo(lastX_, XJogSpeed())) return false;
  HEAD_SetIdleMode(false);
  areHeadsAway_ = false;
  return true;
}

/// Takes the rolls, unless the job has them already, as when only its feed is prepared anew.
bool JobMotion::TakeRolls() {
  if (!rolls_ || !rolls_->Follow()) rolls_.emplace();
  return rolls_->Follow();
}

bool JobMotion::PrepareFeed() {
  CTRL_UpdateEncoders();
  if (!beltPlace_) beltPlace_ = Plotter.YEncoderPosition;
  return CTRL_PrepareFeed(direction_);
}

/// Moves the belt back to `beltPlace_`, from where a step that was cut short has left it. Media that has
/// entered an external dryer is not pulled back.
bool JobMotion::BringBeltBack() {
  CTRL_UpdateEncoders();
  const auto way = static_cast<std::int32_t>(BeltWay(Plotter.YEncoderPosition, *beltPlace_));
  if (std::abs(way) <= YCounts(leastWay) || (way < 0 && Parm("Options.EnableExternalDryer").IsOn()))
    return true;
  return CTRL_Execute(CMD_Y_POSITION | commandWait, way, moveRelative, YJogSpeed());
}
