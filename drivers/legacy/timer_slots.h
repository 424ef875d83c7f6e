#pragma once

// The numbered timers of the legacy units. Cycle thread; a unit's driver stops them all when it is made.

/// The slots in use. A state machine that the monitors show has the timer of its TimedState instead.
enum LegacySlot : int {
  slotMotionResetDelay = 0,
  slotMotionResetAnswer = 1,
  slotMainTank = 11,  ///< and the next seven, by ink
  slotBeeper = 20,
  slotWiperCycle = 23,
  slotInkResetAnswer = 28,
  slotInkResetDelay = 29,
  slotSHome = 30,
  slotWiperMove = 31,
  legacySlotCount = 35,
};

/// Starts a slot that is stopped. True once more than that time has passed, which stops it again. A slot that
/// does not exist never elapses.
[[nodiscard]] bool LEGACY_TimerElapsed(int milliseconds, int slot);
/// Stops it.
void LEGACY_TimerReset(int slot);
