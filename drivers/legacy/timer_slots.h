#pragma once

// Numbered timers for the drivers of the legacy units. While the cycle runs, only the cycle uses the timers.
// The constructor of a unit's driver stops all of them.

/// The numbers of the timers in use. State machines that are a TimedState need no number, because they have
/// a timer of their own.
enum LegacySlot : int {
  // How long the reset of a unit's error waits before it begins, and how long it has waited for the unit's
  // answer (see LegacyUnit::RunErrorReset).
  slotMotionResetDelay = 0,
  slotMotionResetAnswer = 1,
  /// How long the main tank of ink 1 has been on its reserve, which is the last ink before the tank counts as
  /// empty. The next seven numbers are for inks 2 to 8.
  slotMainTank = 11,
  slotBeeper = 20,      ///< how long the beeper has been on or off
  slotWiperCycle = 23,  ///< how long the present step of a whole wiping has lasted
  // The same as `slotMotionResetAnswer` and `slotMotionResetDelay`, but for the ink unit.
  slotInkResetAnswer = 28,
  slotInkResetDelay = 29,
  slotSHome = 30,      ///< how long the moving roll has been told to home
  slotWiperMove = 31,  ///< how long the present step of a single move of the wiper has lasted
  legacySlotCount = 35,
};

/// Starts the timer if it is stopped, and returns false then. Once more than `milliseconds` have passed,
/// returns true and stops the timer again. Always returns false for a number that no timer has.
[[nodiscard]] bool LEGACY_TimerElapsed(int milliseconds, int slot);
/// Stops the timer, so that the next call of LEGACY_TimerElapsed starts it anew.
void LEGACY_TimerReset(int slot);
