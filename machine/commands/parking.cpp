#include "machine/commands/parking.h"

#include <mutex>

#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/commands/waits.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/capping_type.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"

namespace {

/// What errorCappingMotion says besides its own text. "|" begins a new line, and the words between < and >
/// are translated.
constexpr std::string_view areNotCapped = "|<Cannot close capping>";
plat::Shared<bool> isToBeTold;  ///< the operator does not know yet that heads are uncapped
/// The result of CTRL_CarriageHaltCount at the last command that moved carriage or heads. When the count is
/// higher now, a cover or the halt key has halted the carriage since that command.
plat::Shared<std::uint32_t> haltsAtMove;
plat::Shared<bool> isParking;  ///< what CTRL_IsParking returns

/// Returns true when the wiper on the capping station has to go back to its start before the station may
/// rise. This concerns only the newest stations of the oldest machines (cappingRevision20), and only a wiper
/// that was last sent to its end.
[[nodiscard]] bool HasStationWiperInTheWay() {
  return Parm("InkSupply.Cleaning.CappingType").GetInt() >= cappingRevision20 &&
         Plotter.wiper.moveTarget == wiperEnd;
}

/// Returns true when the heads are uncapped and nobody takes care of them. In maintenance the operator does.
/// A homing, a cleaning and a job cap the heads at their end. Also returns false when the program was started
/// without motions (MotionOff) or with a control that is only simulated (ControlSimulation), and when the
/// setting "KeepCappingOpen" wants the capping open.
[[nodiscard]] bool HeadsAreLeftToDry() {
  return MachineState == MachineStateCode::ready && !JobRuns() && ThePlotter->ink.cleaningRunning == 0 &&
         !MotionOff && !ControlSimulation && !Parm("KeepCappingOpen").IsOn() &&
         CTRL_GetStatus(StatusCode::cappingClosedFresh) == 0;
}

/// Returns true when the heads are capped and stay so. The heads are looked at twice, because after a lift
/// that was broken off they may still be moving for a moment.
[[nodiscard]] bool RestInCapping() {
  constexpr int longestRunOutMs = 200;
  const auto areThere = [] { return CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0; };
  if (!areThere()) return false;
  CTRL_Delay(longestRunOutMs);
  return areThere();
}

/// Brings the carriage to the capping and caps the heads. Moves nothing when the heads are capped already.
/// The caller holds CTRL_WayOfHeads.
[[nodiscard]] bool Park() {
  // The long functions end first, because they could move the heads after this function has looked at them.
  if (!CTRL_EndLongFunctions()) return false;
  if (RestInCapping()) return true;
  // A stop may have left the heads half-way in the capping. They leave it before the carriage moves.
  const bool hasMoved =
      CTRL_LeaveCapping() && CTRL_ClearWiper() &&
      CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.CappingPosition").GetInt(),
                   /*moveAbsolute*/ 0, XJogSpeed());
  // On machines with a safety controller, a move that a cover has halted counts as done. So the cover is
  // looked at before the heads are lowered. Somebody may have jogged the wiper meanwhile, so it is taken away
  // once more.
  return hasMoved && CTRL_GetStatus(StatusCode::carriageHalt) == 0 && CTRL_ClearWiper() &&
         CTRL_SetCapping(cappingClose);
}

}  // namespace

bool CTRL_LeaveCapping() {
  // An open capping is not opened again. That would lower the heads from their printing height to the travel
  // height, and perhaps onto thick media.
  return CTRL_GetStatus(StatusCode::cappingOpenFresh) != 0 || CTRL_SetCapping(cappingOpen);
}

ExchangeLock& CTRL_WayOfHeads() {
  static ExchangeLock lock;
  return lock;
}

bool CTRL_ClearWiper() {
  if (ModelIs(models::withLegacyCapping)) {
    // On the oldest machines the wiper is part of the capping station.
    return !HasStationWiperInTheWay() || CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperStart);
  }
  if (CTRL_GetStatus(StatusCode::pathFreeOfWiper) != 0) return true;
  const TWFmandate::Scope scope;  // all moves below share one mandate, which the next stop ends
  if (!CTRL_LeaveCapping()) return false;
  // Either command takes the wiper down, out of the way. Only a wiper with a driver of its own can be homed.
  return ModelIs(models::withWiperDriver) ? CTRL_Execute(CMD_WIPER_HOME | commandWait)
                                          : CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperDown);
}

bool CTRL_ParkCarriage() {
  // Two threads may do this at once, as when a job ends while the operator sends the heads home. The
  // second thread waits for the lock, and then finds the heads capped. If a stop of the carriage comes
  // during this wait, the thread's mandate ends, and the thread moves nothing.
  const TWFmandate::Scope scope(TWFarea::carriage);
  const std::scoped_lock turn(CTRL_WayOfHeads());
  isParking = true;  // a program that has to end is given time for the parking
  const bool isCapped = Park();
  isParking = false;
  return isCapped;
}

void CTRL_CapHeadsAtEnd() {
  // A fold that has paused a job counts even if the sensors don't see it any more.
  const bool hasFold = FoldDetectedLatch || CTRL_GetStatus(StatusCode::foldDetected) != 0;
  const bool isBarred = ErrorEvent().is_set() || ErrorBoxOpen || Plotter.carriageHalt != 0 || hasFold;
  if (isBarred || !HeadsAreLeftToDry()) return;
  const TWFmandate::Scope scope{TWFmandate()};
  CTRL_ParkCarriage();
}

bool CTRL_IsParking() {
  return isParking;
}

void CTRL_TellOfUncappedHeads() {
  // The error that has made the sequence fail may be reported a moment later. The end of the cycle counts as
  // an error too.
  constexpr int longestReportMs = 1000;
  const bool hasError = WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, longestReportMs).has_value();
  if (!hasError && HeadsAreLeftToDry()) {
    TheApp->RaiseErrorText(errorCappingMotion, areNotCapped);
  } else {
    CTRL_TellOfUncappedHeadsLater();
  }
}

void CTRL_TellOfUncappedHeadsLater() {
  // A halt counts while it lasts. The halts since the last move are counted as well, because the cover may be
  // shut again by now. The note is made even if an error is pending. That error may tell the operator only of
  // the open cover, and not of the heads.
  const bool isHalted = CTRL_IsCoverOpen() || MachineState == MachineStateCode::halt;
  if (isHalted || CTRL_CarriageHaltCount() != haltsAtMove) isToBeTold = true;
}

void CTRL_ForgetUncappedHeads() {
  isToBeTold = false;
  haltsAtMove = CTRL_CarriageHaltCount();
}

void CTRL_TellOfNotedHeads() {
  if (!isToBeTold || MachineState != MachineStateCode::ready || JobRuns() || CTRL_IsCoverOpen() ||
      ErrorEvent().is_set()) {
    return;
  }
  // Somebody who moves the heads now may have begun before they were noted as uncapped. So the note stays
  // until he has finished. This line only finds out whether somebody is at work, and frees the lock at once.
  if (!std::unique_lock(CTRL_WayOfHeads(), std::try_to_lock).owns_lock()) return;
  const bool areLeft = HeadsAreLeftToDry();
  if (isToBeTold.exchange(false) && areLeft) TheApp->RaiseNotice(errorCappingMotion, areNotCapped);
}
