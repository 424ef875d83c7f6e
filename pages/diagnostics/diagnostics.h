#pragma once

#include <cstdint>

#include "machine/driver_slot.h"
#include "pages/diagnostics/diagnostics_inputs.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// Where a technician checks every unit of the machine and moves it by hand: a row for each unit, the jog
/// cross, and the machine's inputs. It is displayed anew when a drive becomes ready or stops being so.
class UI_PAGE_Diagnostics final : public OperatorPage {
 public:
  UI_PAGE_Diagnostics() : OperatorPage("Diagnostics") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  void ShowPower();
  void ShowPositions();
  void ShowDurability();
  void ShowWasher();

  void ToggleDurability();
  /// Command thread.
  void CheckWiperSpeed();

  std::uint32_t declaredReadiness_ = 0;
  FlagSetWatch washerWatch_;
  AxisView watchedWasher_;  ///< keeps its flag alive over a restart of the machine
  DiagnosticsInputs inputs_;
};
