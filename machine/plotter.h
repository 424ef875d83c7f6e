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
/// There is one machine object, which lives as long as the program. Each start of the machine configures it
/// anew, on the thread that starts the machine and before the cycle runs. Any thread uses the words and
/// slots. The words keep their values over a restart.
class PLOTTER final : public TWFauto {
 public:
  PLOTTER();
  ~PLOTTER() override;

  /// Lifts the heads when the error is a fold. On a machine of the VXK family VXK_OnError may reword or drop
  /// the error. Returns false when the error is dropped, so that the operator is not told of it.
  bool OnError(TWFerrorEvent& event) override;
  /// Shows on the start-up page how far the automation is with its start.
  void SetProgressText(std::string_view text) override;

  // Each of these functions makes the drivers and tasks of one family. For the legacy family
  // LEGACY_ConfigureMachine does so.
  void ConfigureVX3();
  void ConfigureVX4Family();
  void ConfigureVXKFamily();
  // Only the VXK family has these two units: the keypad, and two print carriages whose boards act as one.
  void AddKeypad();
  void AddDualCarriage();

  // The building blocks are units that several families have, each with its driver, bindings and tasks.
  /// Adds the board of the wiper's motor, to which the water pump and the sensors of the water tank and the
  /// waste tank are connected as well.
  void AddWiper();
  /// Adds the board of the pressure unit (PMU) and of the ink supply (ISS). An empty `address` stands for
  /// NodeAddress(9). `externalAir` is true when compressed air from outside feeds the pressure tank.
  void AddPmuIss(std::string_view address, bool externalAir);
  /// Adds the board of the print carriage. `withZAxis` is true when this board also has the motor that moves
  /// the carriage up and down.
  void AddCarriage(bool withZAxis);
  /// Adds the board of the fold sensors, to which the electrostatic bars at the media and the vacuum are
  /// connected as well.
  void AddAfsIo();
  /// Adds the heaters of the carriage's ink tanks on a UV machine. Does nothing on any other machine.
  void AddCarriageInkHeaters();
  /// Adds the link to a dryer that has a PLC or a program of its own. Does nothing for any other dryer.
  void AddDryer();
  /// Binds the five outputs of the member `link`, which tell a linked unit's PLC how the media moves.
  void BindLinkOutputs(TWFdrv& plc);

  // The configurations of the families are written with these functions.
  /// Returns the address of a node on the machine's first CAN line. That line is connected to the computer
  /// itself or to gateway 1.
  [[nodiscard]] std::string NodeAddress(int node) const;
  /// Adds the driver to the machine, puts it into the slot and returns it. `axis` is the driver's axis that
  /// the slot's role needs.
  template <std::derived_from<TWFdrv> Driver>
  std::shared_ptr<Driver> Install(DriverSlot& slot, std::shared_ptr<Driver> driver, int axis = 0) {
    slot.Set(AddDriver(driver), axis);
    return driver;
  }
  /// Makes a task of the class `Unit` and lets the cycle run it, after the tasks that were added before. Does
  /// nothing when a task of this class has been added since the last RemoveDrivers.
  template <std::derived_from<UnitTask> Unit, class... Arguments>
  void AddUnitTask(Arguments&&... arguments) {
    if (!HasUnitTask(typeid(Unit))) Adopt(std::make_unique<Unit>(std::forward<Arguments>(arguments)...));
  }
  /// Undoes a configuration: stops the cycle if it still runs, empties every slot and destroys the tasks.
  void RemoveDrivers();
  /// Ends the link to the dryer's program. When ELKfw ends, it has to call this function before the panel
  /// goes, because the dryer's program follows some of the panel's controls.
  void UnlinkDryerProgram();

  /// Sets the fold sensors' thresholds for the carriage's present height. Any thread but the cycle, because
  /// the function may have to wait for the sensors' board.
  void UpdateFoldThresholds();
  /// Estimates the rolls' diameters from the encoder counts by which the rolls have turned for `length` mm of
  /// media. A roll whose count is 0 keeps its diameter. Any thread.
  void UpdateRollDiameters(double length, std::int32_t unwinderDelta, std::int32_t winderDelta);

  // The slots of the drivers. A driver that plays several roles stands in several slots.
  DriverSlot XAxis, YAxis, ZAxis;  ///< carriage, belt, carriage height
  DriverSlot CarriageDrv, ZEncoderDrv, WiperDrv;
  DriverSlot PmuIssDrv, Iss2Drv;  ///< boards for the ink's pressure and supply; the model Corvina has both
  std::array<DriverSlot, 2> InkHeaterDrv;  ///< the heaters of the inks 1 to 4, and 5 to 8
  DriverSlot UnwinderDrv, WinderDrv, FrontWinderDrv;
  DriverSlot ActiveWinderDrv;  ///< the winder or the front winder, whichever is in use
  DriverSlot FeederDrv;
  std::array<DriverSlot, 2> DualUnwinderDrv;  ///< two unwinders, numbered by DualUnwinderWords::Index
  DriverSlot MotionDrv, InkSupplyDrv;         ///< the legacy units
  DriverSlot IoModuleDrv, KeypadDrv, AfsIoDrv, SafetyPlcDrv;  ///< AfsIoDrv has the fold sensors
  DriverSlot WasherDrv, PressureRollDrv, BeltHeaterDrv;       ///< the pressure roll is the moving roll
  DriverSlot DryerLinkDrv, UnwinderLinkDrv, WinderLinkDrv;
  static constexpr int MovingRollAxis = 0;  ///< the axis of the driver in `PressureRollDrv`

  // What the start-up page shows of the machine's start.
  plat::Shared<bool> MotionStarted;  ///< true when the last start has succeeded, and no stop has followed
  plat::Shared<bool> MotionBusy;     ///< true while the machine starts, stops or homes
  plat::Guarded<std::string> MotionStatusText;
  /// Set when `MotionStatusText` tells of work that can't be measured in percent.
  plat::Shared<bool> MotionStatusWithoutPercent;

  // Words of the machine as a whole.
  /// True when the first CAN line is connected to the computer itself, and not to gateway 1.
  plat::Shared<bool> directCan;
  TWFflag phasesOk;            ///< input: the phases of the power supply are in sequence
  TWFflag ServiceButtonInput;  ///< input: the service button is pressed
  /// Set once errorPhases was raised, because this error is raised only once in a run of the program.
  TWFflag phasesReported;
  plat::Shared<std::int32_t> WiperEncoderPosition;
  /// The head gap to which the heads were last brought, in mm. Below 0 before the first time, and when the
  /// heads have not arrived. Somebody may have jogged the heads to another height since.
  plat::Shared<float> headGap = -1;

  // The words of the single units.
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

  // The words of the durability test, which moves the heads up and down while `ZDurabilityRun` is set.
  TWFflag ZDurabilityRun, ZDurabilityError;
  plat::Shared<TWFticket> ZDurabilityStroke;  ///< the test's last request to the axis
  plat::Shared<std::int32_t> ZDurabilityCycles;
  plat::Shared<std::int32_t> ZDurabilityDeviation;  ///< counts by which the last stroke has missed its target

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
  /// The link to the dryer's own program. The first start that needs the link makes it, and it lasts until
  /// UnlinkDryerProgram.
  std::unique_ptr<TWFshare> dryerProgramLink_;
};

/// The machine. Null before the program has made it.
extern PLOTTER* ThePlotter;
