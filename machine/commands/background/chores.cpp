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

plat::Shared<std::uint32_t> posted;
plat::Event chorePosted;

/// What cannot be done yet is left posted: the thread's next turn looks again.
void FollowHeight() {
  constexpr int lastReadingMs = 300;
  if (!ModelIs(models::withFoldSensors)) return;
  if (ThePlotter->ZAxis.Axis().IsBusy()) {
    posted.fetch_or(choreFollowHeight);
    return;
  }
  CTRL_Delay(lastReadingMs);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

/// Lifts the heads from a lost wiper. The legacy unit begins no motion before it has forgotten its error, so
/// the lift is repeated while the heads are neither up nor capped.
void LiftFromLostWiper() {
  const TWFmandate::Scope scope{TWFmandate()};  // whoever was at the wiper has lost his
  const bool mayBeRefused = CTRL_GetStatus(StatusCode::legacyErrorReset) != 0;
  if (!ThePlotter->ZAxis.Axis().IsBusy()) CTRL_Execute(CMD_Z_POSITION, 0);
  posted.fetch_or(choreFollowHeight);
  const bool areDown = CTRL_GetStatusBits({StatusCode::cappingOpen, StatusCode::cappingClosed}) == 0;
  if (mayBeRefused && areDown) posted.fetch_or(choreLiftFromLostWiper);
}

/// Wakes the rolls whose keys have asked for it, whether media runs over them or not.
void WakeRollsOfKeys() {
  PLOTTER& plotter = *ThePlotter;
  const std::pair<RollUnit&, const DriverSlot&> rolls[] = {{plotter.unwinder, plotter.UnwinderDrv},
                                                           {plotter.winder, plotter.WinderDrv}};
  for (const auto& [roll, slot] : rolls) {
    if (roll.wakeRequest.exchange(0) != 0) std::ignore = CTRL_WakeDrive(slot.Axis());
  }
}

/// The most urgent first.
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
