#pragma once

#include "pages/kit/operator_page.h"

/// The style of a control that acts only after it was held for 3 s, whether it switches something on or off.
inline constexpr std::uint32_t heldToChange = UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;

/// The lower part of the ink supply's page. It shows the pressure unit, the settings of the spitting and
/// those of the ink's recirculation, each on a tab of its own. In a spitting the heads fire all nozzles to
/// keep them wet. A machine without a pressure unit has no tabs, and shows the settings of spitting and
/// recirculation side by side. GUI thread.
class PressurePanel {
 public:
  /// The tabs. Their buttons have ids that follow each other in the same order.
  enum class Tab { pmu, spitting, recirculation };

  explicit PressurePanel(OperatorPage& page) : page_(page) {}

  /// Declares the controls of all tabs. `lowered` is by how many cells of the panel's grid they stand lower
  /// than usual, because some machines have a further row above them.
  static void Declare(PageBuilder& page, double lowered);
  /// Shows the tab "PMU", if the machine has tabs. To be called in the page's OnEnter.
  void OnEnter();
  /// Brings the controls up to date. To be called in the page's Refresh.
  void Refresh();
  /// Changes to another tab. To be called when the button of that tab is touched.
  void Select(Tab tab);

 private:
  /// Shows the controls of this tab, and hides those of the others.
  void ShowTab(Tab tab);
  /// Brings the readings of the pressure unit up to date.
  void ShowPmu();

  OperatorPage& page_;
  /// The tab that the operator has chosen last. Refresh enables and disables the settings of this tab.
  /// OnEnter shows the tab "PMU" but leaves `selected_` as it is, so Refresh may then deal with hidden
  /// settings. That does no harm, because they stay hidden.
  Tab selected_ = Tab::pmu;
};
