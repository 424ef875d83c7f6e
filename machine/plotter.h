#pragma once

#include <array>
#include <concepts>
#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>
#include <vector>

#include "frameworklib/automation/automation.h"
#include "machine/driver_slot.h"
#include "machine/families/family_words.h"
#include "machine/unit_task.h"
#include "machine/units/ink/ink_words.h"
#include "machine/units/ink/pmu_words.h"
#include "machine/units/rolls/external_roll_words.h"
#include "machine/units/rolls/roll_diameter.h"
#include "machine/units/rolls/roll_unit.h"
#include "machine/units/safety_words.h"
#include "machine/units/unit_words.h"
#include "model/words/plotter_words.h"

class TWFshare;

/// The machine: its drivers, each in the slot of its role, the tasks of its units, and their words. Words
/// that drivers, heads or parameters use as well lie in `Plotter` (model/words/plotter_words.h).
///
/// There is one, for the whole run. Each start of the machine configures it anew, on the starting thread and
/// before the cycle runs. Any thread uses words and slots; the words keep their values over a restart.
class PLOTTER final : public TWFauto {
 public:
  PLOTTER();
  ~PLOTTER() override;

  /// Lifts the heads at a fold. On a machine of the VXK family VXK_OnError may reword or drop the error.
  bool OnError(TWFerrorEvent& event) override;
  void SetProgressText(std::string_view text) override;

  // The families; that of the legacy machines is LEGACY_ConfigureMachine.
  void ConfigureVX3();
  void ConfigureVX4Family();
  void ConfigureVXKFamily();
  void AddKeypad();
  void AddDualCarriage();

  // The building blocks: units that several families have, each with its driver, bindings and tasks.
  void AddWiper();
  /// An empty `address` stands for NodeAddress(9).
  void AddPmuIss(std::string_view address, bool externalAir);
  void AddCarriage(bool withZAxis);
  void AddAfsIo();
  void AddCarriageInkHeaters();
  void AddDryer();
  /// Binds the five outputs of the member `link`, which tell a linked unit's PLC how the media moves.
  void BindLinkOutputs(TWFdrv& plc);

  // What configurations are made of.
  /// The address of a node on the machine's first CAN line, directly or behind gateway 1.
  [[nodiscard]] std::string NodeAddress(int node) const;
  /// Adds the driver, puts it into the slot and returns it.
  template <std::derived_from<TWFdrv> Driver>
  std::shared_ptr<Driver> Install(DriverSlot& slot, std::shared_ptr<Driver> driver, int axis = 0) {
    slot.Set(AddDriver(driver), axis);
    return driver;
  }
  /// Makes the task and lets the cycle run it, after the tasks that were added before. Does nothing when a
  /// task of this class has been added since the last RemoveDrivers.
  template <std::derived_from<UnitTask> Unit, class... Arguments>
  void AddUnitTask(Arguments&&... arguments) {
    if (!HasUnitTask(typeid(Unit))) Adopt(std::make_unique<Unit>(std::forward<Arguments>(arguments)...));
  }
  /// Undoes a configuration: stops the cycle if it still runs, empties every slot and destroys the tasks.
  void RemoveDrivers();
  /// Ends the link to the dryer's program. At the program's end this comes before the panel goes, as the
  /// dryer's program follows some of the panel's controls.
  void UnlinkDryerProgram();

  /// Sets the fold sensors' thresholds for the carriage's present height. Any thread but the cycle.
  void UpdateFoldThresholds();
  /// Estimates the diameters from the counts by which the rolls turned over `length` mm of media. Any thread.
  void UpdateRollDiameters(double length, std::int32_t unwinderDelta, std::int32_t winderDelta);

  // The drivers. One may stand in several slots.
  DriverSlot XAxis, YAxis, ZAxis;  ///< carriage, belt, carriage height
  DriverSlot CarriageDrv, ZEncoderDrv, WiperDrv;
  DriverSlot PmuIssDrv, Iss2Drv;
  std::array<DriverSlot, 2> InkHeaterDrv;  ///< inks 1 to 4, 5 to 8
  DriverSlot UnwinderDrv, WinderDrv, FrontWinderDrv, ActiveWinderDrv, FeederDrv;
  std::array<DriverSlot, 2> DualUnwinderDrv;  ///< by DualUnwinderWords::Index
  DriverSlot MotionDrv, InkSupplyDrv;         ///< the legacy units
  DriverSlot IoModuleDrv, KeypadDrv, AfsIoDrv, SafetyPlcDrv;
  DriverSlot WasherDrv, PressureRollDrv, BeltHeaterDrv;  ///< the pressure roll is the moving roll
  DriverSlot DryerLinkDrv, UnwinderLinkDrv, WinderLinkDrv;
  static constexpr int MovingRollAxis = 0;

  // The start, as the start-up page shows it.
  plat::Shared<bool> MotionStarted, MotionBusy;
  plat::Guarded<std::string> MotionStatusText;
  plat::Shared<bool> MotionStatusWithoutPercent;

  // Of the machine as a whole.
  plat::Shared<bool> directCan;          ///< the first CAN line hangs on the computer itself
  TWFflag phasesOk, ServiceButtonInput;  ///< inputs
  TWFflag phasesReported;                ///< errorPhases was raised, which happens once in a run
  plat::Shared<std::int32_t> WiperEncoderPosition;

  // The units.
  RollUnit winder, unwinder, feeder, frontWinder, extWinder, extUnwinder;
  ExtRollManager extWinderManager, extUnwinderManager;
  DualUnwinderWords dualUnwinder;
  BeltWords belt;
  BeltHeaterWords beltHeater;
  MediaWords media;
  MotionWords motion;
  WiperWords wiper;
  DryerWords dryer;
  DryerProgramWords dryerProgram;
  LinkWords link;
  IrLampsWords irLamps;
  StaticBarsWords staticBars;
  VacuumWords vacuum;
  InkWords ink;
  PmuWords pmu;
  SafetyWords safety;
  Vx3Words vx3;
  Vx4Words vx4;
  VxkWords vxk;

  // The test that moves Z up and down while `ZDurabilityRun` is set.
  TWFflag ZDurabilityRun, ZDurabilityError;
  plat::Shared<TWFticket> ZDurabilityStroke;                           ///< its last request to the axis
  plat::Shared<std::int32_t> ZDurabilityCycles, ZDurabilityDeviation;  ///< the latter in counts

  // The rolls' words under the names that the pages know.
  TWFflag &WinderJogFwd = winder.jogForwardRequest, &WinderJogRev = winder.jogReverseRequest;
  TWFflag &UnwinderJogFwd = unwinder.jogForwardRequest, &UnwinderJogRev = unwinder.jogReverseRequest;
  TWFflag &FrontWinderJogFwd = frontWinder.jogForwardRequest,
          &FrontWinderJogRev = frontWinder.jogReverseRequest;
  Scaler &BuiltinUnwinderSensor = unwinder.dancer, &BuiltinUnwinderDiameter = unwinder.diameter;
  Scaler &BuiltinWinderSensor = winder.dancer, &BuiltinWinderDiameter = winder.diameter;
  Scaler &ExtUnwinderSensor = extUnwinder.dancer, &ExtUnwinderDiameter = extUnwinder.diameter;
  Scaler &ExtWinderSensor = extWinder.dancer, &ExtWinderDiameter = extWinder.diameter;
  Scaler& FeederSensor = feeder.dancer;
  Scaler& Unwinder500Diameter = dualUnwinder.diameter[DualUnwinderWords::roll500];
  Scaler& Unwinder1000Diameter = dualUnwinder.diameter[DualUnwinderWords::roll1000];

 private:
  [[nodiscard]] bool HasUnitTask(const std::type_info& kind) const;
  void Adopt(std::unique_ptr<UnitTask> task);

  std::vector<std::unique_ptr<UnitTask>> unitTasks_;
  plat::Guarded<DiameterAverage> unwinderDiameters_, winderDiameters_;
  std::unique_ptr<TWFshare> dryerProgramLink_;  ///< from the first start that needs it to the end
};

/// Null before it is made.
extern PLOTTER* ThePlotter;
