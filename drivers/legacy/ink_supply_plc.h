#pragma once

#include <memory>
#include <string_view>

#include "drivers/legacy/legacy_unit.h"
#include "frameworklib/automation/control/state_list.h"

/// The driver of the ink unit of the legacy machines. This unit runs the tanks, valves and pumps of eight
/// inks, and the two UV lamps. A machine has one ink unit.
class Legacy_InkSupply_PLC : public LegacyUnit {
 public:
  /// Makes the driver. `kind` is "InkSupply" or "InkSupply3", which have different firmware.
  static std::shared_ptr<Legacy_InkSupply_PLC> Create(std::string_view kind, std::string_view name, int id,
                                                      std::string_view address);
  Legacy_InkSupply_PLC(std::string_view kind, std::string_view name, int id, std::string_view address);

  /// Has the cycle send the set points for the meniscus of each ink and the settings of the lamps, if the
  /// unit does not have them yet. Waits for that, and returns false when they have not arrived within 1 s.
  bool UpdateOutputs() override;
  void Process() override;

 private:
  static constexpr Model model{.statusPattern = "11111111111111111111111122",
                               .version = {26, 2},
                               .updateText = "Updating inksupply unit...",
                               .resetDelay = slotInkResetDelay,
                               .resetAnswer = slotInkResetAnswer};

  /// Notes what kind of ink supply the unit has, and sends the parameters.
  bool SetUp(const UnitStatus& status) override;
  /// Sends the parameter block, and waits for the unit. Returns false when the block has not arrived.
  bool TransmitInkSupplyParameters();

  // Each cycle calls these functions.
  /// Copies the levels of the main tanks and the carriage tanks into the machine's words, and which inks are
  /// being pumped. Also finds out which main tanks are empty.
  void ReadTanks();
  /// Copies temperature, humidity and the pressures in the carriage tanks into the machine's words.
  void ReadSensors();
  void WriteLamps();
  /// Switches the valves of all inks and the pumps of the capping. Also tells the unit which main tanks are
  /// there, and which inks it may load.
  void WriteValves();
  /// Raises the error that the unit shows, but only once, and then has the unit reset it. The unit's error
  /// for an emergency is reset, but not raised.
  void HandleUnitError();
  /// Asks the unit for the code of its error, and raises this error. Returns false when the unit has not told
  /// the code, and is to be asked again in the next cycle.
  [[nodiscard]] bool RaiseUnitError();

  ParameterBlock parameters_;
  bool isErrorRaised_ = false;  ///< true when the operator was told of the error that the unit shows
  int failedStatusReads_ = 0;   ///< how often the unit was asked in vain for its error's code
  /// Shows on the monitors which step the reset of the unit's error is in. The names stand for the steps of
  /// LegacyUnit::Reset, in the same order.
  StateMachine resetState_{"Reset InkSupply", {"IDLE", "ATTESA SET", "ATTESA ACK"}};
};

/// Registers the texts of the unit's errors. To be called by whoever makes the driver. One text depends on
/// the machine's model.
void LEGACY_RegisterInkSupplyErrors(Legacy_InkSupply_PLC& unit);
