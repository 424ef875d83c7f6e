#include "machine/commands/drive_reset.h"

#include "frameworklib/core/mandate.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/machine_model.h"

namespace {

constexpr int longestResetMs = 500;

/// True when an open cover may have cut the axis's torque. The rear cover does not cut that of carriage and
/// heads; on some families the front cover does not cut that of the belt and its rolls.
[[nodiscard]] bool MayLackTorque(const MachineAxis& axis) {
  const bool isAtFront = axis.driver == ThePlotter->XAxis.Get() || axis.driver == ThePlotter->ZAxis.Get();
  const bool isStoppedByFront = isAtFront || axis.driver == ThePlotter->WiperDrv.Get() ||
                                !ModelIs(models::vx4Family | models::vxkFamily);
  return (isStoppedByFront && CTRL_GetStatus(StatusCode::carriageHalt) != 0) ||
         (!isAtFront && CTRL_GetStatus(StatusCode::mediaHalt) != 0);
}

[[nodiscard]] bool IsStopped(const MachineAxis& axis) {
  return ErrorEvent().is_set() || axis->halt != 0 || MayLackTorque(axis);
}

void TellOfFault(const MachineAxis& axis) {
  if (!IsStopped(axis)) axis.driver->SetAxisError(axis.index, errorDriverFault);
}

}  // namespace

void CTRL_ResetDrive(const MachineAxis& axis) {
  if (axis) axis.driver->ResetFault();
}

bool CTRL_WakeDrive(const MachineAxis& axis) {
  constexpr int pollMs = 5;
  if (!axis || !axis.driver->ResetFault()) return true;
  const auto isSound = [&] { return axis->fault == 0; };
  if (isSound() || TWFauto::OnCycleThread() || IsStopped(axis)) return true;
  // An operator who lets go meanwhile is told of the fault all the same.
  const TWFmandate mandate;
  const TWFmandate::Scope scope(mandate);
  if (PollUntil(isSound, pollMs, longestResetMs)) return true;
  if (mandate.Holds() && CycleRuns()) TellOfFault(axis);
  return false;
}

void CTRL_WakeRolls() {
  const PLOTTER& plotter = *ThePlotter;
  // Of two winders one stands by.
  const DriverSlot& winder = plotter.ActiveWinderDrv.IsSet() ? plotter.ActiveWinderDrv : plotter.WinderDrv;
  const bool isWound = Plotter.winder.rollDirection != 0;
  const struct {
    const DriverSlot& slot;
    bool carriesMedia;
  } rolls[] = {
      {plotter.UnwinderDrv, Plotter.unwinder.rollDirection != 0},
      {winder, isWound},
      {plotter.FeederDrv, isWound},
      {plotter.extUnwinder.drive, Plotter.extUnwinder.rollDirection != 0},
      {plotter.extWinder.drive, Plotter.extWinder.rollDirection != 0},
  };
  for (const auto& [slot, carriesMedia] : rolls) {
    // Without roll control the unwinder has no automatic mode, and is often not in use.
    if (&slot == &plotter.UnwinderDrv && !ModelIs(models::withRollControl)) continue;
    if (!carriesMedia) {
      CTRL_ResetDrive(slot.Axis());
    } else if (!CTRL_WakeDrive(slot.Axis())) {
      return;
    }
  }
}

void DriveReset::Begin(const MachineAxis& axis) {
  CTRL_ResetDrive(axis);
  sinceBegin_.Start();
}

void DriveReset::Follow(const MachineAxis& axis) {
  if (axis->fault != 0 && sinceBegin_.ElapsedMs() >= longestResetMs) TellOfFault(axis);
}
