// Accepting a command and waiting for it. What each one does stands with its subject; see actions.h.

#include "machine/commands/commands.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <thread>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/drive_reset.h"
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

/// The commands of one lane share their event, and only one of them is under way at a time.
enum class Lane { error, feed, x, y, z, capping, washer, wiper, rollMode, diameters, none };

struct Command {
  Lane lane;
  Result (*action)(const CommandArguments&);
  int seconds = usualSeconds;
};

Result Nothing(const CommandArguments&) {
  return Result::done;
}

constexpr int slowAxisSeconds = 45, rollsToManualSeconds = 3;
constexpr Command commands[] = {
    {Lane::error, Nothing},                // CMD_ERROR
    {Lane::feed, FeedMedia},               // CMD_MEDIA_FEED
    {Lane::x, HomeX, slowAxisSeconds},     // CMD_X_HOME
    {Lane::x, JogX},                       // CMD_X_JOG
    {Lane::x, MoveX},                      // CMD_X_POSITION
    {Lane::y, Nothing},                    // CMD_Y_HOME
    {Lane::y, MoveY},                      // CMD_Y_POSITION
    {Lane::z, HomeZ, slowAxisSeconds},     // CMD_Z_HOME
    {Lane::z, JogZ},                       // CMD_Z_JOG
    {Lane::z, MoveZ, slowAxisSeconds},     // CMD_Z_POSITION
    {Lane::capping, SetCapping},           // CMD_SET_CAPPING
    {Lane::washer, MoveWasher},            // CMD_WASHER
    {Lane::wiper, Wipe},                   // CMD_WIPING
    {Lane::wiper, HomeWiper},              // CMD_WIPER_HOME
    {Lane::wiper, JogWiper},               // CMD_WIPER_JOG
    {Lane::wiper, MoveWiper},              // CMD_WIPER_MOVETO
    {Lane::none, Nothing},                 // CMD_U_JOG
    {Lane::none, Nothing},                 // CMD_U_MOVE
    {Lane::none, Nothing},                 // CMD_W_JOG
    {Lane::none, Nothing},                 // CMD_W_MOVE
    {Lane::rollMode, SetRollMode},         // CMD_UW_SETOPMODE
    {Lane::diameters, FindRollDiameters},  // CMD_UW_FIND_DIAMETERS
};
static_assert(std::size(commands) == commandCount);

plat::Event feedEvent(plat::Event::Reset::manual, true);
plat::Event diametersEvent(plat::Event::Reset::manual, true);

plat::Shared<bool> hasEvents;  ///< the machine was started once
std::array<plat::Shared<Result>, commandCount> results;
constexpr std::size_t lanes = static_cast<std::size_t>(Lane::none) + 1;
std::array<std::atomic<std::thread::id>, lanes> claimants;
std::array<plat::Shared<bool>, lanes> comesToRest;  ///< the last command has ended a jog
/// The last command for the heads' height was given while an error was pending.
plat::Shared<bool> isRetreat;
/// The last request that has lifted the heads off a fold.
plat::Shared<TWFticket> liftFromFold;

[[nodiscard]] bool IsCommand(int code) {
  return code >= 0 && code < commandCount;
}

[[nodiscard]] std::atomic<std::thread::id>& ClaimantOf(int code) {
  return claimants[static_cast<std::size_t>(commands[code].lane)];
}

[[nodiscard]] plat::Shared<bool>& ComesToRest(int code) {
  return comesToRest[static_cast<std::size_t>(commands[code].lane)];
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

/// How a command tells its end.
struct Completion {
  plat::Event* event = nullptr;  ///< null: the machine has nothing that could carry the command out
  MachineAxis axis = {};         ///< whose event it is, if any; keeps it alive over a restart
};

[[nodiscard]] Completion CompletionOf(const DriverSlot& slot) {
  const MachineAxis axis = slot.Axis();
  return {axis ? axis.driver->DoneEvent(axis.index).get() : nullptr, axis};
}

[[nodiscard]] Completion CompletionOf(int code) {
  if (!hasEvents) return {};
  switch (commands[code].lane) {
    case Lane::error:
      return {&ErrorEvent()};
    case Lane::feed:
      return {&feedEvent};
    case Lane::x:
      return CompletionOf(ThePlotter->XAxis);
    case Lane::y:
      return CompletionOf(ThePlotter->YAxis);
    case Lane::z:
      return CompletionOf(ThePlotter->ZAxis);
    case Lane::capping:
      return {&CappingEvent()};
    case Lane::washer:
      return CompletionOf(ThePlotter->WasherDrv);
    case Lane::wiper:
      return {WiperEvent().get(),
              ModelIs(models::withWiperDriver) ? ThePlotter->WiperDrv.Axis() : MachineAxis()};
    case Lane::rollMode:
      return {&RollModeEvent()};
    case Lane::diameters:
      return {&diametersEvent};
    case Lane::none:
      break;
  }
  return {};
}

/// Neither a running command nor an interlock may keep an axis jogging after its key was released.
[[nodiscard]] bool EndsJog(int code, const CommandArguments& arguments) {
  if (arguments[0] != 0) return false;
  return (code == CMD_X_JOG && Jogs(ThePlotter->XAxis.Axis())) ||
         (code == CMD_Z_JOG && Jogs(ThePlotter->ZAxis.Axis())) || (code == CMD_WIPER_JOG && WiperJogs());
}

/// What ends a motion, or clears the way for one, needs no mandate.
[[nodiscard]] bool IsEnd(int code, const CommandArguments& arguments) {
  switch (code) {
    case CMD_MEDIA_FEED:
    case CMD_X_JOG:
    case CMD_Z_JOG:
    case CMD_WIPER_JOG:
    case CMD_WASHER:
    case CMD_UW_SETOPMODE:
      return arguments[0] == 0;
    default:
      return false;
  }
}

/// What has to be stopped for a command not to begin. Before a feed or a washer's rise every cover counts.
[[nodiscard]] TWFarea AreaOf(int code) {
  switch (commands[code].lane) {
    case Lane::x:
    case Lane::z:
    case Lane::capping:
    case Lane::wiper:
      return TWFarea::carriage;
    case Lane::y:
    case Lane::rollMode:
    case Lane::diameters:
      return TWFarea::media;
    default:
      return TWFarea::all;
  }
}

[[nodiscard]] bool IsHaltedByKey() {
  return MachineState == MachineStateCode::halt;
}

/// An error or the halt key may have come while the heads were at the wiper. On the oldest machines the
/// capping station carries it up to them; heads that the station caps stay capped.
[[nodiscard]] bool LiftsHeadsAfterError(int code, const CommandArguments& arguments) {
  if (!(ErrorEvent().is_set() || IsHaltedByKey()) || !CTRL_MayLiftHeads()) return false;
  if (code == CMD_SET_CAPPING) {
    return arguments[0] == cappingOpen && ModelIs(models::withLegacyCapping) &&
           ClaimantOf(CMD_WIPING) == std::this_thread::get_id();
  }
  const std::int32_t height = arguments[0];
  return code == CMD_Z_POSITION && (height > Plotter.ZEncoderPosition || (height == 0 && WiperLost != 0));
}

/// What a command moves, and waits for, has its caller's mandate for that area. One that needs none has its
/// own, so that a stop does not cut it short: errors seldom come alone. The heads are not lifted after an
/// emergency.
class CommandScope {
 public:
  CommandScope(int code, const CommandArguments& arguments)
      : needsNone_(IsEnd(code, arguments) || LiftsHeadsAfterError(code, arguments)) {
    if (!needsNone_) {
      scope_.emplace(AreaOf(code));
    } else if (IsEnd(code, arguments)) {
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

/// After an emergency the belt and its rolls move for a feed, and all else for a homing.
[[nodiscard]] bool AwaitsHoming(int code) {
  const bool isFeed = code == CMD_MEDIA_FEED || code == CMD_UW_SETOPMODE ||
                      ClaimantOf(CMD_MEDIA_FEED) == std::this_thread::get_id();
  return !isFeed && CTRL_NeedsHoming() && !HomingPermit::IsHeldByThisThread();
}

/// A long function of the service engineer's ends before anybody else moves the carriage or the heads.
[[nodiscard]] bool HasWayFree(int code, const CommandArguments& arguments) {
  return AreaOf(code) != TWFarea::carriage || IsEnd(code, arguments) ||
         LiftsHeadsAfterError(code, arguments) || CTRL_EndLongFunctions();
}

/// An axis whose key was released still slows down for a moment. What is asked of it then comes after that.
void AwaitEndOfJog(int code, const Completion& completion) {
  constexpr int longestEndMs = 3000;
  if (completion.event == nullptr || !ComesToRest(code)) return;
  (void)WaitForAny({completion.event, &ErrorEvent(), &ThePlotter->StoppedEvent()}, longestEndMs);
}

/// None when the command is rejected.
[[nodiscard]] std::optional<Result> Perform(int code, const CommandArguments& arguments) {
  const bool isFree = HasWayFree(code, arguments);
  if (code == CMD_UW_SETOPMODE && !IsEnd(code, arguments)) CTRL_WakeRolls();  // before it takes the lane
  const Completion completion = CompletionOf(code);
  if (!IsEnd(code, arguments)) AwaitEndOfJog(code, completion);
  const Claim claim(code);
  if (completion.event == nullptr || !((claim && completion.event->is_set()) || EndsJog(code, arguments))) {
    TWFlogger::Printf(ControlLog(), "Rejecting %s already in progress!", CommandName(code));
    return std::nullopt;
  }
  // First: an error shows before it ends the mandates.
  const TWFmandate mandate = TWFmandate::Current().For(AreaOf(code));
  const bool hasMandate = mandate.Holds();
  const CommandScope scope(code, arguments);
  if (!scope.NeedsNoMandate() && (!hasMandate || !isFree || IsHaltedByKey() || AwaitsHoming(code))) {
    if (!mandate.TellIfMissing(CommandName(code))) {
      TWFlogger::Printf(ControlLog(), "Refusing %s after a stop", CommandName(code));
    }
    results[code] = Result::failed;
    return std::nullopt;
  }
  TWFlogger::Printf(ControlLog(), "Executing %s", CommandName(code));
  if (!scope.NeedsNoMandate() && AreaOf(code) == TWFarea::carriage) CTRL_ForgetUncappedHeads();

  // These are over with their actions. All other events are reset by the requests that the actions make.
  const bool lastsForItsAction = code == CMD_MEDIA_FEED || code == CMD_UW_FIND_DIAMETERS;
  if (lastsForItsAction) completion.event->reset();
  if (commands[code].lane == Lane::z) isRetreat = ErrorEvent().is_set();
  const bool isJog = code == CMD_X_JOG || code == CMD_Z_JOG || code == CMD_WIPER_JOG;
  ComesToRest(code) = isJog && arguments[0] == 0;
  const Result result = results[code] = commands[code].action(arguments);
  if (lastsForItsAction) completion.event->set();
  return result;
}

[[nodiscard]] bool AlwaysWaits(int code) {
  return code == CMD_WIPING || (code == CMD_SET_CAPPING && !ModelIs(models::withLegacyCapping));
}

[[nodiscard]] bool HasNothingToWaitFor(int code) {
  switch (code) {
    case CMD_Y_POSITION:
      return Parm("TestWithoutFeeding").IsOn();
    case CMD_Z_POSITION:
      return MotionOff;
    case CMD_WASHER:
      return !ModelIs(models::withWasher) || (ModelIs(models::vxkFamily) && !ThePlotter->WasherDrv.IsSet());
    default:
      return false;
  }
}

/// Of a command that no driver's axis tells the end of.
[[nodiscard]] bool WasCutShort(int code) {
  return !CycleRuns() || (commands[code].lane == Lane::wiper && !WiperMandate.get().Holds());
}

/// Of a command whose event is set. It stays, whatever is asked of the axis later.
[[nodiscard]] bool HasSucceeded(int code, const Completion& completion) {
  const Result end = completion.axis ? ResultOf(completion.axis) : DoneIf(!WasCutShort(code));
  Result known = Result::underWay;
  return (results[code].compare_exchange(known, end) ? end : known) == Result::done;
}

/// Errors do not stop the heads on their way up from what has caused them.
[[nodiscard]] bool IsLifting(int code, const MachineAxis& axis) {
  if (commands[code].lane != Lane::z) return false;
  // A search for the home switch would go on before the lift.
  return isRetreat || (code != CMD_Z_HOME && NewestRequest(axis) == liftFromFold);
}

/// The next command of its lane is accepted, although this one has not ended. The axis stops, and does not go
/// on later when somebody frees it.
void GiveUp(int code, const Completion& completion, bool isTimeout) {
  if (completion.event->is_set() || code == CMD_ERROR) return;
  results[code] = Result::failed;
  const bool mayGoOn = !isTimeout && IsLifting(code, completion.axis);
  if (completion.axis && !mayGoOn) completion.axis.driver->Abandon(completion.axis.index);
  completion.event->set();
}

/// Of carriage or belt, in counts; 0 for all else.
[[nodiscard]] std::int32_t PositionOf(int code) {
  const Lane lane = commands[code].lane;
  if (lane != Lane::x && lane != Lane::y) return 0;
  return lane == Lane::x ? Plotter.XEncoderPosition : Plotter.YEncoderPosition;
}

/// A carriage or belt that is only slow is not blocked: the time begins anew for as long as it gets on.
[[nodiscard]] bool GetsOn(int code, std::int32_t since) {
  constexpr double leastWay = 10;  // mm
  CTRL_UpdateEncoders();
  const std::int64_t way = std::abs(std::int64_t{PositionOf(code)} - since);
  return way > (commands[code].lane == Lane::x ? XCounts(leastWay) : YCounts(leastWay));
}

/// Belt and carriage move only for as long as the operator holds their arrow; all else prepares that.
[[nodiscard]] TWFletGo AtLetGo(int code) {
  const Lane lane = commands[code].lane;
  return lane == Lane::x || lane == Lane::y ? TWFletGo::stops : TWFletGo::arrives;
}

enum class Waiter { whoGaveIt, another };

[[nodiscard]] bool Await(int code, int seconds, Waiter waiter) {
  if (ControlSimulation) {
    CTRL_Delay(100);
    return true;
  }
  if (!IsCommand(code)) return false;
  if (HasNothingToWaitFor(code)) return true;
  const Completion completion = CompletionOf(code);
  if (completion.event == nullptr) return false;

  TWFlogger::Printf(ControlLog(), "Wait pending %s", CommandName(code));
  const TWFmandate::Scope scope(AtLetGo(code));
  constexpr std::size_t byCommand = 1;
  std::optional<std::size_t> ending;
  for (bool goesOn = true; goesOn;) {
    const std::int32_t start = PositionOf(code);
    ending = WaitForAny({&ErrorEvent(), completion.event, &ThePlotter->StoppedEvent()},
                        seconds > 0 ? seconds * 1000 : plat::forever);
    goesOn =
        !ending && waiter == Waiter::whoGaveIt && !TWFmandate::Current().IsWithdrawn() && GetsOn(code, start);
  }
  if (ending == byCommand && HasSucceeded(code, completion)) {
    CTRL_AfterWait(code);
    TWFlogger::Printf(ControlLog(), "Wait pending %s = DONE", CommandName(code));
    return true;
  }
  TWFlogger::Printf(ControlLog(), "Wait pending %s = %s", CommandName(code), ending ? "ERROR" : "TIMEOUT");
  if (!ending && waiter == Waiter::another) return false;
  // After one that has ended by itself the axis may already be another command's.
  if (ending != byCommand) GiveUp(code, completion, !ending);
  CTRL_AfterWait(code);
  return false;
}

void SettleAfterXHoming() {
  if (const MachineAxis x = ThePlotter->XAxis.Axis(); x.Words().refDone != 0) {
    x->currentLimit = 0;
    if (UvMachine) {
      Plotter.inkUnit.resetEncoder = 1;
      CTRL_Delay(100);
      Plotter.inkUnit.resetEncoder = 0;
    }
  }
  CTRL_Delay(500);
}

/// The thresholds of the fold sensors depend on the height.
void SettleAtHeight(int milliseconds) {
  CTRL_Delay(milliseconds);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

}  // namespace

bool CTRL_HasLostWiper() {
  return WiperLost != 0 && !ModelIs(models::withLegacyCapping);
}

bool CTRL_Execute(int command, const CommandArguments& arguments) {
  if (ControlSimulation) return true;
  const int code = command & commandCodeMask;
  if (!IsCommand(code)) return false;

  const CommandScope scope(code, arguments);
  const bool waits = (command & commandWait) != 0 || AlwaysWaits(code);
  const bool freesRolls = code == CMD_UW_SETOPMODE && arguments[0] == rollsManual;
  // Nobody gives them back twice, so a change that is still under way must not reject it.
  if (freesRolls && waits && !RollModeEvent().is_set()) CTRL_WaitPending(code, usualSeconds);

  const std::optional<Result> result = Perform(code, arguments);
  if (!result || !waits) return false;
  return CTRL_WaitPending(code, freesRolls ? rollsToManualSeconds : commands[code].seconds) &&
         result != Result::failed;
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
  if (code == CMD_X_HOME) SettleAfterXHoming();
  if (code == CMD_Z_HOME) SettleAtHeight(500);
  if (code == CMD_Z_JOG || code == CMD_Z_POSITION) SettleAtHeight(100);
  if (code == CMD_SET_CAPPING && ModelIs(models::withLegacyCapping)) CTRL_Delay(300);
}

void CTRL_FillCommandEvents() {
  liftFromFold = 0;  // tickets begin anew
  // What the drivers of the last start had begun is not ended by those of this one.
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

void LiftHeadsFromFold() {
  if (!CTRL_MayLiftHeads()) return;
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  // Whoever ran into it may have no mandate any more, and the error ends those of this moment.
  const TWFmandate::Scope scope(TWFmandate::Endless().While(CTRL_MayLiftHeads));
  // Without a reset, for which the thread that tells of the fold can't wait.
  TWFauto_Move(noWait, z.driver, z.index, moveAbsolute,
               std::max(AboveWiping(travelHeight), Plotter.ZEncoderPosition.load()), keepValue, keepValue,
               keepValue, keepValue);
  liftFromFold = NewestRequest(z);
}

}  // namespace actions
