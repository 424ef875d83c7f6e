#pragma once

#include "pages/kit/operator_page.h"

/// The style of a control that acts only after it was held for 3 s, whether it switches something on or off.
inline constexpr std::uint32_t heldToChange = UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;

/// The lower part of the ink supply's page. It shows the pressure unit, the settings of the spitting and
/// those of the recirculation, each on a tab of its own. A machine without a pressure unit has no tabs, and
/// shows the settings of spitting and recirculation side by side. GUI thread.
class PressurePanel {
 public:
  /// In the order of the ids of the tabs' buttons.
  enum class Tab { pmu, spitting, recirculation };

  explicit PressurePanel(OperatorPage& page) : page_(page) {}

  /// Declares the controls of all tabs. They stand `lowered` cells lower than usual, when the page has a row
  /// more above them.
  static void Declare(PageBuilder& page, double lowered);
  /// Shows the first tab. To be called in the page's OnEnter.
  void OnEnter();
  /// Brings the controls up to date. To be called in the page's Refresh.
  void Refresh();
  /// Changes to another tab. To be called when its button is touched.
  void Select(Tab tab);

 private:
  /// Shows the controls of this tab, and hides those of the others.
  void ShowTab(Tab tab);
  /// Brings the readings of the pressure unit up to date.
  void ShowPmu();

  OperatorPage& page_;
  Tab selected_ = Tab::pmu;  ///< the tab that the operator has chosen last
};
