// The configuration of the legacy family. It binds no channels to words, because the drivers of the two PLC
// units read and write the machine's words themselves.

#include "drivers/legacy/ink_supply_plc.h"
#include "drivers/legacy/legacy_washer_unit.h"
#include "drivers/legacy/motion_plc.h"
#include "frameworklib/core/app.h"
#include "machine/families/families.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/unit_tasks.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"

namespace {

/// Adds the unit that moves carriage, belt and heads, and the task that pauses a job when the media runs out.
/// The unit has one driver, which stands in the slots of all three axes.
void AddMotionUnit(PLOTTER& plotter) {
  constexpr int x = 0, y = 1, z = 2;
  const char* const kind = ModelIs(models::withMotion3Unit) ? "Motion3" : "Motion";
  const auto unit =
      plotter.Install(plotter.MotionDrv, Legacy_Motion_PLC::Create(kind, "Motion", 103, "ixxat_can:103"));
  plotter.XAxis.Set(unit, x);
  plotter.YAxis.Set(unit, y);
  plotter.ZAxis.Set(unit, z);
  // With this setting the carriage begins no move while the motion unit reports a fault of a drive.
  unit->SetConfig("CheckDriverFault", {x, !ModelIs({models::VXK, models::ZO6})});
  LEGACY_RegisterMotionErrors(*unit);
  plotter.AddUnitTask<MEDIA_DetectTask>();
}

/// Adds the unit that supplies the print heads with ink.
void AddInkSupplyUnit(PLOTTER& plotter) {
  const char* const kind = ModelIs({models::VXKevo}) ? "InkSupply3" : "InkSupply";
  const auto unit = plotter.Install(plotter.InkSupplyDrv,
                                    Legacy_InkSupply_PLC::Create(kind, "InkSupply", 104, "ixxat_can:104"));
  LEGACY_RegisterInkSupplyErrors(*unit);
}

}  // namespace

void LEGACY_ConfigureMachine(PLOTTER& plotter) {
  // The machine has no safety controller, so these words are set as a working controller would set them.
  plotter.safety.lineStatus = 1;
  plotter.safety.operational = 1;

  // The options "-no_motion" (`MotionOff`) and "-no_inksupply" run the program without one of the units.
  if (!MotionOff) AddMotionUnit(plotter);
  if (!TheApp->commandLine.Contains("-no_inksupply")) AddInkSupplyUnit(plotter);
  if (ModelIs(models::withLegacyWasher)) {
    // The washer has no device of its own: the motion unit raises and lowers it. The task lowers the washer
    // when it has not been needed for some time.
    const MachineAxis belt = plotter.YAxis.Axis();
    plotter.Install(plotter.WasherDrv,
                    std::make_shared<Legacy_WasherUnit>("Washer", /*id=*/0, belt.driver, belt.index));
    plotter.AddUnitTask<WASHER_TimerTask>();
  }
}
