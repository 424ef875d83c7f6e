#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/driver_slot.h"

// A drive that an error has stopped stays so until it is told to forget that, whatever becomes of the cause.
// Most of them show a fault, but of a limit switch that the motor has met only the driver knows. So whoever
// begins a motion has the drive reset before, and no box, cover or emergency needs a rule of its own.

/// Before a motion is asked of the axis. A sound drive takes no notice, and costs no time. False when its
/// fault stays, which raises errorDriverFault. Does nothing while an error is pending. An open cover may have
/// the drive's torque: then nothing is waited for, or said. Any thread; on the cycle only through DriveReset.
bool CTRL_ResetDrive(const MachineAxis& axis);
/// The same of the rolls, before they are to follow the media.
void CTRL_ResetRolls();

/// For a key that a task on the cycle answers. Not for an inverter, which keeps its caller for a second.
class DriveReset {
 public:
  /// Before the motion is asked for.
  void Begin(const MachineAxis& axis);
  /// In each cycle while the key is held: raises errorDriverFault for a fault that stays.
  void Follow(const MachineAxis& axis);

 private:
  IntervalTimer sinceBegin_;
};
