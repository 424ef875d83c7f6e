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

constexpr std::string_view areNotCapped = "|<Cannot close capping>";
plat::Shared<bool> isToBeTold;  ///< the operator does not know yet that heads are uncapped
/// What CTRL_CarriageHaltCount has returned when carriage or heads were moved last.
plat::Shared<std::uint32_t> haltsAtMove;
plat::Shared<bool> isParking;

/// Returns true when the wiper on the capping station has to go back to its start before the station may
/// rise. This concerns only the newest stations of the oldest machines (cappingRevision20), and only a wiper
/// that was last sent to its end.
[[nodiscard]] bool HasStationWiperInTheWay() {
  return Parm("InkSupply.Cleaning.CappingType").GetInt() >= cappingRevision20 &&
         Plotter.wiper.moveTarget == wiperEnd;
}

/// Returns true when the heads are uncapped and nobody takes care of them. In maintenance the operator does.
/// A homing, a cleaning and a job cap the heads at their end.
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

/// Caps the heads for a caller who holds CTRL_WayOfHeads.
[[nodiscard]] bool Park() {
  if (!CTRL_EndLongFunctions()) return false;
  if (RestInCapping()) return true;
  const bool hasMoved = CTRL_LeaveCapping() && CTRL_ClearWiper() &&
                        CTRL_Execute(CMD_X_POSITION | commandWait,
                                     Parm("Motion.Carriage.CappingPosition").GetInt(), 0, XJogSpeed());
  // On machines with a safety controller, a move that a cover has halted counts as done. So the cover is
  // looked at before the heads are lowered.
  return hasMoved && CTRL_GetStatus(StatusCode::carriageHalt) == 0 && CTRL_SetCapping(cappingClose);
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
    return !HasStationWiperInTheWay() || CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperStart);
  }
  if (CTRL_GetStatus(StatusCode::pathFreeOfWiper) != 0) return true;
  const TWFmandate::Scope scope;  // one mandate for all moves below
  if (!CTRL_LeaveCapping()) return false;
  return ModelIs(models::withWiperDriver) ? CTRL_Execute(CMD_WIPER_HOME | commandWait)
                                          : CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperDown);
}

bool CTRL_ParkCarriage() {
  // Two threads may do this at once, as when a job ends while the operator has the heads brought home. The
  // second one waits for the lock, and then finds the heads capped. If a stop has come meanwhile, it does not
  // set off.
  const TWFmandate::Scope scope(TWFarea::carriage);
  const std::scoped_lock turn(CTRL_WayOfHeads());
  isParking = true;
  const bool isCapped = Park();
  isParking = false;
  return isCapped;
}

void CTRL_CapHeadsAtEnd() {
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
  constexpr int longestWordMs = 1000;  // the error that has caused the failure may be reported after it
  const bool hasError = WaitForAny({&ErrorEvent(), &ThePlotter->StoppedEvent()}, longestWordMs).has_value();
  if (!hasError && HeadsAreLeftToDry()) {
    TheApp->RaiseErrorText(errorCappingMotion, areNotCapped);
  } else {
    CTRL_TellOfUncappedHeadsLater();
  }
}

void CTRL_TellOfUncappedHeadsLater() {
  // The halts since the last move are counted, because the cover may be shut again by now. An error that is
  // pending does not count as told, because some drives report an open cover as an error.
  const bool isHalted = CTRL_IsCoverOpen() || MachineState == MachineStateCode::halt;
  if (isHalted || CTRL_CarriageHaltCount() != haltsAtMove) isToBeTold = true;
}

void CTRL_ForgetUncappedHeads() {
  isToBeTold = false;
  haltsAtMove = CTRL_CarriageHaltCount();
}

void CTRL_TellOfForgottenHeads() {
  if (!isToBeTold || MachineState != MachineStateCode::ready || JobRuns() || CTRL_IsCoverOpen() ||
      ErrorEvent().is_set()) {
    return;
  }
  // Somebody who moves the heads now may have begun before they were noted as uncapped. So the note stays
  // until he has finished.
  if (!std::unique_lock(CTRL_WayOfHeads(), std::try_to_lock).owns_lock()) return;
  const bool areLeft = HeadsAreLeftToDry();
  if (isToBeTold.exchange(false) && areLeft) TheApp->RaiseNotice(errorCappingMotion, areNotCapped);
}
