// The commands that move the carriage (X), the belt (Y) and the heads' height (Z), and what keeps them from
// moving.

#include <algorithm>
#include <cstdlib>
#include <tuple>
#include <utility>

#include "drivers/units/dual_z_axis.h"
#include "frameworklib/core/app.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace actions {

namespace {

/// Returns true when the machine has this axis, and a cycle runs the axis's driver.
[[nodiscard]] bool Serves(const MachineAxis& axis) {
  return axis && axis.driver->IsInCycle();
}

/// Returns true when this machine lowers its heads onto the capping and the wiper. On the oldest machines the
/// capping rises to the heads instead. There the heads travel at their printing height, with nothing in the
/// way.
[[nodiscard]] bool LowersOntoCapping() {
  return !ModelIs(models::withLegacyCapping);
}

[[nodiscard]] bool IsWiperInTheWay() {
  return CTRL_GetStatus(StatusCode::pathFreeOfWiper) == 0;
}

/// Returns the error that names what the heads would hit on their way down to `height`, if anything. `height`
/// is a Z position in encoder counts. Heads that come at most 0.1 mm too low are let pass.
[[nodiscard]] std::optional<MachineError> ObstacleAt(std::int32_t height) {
  if (LowersOntoCapping() && IsWiperInTheWay() && height < AboveWiping(-0.1)) {
    return errorLoweringBlockedByWiper;
  }
  // Only heads that are not above the capping have the belt under them.
  CTRL_UpdateEncoders();
  if (DistanceFromCapping() > XCounts(cappingTolerance) && height < AboveBelt(-0.1)) {
    return errorLoweringBlockedByBelt;
  }
  return std::nullopt;
}

/// Returns the lowest height at which the heads can be when their drive tells this position. Both are in
/// encoder counts.
[[nodiscard]] std::int64_t AtWorst(std::int64_t position) {
  // A drive that was not homed may count from the height at which it was switched on. At worst the heads then
  // stood in the capping, whose position is usually below 0. So they may be lower than the drive tells, by as
  // much as the capping lies below 0.
  const bool isReferenced = CTRL_GetStatus(StatusCode::zReferenced) != 0;
  return isReferenced ? position : position + std::min(Parm("Motion.Carriage.CappingPositionZ").GetInt(), 0);
}

/// Waits until the axis has ended its last move. Whoever waited for that move may have been let go a little
/// before its end (see TWFaxis::moveExtra).
void AwaitLastMove(const MachineAxis& axis) {
  while (axis.State() == axisMoving) {
    if (WaitForAny({&ThePlotter->StoppedEvent()}, 1)) return;
  }
}

/// Returns how high the lower and the higher end of the heads' beam are, in encoder counts. Only the beam of
/// a Corvina has a motor at each end. On other machines both heights are the same.
[[nodiscard]] std::pair<std::int32_t, std::int32_t> EndsOfBeam() {
  const std::int32_t height = Plotter.ZEncoderPosition;  // on a Corvina this is the end of motor 1
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  if (!z || !ModelIs({MachineModel::Corvina})) return {height, height};
  return std::minmax({height, z.driver->axes[DualZaxis::motor2].position.load()});
}

[[nodiscard]] Result UnderWayIf(TWFaxisResult started) {
  return started == axisStarted ? Result::underWay : Result::failed;
}

}  // namespace

// Requests

Result Refuse(MachineError error) {
  TheApp->RaiseErrorText(error, {});
  return Result::failed;
}

Result StartHoming(const MachineAxis& axis) {
  if (!Serves(axis) || !CTRL_WakeDrive(axis)) return Result::failed;
  return UnderWayIf(TWFauto_Home(noWait, axis.driver, axis.index, keepValue, keepValue));
}

Result StartMove(const MachineAxis& axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                 std::int32_t dec, std::int32_t extra) {
  if (!Serves(axis) || !CTRL_WakeDrive(axis)) return Result::failed;
  return UnderWayIf(TWFauto_Move(noWait, axis.driver, axis.index, mode, target, speed, acc, dec, extra));
}

Result SetJog(const MachineAxis& axis, bool on, int direction, std::int32_t speed) {
  if (!Serves(axis) || (on && !CTRL_WakeDrive(axis))) return Result::failed;
  return UnderWayIf(TWFauto_Jog(noWait, axis.driver, axis.index, on, direction, speed, keepValue, keepValue));
}

Result ResultOf(const MachineAxis& axis) {
  if (!Serves(axis)) return Result::failed;
  // `Outcome` returns nothing while a newer request is under way. The newer request has cleared the error of
  // the ended one, so this function can't tell any more whether the ended request has failed. The ended
  // request then counts as a success.
  const int error = axis.driver->Outcome(axis.index).value_or(0);
  // On the VXK family the safety controller halts the drives at each open cover. Such a halt is no fault, so
  // it fails no command there.
  const bool isRoutine =
      ModelIs(models::vxkFamily) && (error == errorDriverHalted || error == errorStoWhilePowered);
  return DoneIf(error == 0 || isRoutine);
}

TWFticket NewestRequest(const MachineAxis& axis) {
  // `own` is other work for which a driver keeps its callers waiting, such as the setting of an encoder.
  constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::torque, TWFmotion::jog,
                                   TWFmotion::own};
  TWFticket newest = 0;
  for (const TWFmotion motion : motions) {
    if (axis) newest = std::max(newest, axis.driver->CurrentRequest(axis.index, motion).ticket);
  }
  return newest;
}

bool Await(const MachineAxis& axis, Result started) {
  const std::shared_ptr<plat::Event> done =
      started == Result::underWay ? axis.driver->DoneEvent(axis.index) : nullptr;
  constexpr std::size_t byAxis = 2;  // the place of `done` among the events that are waited for
  if (done != nullptr && WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent(), done.get()}) != byAxis) {
    axis.driver->Abandon(axis.index);
    return false;
  }
  // The request has ended, so this call only returns its result. It waits only if the axis has just got
  // another request, which resets `done`.
  return AwaitInAnyCase(axis, started);
}

bool AwaitInAnyCase(const MachineAxis& axis, Result started) {
  if (started != Result::underWay) return started == Result::done;
  const std::shared_ptr<plat::Event> done = axis.driver->DoneEvent(axis.index);
  constexpr std::size_t byAxis = 1;  // the place of `done` among the events that are waited for
  return done != nullptr && WaitForAny({&ThePlotter->StoppedEvent(), done.get()}) == byAxis &&
         ResultOf(axis) == Result::done;
}

std::int32_t HeightOfHeads() {
  return EndsOfBeam().first;
}

bool IsLiftTo(std::int32_t height) {
  return height > EndsOfBeam().second;
}

std::optional<MachineError> ObstacleOfCarriage(std::int32_t heads) {
  // On the oldest machines the heads travel at their printing height, with nothing in their way.
  if (!LowersOntoCapping()) return std::nullopt;
  // Without a drive nobody knows the heads' height: they may stand in the capping.
  if (!ThePlotter->ZAxis.IsSet()) return errorXBlockedByZNotReady;
  // With the wiper in the way, the heads have to be at least 0.3 mm above the height of wiping. Wherever the
  // wiper is, heads that are more than 0.4 mm below the level of the belt could hit the belt.
  const std::int64_t lowest = AtWorst(heads);
  if (lowest < AboveWiping(0.3) && IsWiperInTheWay()) return errorWiperEngaged;
  if (lowest < AboveBelt(-0.4)) return errorCarriageBlockedByBelt;
  return std::nullopt;
}

bool RequireReadyZ() {
  const auto isReady = [] { return CTRL_GetStatus(StatusCode::zReady) != 0; };
  if (isReady()) return true;
  // When the drive can't be woken, CTRL_WakeDrive has raised an error itself.
  if (CTRL_WakeDrive(ThePlotter->ZAxis.Axis()) && !isReady()) std::ignore = Refuse(errorXBlockedByZNotReady);
  return isReady();
}

bool RequireKnownWiper() {
  const bool areAtZero = std::abs(std::int64_t{Plotter.ZEncoderPosition}) <= ZCounts(0.3);  // within 0.3 mm
  if (!LowersOntoCapping() || WiperLost == 0 || areAtZero) return true;
  std::ignore = Refuse(errorWiperPositionUnknown);
  return false;
}

bool IsBelow(std::int32_t height) {
  return AtWorst(HeightOfHeads()) < height;
}

std::int64_t DistanceFromCapping() {
  return std::abs(std::int64_t{Plotter.XEncoderPosition} - Parm("Motion.Carriage.CappingPosition").GetInt());
}

bool Jogs(const MachineAxis& axis) {
  return axis.IsJogging() || (axis && axis.driver->CurrentRequest(axis.index, TWFmotion::jog).ticket != 0);
}

// X

Result HomeX(const CommandArguments&) {
  // On the oldest machines nothing is in the way of the heads (see LowersOntoCapping). On all others the
  // wiper has to be away before a homing, however high the heads are. And the heads have to be 0.4 mm above
  // the height of wiping, wherever the wiper is. No error names the height of wiping, so lower heads are
  // refused with the error that the belt is in the way.
  if (LowersOntoCapping()) {
    if (IsWiperInTheWay()) return Refuse(errorWiperEngaged);
    if (IsBelow(AboveWiping(0.4))) return Refuse(errorCarriageBlockedByBelt);
  }
  return StartHoming(ThePlotter->XAxis.Axis());
}

Result JogX(bool on, int direction) {
  const MachineAxis x = ThePlotter->XAxis.Axis();
  if (on) return SetJog(x, true, direction);
  // The carriage has nothing to end when it already stands.
  return Jogs(x) || x.IsBusy() ? SetJog(x, false) : Result::done;
}

Result MoveX(const CommandArguments& arguments) {
  // A caller that gives no ramps gets gentle ones: a fifth of the ramps with which the carriage prints.
  constexpr int gentleRampDivisor = 5;
  auto [position, mode, speed, acceleration, deceleration, extra] = arguments;
  if (acceleration == 0) acceleration = ThePlotter->motion.xAcceleration / gentleRampDivisor;
  if (deceleration == 0) deceleration = ThePlotter->motion.xDeceleration / gentleRampDivisor;

  const MachineAxis x = ThePlotter->XAxis.Axis();
  // A servo drive can take over the target of a newer move while a move still runs. The last move would then
  // never reach its own target, so it has to end first.
  AwaitLastMove(x);
  // The axis may still jog, or its drive may show a fault. That is only logged, because StartMove resets the
  // drive, and the new move ends the jog.
  if (const TWFaxisState state = x.State(); state != axisIdle) {
    TWFlogger::Printf(ControlLog(), "CMD_X_POSITION GetState=%d", state);
  }
  return StartMove(x, mode, position, speed, acceleration, deceleration, extra);
}

// Y

Result MoveY(const CommandArguments& arguments) {
  // With this parameter a test prints while the media stands.
  if (Parm("TestWithoutFeeding").IsOn()) return Result::done;
  const int position = arguments[0], mode = arguments[1], speed = arguments[2], extra = arguments[3];
  const MachineAxis y = ThePlotter->YAxis.Axis();
  AwaitLastMove(y);
  const std::int64_t way = mode == moveAbsolute ? y.Words().Way(y.Words().position, position) : position;
  if (way < 0 && !LowerWasher()) return Result::failed;
  // The washer's brushes stop at the end of a feed and in a pause. They turn again before the belt moves.
  if (ModelIs(models::withWasher)) ResumeBrushes();
  return StartMove(y, mode, position, speed, keepValue, keepValue, extra);
}

// Z

Result HomeZ(const CommandArguments& arguments) {
  // Heads that have their reference need no homing, unless the caller insists on one.
  const bool isForced = arguments[0] != 0;
  if (!isForced && CTRL_GetStatus(StatusCode::zReferenced) != 0 && CTRL_GetStatus(StatusCode::zReady) != 0) {
    return Result::done;
  }
  return StartHoming(ThePlotter->ZAxis.Axis());
}

Result JogZ(bool on, int goesDown) {
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  if (on) return SetJog(z, true, goesDown != 0 ? directionReverse : directionForward);
  // The heads have nothing to end when they already stand.
  return Jogs(z) || z.IsBusy() ? SetJog(z, false) : Result::done;
}

Result MoveZ(const CommandArguments& arguments) {
  // All callers ask for an absolute move, so `height` is a position. The checks below rely on that.
  const int height = arguments[0], mode = arguments[1];
  // The panel has a keypad by which the operator corrects the heights of wiper and belt. This keypad asks for
  // no check, because the check would use these heights.
  const bool isUnchecked = arguments[2] != 0;
  // While nobody knows where the wiper is, the heads may go only to height 0, where they clear it.
  if (LowersOntoCapping() && WiperLost != 0 && height != 0) {
    // While an error is pending, this refusal raises no second one. The refusal often follows from the
    // pending error: when the wiper fails, whoever was using the wiper tries to lift the heads.
    return ErrorEvent().is_set() ? Result::failed : Refuse(errorWiperPositionUnknown);
  }
  if (const auto obstacle = isUnchecked ? std::nullopt : ObstacleAt(height)) return Refuse(*obstacle);
  return StartMove(ThePlotter->ZAxis.Axis(), mode, height);
}

}  // namespace actions
