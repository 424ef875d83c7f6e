#include "heads/heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/cleaning.h"
#include "model/codes/capping_type.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"

namespace {

constexpr int longestMoveS = 30;  ///< after so many seconds a wait for a move fails

/// Returns the position at which the carriage stands over the capping, in encoder counts.
std::int32_t CappingPosition() {
  return Parm("Motion.Carriage.CappingPosition").GetInt();
}

/// Moves the carriage, and waits until it has arrived.
bool MoveX(std::int32_t position, std::int32_t speed) {
  return CTRL_Execute(CMD_X_POSITION | commandWait, position, moveAbsolute, speed);
}

/// Moves the carriage slowly and with gentle ramps, so that wet heads lose no drop. `wait` is `commandWait`,
/// or 0 when the caller waits for the move later.
bool CreepX(std::int32_t position, int wait) {
  // The jog speed and the ramps for printing are divided by these numbers.
  constexpr int speedDivisor = 4, rampDivisor = 11;
  const MotionWords& ramps = ThePlotter->motion;
  return CTRL_Execute(CMD_X_POSITION | wait, position, moveAbsolute, XJogSpeed(speedDivisor),
                      ramps.xAcceleration / rampDivisor, ramps.xDeceleration / rampDivisor);
}

/// Moves the heads to `height` (encoder counts), and waits until they are there.
bool MoveZ(std::int32_t height) {
  return CTRL_Execute(CMD_Z_POSITION | commandWait, height);
}

/// Waits for the end of a command that this cleaning has begun.
bool Await(MachineCommand command) {
  return CTRL_WaitPending(command, longestMoveS);
}

/// Switches the pumps that suck these inks out of the capping on or off.
void SetCappingPumps(InkSelection inks, bool on) {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (inks[ink]) INK_SetOutput(OutputCode::cappingPump, ink, on);
  }
}

/// Returns true when the heads of a second set have to be wiped as well. This set prints the inks 1 to 4 a
/// second time, and counts as the inks 8 to 5.
bool WipesMirrored() {
  return (ModelIs(models::vx3Family) && Parm("HeadsLayout.NumberOfHeads").GetInt() == 2) ||
         Parm("HeadsLayout.ForceMirroredWiping").IsOn();
}

/// Brings the carriage back to the capping position while the wiper goes out of the way.
bool ParkWiperAndCarriage() {
  CreepX(CappingPosition(), /*wait=*/0);
  // With `wiperTwiceDown` the wiper of the VX4 family makes one more turn on its way down. The wiper of a
  // legacy machine just goes down. The result of this move is not needed, because the interlocks of the next
  // commands keep the heads off a wiper that is not down.
  CTRL_Execute(CMD_WIPER_MOVETO | commandWait, ModelIs(models::vxkFamily) ? wiperDown : wiperTwiceDown);
  // The first wait also fails when the carriage's move was refused. The second wait is for heads that are
  // still rising from the last stroke of the wiper.
  return Await(CMD_X_POSITION) && Await(CMD_Z_POSITION);
}

}  // namespace

bool HeadsCleaning::MoveToCleaningPosition() {
  CTRL_UpdateEncoders();
  startX_ = Plotter.XEncoderPosition;
  isOfPrint_ = JobIsPrinting() && CTRL_IsRemoteMode();
  // The heads' controllers have an idle mode for the time in which their heads do not print. A job that
  // prints has switched this mode off, so it is switched on again for the cleaning.
  if (JobIsPrinting()) HEAD_SetIdleMode(true);

  // Heads that are not capped may still stand half-way in the capping, where a stop has left them. And an
  // earlier cleaning that was cut short may have left the wiper in their way. So the heads first leave the
  // capping, and the wiper is taken away, before the carriage moves. `cappingClosedFresh` reads the encoders
  // anew.
  const bool isCapped = CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0;
  if (!isCapped && !(CTRL_LeaveCapping() && CTRL_ClearWiper() && MoveX(CappingPosition(), XJogSpeed()))) {
    return false;
  }
  // The oldest machines purge into the closed capping. On all others the heads purge from above the capping.
  // The parameter tells how many mm they then stand higher than for travelling.
  if (ModelIs(models::withLegacyCapping)) return CTRL_SetCapping(cappingClose);
  return MoveZ(AboveWiping(Parm("Settings.Carriage.CleaningHeight").GetInt() + travelHeight));
}

bool HeadsCleaning::PurgeAtCapping() {
  constexpr int closedMs = 3000;
  // The wiper gets water, unless it has had some in the last 24 hours.
  if (!CTRL_GetStatus(StatusCode::wasteTankFull) && !CTRL_GetStatus(StatusCode::waterTankLow)) {
    CTRL_SetOutput(OutputCode::wiperWater, wiperWaterOnceADay);
  }
  if (!CTRL_SetCapping(cappingOpen)) return false;
  SetCappingPumps(selection_, true);
  const int drippingMs = Parm("InkSupply.Cleaning.WipingDelay3").GetInt() * 1000;
  switch (Parm("InkSupply.Cleaning.CappingType").GetInt()) {
    case cappingRevision10:
      if (!Wait(drippingMs)) return false;
      SetCappingPumps(selection_, false);
      // After the dripping this capping is closed once more for `closedMs`. Then it opens, because the
      // carriage takes the heads to the wiper next.
      return CTRL_SetCapping(cappingClose) && Wait(closedMs) && CTRL_SetCapping(cappingOpen);
    case cappingRevision15:
    case cappingRevision20: {
      // With this option the carriage is shaken in place of the wait.
      const bool shakes = Parm("InkSupply.Cleaning.CarriageShake").IsOn();
      const bool hasDripped = shakes ? ShakeCarriage() : Wait(drippingMs);
      if (!hasDripped) return false;
      SetCappingPumps(InkSelection().set(), false);  // no pump stays on, whichever inks are cleaned
      return true;
    }
    default:  // the parameter has no other choices
      return true;
  }
}

bool HeadsCleaning::ShakeCarriage() {
  constexpr int series = 6, afterMoveMs = 200, afterTwoSeriesMs = 2000;
  constexpr double offsets[] = {-3, 0, 3, 0};  // one series of moves: mm from the capping position
  const std::int32_t speed = XSpeed(2 * Parm("Motion.Carriage.JogSpeed").GetInt());
  for (int done = 1; done <= series; ++done) {
    for (const double offset : offsets) {
      if (!MoveX(CappingPosition() + XCounts(offset), speed) || !Wait(afterMoveMs)) return false;
    }
    if (done % 2 == 0 && !Wait(afterTwoSeriesMs)) return false;
  }
  return true;
}

bool HeadsCleaning::WipeHeads() {
  // Except on the oldest machines, the heads first go to the height at which the carriage can travel.
  if (!ModelIs(models::withLegacyCapping) && !MoveZ(AboveWiping(travelHeight))) return false;
  if (WipesMirrored()) {
    // A second set of heads prints the inks 1 to 4 once more, and counts as the inks 8 to 5. The heads of
    // this set are wiped as well.
    for (int ink = 0; ink < inkChannelLimit / 2; ++ink) {
      if (selection_[ink]) selection_.set(inkChannelLimit - 1 - ink);
    }
  }

  // On the oldest machines and on the VX3 the command CMD_WIPING does a whole wiping. On all others the
  // cleaning itself moves the heads and the wiper, step by step.
  const bool inOneCommand = ModelIs(models::withLegacyCapping | models::vx3Family);
  // HeadDpiFactor returns how many inks share one head. The inks of one head have numbers that follow one
  // another.
  const int inksPerHead = HeadDpiFactor();
  // At the wiping position the first head stands above the wiper. For another head the carriage goes farther,
  // by the distance between that head and the first.
  const std::int32_t origin = Parm("Motion.Carriage.WipingPosition").GetInt() - XCounts(HeadOffset(0));
  // HeadColumnCount counts all inks, also those of a second set of heads.
  for (int first = 0; first < HeadColumnCount(); first += inksPerHead) {
    const Head head{origin + XCounts(HeadOffset(first)), InkSelection((1U << inksPerHead) - 1) << first};
    if ((head.inks & selection_).none()) continue;
    if (!(inOneCommand ? WipeInOneCommand(head) : WipeByStroke(head))) return false;
  }
  if (!inOneCommand && !ParkWiperAndCarriage()) return false;

  CTRL_SetOutput(OutputCode::wiperWater, wiperWaterOff);
  // Usually the wiper stands by now, and this wait ends at once. While a wiper still moves, the homing below
  // would be rejected.
  if (!inOneCommand) Await(CMD_WIPER_MOVETO);
  // A wiper that has a board of its own is homed after the wiping. The homing also leaves it out of the
  // heads' way.
  if (ModelIs(models::withWiperDriver)) CTRL_Execute(CMD_WIPER_HOME | commandWait);
  return true;
}

bool HeadsCleaning::WipeInOneCommand(const Head& head) {
  // The carriage takes the head to the wiper. CMD_WIPING then makes no use of the position that it gets.
  if (!CreepX(head.position, commandWait) || !CTRL_Execute(CMD_WIPING | commandWait, head.position))
    return false;
  MarkWiped(head.inks);
  return true;
}

bool HeadsCleaning::WipeByStroke(const Head& head) {
  // Carriage and wiper travel at the same time. Meanwhile the heads may still be rising from the last stroke.
  CreepX(head.position, /*wait=*/0);
  // The wiper of the VXKevo goes to its start by way of its down position.
  if (ModelIs({models::VXKevo})) CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperDown);
  CTRL_Execute(CMD_WIPER_MOVETO, wiperStart);
  const bool isAtHead = Await(CMD_X_POSITION);
  // The wiper is waited for even when the carriage has failed, because a wait that fails stops a wiper
  // that has a board of its own. Otherwise the wiper could move on later, while heads are within its reach.
  if (!Await(CMD_WIPER_MOVETO) || !isAtHead || !Await(CMD_Z_POSITION)) return false;
  if (!MoveZ(AboveWiping(0))) return false;  // the heads touch the wiper

  const bool stroke = CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperEnd);
  // The heads are lifted even after a stroke that has failed. The next moves may begin as soon as
  // AwaitHeadsLifted returns, so nothing here waits for the end of the lift.
  CTRL_Execute(CMD_Z_POSITION, AboveWiping(travelHeight));
  if (!stroke) return false;
  MarkWiped(head.inks);
  return AwaitHeadsLifted();
}

bool HeadsCleaning::AwaitHeadsLifted() {
  constexpr double clearance = 2;  // mm above the height of wiping
  constexpr int stepMs = 100;
  if (MotionOff) return true;  // with "-no_motion" the heads never rise
  for (int waited = 0; waited < longestMoveS * 1000; waited += stepMs) {
    CTRL_UpdateEncoders();
    if (Plotter.ZEncoderPosition >= AboveWiping(clearance)) return true;
    if (ErrorEvent().is_set() || !Wait(stepMs)) return false;
  }
  return false;
}

void HeadsCleaning::MarkWiped(InkSelection inks) {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (inks[ink]) wiped_[ink] = 1;
  }
}

bool HeadsCleaning::PrintGoesOn() const {
  return isOfPrint_ && JobIsPrinting() && CTRL_IsRemoteMode();
}

bool HeadsCleaning::ReturnFromCleaning() const {
  // A job that was paused meanwhile takes the heads back to the print itself when it goes on, and then also
  // ends their idle mode. Until then the heads are capped.
  if (!PrintGoesOn()) {
    const std::int32_t halfJogSpeed = XJogSpeed(2);
    return MoveX(CappingPosition(), halfJogSpeed) && CTRL_SetCapping(cappingClose);
  }

  // The heads go back to the height for printing, and the carriage to where it was before the cleaning. An
  // error or a stop on the heads' way also ends the cleaning's mandate, so the carriage then does not move.
  if (!ModelIs(models::withLegacyCapping)) CTRL_MoveToHeadGap();
  if (!MoveX(startX_, XJogSpeed())) return false;
  HEAD_SetIdleMode(false);
  return true;
}
