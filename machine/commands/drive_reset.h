#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/driver_slot.h"

// A drive that an error has stopped does not move again until it is reset, even when the cause is gone. So
// whoever begins a motion resets its drives first. Even a drive that shows no fault is reset, because a
// drive that has met a limit switch shows none.
//
// To wake a drive means to reset it, and then to wait until its fault is gone. Only the drives that a motion
// turns or needs are woken, so that a broken drive elsewhere does not keep the motion from beginning.

/// Makes the axis's drive forget its error. Returns at once, except for an inverter, whose reset takes up to
/// a second. Any thread.
void CTRL_ResetDrive(const MachineAxis& axis);
/// Resets the drive, and waits until its fault is gone. Returns false when the fault is still there after
/// half a second, and raises errorDriverFault. Three cases differ:
/// - A stop may have caused the fault: an error that is pending, a halt of the axis, or an open cover that
///   may have cut the drive's torque. The function then returns true without a wait.
/// - A stop comes only during the wait. The function then returns false, but raises no error.
/// - On the automation cycle, which must not wait, the function only resets the drive and returns true.
[[nodiscard]] bool CTRL_WakeDrive(const MachineAxis& axis);
/// Wakes the drives of the rolls that the media runs over, and only resets those of the other rolls. Ends
/// early when a drive does not wake. To be called before the rolls begin to follow the media.
void CTRL_WakeRolls();

/// Resets a drive for a key that is answered on the automation cycle, which must not wait as CTRL_WakeDrive
/// does. Not for an inverter, whose reset takes up to a second.
class DriveReset {
 public:
  /// Resets the drive. To be called before the motion is requested.
  void Begin(const MachineAxis& axis);
  /// Raises errorDriverFault when the drive still has a fault half a second after its reset. To be called in
  /// each cycle while the key is held. The error is not raised again in each cycle, because this function
  /// raises none while an error is pending.
  void Follow(const MachineAxis& axis);

 private:
  IntervalTimer sinceBegin_;
};
