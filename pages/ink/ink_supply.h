#pragma once

#include "pages/ink/pressure_panel.h"
#include "pages/kit/operator_page.h"
#include "platform/threads/shared.h"

/// From the page's entering to its leaving. Any thread reads.
inline plat::Shared<bool> InkSupplyPageShown;

/// The service page of the ink supply: a column for each colour with its tanks, temperature, pressure, valves
/// and pumps, and below them the PressurePanel.
class UI_PAGE_InkSupplyParms3 final : public OperatorPage {
 public:
  UI_PAGE_InkSupplyParms3() : OperatorPage("InkSupplyParms3") {}

  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  void ShowTanks(int ink);
  void ShowFillUp(int ink);
  void EnableValves(int ink);
  void ShowTraps();

  void TakeDisabling(int ink);
  void ToggleFillUp(int ink);

  PressurePanel panel_{*this};
  bool isDark_ = true;  ///< the phase in which the drop of an ink that is being pumped is hidden
};
