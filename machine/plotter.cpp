/*
 * Holds the machine object's lifetime, its handling of errors and progress texts, and the
 * bookkeeping of its drivers and tasks. Adopt hands a task to the cycle and keeps it in
 * `unitTasks_`, while the slots hold the drivers. RemoveDrivers undoes both, in an order that ends
 * the cycle's work before anything it uses is destroyed.
 */
#include "machine/plotter.h"

#include <algorithm>

#include "frameworklib/core/exchange/share.h"
#include "frameworklib/ui/monitors/graph.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/startup.h"
#include "machine/families/families.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"

PLOTTER* ThePlotter = nullptr;

PLOTTER::PLOTTER() {
  ThePlotter = this;
}

PLOTTER::~PLOTTER() {
  // The base class would stop the cycle too, but only when the tasks and their words have already gone.
  RemoveDrivers();
  ThePlotter = nullptr;
}

bool PLOTTER::OnError(TWFerrorEvent& event) {
  // This comes before VXK_OnError, so the heads are lifted even when that function drops the
  // error.
  if (event.code == errorFold) actions::LiftHeadsFromFold();
  return !ModelIs(models::vxkFamily) || VXK_OnError(*this, event);
}

void PLOTTER::SetProgressText(std::string_view text) {
  CTRL_ShowProgress(text, /*dots=*/false, withoutPercent);
}

std::string PLOTTER::NodeAddress(int node) const {
  return (directCan ? "ixxat_can:" : "tarn_iob:1->can0:") + std::to_string(node);
}

void PLOTTER::RemoveDrivers() {
  TheGraph.RemoveTraces();  // the graph's traces point at words of drivers, which may be destroyed now
  Stop();
  // The drivers that Take returns are dropped at once. A slot that is added to the class has to be
  // added to this list too, otherwise it would keep its driver over a restart.
  for (DriverSlot* const slot : {&XAxis,
                                 &YAxis,
                                 &ZAxis,
                                 &CarriageDrv,
                                 &PmuIssDrv,
                                 &Iss2Drv,
                                 &WiperDrv,
                                 &WinderDrv,
                                 &FrontWinderDrv,
                                 &DualUnwinderDrv[0],
                                 &DualUnwinderDrv[1],
                                 &UnwinderDrv,
                                 &FeederDrv,
                                 &MotionDrv,
                                 &InkSupplyDrv,
                                 &InkHeaterDrv[0],
                                 &InkHeaterDrv[1],
                                 &IoModuleDrv,
                                 &DryerLinkDrv,
                                 &WasherDrv,
                                 &PressureRollDrv,
                                 &KeypadDrv,
                                 &AfsIoDrv,
                                 &SafetyPlcDrv,
                                 &ZEncoderDrv,
                                 &ActiveWinderDrv,
                                 &UnwinderLinkDrv,
                                 &WinderLinkDrv,
                                 &BeltHeaterDrv,
                                 &extUnwinder.drive,
                                 &extWinder.drive}) {
    (void)slot->Take();
  }
  unitTasks_.clear();  // Stop has made the cycle forget these tasks
}

bool PLOTTER::HasUnitTask(const std::type_info& kind) const {
  // UnitTask has virtual functions, so typeid gives the object's real class. Only an exact match
  // counts, not a derived class.
  return std::ranges::any_of(unitTasks_, [&](const auto& task) { return typeid(*task) == kind; });
}

/// Keeps the task, and lets the cycle run it.
void PLOTTER::Adopt(std::unique_ptr<UnitTask> task) {
  // The cycle gets a plain pointer, which stays valid when `unitTasks_` grows, because only the
  // owning pointers move and not the tasks.
  AddTask([](void* unit) { static_cast<UnitTask*>(unit)->Run(); }, task.get());
  unitTasks_.push_back(std::move(task));
}
