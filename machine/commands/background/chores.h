#pragma once

#include <cstdint>

#include "platform/threads/wait.h"

// A chore is work that takes time. The automation cycle must not wait for it, and neither must the function
// that reacts to new errors, because its caller may hold any lock. So both leave such work to the thread
// "pending".

enum Chore : std::uint32_t {
  choreApplyMotionParameters = 1U << 0,  ///< carries the motion parameters into the machine
  choreStopFeed = 1U << 1,               ///< stops the media feed
  /// Lifts the heads after an error of the wiper. Nobody knows then where the wiper is, and it may be under
  /// the heads.
  choreLiftFromLostWiper = 1U << 2,
  /// Adapts the thresholds of the fold sensors to the height of the heads, once the heads stand.
  choreFollowHeight = 1U << 3,
  /// Resets the drive of each roll whose key was pressed while the drive had a fault (see
  /// `RollUnit::wakeRequest`).
  choreResetRolls = 1U << 4,
};

/// Leaves the chore to the thread "pending". Neither waits nor allocates memory. A chore that is posted
/// several times before the thread gets to it is done once.
void PostChore(Chore chore);
/// Does the chore at once, or posts it when called on the cycle.
void DoOrPostChore(Chore chore);

// These functions are for the thread "pending", and for whoever ends this thread.
/// Returns the event that is set when a chore is posted.
[[nodiscard]] plat::Event& ChorePosted();
/// Does all chores that are posted.
void DoPostedChores();
/// Forgets all chores that are posted.
void DropPostedChores();
