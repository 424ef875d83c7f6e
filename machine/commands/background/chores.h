#pragma once

#include <cstdint>

#include "platform/threads/wait.h"

// Work that takes time, left to the pending-commands thread by whoever must not wait: the cycle, and the
// error hook, whose caller may hold any lock.

enum Chore : std::uint32_t {
  choreApplyMotionParameters = 1U << 0,
  choreStopFeed = 1U << 1,
  choreLiftFromLostWiper = 1U << 2,
  choreFollowHeight = 1U << 3,  ///< the fold sensors' thresholds, once the heads stand
  choreResetRolls = 1U << 4,    ///< rolls whose keys have found a fault (`RollUnit::wakeRequest`)
};

/// Neither waits nor allocates. A chore that is still to be done is done once.
void PostChore(Chore chore);
/// Does the chore at once, or posts it when called on the cycle.
void DoOrPostChore(Chore chore);

// For the thread that does them.
[[nodiscard]] plat::Event& ChorePosted();
void DoPostedChores();
void DropPostedChores();
