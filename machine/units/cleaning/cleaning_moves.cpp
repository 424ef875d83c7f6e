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

constexpr int longestMoveS = 30;

std::int32_t CappingPosition() {
  return Parm("Motion.Carriage.CappingPosition").GetInt();
}

bool MoveX(std::int32_t position, std::int32_t speed) {
  return CTRL_Execute(CMD_X_POSITION | commandWait, position, moveAbsolute, speed);
}

/// Gently, so that wet heads lose no drop. `wait` is `commandWait` or 0.
bool CreepX(std::int32_t position, int wait) {
  constexpr int speedDivisor = 4, rampDivisor = 11;
  const MotionWords& ramps = ThePlotter->motion;
  return CTRL_Execute(CMD_X_POSITION | wait, position, moveAbsolute, XJogSpeed(speedDivisor),
                      ramps.xAcceleration / rampDivisor, ramps.xDeceleration / rampDivisor);
}

bool MoveZ(std::int32_t height) {
  return CTRL_Execute(CMD_Z_POSITION | commandWait, height);
}

bool Await(MachineCommand command) {
  return CTRL_WaitPending(command, longestMoveS);
}

void SetCappingPumps(InkSelection inks, bool on) {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (inks[ink]) INK_SetOutput(OutputCode::cappingPump, ink, on);
  }
}

/// True when the machine has each of the inks 1 to 4 a second time, as 8 to 5.
bool WipesMirrored() {
  return (ModelIs(models::vx3Family) && Parm("HeadsLayout.NumberOfHeads").GetInt() == 2) ||
         Parm("HeadsLayout.ForceMirroredWiping").IsOn();
}

bool ParkWiperAndCarriage() {
  CreepX(CappingPosition(), 0);
  CTRL_Execute(CMD_WIPER_MOVETO | commandWait, ModelIs(models::vxkFamily) ? wiperDown : wiperTwiceDown);
  return Await(CMD_X_POSITION) && Await(CMD_Z_POSITION);
}

}  // namespace

bool HeadsCleaning::MoveToCleaningPosition() {
  CTRL_UpdateEncoders();
  startX_ = Plotter.XEncoderPosition;
  isOfPrint_ = JobIsPrinting() && CTRL_IsRemoteMode();
  if (JobIsPrinting()) HEAD_SetIdleMode(true);

  // When the heads are not capped, a cleaning that was cut short may have left the wiper in their way, or
  // held by the capping station.
  const bool isCapped = CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0;
  if (!isCapped && !(CTRL_LeaveCapping() && CTRL_ClearWiper() && MoveX(CappingPosition(), XJogSpeed()))) {
    return false;
  }
  if (ModelIs(models::withLegacyCapping)) return CTRL_SetCapping(cappingClose);
  return MoveZ(AboveWiping(Parm("Settings.Carriage.CleaningHeight").GetInt() + travelHeight));
}

bool HeadsCleaning::PurgeAtCapping() {
  constexpr int suctionMs = 3000;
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
      return CTRL_SetCapping(cappingClose) && Wait(suctionMs) && CTRL_SetCapping(cappingOpen);
    case cappingRevision15:
    case cappingRevision20:
      if (!(Parm("InkSupply.Cleaning.CarriageShake").IsOn() ? ShakeCarriage() : Wait(drippingMs)))
        return false;
      SetCappingPumps(InkSelection().set(), false);
      return true;
    default:
      return true;
  }
}

bool HeadsCleaning::ShakeCarriage() {
  constexpr int series = 6, afterMoveMs = 200, afterTwoSeriesMs = 2000;
  constexpr double offsets[] = {-3, 0, 3, 0};  // mm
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
  if (!ModelIs(models::withLegacyCapping) && !MoveZ(AboveWiping(travelHeight))) return false;
  if (WipesMirrored()) {
    for (int ink = 0; ink < inkChannelLimit / 2; ++ink) {
      if (selection_[ink]) selection_.set(inkChannelLimit - 1 - ink);
    }
  }

  const bool inOneCommand = ModelIs(models::withLegacyCapping | models::vx3Family);
  const int colours = HeadDpiFactor();
  const std::int32_t origin = Parm("Motion.Carriage.WipingPosition").GetInt() - XCounts(HeadOffset(0));
  for (int first = 0; first < HeadColumnCount(); first += colours) {
    const Head head{origin + XCounts(HeadOffset(first)), InkSelection((1U << colours) - 1) << first};
    if ((head.inks & selection_).none()) continue;
    if (!(inOneCommand ? WipeInOneCommand(head) : WipeByStroke(head))) return false;
  }
  if (!inOneCommand && !ParkWiperAndCarriage()) return false;

  CTRL_SetOutput(OutputCode::wiperWater, wiperWaterOff);
  if (!inOneCommand) Await(CMD_WIPER_MOVETO);
  if (ModelIs(models::withWiperDriver)) CTRL_Execute(CMD_WIPER_HOME | commandWait);
  return true;
}

bool HeadsCleaning::WipeInOneCommand(const Head& head) {
  if (!CreepX(head.position, commandWait) || !CTRL_Execute(CMD_WIPING | commandWait, head.position))
    return false;
  MarkWiped(head.inks);
  return true;
}

// Carriage and wiper travel at the same time, while the heads may still be rising from the last stroke.
bool HeadsCleaning::WipeByStroke(const Head& head) {
  CreepX(head.position, 0);
  if (ModelIs({models::VXKevo})) CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperDown);
  CTRL_Execute(CMD_WIPER_MOVETO, wiperStart);
  const bool isAtHead = Await(CMD_X_POSITION);
  // The wiper is also waited for when the carriage has failed: the wait then gives the wiper up, as the heads
  // may still be within its reach.
  if (!Await(CMD_WIPER_MOVETO) || !isAtHead || !Await(CMD_Z_POSITION)) return false;
  if (!MoveZ(AboveWiping(0))) return false;

  const bool stroke = CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperEnd);
  CTRL_Execute(CMD_Z_POSITION, AboveWiping(travelHeight));
  if (!stroke) return false;
  MarkWiped(head.inks);
  return AwaitHeadsLifted();
}

bool HeadsCleaning::AwaitHeadsLifted() {
  constexpr double clearance = 2;  // mm
  constexpr int stepMs = 100;
  if (MotionOff) return true;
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

bool HeadsCleaning::ReturnFromCleaning() const {
  // A job that was paused takes the heads back to the print itself, when it resumes.
  if (!isOfPrint_ || !JobIsPrinting() || !CTRL_IsRemoteMode()) {
    if (!MoveX(CappingPosition(), XJogSpeed(2)) || !CTRL_SetCapping(cappingClose)) return false;
    CTRL_SetOutput(OutputCode::inkSupplyPrinting, Parm("InkSupply.VacuumType").GetInt());
    return true;
  }

  if (!ModelIs(models::withLegacyCapping)) CTRL_MoveToHeadGap();
  if (!MoveX(startX_, XJogSpeed())) return false;
  HEAD_SetIdleMode(false);
  return true;
}
