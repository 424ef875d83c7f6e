#pragma once

#include <optional>
#include <vector>

#include "app/start_list.h"
#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/page.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"

/// An application object with the machine's parameters and the program's pages. Its files are in the working
/// folder.
class PagesApp : public TWFapp {
 public:
  PagesApp() {
    SetVersion("Print engine", "1.0");
    InitParameters();
    TWFparm::Load();
  }
  ~PagesApp() override {
    JoinBootThread();
    UvMachine = false;
  }
  void CreateParameters() override { catalogue_.emplace(); }
  bool SetError(const TWFerrorEvent& error) override {
    lastError = error.code;
    return false;
  }

  int lastError = 0;

 private:
  std::optional<ParameterCatalogue> catalogue_;
  PLOTTER plotter_;
  const std::vector<std::unique_ptr<TWFpage>> pages_ = CreatePages();
};

/// The parameters by which a machine has more than its model always has.
inline const std::vector<ParmHandle> machineOptions = {
    "Options.EnableDryer",           "Options.EnableStaticBars",
    "Options.StaticDischargeBar",    "Options.PressureRoll",
    "Options.EnableMovingRoll",      "Options.MovingRollHeater",
    "Options.EnableWidener",         "Options.EnableExtraction",
    "Options.EnableIRlamps",         "Options.EnableBeltHeater",
    "Options.ExternalFeeder",        "Options.WasherMovingBlade",
    "Options.BeltAirBlade",          "Options.InkDustExauster",
    "Options.BuiltinWinderUnwinder", "InkSupply.Recirculation.Installed",
    "Devices.Enable.FrontWinder",
};

/// Gives the machine all its options, the greatest width, UV lamps and two rows of heads, or takes them away.
inline void EquipMachine(bool fully) {
  for (const ParmHandle option : machineOptions) Parm(option).SetInt(fully);
  Parm("Motion.Carriage.PrintingWidth").SetInt(fully ? 3200 : 1800);
  UvMachine = fully;
  Parm("HeadsLayout.HeadsPerColor").SetInt(fully ? 2 : 1);
  Plotter.climate.hasSensor = fully;
  // As the start of such a machine sets it.
  Parm("InkSupply.Cleaning.CappingType").SetInt(ModelIs(models::withPmu) ? 2 : 0);
}

/// Some pages leave at once unless the machine is in the state that they are for.
inline void PrepareMachineFor(const TWFpage& page) {
  CurrentJob.testDrawRunning = page.Name() == "TestPrintPage";
  RemoteMode = CurrentJob.testDrawRunning || page.Name() == "RemoteModePage";
}
