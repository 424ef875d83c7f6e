#include "machine/commands/drive_reset.h"

#include <initializer_list>

#include "frameworklib/core/mandate.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/plotter.h"
#include "model/machine_model.h"

namespace {

constexpr int longestResetMs = 500;

void TellOfFault(const MachineAxis& axis) {
  if (!ErrorEvent().is_set() && !CTRL_IsCoverOpen()) axis.driver->SetAxisError(axis.index, errorDriverFault);
}

}  // namespace

bool CTRL_ResetDrive(const MachineAxis& axis) {
  constexpr int pollMs = 5;
  if (!axis || ErrorEvent().is_set() || !axis.driver->ResetFault()) return true;
  const auto isSound = [&] { return axis->fault == 0; };
  if (isSound() || TWFauto::OnCycleThread() || CTRL_IsCoverOpen()) return true;
  // Whoever lets go meanwhile is told all the same.
  const TWFmandate mandate;
  const TWFmandate::Scope scope(mandate);
  if (PollUntil(isSound, pollMs, longestResetMs)) return true;
  if (mandate.Holds() && CycleRuns()) TellOfFault(axis);
  return false;
}

void CTRL_ResetRolls() {
  PLOTTER& plotter = *ThePlotter;
  // Of two winders one stands by, and the media runs without it, whatever fault it has.
  const DriverSlot& winder = plotter.ActiveWinderDrv.IsSet() ? plotter.ActiveWinderDrv : plotter.WinderDrv;
  const std::initializer_list<const DriverSlot*> rolls = {&plotter.UnwinderDrv, &winder, &plotter.FeederDrv,
                                                          &plotter.extUnwinder.drive,
                                                          &plotter.extWinder.drive};
  for (const DriverSlot* const roll : rolls) {
    // The others' unwinder has no such mode, and is often not in use.
    if (roll == &plotter.UnwinderDrv && !ModelIs(models::withRollControl)) continue;
    const MachineAxis axis = roll->Axis();
    // An inverter takes a second for it, sound or not.
    const bool isInverter = ModelIs(models::vx3Family);
    if (axis && (axis->fault != 0 || !isInverter) && !CTRL_ResetDrive(axis)) return;
  }
}

void DriveReset::Begin(const MachineAxis& axis) {
  CTRL_ResetDrive(axis);
  sinceBegin_.Start();
}

void DriveReset::Follow(const MachineAxis& axis) {
  if (axis->fault != 0 && sinceBegin_.ElapsedMs() >= longestResetMs) TellOfFault(axis);
}
