#pragma once

#include "pages/kit/operator_page.h"

/// In a style: whatever the control does takes a press of 3 s.
inline constexpr std::uint32_t heldToChange = UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;

/// The lower part of the ink supply's page: the pressure unit, spitting and recirculation, each on a tab. A
/// machine without that unit has no tabs, and the other two side by side. GUI thread.
class PressurePanel {
 public:
  enum class Tab { pmu, spitting, recirculation };

  explicit PressurePanel(OperatorPage& page) : page_(page) {}

  /// `lowered`: by so many cells, for a row more above it.
  static void Declare(PageBuilder& page, double lowered);
  /// Shows the first tab.
  void OnEnter();
  void Refresh();
  void Select(Tab tab);

 private:
  void ShowTab(Tab tab);
  void ShowPmu();

  OperatorPage& page_;
  Tab selected_ = Tab::pmu;
};
