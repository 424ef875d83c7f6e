// Accepting a command and waiting for it. What each one does stands with its subject; see actions.h.

#include "machine/commands/commands.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <thread>
#include <tuple>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/command_table.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/wiper_request.h"

TWFflag WiperLost;

namespace {

using namespace actions;

plat::Shared<bool> hasEvents;  ///< the machine was started once
std::array<plat::Shared<Result>, commandCount> results;
std::array<std::atomic<std::thread::id>, laneCount> claimants;
std::array<plat::Shared<bool>, laneCount> comesToRest;  ///< the last command has ended a jog
/// The last command for the heads' height was given while an error was pending.
plat::Shared<bool> isRetreat;
/// The last request that has lifted the heads off a fold.
plat::Shared<TWFticket> liftFromFold;

[[nodiscard]] bool IsCommand(int code) {
  return code >= 0 && code < commandCount;
}

[[nodiscard]] std::atomic<std::thread::id>& ClaimantOf(int code) {
  return claimants[static_cast<std::size_t>(RowOf(code).lane)];
}

[[nodiscard]] plat::Shared<bool>& ComesToRest(int code) {
  return comesToRest[static_cast<std::size_t>(RowOf(code).lane)];
}

/// Keeps other threads from a command's lane while it lives.
class Claim {
 public:
  explicit Claim(int code) : claimant_(ClaimantOf(code)) {
    std::thread::id other;
    isOutermost_ = claimant_.compare_exchange_strong(other, std::this_thread::get_id());
    holds_ = isOutermost_ || other == std::this_thread::get_id();
  }
  ~Claim() {
    if (isOutermost_) claimant_ = std::thread::id();
  }
  Claim(const Claim&) = delete;
  Claim& operator=(const Claim&) = delete;

  explicit operator bool() const { return holds_; }

 private:
  std::atomic<std::thread::id>& claimant_;
  bool isOutermost_, holds_;
};

[[nodiscard]] const LaneRow& LaneOf(int code) {
  return RowOf(RowOf(code).lane);
}

[[nodiscard]] Completion CompletionOf(int code) {
  return hasEvents ? LaneOf(code).completion() : Completion();
}

[[nodiscard]] bool IsAtRest(int code) {
  const Completion completion = CompletionOf(code);
  return completion.event == nullptr || completion.event->is_set();
}

/// Neither a running command nor an interlock may keep an axis jogging after its key was released.
[[nodiscard]] bool EndsJog(int code, const CommandArguments& arguments) {
  return RowOf(code).action.IsJog() && RowOf(code).IsEnd(arguments) && (*LaneOf(code).jogs)();
}

[[nodiscard]] bool IsHaltedByKey() {
  return MachineState == MachineStateCode::halt;
}

/// An error or the halt key may have come while the heads were at the wiper.
[[nodiscard]] bool LiftsHeadsAfterError(const CommandRow& command, const CommandArguments& arguments) {
  return command.liftsHeads != nullptr && (ErrorEvent().is_set() || IsHaltedByKey()) && CTRL_MayLiftHeads() &&
         command.liftsHeads(arguments);
}

/// The mandate with which a command moves its axes and waits for them: its caller's, for the area of its
/// lane. A command that needs none gets one that no stop ends, as errors seldom come alone; only an emergency
/// keeps it from lifting the heads.
class CommandScope {
 public:
  CommandScope(const CommandRow& command, const CommandArguments& arguments)
      : needsNone_(command.IsEnd(arguments) || LiftsHeadsAfterError(command, arguments)) {
    if (!needsNone_) {
      scope_.emplace(RowOf(command.lane).area);
    } else if (command.IsEnd(arguments)) {
      scope_.emplace(TWFmandate::Endless());
    } else {
      scope_.emplace(TWFmandate::Endless().While(CTRL_MayLiftHeads));
    }
  }
  [[nodiscard]] bool NeedsNoMandate() const { return needsNone_; }

 private:
  const bool needsNone_;
  std::optional<TWFmandate::Scope> scope_;
};

/// True while only a homing may move the lane's axes after an emergency. A feed still moves belt and rolls.
[[nodiscard]] bool AwaitsHoming(const LaneRow& lane) {
  return !lane.isForFeed && !IsClaimedByThisThread(CMD_MEDIA_FEED) && CTRL_NeedsHoming() &&
         !HomingPermit::IsHeldByThisThread();
}

/// A long function of the service engineer's ends before anybody else moves the carriage or the heads.
[[nodiscard]] bool HasWayFree(const CommandRow& command, const CommandArguments& arguments) {
  return RowOf(command.lane).area != TWFarea::carriage || command.IsEnd(arguments) ||
         LiftsHeadsAfterError(command, arguments) || CTRL_EndLongFunctions();
}

/// Waits while an axis whose key was released still slows down: else the next command would be rejected.
void AwaitEndOfJog(int code, const Completion& completion) {
  constexpr int longestEndMs = 3000;
  if (completion.event == nullptr || !ComesToRest(code)) return;
  (void)WaitForAny({completion.event, &ErrorEvent(), &ThePlotter->StoppedEvent()}, longestEndMs);
}

/// False when an interlock has refused the command.
[[nodiscard]] bool HasNoObstacle(const CommandRow& command, const LaneRow& lane) {
  if (command.mayBegin != nullptr && !command.mayBegin()) return false;
  const auto obstacle = lane.obstacle != nullptr ? lane.obstacle() : std::nullopt;
  if (obstacle) std::ignore = Refuse(*obstacle);
  return !obstacle;
}

/// None when the command is rejected.
[[nodiscard]] std::optional<Result> Perform(int code, const CommandArguments& arguments) {
  const CommandRow& command = RowOf(code);
  const LaneRow& lane = LaneOf(code);
  const bool isFree = HasWayFree(command, arguments), isEnd = command.IsEnd(arguments);
  if (!isEnd && command.prepare != nullptr) command.prepare();
  const Completion completion = CompletionOf(code);
  if (!isEnd) AwaitEndOfJog(code, completion);
  const Claim claim(code);
  if (completion.event == nullptr || !((claim && completion.event->is_set()) || EndsJog(code, arguments))) {
    TWFlogger::Printf(ControlLog(), "Rejecting %s already in progress!", CommandName(code));
    return std::nullopt;
  }
  // The mandate is read first: if an error has ended it, CommandScope sees that error.
  const TWFmandate mandate = TWFmandate::Current().For(lane.area);
  const bool hasMandate = mandate.Holds();
  const CommandScope scope(command, arguments);
  if (!scope.NeedsNoMandate() && (!hasMandate || !isFree || IsHaltedByKey() || AwaitsHoming(lane))) {
    if (!mandate.TellIfMissing(CommandName(code))) {
      TWFlogger::Printf(ControlLog(), "Refusing %s after a stop", CommandName(code));
    }
    results[code] = Result::failed;
    return std::nullopt;
  }
  TWFlogger::Printf(ControlLog(), "Executing %s", CommandName(code));
  if (!scope.NeedsNoMandate() && lane.area == TWFarea::carriage) CTRL_ForgetUncappedHeads();

  if (lane.lastsForItsAction) completion.event->reset();
  if (command.lane == Lane::z) isRetreat = ErrorEvent().is_set();
  ComesToRest(code) = command.action.IsJog() && isEnd;
  const Result result = results[code] =
      isEnd || HasNoObstacle(command, lane) ? command.action(arguments) : Result::failed;
  if (lane.lastsForItsAction) completion.event->set();
  return result;
}

/// True when a stop has cut the command short. Only for a lane where no driver's axis tells that.
[[nodiscard]] bool WasCutShort(const LaneRow& lane) {
  return !CycleRuns() || (lane.wasStopped != nullptr && lane.wasStopped());
}

/// The result of a command whose event is set. The first answer stays, whatever is asked of the axis later.
[[nodiscard]] bool HasSucceeded(int code, const Completion& completion) {
  const Result end = completion.axis ? ResultOf(completion.axis) : DoneIf(!WasCutShort(LaneOf(code)));
  Result known = Result::underWay;
  return (results[code].compare_exchange(known, end) ? end : known) == Result::done;
}

/// True while the heads rise away from what has caused an error. The error does not stop them then.
[[nodiscard]] bool IsLifting(int code, const MachineAxis& axis) {
  return RowOf(code).lane == Lane::z &&
         (isRetreat || (!RowOf(code).looksForSwitch && NewestRequest(axis) == liftFromFold));
}

/// Ends a command whose wait was broken off: the next one of its lane is accepted. The axis stops, and does
/// not go on later when somebody frees it.
void GiveUp(int code, const Completion& completion, bool isTimeout) {
  if (completion.event->is_set() || code == CMD_ERROR) return;
  results[code] = Result::failed;
  const bool mayGoOn = !isTimeout && IsLifting(code, completion.axis);
  if (completion.axis && !mayGoOn) completion.axis.driver->Abandon(completion.axis.index);
  completion.event->set();
}

/// Where the lane's axis is; 0 for one whose time does not depend on that.
[[nodiscard]] std::int32_t PositionOf(const LaneRow& lane) {
  return lane.position.counts != nullptr ? lane.position.counts->load() : 0;
}

/// True when the lane's axis has moved on: it is slow, but not blocked.
[[nodiscard]] bool GetsOn(const LaneRow& lane, std::int32_t since) {
  constexpr double leastWay = 10;  // mm
  if (lane.position.counts == nullptr) return false;
  CTRL_UpdateEncoders();
  return std::abs(std::int64_t{PositionOf(lane)} - since) > lane.position.toCounts(leastWay);
}

enum class Waiter { whoGaveIt, another };

[[nodiscard]] bool Await(int code, int seconds, Waiter waiter) {
  if (ControlSimulation) {
    CTRL_Delay(100);
    return true;
  }
  if (!IsCommand(code)) return false;
  if (RowOf(code).hasNoEnd != nullptr && RowOf(code).hasNoEnd()) return true;
  const LaneRow& lane = LaneOf(code);
  const Completion completion = CompletionOf(code);
  if (completion.event == nullptr) return false;

  TWFlogger::Printf(ControlLog(), "Wait pending %s", CommandName(code));
  const TWFmandate::Scope scope(lane.atLetGo);
  constexpr std::size_t byCommand = 1;
  std::optional<std::size_t> ending;
  for (bool goesOn = true; goesOn;) {
    const std::int32_t start = PositionOf(lane);
    ending = WaitForAny({&ErrorEvent(), completion.event, &ThePlotter->StoppedEvent()},
                        seconds > 0 ? seconds * 1000 : plat::forever);
    goesOn =
        !ending && waiter == Waiter::whoGaveIt && !TWFmandate::Current().IsWithdrawn() && GetsOn(lane, start);
  }
  if (ending == byCommand && HasSucceeded(code, completion)) {
    CTRL_AfterWait(code);
    TWFlogger::Printf(ControlLog(), "Wait pending %s = DONE", CommandName(code));
    return true;
  }
  TWFlogger::Printf(ControlLog(), "Wait pending %s = %s", CommandName(code), ending ? "ERROR" : "TIMEOUT");
  if (!ending && waiter == Waiter::another) return false;
  // After a command that has ended by itself the axis may already be another command's.
  if (ending != byCommand) GiveUp(code, completion, !ending);
  CTRL_AfterWait(code);
  return false;
}

}  // namespace

bool CTRL_HasLostWiper() {
  return WiperLost != 0 && !ModelIs(models::withLegacyCapping);
}

bool CTRL_Execute(int command, const CommandArguments& arguments) {
  if (ControlSimulation) return true;
  const int code = command & commandCodeMask;
  if (!IsCommand(code)) return false;

  const CommandRow& row = RowOf(code);
  const CommandScope scope(row, arguments);
  const bool waits = (command & commandWait) != 0 || (row.alwaysWaits != nullptr && row.alwaysWaits());
  const bool isPatientEnd = row.secondsToEnd != 0 && row.IsEnd(arguments);
  if (isPatientEnd && waits && !IsAtRest(code)) CTRL_WaitPending(code, usualSeconds);

  const std::optional<Result> result = Perform(code, arguments);
  if (!result || !waits) return false;
  return CTRL_WaitPending(code, isPatientEnd ? row.secondsToEnd : row.seconds) && result != Result::failed;
}

bool CTRL_ExecuteWithin(int seconds, MachineCommand code, const CommandArguments& arguments) {
  return ControlSimulation || (Begin(code, arguments) && CTRL_WaitPending(code, seconds));
}

bool CTRL_WaitPending(int code, int seconds) {
  return Await(code, seconds, Waiter::whoGaveIt);
}

bool CTRL_WaitForOthers(int code, int seconds) {
  return Await(code, seconds, Waiter::another);
}

void CTRL_AfterWait(int code) {
  if (IsCommand(code) && RowOf(code).settle != nullptr) RowOf(code).settle();
}

void CTRL_FillCommandEvents() {
  liftFromFold = 0;  // tickets begin anew
  // A command that the drivers of the last start had begun has failed, as the new drivers will never end it.
  for (plat::Shared<Result>& result : results) {
    Result underWay = Result::underWay;
    (void)result.compare_exchange(underWay, Result::failed);
  }
  RollModeEvent().set();
  WiperEvent()->set();
  hasEvents = true;
}

namespace actions {

bool Begin(MachineCommand code, const CommandArguments& arguments) {
  return Perform(code, arguments).value_or(Result::failed) != Result::failed;
}

void SetResult(MachineCommand code, Result result) {
  results[code] = result;
}

bool IsClaimed(MachineCommand code) {
  return ClaimantOf(code) != std::thread::id();
}

bool IsClaimedByThisThread(MachineCommand code) {
  return ClaimantOf(code) == std::this_thread::get_id();
}

void LiftHeadsFromFold() {
  if (!CTRL_MayLiftHeads()) return;
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  // The lift has a mandate that no error ends: whoever ran into the fold may have none any more, and the
  // fold's error would end a new one.
  const TWFmandate::Scope scope(TWFmandate::Endless().While(CTRL_MayLiftHeads));
  // The drive is not reset before: the thread that tells of the fold can't wait for that.
  TWFauto_Move(noWait, z.driver, z.index, moveAbsolute,
               std::max(AboveWiping(travelHeight), Plotter.ZEncoderPosition.load()), keepValue, keepValue,
               keepValue, keepValue);
  liftFromFold = NewestRequest(z);
}

}  // namespace actions
