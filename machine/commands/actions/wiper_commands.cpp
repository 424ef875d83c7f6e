// The wiper: moved by a board of its own, or by the task or the legacy unit that reads its request.

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/waits.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/capping_type.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/wiper_request.h"

namespace actions {

namespace {

/// Heights above that of wiping, in mm, which the carriage needs for the wiper to move.
constexpr double heightToTurnFreely = 1, heightToPass = 0.3, heightToStroke = -0.3, vx3HeightToTurn = -1;

[[nodiscard]] bool LiftTo(double mm) {
  return CTRL_Execute(CMD_Z_POSITION | commandWait, AboveWiping(mm));
}

[[nodiscard]] bool MoveTo(WiperTarget target) {
  return CTRL_Execute(CMD_WIPER_MOVETO | commandWait, target);
}

/// Moves a wiper without a board. Whoever carries the request out clears it and sets the event.
[[nodiscard]] Result Request(TWFflag& request) {
  if (!CycleRuns() || !(ThePlotter->MotionDrv.IsSet() || ThePlotter->WiperDrv.IsSet())) return Result::failed;
  WiperMandate.set(TWFmandate::Current());
  WiperEvent()->reset();
  request = 1;
  return Result::underWay;
}

Result MoveByBoard(int target) {
  if (target < wiperDown || target > wiperTwiceDown) return Result::failed;
  if (IsBelow(AboveWiping(target == wiperEnd ? heightToStroke : heightToPass))) {
    return Refuse(errorWiperBlockedByCarriage);
  }
  const auto& wiper = Plotter.wiper;
  const struct {
    std::int32_t position, speed;
  } moves[] = {
      {wiper.downPos, wiper.toDownSpeed},      // wiperDown
      {wiper.startPos, wiper.toStartSpeed},    // wiperStart
      {wiper.endPos, wiper.toEndSpeed},        // wiperEnd
      {2 * wiper.downPos, wiper.toDownSpeed},  // wiperTwiceDown
  };
  return StartMove(ThePlotter->WiperDrv.Axis(), moveAbsolute, moves[target].position, moves[target].speed);
}

Result MoveByRequest(int target) {
  double leastHeight = target == wiperEnd ? heightToStroke : heightToPass;
  if (target != wiperStart && target != wiperEnd) {
    // A wiper with two positions is down at the end of its stroke.
    target = ModelIs(models::withTwoPositionWiper) ? wiperEnd : wiperDown;
    if (ModelIs(models::vx3Family)) leastHeight = vx3HeightToTurn;
  }
  if (!ModelIs(models::withLegacyCapping)) {
    CTRL_UpdateEncoders();
    if (IsBelow(AboveWiping(leastHeight))) return Refuse(errorWiperBlockedByCarriage);
  }
  Plotter.wiper.moveTarget = target;
  return Request(Plotter.wiper.moveRequest);
}

[[nodiscard]] bool JogToHomeSwitch() {
  if (!Begin(CMD_WIPER_JOG, {1})) return false;
  const bool hasArrived = PollUntil([] { return Plotter.wiper.home != 0; }, 1, usualSeconds * 1000);
  return CTRL_Execute(CMD_WIPER_JOG | commandWait, 0) && hasArrived;
}

/// The wiper makes one whole turn under the heads.
[[nodiscard]] bool WipeByTurn() {
  if (Plotter.wiper.home == 0 && !(LiftTo(2) && MoveTo(wiperDown))) return false;
  if (!LiftTo(0)) return false;
  if (MoveTo(wiperDown)) return true;
  (void)LiftTo(travelHeight);
  return false;
}

/// The capping station carries the wiper up to the heads.
[[nodiscard]] bool WipeByStation() {
  const bool hasWiped = CTRL_SetCapping(cappingOpen) && MoveTo(wiperStart) &&
                        CTRL_SetCapping(cappingCloseUnchecked) && MoveTo(wiperEnd);
  const bool opens = Begin(CMD_SET_CAPPING, {cappingOpen});
  CTRL_Delay(800);
  const bool isBack = MoveTo(wiperStart);
  return CTRL_WaitPending(CMD_SET_CAPPING, plat::forever) && hasWiped && opens && isBack;
}

/// The carriage comes down onto the wiper, and is lifted again even after a stroke that failed.
[[nodiscard]] bool WipeByStroke() {
  CTRL_WaitPending(CMD_WIPER_MOVETO, usualSeconds);
  if (!(LiftTo(travelHeight) && MoveTo(wiperStart) && LiftTo(0))) return false;
  const bool hasWiped = MoveTo(wiperEnd);
  return LiftTo(travelHeight) && hasWiped && MoveTo(wiperDown);
}

}  // namespace

bool WiperJogs() {
  if (ModelIs(models::withWiperDriver)) return Jogs(ThePlotter->WiperDrv.Axis());
  // The wiper's task uses the same output for the moves that are requested of it.
  return Plotter.wiper.jog != 0 && Plotter.wiper.moveRequest == 0;
}

Result Wipe(const CommandArguments&) {
  if (ModelIs(models::vx3Family)) return DoneIf(WipeByTurn());
  if (!ModelIs(models::withLegacyCapping)) return DoneIf(WipeByStroke());
  if (Parm("InkSupply.Cleaning.CappingType").GetInt() >= cappingRevision20) return DoneIf(WipeByStation());
  return Request(Plotter.motionUnit.wiperCycleRequest);
}

Result HomeWiper(const CommandArguments&) {
  constexpr std::int32_t restPosition = -2000;
  const MachineAxis wiper = ThePlotter->WiperDrv.Axis();
  if (!wiper) return Result::done;
  if (IsBelow(AboveWiping(heightToTurnFreely))) return Refuse(errorWiperBlockedByCarriage);

  if (Plotter.wiper.home == 0 && !JogToHomeSwitch()) return Result::failed;
  if (!Await(wiper, StartHoming(wiper))) return Result::failed;
  CTRL_Delay(800);
  return DoneIf(!ModelIs(models::vx4Family) || Await(wiper, StartMove(wiper, moveAbsolute, restPosition)));
}

Result JogWiper(bool on, int /*direction*/) {
  if ((on || !WiperJogs()) && IsBelow(AboveWiping(heightToTurnFreely))) {
    return Refuse(errorWiperBlockedByCarriage);
  }
  if (ModelIs(models::withWiperDriver)) {
    return SetJog(ThePlotter->WiperDrv.Axis(), on, directionReverse, ThePlotter->wiper.jogSpeed);
  }
  if (on && !CycleRuns()) return Result::failed;
  Plotter.wiper.jog = on;
  return Result::done;
}

Result MoveWiper(const CommandArguments& arguments) {
  return ModelIs(models::withWiperDriver) ? MoveByBoard(arguments[0]) : MoveByRequest(arguments[0]);
}

}  // namespace actions
