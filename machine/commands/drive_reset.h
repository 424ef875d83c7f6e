#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/driver_slot.h"

// A drive that an error has stopped stays so until it is reset, also when the cause is gone. Most such drives
// show a fault; of one that has met a limit switch only the driver knows. So whoever begins a motion has the
// drives reset before, and no box, cover or emergency needs a rule of its own. To wake a drive is to reset it
// and wait for its fault to go. Only what the motion turns or needs is woken: the others may stay broken.

/// Has the axis's drive forget its error. Waits for nothing but an inverter that has a fault. Any thread.
void CTRL_ResetDrive(const MachineAxis& axis);
/// Resets the drive, and waits half a second for its fault to go. False when the fault stays, which raises
/// errorDriverFault. A fault that a stop may have caused (an error that is pending, the axis's halt, a cover
/// that may have cut its torque) is neither waited for nor reported. Any thread but the cycle.
[[nodiscard]] bool CTRL_WakeDrive(const MachineAxis& axis);
/// To be called before the rolls follow the media: wakes the rolls that it runs over, and resets the others.
void CTRL_WakeRolls();

/// Resets a drive for a key that is answered on the cycle. Not for an inverter, which would take a second.
class DriveReset {
 public:
  /// Before the motion is asked for.
  void Begin(const MachineAxis& axis);
  /// In each cycle while the key is held: raises errorDriverFault for a fault that stays.
  void Follow(const MachineAxis& axis);

 private:
  IntervalTimer sinceBegin_;
};
