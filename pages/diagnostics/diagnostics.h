#pragma once

#include <cstdint>

#include "machine/driver_slot.h"
#include "pages/diagnostics/diagnostics_inputs.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The page on which a technician checks every unit of the machine and moves it by hand. The page has a row
/// for each unit, the jog cross, and a list of the machine's inputs. When a drive becomes ready or stops
/// being ready, the page is built anew, because the drive's row then has other buttons.
class UI_PAGE_Diagnostics final : public OperatorPage {
 public:
  UI_PAGE_Diagnostics() : OperatorPage("Diagnostics") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  // These functions bring the controls of the rows up to date.
  /// Shows in the buttons "Enable" which axes have power. While carriage or belt have power but do not keep
  /// their position, their lamp is yellow. Otherwise the lamp of an axis with power is green.
  void ShowPower();
  /// Shows where the axes are, in counts of their encoders.
  void ShowPositions();
  /// Shows in the button "Durability" how the test of the heads' height goes on, while it runs.
  void ShowDurability();
  /// Shows which outputs of the washer are on, and what its sensors tell. The washer cleans the belt.
  void ShowWasher();

  /// Starts the durability test of the heads' height, which moves the heads up and down again and again. Ends
  /// the test when it runs already.
  void ToggleDurability();
  /// Measures how long the wiper takes for its stroke, and shows in the button how that compares with the
  /// usual time. Command thread.
  void CheckWiperSpeed();

  /// A bit for each drive that was ready when Declare last built the page. The washer's drive has no bit
  /// here. The page follows that drive by `washerWatch_`.
  std::uint32_t declaredReadiness_ = 0;
  /// Tells when the washer's drive becomes ready or stops being ready, and when the washer's drawer is pulled
  /// out or pushed in.
  FlagSetWatch washerWatch_;
  /// The washer's axis when Declare last built the page. This view keeps the axis's driver alive after a
  /// restart of the machine, because `washerWatch_` still looks at a flag of the driver.
  AxisView watchedWasher_;
  DiagnosticsInputs inputs_;
};
