// The commands of the wiper, which cleans the nozzles of the heads. Some wipers are moved by a board of their
// own. For all others these functions set words, which a task, a legacy unit or a relay obeys.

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

// How high the heads have to stand at least for the wiper to move, in mm above the height of wiping. Where
// the number is below 0, the heads may stand a little lower than that height.
constexpr double heightToTurnFreely = 1;  ///< for a homing or a jog of the wiper
constexpr double heightToPass = 0.3;      ///< for the wiper's way to its start, or down
constexpr double heightToStroke = -0.3;   ///< for the stroke that wipes
constexpr double vx3HeightToTurn = -1;    ///< for the whole turn that wipes on the VX3

/// Moves the heads to `mm` above the height of wiping, and waits until they are there.
[[nodiscard]] bool MoveHeadsTo(double mm) {
  return CTRL_Execute(CMD_Z_POSITION | commandWait, AboveWiping(mm));
}

[[nodiscard]] bool MoveWiperTo(WiperTarget target) {
  return CTRL_Execute(CMD_WIPER_MOVETO | commandWait, target);
}

/// Makes a request to a wiper without a board. `request` is the word that asks for the motion. On the VX3 a
/// task of the cycle carries the request out, and on other machines the driver of the legacy motion unit.
/// Afterwards they clear the word and set the wiper's event.
[[nodiscard]] Result Request(TWFflag& request) {
  // On the VX3 the driver in the wiper's slot switches the wiper's relay. On other machines the driver of the
  // motion unit moves the wiper. When both drivers are missing, nobody would carry the request out.
  if (!CycleRuns() || !(ThePlotter->MotionDrv.IsSet() || ThePlotter->WiperDrv.IsSet())) return Result::failed;
  WiperMandate.set(TWFmandate::Current());  // a stop ends this mandate, and with it the request
  WiperEvent()->reset();
  request = 1;
  return Result::underWay;
}

/// Moves a wiper that has a board of its own. `target` is a WiperTarget. With `wiperTwiceDown`, which ends
/// the wiping of the heads on the VX4 family, the wiper passes its down position once and stops there the
/// second time.
Result MoveByBoard(int target) {
  if (target < wiperDown || target > wiperTwiceDown) return Result::failed;
  // The way to `wiperEnd` is the stroke that wipes the heads, so they may stand lower for it.
  if (IsBelow(AboveWiping(target == wiperEnd ? heightToStroke : heightToPass))) {
    return Refuse(errorWiperBlockedByCarriage);
  }
  const auto& wiper = Plotter.wiper;
  // `downPos` is one whole turn of the wiper, so the wiper is down again at twice `downPos`.
  const struct {
    std::int32_t position, speed;
  } moves[] = {
      {wiper.downPos, wiper.toDownSpeed},      // wiperDown
      {wiper.startPos, wiper.toStartSpeed},    // wiperStart
      {wiper.endPos, wiper.toEndSpeed},        // wiperEnd
      {2 * wiper.downPos, wiper.toDownSpeed},  // wiperTwiceDown: down, after one more turn
  };
  return StartMove(ThePlotter->WiperDrv.Axis(), moveAbsolute, moves[target].position, moves[target].speed);
}

/// Moves a wiper without a board. `target` is a WiperTarget. Such a wiper makes no second turn, so
/// `wiperTwiceDown` is the same as `wiperDown` here.
Result MoveByRequest(int target) {
  double leastHeight = target == wiperEnd ? heightToStroke : heightToPass;
  const bool goesDown = target != wiperStart && target != wiperEnd;
  if (goesDown) {
    // A wiper that knows only two positions is down at the end of its stroke, so `wiperEnd` sends it down.
    // Unlike a `wiperEnd` that the caller has asked for, this move does not wipe. So `leastHeight` stays
    // `heightToPass`.
    target = ModelIs(models::withTwoPositionWiper) ? wiperEnd : wiperDown;
    // On the VX3 the way down is the turn that wipes, so the heads may be lower.
    if (ModelIs(models::vx3Family)) leastHeight = vx3HeightToTurn;
  }
  // The oldest machines don't lower their heads onto the wiper, so the height of the heads does not matter.
  if (!ModelIs(models::withLegacyCapping)) {
    CTRL_UpdateEncoders();  // a legacy unit tells the height of the heads only when it is asked
    if (IsBelow(AboveWiping(leastHeight))) return Refuse(errorWiperBlockedByCarriage);
  }
  Plotter.wiper.moveTarget = target;
  return Request(Plotter.wiper.moveRequest);
}

/// Jogs the wiper until it is at its home switch. Returns true when the wiper has got there and the jog has
/// ended.
[[nodiscard]] bool JogToHomeSwitch() {
  if (!Begin(CMD_WIPER_JOG, {1})) return false;
  const bool hasArrived =
      PollUntil([] { return Plotter.wiper.home != 0; }, /*stepMs=*/1, usualSeconds * 1000);
  return CTRL_Execute(CMD_WIPER_JOG | commandWait, 0) && hasArrived;
}

/// Wipes the heads on a VX3. There the wiper makes one whole turn under the heads, from its down position
/// round to the same place.
[[nodiscard]] bool WipeByTurn() {
  // A wiper that stands somewhere on its way is first turned home, with the heads out of reach, 2 mm above
  // the height of wiping.
  if (Plotter.wiper.home == 0 && !(MoveHeadsTo(2) && MoveWiperTo(wiperDown))) return false;
  if (!MoveHeadsTo(0)) return false;
  // This turn wipes the heads. A whole turn ends with the wiper down, out of the way, so the heads can stay
  // at this height.
  if (MoveWiperTo(wiperDown)) return true;
  (void)MoveHeadsTo(travelHeight);  // heads are not left on a wiper that has failed
  return false;
}

/// Wipes the heads on those of the oldest machines that have the newest capping station. This station carries
/// the wiper up to the heads. However the wiping ends, the station goes down again and the wiper back to its
/// start.
[[nodiscard]] bool WipeByStation() {
  // The wiper goes to its start while the station is down. Then the station lifts the wiper to the heads, and
  // the wiper's way to its end wipes them. A cleaning has brought the carriage over the wiper before,
  // away from its capping position. So the check that would refuse to close the station there is left out
  // (`cappingCloseUnchecked`).
  const bool hasWiped = CTRL_SetCapping(cappingOpen) && MoveWiperTo(wiperStart) &&
                        CTRL_SetCapping(cappingCloseUnchecked) && MoveWiperTo(wiperEnd);
  const bool opens = Begin(CMD_SET_CAPPING, {cappingOpen});
  CTRL_Delay(800);  // the station sinks a little before the wiper goes back
  const bool isBack = MoveWiperTo(wiperStart);
  // This wait needs no limit, because the thread "pending" also ends a capping command whose station does not
  // arrive.
  return CTRL_WaitPending(CMD_SET_CAPPING, plat::forever) && hasWiped && opens && isBack;
}

/// Wipes the heads on all other machines. The heads come down onto the wiper, which then moves along under
/// them. They are lifted again even after a stroke that has failed.
[[nodiscard]] bool WipeByStroke() {
  // This wait has no effect, because a wiping is accepted only once the wiper's last move has ended.
  CTRL_WaitPending(CMD_WIPER_MOVETO, usualSeconds);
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
  if (!wiper) return Result::done;  // without the wiper's driver there is nothing to home
  if (IsBelow(AboveWiping(heightToTurnFreely))) return Refuse(errorWiperBlockedByCarriage);

  // The homing begins with the wiper at its home switch.
  if (Plotter.wiper.home == 0 && !JogToHomeSwitch()) return Result::failed;
  if (!Await(wiper, StartHoming(wiper))) return Result::failed;
  CTRL_Delay(800);  // lets the wiper settle
  return DoneIf(!ModelIs(models::vx4Family) || Await(wiper, StartMove(wiper, moveAbsolute, restPosition)));
}

Result JogWiper(bool on, int /*direction*/) {
  // The end of a jog that runs is never refused. When the jog itself was refused, the release of the button
  // is refused as well, but the panel shows the error only once.
  const bool endsJog = !on && WiperJogs();
  if (!endsJog && IsBelow(AboveWiping(heightToTurnFreely))) {
    return Refuse(errorWiperBlockedByCarriage);
  }
  // The wiper wipes in reverse, and is jogged in the same direction.
  if (ModelIs(models::withWiperDriver)) {
    return SetJog(ThePlotter->WiperDrv.Axis(), on, directionReverse, ThePlotter->wiper.jogSpeed);
  }
  if (on && !CycleRuns()) return Result::failed;
  // On the VX3 this word switches the wiper's relay. On other machines the driver of the legacy motion unit
  // passes it on.
  Plotter.wiper.jog = on;
  return Result::done;
}

Result MoveWiper(const CommandArguments& arguments) {
  return ModelIs(models::withWiperDriver) ? MoveByBoard(arguments[0]) : MoveByRequest(arguments[0]);
}

}  // namespace actions
