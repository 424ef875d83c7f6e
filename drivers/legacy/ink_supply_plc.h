#pragma once

#include <memory>
#include <string_view>

#include "drivers/legacy/legacy_unit.h"
#include "frameworklib/automation/control/state_list.h"

/// The ink-supply unit of the legacy machines: tanks, valves and pumps of eight inks, and the two UV lamps.
/// A machine has one.
class Legacy_InkSupply_PLC : public LegacyUnit {
 public:
  /// `kind`: "InkSupply" or "InkSupply3".
  static std::shared_ptr<Legacy_InkSupply_PLC> Create(std::string_view kind, std::string_view name, int id,
                                                      std::string_view address);
  Legacy_InkSupply_PLC(std::string_view kind, std::string_view name, int id, std::string_view address);

  /// Has the cycle send the meniscus set points and the lamps' power and positions if the unit lacks them.
  /// False when they have not arrived within 1 s.
  bool UpdateOutputs() override;
  void Process() override;

 private:
  static constexpr Model model{.statusPattern = "11111111111111111111111122",
                               .version = {26, 2},
                               .updateText = "Updating inksupply unit...",
                               .resetDelay = slotInkResetDelay,
                               .resetAnswer = slotInkResetAnswer};

  bool SetUp(const UnitStatus& status) override;
  bool TransmitInkSupplyParameters();

  void ReadTanks();
  void ReadSensors();
  void WriteLamps();
  void WriteValves();
  void HandleUnitError();
  /// False while the unit's status is to be asked for again.
  [[nodiscard]] bool RaiseUnitError();

  ParameterBlock parameters_;
  bool isErrorRaised_ = false;  ///< for the error that the unit shows
  int failedStatusReads_ = 0;
  StateMachine resetState_{"Reset InkSupply", {"IDLE", "ATTESA SET", "ATTESA ACK"}};
};

/// The texts of its errors; one of them depends on the machine's model.
void LEGACY_RegisterInkSupplyErrors(Legacy_InkSupply_PLC& unit);
