#include "machine/commands/background/chores.h"

#include <tuple>
#include <utility>

#include "frameworklib/automation/automation.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/shared_variables.h"

namespace {

plat::Shared<std::uint32_t> posted;  ///< the chores that are still to be done, a bit for each
plat::Event chorePosted;

/// Adapts the thresholds of the fold sensors to the height of the heads. While the heads still move, leaves
/// the chore posted, and the thread tries again a moment later.
void FollowHeight() {
  constexpr int lastReadingMs = 300;  // the last position of the heads may arrive so much later
  if (!ModelIs(models::withFoldSensors)) return;
  if (ThePlotter->ZAxis.Axis().IsBusy()) {
    posted.fetch_or(choreFollowHeight);
    return;
  }
  CTRL_Delay(lastReadingMs);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

/// Lifts the heads away from a lost wiper. A legacy unit begins no motion while it resets its error, so it
/// may refuse the lift. The lift is then repeated until the heads are up, or are in the capping.
void LiftFromLostWiper() {
  const TWFmandate::Scope scope{TWFmandate()};  // the mandate of whoever used the wiper has ended
  const bool mayBeRefused = CTRL_GetStatus(StatusCode::legacyErrorReset) != 0;
  if (!ThePlotter->ZAxis.Axis().IsBusy()) CTRL_Execute(CMD_Z_POSITION, 0);
  posted.fetch_or(choreFollowHeight);
  const bool areHalfWay = CTRL_GetStatusBits({StatusCode::cappingOpen, StatusCode::cappingClosed}) == 0;
  if (mayBeRefused && areHalfWay) posted.fetch_or(choreLiftFromLostWiper);
}

/// Wakes the drives of the rolls whose keys have found them with a fault, whether media runs over these rolls
/// or not.
void WakeRollsOfKeys() {
  PLOTTER& plotter = *ThePlotter;
  const std::pair<RollUnit&, const DriverSlot&> rolls[] = {{plotter.unwinder, plotter.UnwinderDrv},
                                                           {plotter.winder, plotter.WinderDrv}};
  for (const auto& [roll, slot] : rolls) {
    if (roll.wakeRequest.exchange(0) != 0) std::ignore = CTRL_WakeDrive(slot.Axis());
  }
}

/// Does these chores, the most urgent first.
void Do(std::uint32_t chores) {
  if ((chores & choreLiftFromLostWiper) != 0) LiftFromLostWiper();
  if ((chores & choreStopFeed) != 0) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
  if ((chores & choreApplyMotionParameters) != 0) CTRL_ApplyMotionParameters(true);
  if ((chores & choreFollowHeight) != 0) FollowHeight();
  if ((chores & choreResetRolls) != 0) WakeRollsOfKeys();
}

}  // namespace

void PostChore(Chore chore) {
  posted.fetch_or(chore);
  chorePosted.set();
}

void DoOrPostChore(Chore chore) {
  TWFauto::OnCycleThread() ? PostChore(chore) : Do(chore);
}

plat::Event& ChorePosted() {
  return chorePosted;
}

void DoPostedChores() {
  Do(posted.exchange(0));
}

void DropPostedChores() {
  posted = 0;
}
