#pragma once

#include "pages/ink/pressure_panel.h"
#include "pages/kit/operator_page.h"
#include "platform/threads/shared.h"

/// True while the panel shows the page of the ink supply. Nothing in the program reads this flag.
inline plat::Shared<bool> InkSupplyPageShown;

/// The service page of the ink supply. It has a column for each ink, with the ink's tanks, temperature,
/// pressure, valves and pumps. The PressurePanel stands below the columns.
class UI_PAGE_InkSupplyParms3 final : public OperatorPage {
 public:
  UI_PAGE_InkSupplyParms3() : OperatorPage("InkSupplyParms3") {}

  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  // Refresh calls these four functions to bring the page's controls up to date. Inks count from 0.
  /// Shows the levels of the ink's tanks. The ink's drop blinks while ink is pumped. When the main tank is
  /// low, a warning stands in place of the drop.
  void ShowTanks(int ink);
  /// Shows by the lamp of the ink's button "F" whether the ink is being filled up. Enables the button while a
  /// fill-up can be begun or ended.
  void ShowFillUp(int ink);
  /// Enables the buttons for the ink's valves and pumps, unless a fill-up uses the valves.
  void EnableValves(int ink);
  /// Shows which of the traps that catch ink in the vacuum pipes are dry.
  void ShowTraps();

  /// Answers a touch of the ink's button "D", which has already changed the ink's parameter: takes the ink
  /// out of service, or puts it back into service. Does the same with the ink that shares its main tank.
  void TakeDisabling(int ink);
  /// Begins the fill-up of an ink, or ends it. Does the same with the ink that shares its main tank. Begins
  /// nothing when the heads cannot be brought over the capping.
  void ToggleFillUp(int ink);

  PressurePanel panel_{*this};
  bool isDark_ = true;  ///< changes every 500 ms; a drop that blinks is hidden while this is true
};
