#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/driver_slot.h"

// A drive that an error has stopped stays so until it is told to forget that, whatever becomes of the cause.
// Most of them show a fault, but of a limit switch that the motor has met only the driver knows. So whoever
// begins a motion has the drives reset before, and no box, cover or emergency needs a rule of its own. Only
// what the motion turns or needs is woken; a broken drive that it does not need keeps it from nothing.

/// Tells the axis's drive, and waits for nothing but an inverter that has a fault. Any thread.
void CTRL_ResetDrive(const MachineAxis& axis);
/// The same, and waits half a second for the fault to go. False when it stays, which raises errorDriverFault.
/// One that a stop may have caused (an error that is pending, the axis's halt, a cover that may have its
/// torque) is neither waited for nor told. Any thread but the cycle.
[[nodiscard]] bool CTRL_WakeDrive(const MachineAxis& axis);
/// Before the rolls are to follow the media: wakes those that it runs over, and resets the others.
void CTRL_WakeRolls();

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
