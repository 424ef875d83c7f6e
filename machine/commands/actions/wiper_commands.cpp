// The wiper, which cleans the nozzles of the heads. It is moved by a board of its own, or by a task or a
// legacy unit that reads its requests.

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

// How high the heads have to stand for the wiper to move, in mm above the height of wiping.
constexpr double heightToTurnFreely = 1;  ///< for a homing or a jog of the wiper
constexpr double heightToPass = 0.3;      ///< for its way to the start, or down
constexpr double heightToStroke = -0.3;   ///< for the stroke that wipes
constexpr double vx3HeightToTurn = -1;    ///< for the whole turn that wipes on the VX3

/// Moves the heads to `mm` above the height of wiping, and waits until they are there.
[[nodiscard]] bool MoveHeadsTo(double mm) {
  return CTRL_Execute(CMD_Z_POSITION | commandWait, AboveWiping(mm));
}

[[nodiscard]] bool MoveWiperTo(WiperTarget target) {
  return CTRL_Execute(CMD_WIPER_MOVETO | commandWait, target);
}

/// Asks the task or the legacy unit that moves a wiper without a board. `request` is one of its words.
/// Whoever carries the request out clears the word and sets the wiper's event.
[[nodiscard]] Result Request(TWFflag& request) {
  // Without any of these drivers nobody would carry the request out.
  if (!CycleRuns() || !(ThePlotter->MotionDrv.IsSet() || ThePlotter->WiperDrv.IsSet())) return Result::failed;
  WiperMandate.set(TWFmandate::Current());
  WiperEvent()->reset();
  request = 1;
  return Result::underWay;
}

/// Moves a wiper that has a board of its own. `target` is a WiperTarget.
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

/// Moves a wiper without a board. `target` is a WiperTarget.
Result MoveByRequest(int target) {
  double leastHeight = target == wiperEnd ? heightToStroke : heightToPass;
  if (target != wiperStart && target != wiperEnd) {
    // A wiper that knows only two positions is down when it is at the end of its stroke.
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

/// Jogs the wiper until it is at its home switch. Returns false when it has not got there.
[[nodiscard]] bool JogToHomeSwitch() {
  if (!Begin(CMD_WIPER_JOG, {1})) return false;
  const bool hasArrived = PollUntil([] { return Plotter.wiper.home != 0; }, 1, usualSeconds * 1000);
  return CTRL_Execute(CMD_WIPER_JOG | commandWait, 0) && hasArrived;
}

/// Wipes the heads on a VX3, where the wiper makes one whole turn under them.
[[nodiscard]] bool WipeByTurn() {
  // A wiper that stands somewhere on its way is first turned home, while the heads are out of its reach.
  if (Plotter.wiper.home == 0 && !(MoveHeadsTo(2) && MoveWiperTo(wiperDown))) return false;
  if (!MoveHeadsTo(0)) return false;
  if (MoveWiperTo(wiperDown)) return true;
  (void)MoveHeadsTo(travelHeight);  // heads are not left on a wiper that has failed
  return false;
}

/// Wipes the heads on the oldest machines with the newest capping station, which carries the wiper up to the
/// heads. However the wiping ends, the station goes down again and the wiper back to its start.
[[nodiscard]] bool WipeByStation() {
  const bool hasWiped = CTRL_SetCapping(cappingOpen) && MoveWiperTo(wiperStart) &&
                        CTRL_SetCapping(cappingCloseUnchecked) && MoveWiperTo(wiperEnd);
  const bool opens = Begin(CMD_SET_CAPPING, {cappingOpen});
  CTRL_Delay(800);  // the station sinks a little before the wiper goes back
  const bool isBack = MoveWiperTo(wiperStart);
  return CTRL_WaitPending(CMD_SET_CAPPING, plat::forever) && hasWiped && opens && isBack;
}

/// Wipes the heads on all other machines. The heads come down onto the wiper, which then moves along under
/// them. They are lifted again even after a stroke that has failed.
[[nodiscard]] bool WipeByStroke() {
  CTRL_WaitPending(CMD_WIPER_MOVETO, usualSeconds);  // the wiper may still be on an earlier way
  if (!(MoveHeadsTo(travelHeight) && MoveWiperTo(wiperStart) && MoveHeadsTo(0))) return false;
  const bool hasWiped = MoveWiperTo(wiperEnd);
  return MoveHeadsTo(travelHeight) && hasWiped && MoveWiperTo(wiperDown);
}

}  // namespace

bool WiperJogs() {
  if (ModelIs(models::withWiperDriver)) return Jogs(ThePlotter->WiperDrv.Axis());
  // The wiper's task on the VX3 also sets `jog` to carry out a move. So `jog` alone does not tell of a jog.
  return Plotter.wiper.jog != 0 && Plotter.wiper.moveRequest == 0;
}

Result Wipe(const CommandArguments&) {
  if (ModelIs(models::vx3Family)) return DoneIf(WipeByTurn());
  if (!ModelIs(models::withLegacyCapping)) return DoneIf(WipeByStroke());
  if (Parm("InkSupply.Cleaning.CappingType").GetInt() >= cappingRevision20) return DoneIf(WipeByStation());
  // The other stations of the oldest machines carry out a whole wiping by themselves.
  return Request(Plotter.motionUnit.wiperCycleRequest);
}

Result HomeWiper(const CommandArguments&) {
  constexpr std::int32_t restPosition = -2000;  // where a wiper of the VX4 family rests, in encoder counts
  const MachineAxis wiper = ThePlotter->WiperDrv.Axis();
  if (!wiper) return Result::done;
  if (IsBelow(AboveWiping(heightToTurnFreely))) return Refuse(errorWiperBlockedByCarriage);

  if (Plotter.wiper.home == 0 && !JogToHomeSwitch()) return Result::failed;
  if (!Await(wiper, StartHoming(wiper))) return Result::failed;
  CTRL_Delay(800);  // lets the wiper settle
  return DoneIf(!ModelIs(models::vx4Family) || Await(wiper, StartMove(wiper, moveAbsolute, restPosition)));
}

Result JogWiper(bool on, int /*direction*/) {
  // The end of a jog that runs is never refused.
  if ((on || !WiperJogs()) && IsBelow(AboveWiping(heightToTurnFreely))) {
    return Refuse(errorWiperBlockedByCarriage);
  }
  // The wiper wipes in reverse, and is jogged in the same direction.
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
