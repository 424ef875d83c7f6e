// Accepts commands and waits for their ends. What each command does stands in the files of `actions/`.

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
#include "machine/commands/right_of_way.h"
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
#include "platform/clock.h"

TWFflag WiperLost;

namespace {

using namespace actions;

plat::Shared<bool> hasEvents;  ///< true once the machine was started, see CTRL_FillCommandEvents
/// How each command has ended, or that it is still under way.
std::array<plat::Shared<Result>, commandCount> results;
/// For each lane, the thread that carries out a command of this lane now, or no thread.
std::array<std::atomic<std::thread::id>, laneCount> claimants;
/// True for a lane whose last command has ended a jog. The lane's axis may still be slowing down.
std::array<plat::Shared<bool>, laneCount> comesToRest;
/// True for a lane whose last jog is a step of a longer command, such as the homing of the wiper.
std::array<plat::Shared<bool>, laneCount> jogsForCommand;
/// True when the last command for the heads' height was given while an error was pending. Such a command
/// lifts the heads away from the cause, so the error must not stop it (see IsLifting).
plat::Shared<bool> isRetreat;
/// The ticket of the last request that has lifted the heads off a fold.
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

[[nodiscard]] plat::Shared<bool>& JogsForCommand(int code) {
  return jogsForCommand[static_cast<std::size_t>(RowOf(code).lane)];
}

/// Claims the lane of a command for the calling thread, for as long as the object lives. The claim fails
/// while another thread holds the lane. A thread can claim a lane that it already holds, as the action of one
/// command may give other commands of the same lane.
class Claim {
 public:
  explicit Claim(int code) : claimant_(ClaimantOf(code)) {
    std::thread::id holder;
    isOutermost_ = claimant_.compare_exchange_strong(holder, std::this_thread::get_id());
    holds_ = isOutermost_ || holder == std::this_thread::get_id();
  }
  ~Claim() {
    if (isOutermost_) claimant_ = std::thread::id();
  }
  Claim(const Claim&) = delete;
  Claim& operator=(const Claim&) = delete;

  /// Returns true when the calling thread holds the lane.
  explicit operator bool() const { return holds_; }
  /// Returns true when the calling thread held the lane already, so that its command is a step of a longer
  /// one.
  [[nodiscard]] bool IsInner() const { return holds_ && !isOutermost_; }

 private:
  std::atomic<std::thread::id>& claimant_;
  bool isOutermost_;  ///< true when this claim has taken the lane, and therefore frees it at its end
  bool holds_;
};

[[nodiscard]] const LaneRow& LaneOf(int code) {
  return RowOf(RowOf(code).lane);
}

/// Returns the event that tells the command's end. Before the first start of the machine no command has such
/// an event.
[[nodiscard]] Completion CompletionOf(int code) {
  return hasEvents ? LaneOf(code).completion() : Completion();
}

[[nodiscard]] bool IsAtRest(int code) {
  const Completion completion = CompletionOf(code);
  return completion.event == nullptr || completion.event->is_set();
}

/// Returns true when the command ends a jog that is requested or runs. Such a command is never rejected,
/// because the axis would otherwise go on jogging after its key was released.
///
/// But a jog that is a step of a longer command is ended only by the thread of that command. Otherwise
/// somebody who lets go of the wiper's button would break off a homing that has taken the wiper over from
/// him.
[[nodiscard]] bool EndsJog(int code, const CommandArguments& arguments) {
  const bool isOfOthers =
      JogsForCommand(code) && IsClaimed(RowOf(code).code) && !IsClaimedByThisThread(RowOf(code).code);
  return RowOf(code).action.IsJog() && RowOf(code).IsEnd(arguments) && (*LaneOf(code).jogs)() && !isOfOthers;
}

[[nodiscard]] bool IsHaltedByKey() {
  return MachineState == MachineStateCode::halt;
}

/// Returns true when an error or the halt key has stopped the machine, and the command takes the heads away
/// from what may hurt them, such as the wiper. Returns false while the machine waits for a homing after an
/// emergency.
[[nodiscard]] bool FreesHeadsAfterError(const CommandRow& command, const CommandArguments& arguments) {
  return command.freesHeads != nullptr && (ErrorEvent().is_set() || IsHaltedByKey()) && CTRL_MayLiftHeads() &&
         command.freesHeads(arguments);
}

/// Gives a command its mandate, for its motions and for the wait for them. Usually that is the caller's
/// mandate, limited to the area of the command's lane. A command that ends a motion, or lifts the heads after
/// an error, needs no mandate of its caller. Such a command gets a mandate that no stop ends, because a
/// second error often follows the first. Only an emergency keeps such a command from lifting the heads.
class CommandScope {
 public:
  CommandScope(const CommandRow& command, const CommandArguments& arguments)
      : needsNone_(command.IsEnd(arguments) || FreesHeadsAfterError(command, arguments)) {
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

/// Returns true when the lane's axes have to wait for a homing, because there was an emergency. Neither the
/// thread that homes the machine nor a feed has to wait, as a feed does not move the carriage.
[[nodiscard]] bool AwaitsHoming(const LaneRow& lane) {
  return !lane.isForFeed && !IsClaimedByThisThread(CMD_MEDIA_FEED) && CTRL_NeedsHoming() &&
         !HomingPermit::IsHeldByThisThread();
}

/// Ends the long functions of a service engineer before somebody else moves carriage, heads or wiper. Returns
/// false when they do not end. Leaves them alone, and returns true, for a command that may begin beside them.
[[nodiscard]] bool EndLongFunctionsFor(const CommandRow& command, const CommandArguments& arguments) {
  return RowOf(command.lane).area != TWFarea::carriage || command.IsEnd(arguments) ||
         FreesHeadsAfterError(command, arguments) || CTRL_EndLongFunctions();
}

/// Waits until the lane's axis stands, if the lane's last command has ended a jog. Otherwise the next command
/// would be rejected while the axis is still slowing down.
void AwaitEndOfJog(int code, const Completion& completion) {
  constexpr int longestEndMs = 3000;
  if (completion.event == nullptr || !ComesToRest(code)) return;
  (void)WaitForAny({completion.event, &ErrorEvent(), &ThePlotter->StoppedEvent()}, longestEndMs);
}

/// Returns true when no interlock forbids the command. Otherwise raises the interlock's error. But when
/// another axis is still in the way of a jog that has waited for a motion, no error is raised: the operator
/// sees what has moved, and can press his button again.
[[nodiscard]] bool PassesInterlocks(const CommandRow& command, const LaneRow& lane, bool hasWaited) {
  if (command.mayBegin != nullptr && !command.mayBegin()) return false;
  const auto obstacle = lane.obstacle != nullptr ? lane.obstacle() : std::nullopt;
  if (obstacle && !(command.action.IsJog() && hasWaited)) std::ignore = Refuse(*obstacle);
  return !obstacle;
}

/// Carries out the action of a command that begins a motion, and returns what the action has answered. Fails
/// when another axis stays in the way of the motion, or an interlock forbids the motion. `hasWaited` tells
/// that the command has already waited for another motion.
[[nodiscard]] Result BeginAction(const CommandRow& command, const LaneRow& lane,
                                 const CommandArguments& arguments, bool hasWaited) {
  const RightOfWay way(command, arguments);
  return way && PassesInterlocks(command, lane, hasWaited || way.HasWaited()) ? command.action(arguments)
                                                                              : Result::failed;
}

/// Begins a command and returns what its action has answered. First ends the long functions and prepares the
/// command, which may take long. Then claims the command's lane, and looks at the caller's mandate and at the
/// interlocks. Returns nothing when the lane is busy or the machine may not be moved now. An interlock that
/// forbids the command makes it fail.
[[nodiscard]] std::optional<Result> Perform(int code, const CommandArguments& arguments) {
  const CommandRow& command = RowOf(code);
  const LaneRow& lane = LaneOf(code);
  // Ending the long functions, preparing the command and waiting for another motion may take long, so the
  // lane is claimed only afterwards.
  const bool isFreeOfLongFunctions = EndLongFunctionsFor(command, arguments);
  const bool isEnd = command.IsEnd(arguments);
  if (!isEnd && command.prepare != nullptr) command.prepare();
  const bool hasWaited = !isEnd && RightOfWay::Await(command, arguments);
  const Completion completion = CompletionOf(code);
  if (!isEnd) AwaitEndOfJog(code, completion);
  const Claim claim(code);
  // Usually the lane has to be free, and its last command over. The end of a jog needs neither, because the
  // axis would otherwise go on. A command without an event is rejected too: the machine has no device for it,
  // or was never started.
  const bool isAccepted =
      completion.event != nullptr && ((claim && completion.event->is_set()) || EndsJog(code, arguments));
  if (!isAccepted) {
    TWFlogger::Printf(ControlLog(), "Rejecting %s already in progress!", CommandName(code));
    return std::nullopt;
  }
  // The mandate is read before CommandScope looks at the errors. So when an error has just ended the mandate,
  // CommandScope sees the error, and may let the heads be lifted.
  const TWFmandate mandate = TWFmandate::Current().For(lane.area);
  const bool hasMandate = mandate.Holds();
  const CommandScope scope(command, arguments);
  const bool isRefused = !scope.NeedsNoMandate() &&
                         (!hasMandate || !isFreeOfLongFunctions || IsHaltedByKey() || AwaitsHoming(lane));
  if (isRefused) {
    // For a thread that has no mandate at all, TellIfMissing writes a line of its own into the log.
    if (!mandate.TellIfMissing(CommandName(code))) {
      TWFlogger::Printf(ControlLog(), "Refusing %s after a stop", CommandName(code));
    }
    // A later wait for this command fails by this result. A rejected command stores no result, because the
    // same command may be under way for somebody else.
    results[code] = Result::failed;
    return std::nullopt;
  }
  TWFlogger::Printf(ControlLog(), "Executing %s", CommandName(code));
  // A stop may have left a note of uncapped heads, to tell the operator. The note is dropped now, because
  // whoever moves carriage or heads also sees to it that the heads are capped.
  if (!scope.NeedsNoMandate() && lane.area == TWFarea::carriage) CTRL_ForgetUncappedHeads();

  if (lane.lastsForItsAction) completion.event->reset();
  // Heads that are moved under a pending error are being lifted, and GiveUp must not stop them.
  if (command.lane == Lane::z) isRetreat = ErrorEvent().is_set();
  // After the end of a jog the next command waits in AwaitEndOfJog until the axis stands.
  ComesToRest(code) = command.action.IsJog() && isEnd;
  // A command that ends a motion waits for no other axis, and no interlock forbids it.
  const Result result = results[code] =
      isEnd ? command.action(arguments) : BeginAction(command, lane, arguments, hasWaited);
  // This is noted only after the action. Before the action has requested the new jog, the lane may still have
  // an older jog, and the release of its button has to end that jog.
  if (command.action.IsJog() && !isEnd && result != Result::failed) JogsForCommand(code) = claim.IsInner();
  if (lane.lastsForItsAction) completion.event->set();
  return result;
}

/// Returns true when a stop, or the end of the cycle, has cut the lane's last command short. Counts only for
/// a lane whose event belongs to no axis, because an axis knows its result itself.
[[nodiscard]] bool WasCutShort(const LaneRow& lane) {
  return !CycleRuns() || (lane.wasStopped != nullptr && lane.wasStopped());
}

/// Returns true when a command whose event is set has succeeded. The first call stores the answer, because
/// the axis may later have the result of another request.
[[nodiscard]] bool HasSucceeded(int code, const Completion& completion) {
  const Result end = completion.axis ? ResultOf(completion.axis) : DoneIf(!WasCutShort(LaneOf(code)));
  Result known = Result::underWay;
  return (results[code].compare_exchange(known, end) ? end : known) == Result::done;
}

/// Returns true when the heads are rising away from what has caused an error, so the error must not stop
/// them. Either the command `code` itself lifts the heads, or LiftHeadsFromFold has begun to lift them during
/// the command. But a lift that would have to wait until the command has found a switch (`looksForSwitch`)
/// does not count. `axis` is the axis of the command.
[[nodiscard]] bool IsLifting(int code, const MachineAxis& axis) {
  return RowOf(code).lane == Lane::z &&
         (isRetreat || (!RowOf(code).looksForSwitch && NewestRequest(axis) == liftFromFold));
}

/// Ends a command whose wait has failed, so that the next command of its lane is accepted. The axis stops
/// too, because a blocked motor would otherwise go on as soon as somebody frees it. But an error does not
/// stop heads that are being lifted away from its cause. With `isTimeout` the wait has ended without an
/// event, and then these heads stop as well.
void GiveUp(int code, const Completion& completion, bool isTimeout) {
  // A command whose event is set has ended by itself meanwhile. The event of CMD_ERROR is the one that a
  // pending error sets, so it must not be set here.
  if (completion.event->is_set() || code == CMD_ERROR) return;
  results[code] = Result::failed;
  const bool mayGoOn = !isTimeout && IsLifting(code, completion.axis);
  if (completion.axis && !mayGoOn) completion.axis.driver->Abandon(completion.axis.index);
  completion.event->set();
}

/// Returns the position of the lane's axis in counts, or 0 for a lane with a fixed time-out.
[[nodiscard]] std::int32_t PositionOf(const LaneRow& lane) {
  return lane.position.counts != nullptr ? lane.position.counts->load() : 0;
}

/// Returns true when the lane's axis has moved on since it was at `start`. The axis is only slow then, and
/// not blocked.
[[nodiscard]] bool HasMovedOn(const LaneRow& lane, std::int32_t start) {
  constexpr double leastWay = 10;  // mm
  if (lane.position.counts == nullptr) return false;
  CTRL_UpdateEncoders();  // a legacy motion unit may tell its positions only when asked
  return std::abs(std::int64_t{PositionOf(lane)} - start) > lane.position.toCounts(leastWay);
}

/// Who waits for a command: the thread that has given the command, or another one. When the time is over, the
/// thread that has given the command also ends it, while for another thread the command goes on.
enum class Waiter { whoGaveIt, another };

/// Waits for the end of a command, for CTRL_WaitPending and CTRL_WaitForOthers. Returns true when the command
/// has succeeded. A wait that fails before the command has ended also gives the command up. But when `waiter`
/// is `another`, the command goes on after a time-out, or when the waiter's mandate was withdrawn. 0
/// `seconds` or less mean no time-out.
[[nodiscard]] bool Await(int code, int seconds, Waiter waiter) {
  // When the control is only simulated, each wait succeeds after 100 ms.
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
  // When the operator lets go of his arrow, this scope ends a wait for belt or carriage, but no other wait.
  const TWFmandate::Scope scope(lane.atLetGo);
  constexpr std::size_t byCommand = 1;  // the place of the command's event among those that are waited for
  std::optional<std::size_t> ending;    // the place of the event that has ended the wait, if any
  for (bool goesOn = true; goesOn;) {
    const std::int32_t start = PositionOf(lane);
    ending = WaitForAny({&ErrorEvent(), completion.event, &ThePlotter->StoppedEvent()},
                        seconds > 0 ? seconds * 1000 : plat::forever);
    // When no event has come in time, an axis that has moved on meanwhile gets the same time once more. But a
    // mandate that is withdrawn also ends the wait without an event, and then there is no more time. A wait
    // for another thread's command never gets more time, because CTRL_WaitForOthers promises a fixed limit.
    goesOn = !ending && waiter == Waiter::whoGaveIt && !TWFmandate::Current().IsWithdrawn() &&
             HasMovedOn(lane, start);
  }
  if (ending == byCommand && HasSucceeded(code, completion)) {
    CTRL_AfterWait(code);  // lets the machine settle, if the command needs that
    TWFlogger::Printf(ControlLog(), "Wait pending %s = DONE", CommandName(code));
    return true;
  }
  TWFlogger::Printf(ControlLog(), "Wait pending %s = %s", CommandName(code), ending ? "ERROR" : "TIMEOUT");
  if (!ending && waiter == Waiter::another) return false;
  // A command that has ended by itself is not given up, because its axis may already belong to another
  // command.
  if (ending != byCommand) GiveUp(code, completion, !ending);
  CTRL_AfterWait(code);
  return false;
}

/// Performs the command that ends the rolls' automatic mode. A caller gives this command only once, so the
/// rolls would stay automatic if it were rejected. Therefore this function first waits for the command that
/// is under way in the same lane, and tries again when another thread was faster. Before the first start of
/// the machine every command is rejected, so there is only one try.
[[nodiscard]] std::optional<Result> PerformPatiently(int code, const CommandArguments& arguments) {
  constexpr int tries = 10, pauseMs = 20;
  for (int i = 1;; ++i) {
    // If the command under way does not end in time, this wait gives it up, so that it is no longer in the
    // way.
    if (!IsAtRest(code)) CTRL_WaitPending(code, usualSeconds);
    const std::optional<Result> result = Perform(code, arguments);
    if (result || !hasEvents || i == tries) return result;
    plat::sleep_ms(pauseMs);
  }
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
  // The waits below go by the mandate of this command. The caller's own may be withdrawn already when the
  // command only ends a motion. Perform makes a scope of its own as well, because `actions::Begin` calls
  // Perform without this function.
  const CommandScope scope(row, arguments);
  const bool waits = (command & commandWait) != 0 || (row.alwaysWaits != nullptr && row.alwaysWaits());
  const bool isPatientEnd = row.secondsToEnd != 0 && row.IsEnd(arguments);
  const std::optional<Result> result =
      isPatientEnd && waits ? PerformPatiently(code, arguments) : Perform(code, arguments);
  if (!result || !waits) return false;
  // A command that has failed already is waited for as well, which lets the machine settle (CTRL_AfterWait).
  return CTRL_WaitPending(code, isPatientEnd ? row.secondsToEnd : row.seconds) && result != Result::failed;
}

bool CTRL_ExecuteWithin(int seconds, MachineCommand code, const CommandArguments& arguments) {
  return ControlSimulation || (Begin(code, arguments) && CTRL_WaitPending(code, seconds));
}

bool CTRL_WaitPending(int code, int seconds) {
  return Await(code, seconds, Waiter::whoGaveIt);
}

bool CTRL_WaitForOthers(int code, int seconds) {
  if (!IsCommand(code)) return false;
  // A command may have to prepare its motion first. For example, the washer goes down before the belt runs
  // back. Until the motion is requested, the lane's event does not show that a command is under way. So this
  // function first waits until no other thread claims the lane.
  constexpr int pollMs = 10;
  const std::int64_t start = plat::ticks_ms();
  const auto isBegun = [code] {
    const std::thread::id claimant = ClaimantOf(code);
    return claimant == std::thread::id() || claimant == std::this_thread::get_id();
  };
  if (!PollUntil(isBegun, pollMs, seconds * 1000)) return false;
  const auto waited = static_cast<int>((plat::ticks_ms() - start) / 1000);
  return Await(code, std::max(seconds - waited, 1), Waiter::another);
}

void CTRL_AfterWait(int code) {
  if (IsCommand(code) && RowOf(code).settle != nullptr) RowOf(code).settle();
}

void CTRL_FillCommandEvents() {
  // `liftFromFold` holds the ticket of the last lift off a fold. The new drivers number their requests from
  // the beginning, so this old ticket could be taken for a new one.
  liftFromFold = 0;
  // Commands that the drivers of the last start have not finished have failed, because the new drivers will
  // never end them.
  for (plat::Shared<Result>& result : results) {
    Result underWay = Result::underWay;
    (void)result.compare_exchange(underWay, Result::failed);
  }
  // The last stop may have left these two events reset, and their lanes would then count as busy.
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

/// Lifts the heads off a fold of the media, at least to the height at which the carriage travels.
void LiftHeadsFromFold() {
  if (!CTRL_MayLiftHeads()) return;
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  // The lift needs a mandate that no error ends. The thread that has run into the fold may have lost its own,
  // and the error of the fold would end a new one.
  const TWFmandate::Scope scope(TWFmandate::Endless().While(CTRL_MayLiftHeads));
  // The drive is not reset first, because the thread that tells of the fold must not wait for a reset.
  TWFauto_Move(noWait, z.driver, z.index, moveAbsolute,
               std::max(AboveWiping(travelHeight), Plotter.ZEncoderPosition.load()), keepValue, keepValue,
               keepValue, keepValue);
  liftFromFold = NewestRequest(z);  // by this ticket IsLifting keeps the fold's error from ending the lift
}

}  // namespace actions
