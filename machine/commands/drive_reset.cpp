#include "machine/commands/drive_reset.h"

#include "frameworklib/core/mandate.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/machine_model.h"

namespace {

constexpr int longestResetMs = 500;  ///< how long a drive may take to lose its fault after a reset

/// Returns true when an open cover may have cut the torque of the axis. The rear cover (mediaHalt) does not
/// concern carriage and heads. On some families the front cover (carriageHalt) does not concern belt and
/// rolls. The wiper counts as concerned by both covers.
[[nodiscard]] bool MayLackTorque(const MachineAxis& axis) {
  const bool isOfCarriage = axis.driver == ThePlotter->XAxis.Get() || axis.driver == ThePlotter->ZAxis.Get();
  const bool isStoppedByFront = isOfCarriage || axis.driver == ThePlotter->WiperDrv.Get() ||
                                !ModelIs(models::vx4Family | models::vxkFamily);
  return (isStoppedByFront && CTRL_GetStatus(StatusCode::carriageHalt) != 0) ||
         (!isOfCarriage && CTRL_GetStatus(StatusCode::mediaHalt) != 0);
}

/// Returns true when a stop may have caused the fault that the axis's drive shows.
[[nodiscard]] bool MayBeStopped(const MachineAxis& axis) {
  return ErrorEvent().is_set() || axis->halt != 0 || MayLackTorque(axis);
}

/// Raises the error of a drive that has a fault, unless a stop may have caused the fault.
void ReportFault(const MachineAxis& axis) {
  if (!MayBeStopped(axis)) axis.driver->SetAxisError(axis.index, errorDriverFault);
}

}  // namespace

void CTRL_ResetDrive(const MachineAxis& axis) {
  if (axis) axis.driver->ResetFault();
}

bool CTRL_WakeDrive(const MachineAxis& axis) {
  constexpr int pollMs = 5;
  // Even a drive that shows no fault is reset, because a drive that has met a limit switch shows none. A
  // driver that knows no reset answers false, and then there is nothing to wait for.
  if (!axis || !axis.driver->ResetFault()) return true;
  const auto isSound = [&] { return axis->fault == 0; };
  if (isSound() || TWFauto::OnCycleThread() || MayBeStopped(axis)) return true;
  // The wait has a mandate of its own, so that the fault is also reported when the operator lets go of his
  // arrow meanwhile.
  const TWFmandate mandate;
  const TWFmandate::Scope scope(mandate);
  if (PollUntil(isSound, pollMs, longestResetMs)) return true;
  // When a stop or the end of the cycle has ended the wait early, nobody knows yet whether the fault stays.
  // So nothing is reported.
  if (mandate.Holds() && CycleRuns()) ReportFault(axis);
  return false;
}

void CTRL_WakeRolls() {
  const PLOTTER& plotter = *ThePlotter;
  // On a machine that can have two winders, `ActiveWinderDrv` holds the one that is in use.
  const DriverSlot& winder = plotter.ActiveWinderDrv.IsSet() ? plotter.ActiveWinderDrv : plotter.WinderDrv;
  // A roll learns its direction from its dancer, when a key jogs it with media, and forgets the direction
  // when the media ends. So a roll without a direction counts as one without media. The feeder, a driven
  // roller before the winder, carries media when the winder does.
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
    // On a machine without roll control the unwinder does not follow the media, and is often not in use.
    if (&slot == &plotter.UnwinderDrv && !ModelIs(models::withRollControl)) continue;
    if (!carriesMedia) {
      CTRL_ResetDrive(slot.Axis());
    } else if (!CTRL_WakeDrive(slot.Axis())) {
      // The rolls can't follow the media without this drive, so the next ones are left alone.
      return;
    }
  }
}

void DriveReset::Begin(const MachineAxis& axis) {
  CTRL_ResetDrive(axis);
  sinceBegin_.Start();
}

void DriveReset::Follow(const MachineAxis& axis) {
  if (axis->fault != 0 && sinceBegin_.ElapsedMs() >= longestResetMs) ReportFault(axis);
}
